/** Settles the changes of other tools' files that broke off, at the start or by the person's word. */
import type {
  PluginConfigMutationResult,
  PluginConfigTargetEffect,
} from '#contracts/plugin-api/configuration/mutation-result.ts';
import type {
  PluginConfigRecoveryAction,
  PluginConfigRecoveryAnswer,
  PluginConfigRecoveryTombstone,
} from '#contracts/plugin-api/configuration/recovery.ts';
import { decodeConfigText } from '#contracts/plugin-api/configuration/parser-tasks.ts';
import { capturePluginConfigRecoveryImage } from '../publication/capture.ts';
import { ownerOfStage } from '../publication/contract.ts';
import { mutationOutcomeOf } from '../publication/fold.ts';
import {
  imageIdentity,
  type PluginConfigImageIdentity,
  samePluginConfigRecoveryIdentity,
} from '../publication/images.ts';
import type {
  PluginConfigMutationJournal,
  PluginConfigMutationRecord,
} from '../publication/journal/mutation-journal.ts';
import type { PluginConfigFilePublisher } from '../publication/native/publisher.ts';
import type { PluginConfigRecoveryRecord } from '../publication/receipts.ts';
import { createPluginConfigStagedFile, pluginConfigNativeSlotPath } from '../publication/staged-file.ts';
import type { RecoveryStoreResult } from './recovery-composition.ts';
import type { PluginConfigRecoveryStore } from './recovery-store.ts';

export interface PluginConfigRecoveryPorts {
  readonly journal: PluginConfigMutationJournal;
  readonly getStore: () => Promise<RecoveryStoreResult>;
  /** Whether anything was ever kept there: opening it would make its key. */
  readonly hasStore: () => boolean;
  /** Null where no file can be exchanged. */
  readonly publisher: Pick<PluginConfigFilePublisher, 'restore' | 'tidy'> | null;
  /** Whether the plugin is still installed. */
  readonly isInstalled: (installationId: string) => boolean;
  readonly onFailure: (error: unknown) => void;
}

/** What a target holds now. */
type Side = 'before' | 'staged' | 'other';

/**
 * How one target stood on the disk when #targetsOf looked. #settle builds its rows from this and
 * doesn't look again, so a step that changes a file must pass on an updated copy, as #restored
 * does.
 */
interface Target {
  readonly id: string;
  /** Null for one that the change left alone, or whose record can't be read. */
  readonly record: PluginConfigRecoveryRecord | null;
  readonly isTouched: boolean;
  readonly side: Side;
  /** The slot holds neither of the two files: a tool wrote its own just before the exchange. */
  readonly hasForeignSlot: boolean;
  /**
   * Set only by #restored. It makes #settle answer "rolled-back" even where the journal holds no
   * receipt for the effect.
   */
  readonly isRestored?: true;
}

const same = samePluginConfigRecoveryIdentity;

/**
 * Null means that the file couldn't be captured. A missing file is something else: it has an
 * identity with the state "absent".
 */
async function identityAt(file: string | null): Promise<PluginConfigImageIdentity | null> {
  const capture = file === null ? null : await capturePluginConfigRecoveryImage(file);
  return capture?.ok ? imageIdentity(capture.image) : null;
}

export class PluginConfigRecovery {
  readonly #ports: PluginConfigRecoveryPorts;
  /** One action at a time. */
  #last: Promise<unknown> = Promise.resolve();

  constructor(ports: PluginConfigRecoveryPorts) {
    this.#ports = ports;
  }

  /** Throws when the journal can't be read: an empty list says that there is nothing to recover. */
  list(): readonly PluginConfigRecoveryTombstone[] {
    const { journal, isInstalled } = this.#ports;
    // Comes before the list is read, so that what is adopted here can appear in it.
    journal.adoptAbandoned();
    return journal.recoveryAll().map(({ installationId, idempotencyKey, targetIds, createdAt, updatedAt }) => ({
      installationId,
      idempotencyKey,
      targetIds: [...new Set(targetIds.map(ownerOfStage))],
      live: isInstalled(installationId),
      createdAt,
      updatedAt,
    }));
  }

  /** Whether a target waits for recovery. All do while nobody can say which. */
  isBlocked(installationId: string, localId: string): boolean {
    const { journal } = this.#ports;
    if (!journal.isAvailable()) return true;
    return journal
      .recoveryForInstallation(installationId)
      .some(({ result }) =>
        result!.targets.some((row) => row.state === 'recovery-required' && ownerOfStage(row.localId) === localId),
      );
  }

