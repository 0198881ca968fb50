/*
 * Keeps a record for each change, from its reservation through a durable intent to a settled
 * result or a need for recovery. A caller begins, names its staged files, marks the intent,
 * records the effects in order and then settles, or asks for recovery. Each step finds the current
 * row by key and request digest, checks its state and writes a new frozen row through one private
 * method, which also tidies what old or dead changes left. Reads tidy only their own view and
 * write nothing. Once the store fails for good, the journal stays unavailable.
 */
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { isPluginConfigMutationKey } from '#contracts/plugin-api/configuration/apply-many.ts';
import type { PluginConfigMutationLookup } from '#contracts/plugin-api/configuration/inspection.ts';
import type { PluginConfigMutationResult } from '#contracts/plugin-api/configuration/mutation-result.ts';
import { isSha256Digest } from '#contracts/shared/ai-tasks/values.ts';
import { errorCode } from '../../../../filesystem/file-errors.ts';
import type { ApplicationInstances } from '../../../../workspace/instances.ts';
import { PLUGIN_CONFIG_MUTATION_JOURNAL_LIMITS, type PluginConfigMutationJournalLimits } from '../limits.ts';
import {
  isPluginConfigInstallationId,
  isPluginConfigNativeEffectReceipt,
  isPluginConfigNativeRecoveryIntentReceipt,
  type PluginConfigNativeEffectReceipt,
} from '../receipts.ts';
import { removeAnnounced } from '../staged-file.ts';
import {
  isAnnouncedEffect,
  isOpenMutation,
  isPluginConfigMutationRecord,
  isPluginConfigTargetSet,
  isReceiptOf,
  isResultOf,
  PLUGIN_CONFIG_MUTATION_JOURNAL_VERSION,
  type PluginConfigMutationIntent,
  pluginConfigMutationRequestDigest,
  type PluginConfigMutationRecord,
  type PluginConfigMutationState,
  type PluginConfigMutationSubject,
  recoveryBytesFor,
  recoveryResultOf,
} from './record.ts';
import {
  createPluginConfigMutationMemory,
  fitsMutationLimits,
  mutationKey,
  type PluginConfigMutations,
  type PluginConfigMutationStore,
} from './store.ts';

export type { PluginConfigMutationRecord, PluginConfigMutationSubject };

/**
 * "started": go on. "pending": another call prepares or makes it. "replay": it is over, and the record has its result.
 * "conflict": the key stands for other requests.
 */
export type PluginConfigMutationStart =
  | { readonly outcome: 'started' | 'pending' | 'replay'; readonly record: PluginConfigMutationRecord }
  | { readonly outcome: 'conflict' | 'capacity' | 'unavailable' };

export interface PluginConfigMutationJournalOptions {
  /** Without one the journal lives in memory. */
  readonly store?: PluginConfigMutationStore | undefined;
  readonly limits?: PluginConfigMutationJournalLimits | undefined;
  /**
   * In milliseconds, as Date.now gives them, since the retention time is subtracted from it.
   */
  readonly now?: (() => number) | undefined;
  /** Tells which unfinished changes a dead process left. */
  readonly instances: Pick<ApplicationInstances, 'claim' | 'abandoned'>;
  /** The journal can't be read or written. */
  readonly onFailure?: ((error: unknown) => void) | undefined;
}

/**
 * Returning the very object that came in means that there is nothing to write.
 */
type Update = (current: PluginConfigMutationRecord) => PluginConfigMutationRecord;

const UNAVAILABLE = 'config mutation journal is unavailable';

/** What a settled change no longer needs: it is kept only for its result. */
function concluded(record: PluginConfigMutationRecord): PluginConfigMutationRecord {
  // The receipts go too, so a settled record can no longer serve to take a change back.
  const { planDigest: _plan, recoveryReceipts: _receipts, effectReceipts: _effects, ...rest } = record;
  return rest;
}

/** What ends with the work on a change. */
function ended(record: PluginConfigMutationRecord): PluginConfigMutationRecord {
  // Without an instance a record no longer belongs to a process, and without staged paths no later
  // cleanup will look for its files.
  const { instance: _instance, stagedPaths: _stagedPaths, ...rest } = record;
  return rest;
}

/**
 * Every change that plugins make to other tools' configuration: a repeated call gets the first one's result, and what a
 * crash interrupted stays until it is settled. The intent is durable before the first target is touched. All processes
 * of a profile share the file, and each changes only its own rows and those of dead ones.
 */