  act(
    installationId: string,
    idempotencyKey: string,
    action: PluginConfigRecoveryAction,
  ): Promise<PluginConfigRecoveryAnswer> {
    return this.#inTurn(async () => {
      // Looked up inside the turn, not before it: an earlier action may have settled the same
      // change meanwhile, and then the answer is "unavailable".
      const record = this.#ports.journal
        .recoveryForInstallation(installationId)
        .find((candidate) => candidate.idempotencyKey === idempotencyKey);
      if (!record) return 'unavailable';
      const targets = await this.#targetsOf(record);
      // Leaves the targets as they now are and gives up only the means to undo them.
      if (action === 'discard') {
        this.#ports.journal.discardRecovery(record);
        await this.#tidy(record, targets);
        return 'discarded';
      }
      // "retry" first tries to put the old files back, while "resolve" accepts what lies there
      // now. Both then settle by the same rules.
      return this.#settle(record, action === 'retry' ? await this.#restored(targets) : targets);
    });
  }

  /** Settles what is wholly old or wholly new. Answers what the person must decide. */
  recoverAtStart(): Promise<{ readonly blockedAll: boolean; readonly unresolved: number }> {
    return this.#inTurn(async () => {
      const { journal } = this.#ports;
      journal.adoptAbandoned();
      if (!journal.isAvailable()) return { blockedAll: true, unresolved: 0 };
      for (const record of journal.recoveryAll()) {
        const targets = await this.#targetsOf(record);
        const touched = targets.filter(({ isTouched }) => isTouched);
        // Two touched targets that are both "staged" give a set of size 1 and are settled. One
        // "before" and one "staged" give size 2 and wait for the person. With no touched target
        // the size is 0, which also keeps touched[0] from being read.
        const isOneSided = new Set(touched.map(({ side }) => side)).size === 1 && touched[0]!.side !== 'other';
        if (isOneSided && !touched.some(({ hasForeignSlot }) => hasForeignSlot)) await this.#settle(record, targets);
      }
      await this.#forgetSettled();
      // Counted anew, since the loop has taken out what it could settle.
      return { blockedAll: false, unresolved: journal.recoveryAll().length };
    }).catch((error: unknown) => {
      // A failure is handed on and answered like an unreadable journal: everything is blocked, and
      // the count says nothing.
      this.#ports.onFailure(error);
      return { blockedAll: true, unresolved: 0 };
    });
  }

  #inTurn<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    // Passing the work twice lets it run whether the turn before succeeded or failed.
    const turn = this.#last.then(work, work);
    // The chain keeps a promise that can't reject. The caller gets the turn itself, and with it
    // the error.
    this.#last = turn.catch(() => {});
    return turn;
  }

  async #store(): Promise<PluginConfigRecoveryStore | null> {
    const opened = await this.#ports.getStore();
    // Without a store no record can be read, so #targetsOf gives every target the side "other",
    // and a touched one then stays with the person.
    return opened.ok ? opened.store : null;
  }

  async #targetsOf({ targetIds, recoveryReceipts, result }: PluginConfigMutationRecord): Promise<readonly Target[]> {
    const store = await this.#store();
    const targets: Target[] = [];
    for (const [index, id] of targetIds.entries()) {
      // Receipts and result rows belong to a target by their position, so the order of targetIds
      // must be kept throughout.
      const receipt = recoveryReceipts?.[index];
      // Only an explicit null receipt or the state "unchanged" marks a target as left alone. If
      // the whole list of receipts is missing, the value is undefined and the target counts as
      // touched.
      const isTouched = receipt !== null && result?.targets[index]?.state !== 'unchanged';
      const stored = receipt ? await store?.get(receipt) : null;
      // Older records say nothing of the file beside the target, so the person must look after those.
      const record = stored?.schemaVersion === 2 ? stored : null;
      const [held, slot] = record
        ? [
            await identityAt(record.targetPath),
            await identityAt(pluginConfigNativeSlotPath(record.targetPath, record.slot)),
          ]
        : [null, null];
      const isAt = (image: PluginConfigRecoveryRecord['before'] | undefined, found: typeof held): boolean =>
        image !== undefined && found !== null && same(image, found);
      // "staged" is tried first, so a target whose old and new images are the same counts as
      // applied.
      const side = isAt(record?.staged, held) ? 'staged' : isAt(record?.before, held) ? 'before' : 'other';
      // A slot that couldn't be captured is null, matches nothing here and so counts as foreign.
      const isKnownSlot = slot?.state === 'absent' || isAt(record?.before, slot) || isAt(record?.staged, slot);
      targets.push({ id, record, isTouched, side, hasForeignSlot: record !== null && !isKnownSlot });
    }
    return targets;
  }

  /** Newest first, and only where nobody has changed the new file since. */
  async #restored(targets: readonly Target[]): Promise<readonly Target[]> {
    const restored = [...targets];
    // The pairs are made before the reversal, so each index still points to the target's own
    // place: three targets are visited as 2, 1, 0.
    for (const [index, target] of [...targets.entries()].toReversed()) {
      if (!target.record || target.side !== 'staged') continue;
      if (await this.#restore(target.record)) {
        restored[index] = { ...target, side: 'before', hasForeignSlot: false, isRestored: true };
      }
    }
    return restored;
  }

  async #restore(record: PluginConfigRecoveryRecord): Promise<boolean> {
    const { installationId, mutationRevision, targetId, primitive, slot, before, targetPath } = record;
    const slotPath = pluginConfigNativeSlotPath(targetPath, slot);
    // An absent slot is right if there was no file before the change. Only if there was one must
    // it be written again before the exchange can be undone.
    let displaced = await identityAt(slotPath);
    if (displaced?.state === 'absent' && before.state === 'present') {
      // Somebody has removed the old file; its text is still known.
      const mode = before.identity.mode & 0o7777;
      const text = decodeConfigText(before.bytes);
      // The recorded revision is handed in so that the file comes to lie at the slot's old path,
      // where the next line looks for it.
      await createPluginConfigStagedFile(targetPath, text, mode, undefined, () => slot.slotRevision);
      displaced = await identityAt(slotPath);
    }
    const actualTarget = imageIdentity(record.staged);
    if (!displaced || !actualTarget) return false;
    const effect = {
      schemaVersion: 2,
      installationId,
      mutationRevision,
      targetId,
      primitive,
      slot,
      actualTarget,
      actualDisplaced: displaced,
    } as const;
    // Without a publisher this is false too, and #restored then leaves the target's entry
    // unchanged.
    return (await this.#ports.publisher?.restore({ record, effect })) === 'restored';
  }

  async #settle(record: PluginConfigMutationRecord, targets: readonly Target[]): Promise<PluginConfigRecoveryAnswer> {
    const { journal } = this.#ports;
    const rows = targets.map(({ id: localId, isTouched, side, isRestored }, index): PluginConfigTargetEffect => {
      if (!isTouched) return { localId, state: 'unchanged' };
      if (side === 'staged') return { localId, state: 'applied' };
      if (side === 'other') return { localId, state: 'recovery-required', errorCode: 'recovery_required' };
      // A target with its old file is "rolled-back" if it was just restored or the journal has an
      // effect receipt for it. With neither, the exchange never took hold, and it is
      // "not-attempted".
      const wasApplied = isRestored ?? !!record.effectReceipts?.[index];
      return { localId, state: wasApplied ? 'rolled-back' : 'not-attempted' };
    });
    const { mutationRevision } = record;
    const result: PluginConfigMutationResult = { outcome: mutationOutcomeOf(rows), mutationRevision, targets: rows };
    // One open target keeps the whole change open. Nothing is tidied then, so the images remain
    // for a later attempt.
    if (rows.some(({ state }) => state === 'recovery-required')) {
      journal.noteRecovery(record, result);
      return 'still-required';
    }
    // The journal goes first. A crash after it leaves only surplus files, which #forgetSettled
    // clears at a later start. Tidying first could leave an open change without its images.
    journal.resolveRecovery(record, result);
    await this.#tidy(record, targets);
    return 'settled';
  }

  /** Removes the files beside the targets that are one of the two recorded, and then what is kept of them. */
  async #tidy({ recoveryReceipts = [] }: PluginConfigMutationRecord, targets: readonly Target[]): Promise<void> {
    const store = await this.#store();
    for (const { record } of targets) if (record) await this.#ports.publisher?.tidy(record);
    // Removed last, because the stored record is what tells a later start which files beside the
    // target to tidy.
    for (const receipt of recoveryReceipts) if (receipt) await store?.remove(receipt);
  }

  /** What a crash left after its change was settled. */
  async #forgetSettled(): Promise<void> {
    const { journal, publisher, hasStore } = this.#ports;
    const store = hasStore() ? await this.#store() : null;
    for (const revision of (await store?.revisions()) ?? []) {
      const record = await store?.read(revision);
      const isNeeded = journal
        .all()
        .some(({ mutationRevision, state }) => mutationRevision === record?.mutationRevision && state !== 'settled');
      // A record that can't be read stays where it is, as nothing shows which change it belongs
      // to.
      if (!record || isNeeded) continue;
      if (record.schemaVersion === 2) await publisher?.tidy(record);
      await store?.remove({ storageRevision: revision });
    }
  }
}