export class PluginConfigMutationJournal {
  readonly #store: PluginConfigMutationStore;
  readonly #limits: PluginConfigMutationJournalLimits;
  readonly #now: () => number;
  readonly #options: PluginConfigMutationJournalOptions;
  /**
   * The last known records, replaced after a successful read or change. It is what callers see
   * while the store can't be read.
   */
  #last: PluginConfigMutations = [];
  /**
   * Goes from true to false and never back; only a new journal starts afresh.
   */
  #isAvailable = true;

  constructor(options: PluginConfigMutationJournalOptions) {
    const { store = createPluginConfigMutationMemory(), limits = PLUGIN_CONFIG_MUTATION_JOURNAL_LIMITS } = options;
    this.#options = options;
    this.#store = store;
    this.#limits = limits;
    this.#now = options.now ?? Date.now;
    this.adoptAbandoned();
  }

  isAvailable(): boolean {
    return this.#isAvailable;
  }

  /** Takes over what dead processes left. The constructor does, and whoever shows what is to be recovered. */
  adoptAbandoned(): void {
    try {
      const stored = this.#store.read();
      this.#last = this.#tidied(stored, false);
      // Tidying returns the same array when there is nothing to do, so an ordinary start writes
      // nothing. Otherwise a change that decides nothing is enough, because each change tidies the
      // stored records first.
      if (this.#last !== stored) this.#change((records) => records);
    } catch (error) {
      this.#fail(error);
    }
  }

  begin(subject: PluginConfigMutationSubject): PluginConfigMutationStart {
    // A malformed subject throws a TypeError below, while everything that depends on the journal's
    // state comes back as an outcome.
    if (!this.#isAvailable) return { outcome: 'unavailable' };
    const { installationId, idempotencyKey, packageDigest, catalogueDigest, targetIds } = subject;
    if (!isPluginConfigMutationKey(idempotencyKey)) throw new TypeError('config mutation key is invalid');
    if (!isPluginConfigInstallationId(installationId)) throw new TypeError('config mutation installation is invalid');
    if (!isSha256Digest(packageDigest) || !isSha256Digest(catalogueDigest)) {
      throw new TypeError('config mutation digest is invalid');
    }
    if (!isPluginConfigTargetSet(targetIds)) throw new TypeError('config mutation target set is invalid');
    // The requests themselves aren't stored. This digest is what later tells a repeated call from
    // another use of the same key.
    const requestDigest = pluginConfigMutationRequestDigest(subject);
    let start: PluginConfigMutationStart = { outcome: 'unavailable' };
    try {
      // The lookup and the reservation happen within one change of the store, so they are decided
      // on the same records.
      this.#change((records) => {
        const record = records.find((other) => mutationKey(other) === mutationKey(subject));
        if (record) {
          const outcome = isOpenMutation(record) ? 'pending' : 'replay';
          // The same key with the same digest gets the first call's record. With another digest it
          // is a conflict, whatever state that record is in.
          start = record.requestDigest === requestDigest ? { outcome, record } : { outcome: 'conflict' };
          return records;
        }
        const reservation = this.#reservation(subject, requestDigest);
        const next = [...records, reservation];
        // The limits are tested with the new reservation included. If it doesn't fit, the old
        // array is returned and no trace of the call is stored.
        const fits = fitsMutationLimits(next, this.#limits);
        start = fits ? { outcome: 'started', record: reservation } : { outcome: 'capacity' };
        return fits ? next : records;
      });
    } catch {
      return { outcome: 'unavailable' };
    }
    return Object.freeze(start);
  }

  /** Names a file before it is made beside a target, so that it goes even if this process dies. */
  noteStaged(record: PluginConfigMutationRecord, stagedPath: string): void {
    this.#update(record, (current) => {
      // Names are taken only before the intent. A later one would belong to a change whose targets
      // may already be touched.
      if (current.state !== 'reservation') throw new Error('config mutation is not current');
      return { ...current, stagedPaths: [...(current.stagedPaths ?? []), stagedPath] };
    });
  }

  /** Must return before the first target is touched. */
  markIntent(record: PluginConfigMutationRecord, intent?: PluginConfigMutationIntent): PluginConfigMutationRecord {
    const receipts = intent?.recoveryReceipts;
    // The receipt at each index must belong to the target at that index, with null for a target
    // that won't be touched. An intent may also be left out altogether.
    const isValid =
      !receipts ||
      (isSha256Digest(intent.planDigest) &&
        receipts.length === record.targetIds.length &&
        receipts.every(
          (receipt, index) =>
            receipt === null ||
            (isPluginConfigNativeRecoveryIntentReceipt(receipt) && isReceiptOf(record, index, receipt)),
        ));
    if (!isValid) throw new TypeError('config mutation recovery intent is invalid');
    // Marking a second time changes nothing: the record that already has an intent is returned
    // with its first receipts.
    return this.#transition(
      record,
      'intent',
      () => intent && { planDigest: intent.planDigest, recoveryReceipts: receipts! },
    );
  }

  /** After each finished change of a target, in their order. */
  recordEffect(
    record: PluginConfigMutationRecord,
    effect: PluginConfigNativeEffectReceipt,
  ): PluginConfigMutationRecord {
    this.#assertAvailable();
    if (!isPluginConfigNativeEffectReceipt(effect)) throw new TypeError('config mutation effect receipt is invalid');
    return this.#update(record, (current) => {
      if (current.state !== 'intent') throw new Error('config mutation intent is not current');
      const receipts = current.recoveryReceipts ?? [];
      // An effect for a target that was never announced gives -1. The loop then doesn't run, and
      // the comparison below refuses it.
      const place = receipts.findIndex((receipt) => receipt?.targetId === effect.targetId);
      const effects = [...(current.effectReceipts ?? [])];
      // Fills the places of untouched targets. With receipts for 'one', none, 'three' and the
      // first effect recorded, 'three' has place 2: a null goes to place 1, and the length is then
      // 2 as well. A place with a receipt can't be skipped.
      while (effects.length < place) {
        if (receipts[effects.length] !== null) throw new TypeError('config mutation effect receipt is out of order');
        effects.push(null);
      }
      // The effect must come exactly next. A repeated one has a place below the length and fails
      // here.
      if (place !== effects.length || !isAnnouncedEffect(current, place, effect)) {
        throw new TypeError('config mutation effect receipt does not match intent');
      }
      return { ...current, effectReceipts: [...effects, effect] };
    });
  }

  settle(record: PluginConfigMutationRecord, result: PluginConfigMutationResult): PluginConfigMutationRecord {
    if (!isResultOf(record, result)) throw new TypeError('config mutation result is invalid');
    // The result is copied, so that later changes to the caller's object don't reach the record.
    return this.#transition(record, 'settled', () => ({ result: structuredClone(result) }));
  }

  /** Without a result, each target that might have been touched needs recovery. */
  requireRecovery(record: PluginConfigMutationRecord, result?: PluginConfigMutationResult): PluginConfigMutationRecord {
    if (result && !isResultOf(record, result)) throw new TypeError('config mutation recovery result is invalid');
    // A result whose outcome is 'applied' settles the record even here, because nothing in it is
    // left to recover.
    return this.#transition(record, 'recovery-required', (current) => ({
      result: structuredClone(result ?? recoveryResultOf(current)),
    }));
  }

  /** The person gives up what was displaced. */
  discardRecovery(record: PluginConfigMutationRecord): PluginConfigMutationRecord {
    // Every target is told as 'not-attempted', including those whose effect had been recorded.
    const targets = record.targetIds.map((localId) => ({ localId, state: 'not-attempted' }) as const);
    const { mutationRevision } = record;
    return this.#endRecovery(record, 'settled', { outcome: 'partial', mutationRevision, targets });
  }

  /** The targets have been repaired, with this result. */
  resolveRecovery(record: PluginConfigMutationRecord, result: PluginConfigMutationResult): PluginConfigMutationRecord {
    if (!isResultOf(record, result)) throw new TypeError('config mutation recovery result is invalid');
    return this.#endRecovery(record, 'settled', result);
  }

  /** Some of the targets have been repaired. */
  noteRecovery(record: PluginConfigMutationRecord, result: PluginConfigMutationResult): PluginConfigMutationRecord {
    // At least one target must still need recovery. When none does, the change is to be ended by
    // resolveRecovery instead.
    if (!isResultOf(record, result) || !result.targets.some(({ state }) => state === 'recovery-required')) {
      throw new TypeError('config mutation recovery progress is invalid');
    }
    return this.#endRecovery(record, 'recovery-required', result);
  }

  /** Frees the key of a plan that nobody confirmed, and removes what was staged for it. */
  abandon(record: PluginConfigMutationRecord): void {
    this.#change((records) => {
      const current = this.#current(records, record);
      // Once there is an intent, targets may have been touched, and forgetting the record would
      // lose the way back.
      if (current?.state !== 'reservation') {
        throw new Error('only a current config mutation reservation can be abandoned');
      }
      // The files go before the row does. If the process dies in between, the row still names them
      // for whoever takes over.
      this.#removeStaged(current);
      return records.filter((other) => other !== current);
    });
  }

  get(installationId: string, idempotencyKey: string): PluginConfigMutationLookup {
    // A malformed key is simply not found here, whereas begin throws for it.
    if (!isPluginConfigMutationKey(idempotencyKey)) return { found: false };
    const key = mutationKey({ installationId, idempotencyKey });
    // Only a record with a result counts as found, so a change that is still being prepared or
    // made looks like an unknown one.
    const result = this.all().find((record) => mutationKey(record) === key)?.result;
    return result ? { found: true, result } : { found: false };
  }

  recoveryForInstallation(installationId: string): PluginConfigMutations {
    if (!isPluginConfigInstallationId(installationId)) throw new TypeError('config recovery installation is invalid');
    return Object.freeze(this.recoveryAll().filter((record) => record.installationId === installationId));
  }

  recoveryAll(): PluginConfigMutations {
    this.#assertAvailable();
    return Object.freeze(this.all().filter(({ state }) => state === 'recovery-required'));
  }

  /** What is known; when the file can't be read, what was known last. */
  all(): PluginConfigMutations {
    try {
      // Tidies the view alone: nothing is written, and files staged by dead processes are left for
      // the next change.
      this.#last = this.#tidied(this.#store.read(), false);
    } catch (error) {
      this.#fail(error);
    }
    // A frozen copy, so that callers can't alter the array that the journal falls back on.
    return Object.freeze([...this.#last]);
  }

  #reservation(subject: PluginConfigMutationSubject, requestDigest: string): PluginConfigMutationRecord {
    // The requests are dropped before the record is built, so their values don't reach the store;
    // their digest stands for them.
    const { requests: _requests, ...stored } = subject;
    const now = this.#now();
    const record: PluginConfigMutationRecord = {
      schemaVersion: PLUGIN_CONFIG_MUTATION_JOURNAL_VERSION,
      ...stored,
      targetIds: [...subject.targetIds],
      requestDigest,
      mutationRevision: mintPluginRefHandle(),
      reservedRecoveryBytes: recoveryBytesFor(subject.targetIds),
      state: 'reservation',
      createdAt: now,
      updatedAt: now,
    };
    // The claim marks the record with this process. Without the mark nobody could tell whether an
    // unfinished change still has someone at work.
    return freezeTree(this.#options.instances.claim(record));
  }

  #current(records: PluginConfigMutations, record: PluginConfigMutationRecord): PluginConfigMutationRecord | undefined {
    // The state isn't compared, so a caller may go on using the record it got from begin though
    // the stored row has moved on since.
    return records.find(
      (other) => mutationKey(other) === mutationKey(record) && other.requestDigest === record.requestDigest,
    );
  }

  #transition(
    record: PluginConfigMutationRecord,
    state: Exclude<PluginConfigMutationState, 'reservation'>,
    change: (current: PluginConfigMutationRecord) => Partial<PluginConfigMutationRecord> | undefined,
  ): PluginConfigMutationRecord {
    this.#assertAvailable();
    return this.#update(record, (current) => {
      // A change that is already over, or an intent that is already marked, is returned as it
      // stands. Late and repeated calls thus can't overwrite a result.
      if (!isOpenMutation(current) || (state === 'intent' && current.state === 'intent')) return current;
      // A reservation can't jump to an end, as the intent must have been stored before anything
      // was done to a target.
      if (state !== 'intent' && current.state !== 'intent') {
        throw new Error('config mutation has no durable intent');
      }
      const next = { ...current, ...change(current), state };
      if (state === 'intent') return next;
      // Without a target that was to be touched there is nothing to recover.
      if (next.result?.outcome === 'applied') return concluded(ended({ ...next, state: 'settled' }));
      // A settled change loses its receipts, but one that needs recovery keeps them, since they
      // are what the repair works from.
      return state === 'settled' ? concluded(ended(next)) : ended(next);
    });
  }

  #endRecovery(
    record: PluginConfigMutationRecord,
    state: 'settled' | 'recovery-required',
    result: PluginConfigMutationResult,
  ): PluginConfigMutationRecord {
    const notCurrent = 'config mutation recovery record is not current';
    return this.#update(
      record,
      (current) => {
        if (current.state !== 'recovery-required') throw new Error(notCurrent);
        const next = { ...current, state, result: structuredClone(result) };
        // The instance and the staged paths were already dropped when recovery became required, so
        // only the receipts are left to remove.
        return state === 'settled' ? concluded(next) : next;
      },
      notCurrent,
    );
  }

  #update(
    record: PluginConfigMutationRecord,
    update: Update,
    notCurrent = 'config mutation is not current',
  ): PluginConfigMutationRecord {
    let updated = record;
    this.#change((records) => {
      const current = this.#current(records, record);
      if (!current) throw new Error(notCurrent);
      // Set before the update runs, so that the stored row is returned even when nothing changes,
      // and not the older one that the caller holds.
      updated = current;
      const next = update(current);
      if (next === current) return records;
      updated = this.#stamped(next);
      // What is written is always read again.
      if (!isPluginConfigMutationRecord(updated)) throw new TypeError('config mutation record is invalid');
      // The row is replaced by reference, which works because it was found in this same array. The
      // order of the records stays.
      return records.map((other) => (other === current ? updated : other));
    });
    return updated;
  }

  #stamped(record: PluginConfigMutationRecord): PluginConfigMutationRecord {
    // The time never runs backwards. With a record updated at 1000 and a clock set back to 900,
    // the new row keeps 1000.
    return freezeTree({ ...record, updatedAt: Math.max(record.updatedAt, this.#now()) });
  }

  /** Forgets old results, and takes over what dead processes left. Looking alone removes no staged file. */
  #tidied(records: PluginConfigMutations, removesStaged: boolean): PluginConfigMutations {
    // The set compares by reference, so the instances must return the very rows they were given.
    // Only unfinished changes are asked about; one that awaits recovery belongs to no process.
    const left = new Set(this.#options.instances.abandoned(records.filter(isOpenMutation)));
    const oldest = this.#now() - this.#limits.retentionMs;
    const kept = records.flatMap((record) => {
      // Age counts from the last update: at 1000 with a retention of 100, a result from 899 goes
      // and one from 900 stays. Records that need recovery have no age limit.
      if (record.state === 'settled' && record.updatedAt < oldest) return [];
      if (!left.has(record)) return [record];
      // A dead process may have touched targets after its intent, so its change needs recovery
      // unless no target was to be touched. The row loses its owner and isn't adopted a second
      // time.
      if (record.state === 'intent') {
        const result = recoveryResultOf(record);
        const state = result.outcome === 'applied' ? 'settled' : 'recovery-required';
        return [this.#stamped({ ...ended(record), state, result })];
      }
      // Nothing but its own process ever knew these names.
      if (removesStaged) this.#removeStaged(record);
      // A dead reservation never reached a target, so it is dropped altogether and its key is free
      // again.
      return [];
    });
    // The same array is returned when no row has changed. Callers compare by reference to see
    // whether there is anything to write.
    return kept.length === records.length && kept.every((record, index) => record === records[index]) ? records : kept;
  }

  #removeStaged({ stagedPaths = [] }: PluginConfigMutationRecord): void {
    // Each file is tried on its own. One that can't be removed is reported, but neither stops the
    // others nor makes the journal unavailable.
    for (const staged of stagedPaths) {
      try {
        removeAnnounced(staged);
      } catch (error) {
        this.#options.onFailure?.(error);
      }
    }
  }

  #change(decide: (records: PluginConfigMutations) => PluginConfigMutations): void {
    let next = this.#last;
    let refusal: { readonly error: unknown } | undefined;
    try {
      this.#store.change((records) => {
        // Tidying comes before the decision, so that old results and dead reservations no longer
        // take up room or hold a key.
        const current = this.#tidied(records, true);
        try {
          next = decide(current);
        } catch (error) {
          // An error of the decision is kept back from the store. The tidied records are still
          // written, and the error is thrown only afterwards.
          refusal = { error };
          next = current;
        }
        return next;
      });
    } catch (error) {
      // What arrives here comes from the store or from tidying, not from the decision. The last
      // known records stay as they were, and the caller hears of the failure too.
      this.#fail(error);
      throw error;
    }
    this.#last = next;
    // The caller's own mistake says nothing about the journal.
    if (refusal) throw refusal.error;
  }

  #assertAvailable(): void {
    if (!this.#isAvailable) throw new Error(UNAVAILABLE);
  }

  #fail(error: unknown): void {
    // Another process only holds the file for longer than usual.
    if (errorCode(error) === 'EBUSY') return;
    // Only the first failure is reported. A caller that catches an error already handled by a
    // change may therefore pass it on here again without a second report.
    if (this.#isAvailable) this.#options.onFailure?.(error);
    this.#isAvailable = false;
  }
}
