/*
 * Keeps the open storage transactions in memory and decides when one may begin, when its work may
 * be published and when it is over. A begin first rolls forward what an earlier commit still owes,
 * then matches the caller's revision against the present data and keeps the fingerprint of that
 * data. A commit takes the fingerprint again while it holds the namespace, and hands the staged
 * work to the publisher only if nothing changed. Draining a plugin sets a fence that stops begins
 * and commits until the same operation releases it. Deadline, abort, a dropped page and a drain
 * all end a transaction through `#finish`.
 */
import { isPluginId } from '#contracts/plugin-api/contracts/identity.ts';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import {
  PLUGIN_STORAGE_TX_LIMITS as LIMITS,
  pluginStorageTxError,
  type PluginStorageCommit,
} from '#contracts/plugin-api/storage/transactions.ts';
import type { PluginQuiesceNotice } from '#contracts/plugin-api/updates/quiesce.ts';
import type { CancelTimer } from '#core/shared/lifecycle/clock.ts';
import { PluginStorageArgumentError, type PluginStorageOwner, type PluginStoragePorts } from './contract.ts';
import { journalText } from './journal-record.ts';
import { assertPublishable, digestOf, tallyNamespace, type NamespaceTally } from './namespace.ts';
import { byLocation, PluginStoragePublisher } from './publisher.ts';
import { PluginStorageTransaction, type TransactionBase } from './transaction.ts';

/**
 * The fingerprint describes the data and stays inside; the revision is the minted handle that
 * callers get for it.
 */
interface Observation {
  readonly fingerprint: string;
  readonly revision: string;
}

function conflict(text = 'the private data changed since that revision was read; read it again and decide again') {
  return pluginStorageTxError('private_data_revision_conflict', text);
}

/**
 * The open storage transactions of all plugins. They lock nothing: of two that began on one revision only the first
 * to commit succeeds. Every operation runs within one turn, so no request sees half a commit.
 */
export class PluginStorageTransactions {
  /** Told once a transaction is owed in full. */
  onCommitPoint: ((pluginId: string) => void) | undefined;
  readonly #ports: PluginStoragePorts;
  readonly #publisher: PluginStoragePublisher;
  readonly #open = new Map<string, { readonly transaction: PluginStorageTransaction; readonly timer: CancelTimer }>();
  /** Plugin id to the operation that drains it. */
  readonly #fenced = new Map<string, string>();
  /**
   * The last observation for each pair of plugin and project. It is what lets unchanged data keep
   * its revision.
   */
  readonly #observed = new Map<string, Observation>();

  constructor(ports: PluginStoragePorts) {
    this.#ports = ports;
    this.#publisher = new PluginStoragePublisher(ports);
  }

  /** Stays the same exactly as long as the plugin's files, settings and secrets do, and never outlives the process. */
  revision(pluginId: string): string {
    return this.#observe(pluginId, this.#ports.activeFolder()).revision;
  }

  begin({ pluginId, senderId }: PluginStorageOwner, expectedDataRevision: string): string {
    const { activeFolder, namespaceDir, clock } = this.#ports;
    const busy = (text: string): Error => pluginStorageTxError('storage_transaction_busy', text);
    // Also checks the plugin id, before a directory is derived from it.
    this.#assertNotFenced(pluginId);
    if (this.#open.size >= LIMITS.perApplication) throw busy('the application has as many open transactions as it may');
    if (this.count(pluginId) >= LIMITS.perInstallation) {
      throw busy('this installation already has as many open transactions as it may, across every window');
    }
    // Read once, so that recovery, fingerprint and root all concern the same project even if the
    // active folder changes later.
    const folder = activeFolder();
    // Must come before the observation. Otherwise the revision would describe data that a pending
    // journal is about to change.
    this.#publisher.recoverPlugin(pluginId, folder);
    const { revision, fingerprint: baseFingerprint } = this.#observe(pluginId, folder);
    // Only the latest revision for this plugin and project passes, so a caller has to ask for it
    // before its first begin.
    if (revision !== expectedDataRevision) throw conflict();
    const txId = mintPluginRefHandle();
    const root = namespaceDir(pluginId, folder);
    const transaction = new PluginStorageTransaction({ pluginId, senderId, folder, root, baseFingerprint });
    // The deadline runs from the begin and is not extended by use.
    const timer = clock.after(LIMITS.deadlineMs, () => this.#finish(txId), { background: true });
    this.#open.set(txId, { transaction, timer });
    return txId;
  }

  /** To read and stage files. Don't keep it: it may end at any time. */
  live(owner: PluginStorageOwner, txId: string): PluginStorageTransaction {
    const transaction = this.#find(owner, txId);
    if (!transaction) throw pluginStorageTxError('invalid_storage_tx_ref', 'that transaction is not open');
    return transaction;
  }

  /** The transaction ends with either outcome. `assertCurrent` is the last thing asked before the commit point. */
  commit(owner: PluginStorageOwner, txId: string, assertCurrent: () => void): PluginStorageCommit {
    this.#assertNotFenced(owner.pluginId);
    // The getters copy the staged maps into lists, so the work is still at hand once the
    // transaction is closed below.
    const { base, publication, secretChanges } = this.live(owner, txId);
    const { pluginId, folder, ops, settings, secrets } = publication;
    // Closed before the steps that may fail, so a refused commit cannot be tried again under the
    // same id.
    this.#finish(txId);
    // Made before the namespace is held, so a publication that gives no journal text is refused
    // without taking it.
    const text = journalText(publication);
    this.#publisher.withNamespace(pluginId, folder, () => {
      // Counted again under the hold, since nothing was locked between begin and commit. The same
      // tally serves the check of the paths, so both judge one state.
      const tally = tallyNamespace(base.root);
      if (this.#fingerprintOf(pluginId, folder, tally) !== base.baseFingerprint) throw conflict();
      assertPublishable(base.root, tally, ops);
      this.#ports.settings.assertWritable(pluginId, settings, folder);
      this.#publisher.holdSecrets(secretChanges, (hold) => {
        for (const { location, key, expected } of secretChanges) {
          const blob = hold.storedBlob(location, key);
          // Null stands for an absent secret on both sides. With `expected` null, a blob stored
          // since then has a digest, differs and gives a conflict. This also covers changes that
          // carry no blob to publish.
          if ((blob === undefined ? null : digestOf(blob)) === expected) continue;
          throw conflict('a staged secret changed since it was planned; read it again and decide again');
        }
        // Every location is checked before the first write, so that a store that refuses cannot
        // leave the commit half done.
        for (const { location, entries } of byLocation(secrets)) hold.assertWritable(location, entries);
        assertCurrent();
        // An empty commit has passed all checks by now and may have met a conflict, but it writes
        // no journal and reports no commit point.
        if (ops.length + settings.length + secrets.length === 0) return;
        this.#publisher.publish(publication, text, hold, () => this.onCommitPoint?.(pluginId));
      });
    });
    // Counts what was published: a secret change without a blob is not among the secrets.
    return { files: ops.length, settings: settings.length, secrets: secrets.length };
  }

  abort(owner: PluginStorageOwner, txId: string): void {
    // An unknown id, or one of another owner, is passed over in silence.
    if (this.#find(owner, txId)) this.#finish(txId);
  }

  /** Ends what a page began, for one plugin or for all. */
  dropSender(senderId: number, pluginId?: string): void {
    // Without a plugin id the base is compared with its own, which holds for every plugin of that
    // page.
    this.#finishAll((base) => base.senderId === senderId && base.pluginId === (pluginId ?? base.pluginId));
  }

  count(pluginId: string): number {
    return [...this.#open.values()].filter(({ transaction }) => transaction.base.pluginId === pluginId).length;
  }

  quiesce({ opId, phase, order }: PluginQuiesceNotice): void {
    if (phase === 'released') {
      // Goes by the operation and not by `order`, so a release lifts all fences of that operation
      // and none of another.
      for (const [pluginId, fence] of this.#fenced) if (fence === opId) this.#fenced.delete(pluginId);
    }
    for (const pluginId of phase === 'draining' ? order : []) {
      // The fence goes up before the open transactions end, so none can begin or commit from here
      // on. A later drain by another operation takes the fence over, and then only that one can
      // release it.
      this.#fenced.set(pluginId, opId);
      this.#finishAll((base) => base.pluginId === pluginId);
      // A later replay would land on migrated data, or bring back what a removal took.
      this.recoverAll(pluginId);
    }
  }

  /** Answers how many journals it rolled forward. A failure is reported, and leaves the rest to the next begins. */
  recoverAll(onlyPluginId?: string): number {
    try {
      return this.#publisher.recoverAll(onlyPluginId);
    } catch (error) {
      this.#ports.report(`plugin storage journal recovery failed: ${String(error)}`);
      return 0;
    }
  }

  #observe(pluginId: string, folder: string | null): Observation {
    if (!isPluginId(pluginId)) throw new PluginStorageArgumentError('not a plugin id');
    const { namespaceDir, projectKey } = this.#ports;
    const fingerprint = this.#fingerprintOf(pluginId, folder, tallyNamespace(namespaceDir(pluginId, folder)));
    // The project is part of the key, so one plugin has separate revisions in two projects.
    const slot = `${pluginId}\0${projectKey(folder)}`;
    const last = this.#observed.get(slot);
    // Only the last fingerprint is remembered. Data seen as A, then B, then A again gets three
    // different revisions, so a caller with the first one is refused although the content matches.
    const observation = last?.fingerprint === fingerprint ? last : { fingerprint, revision: mintPluginRefHandle() };
    this.#observed.set(slot, observation);
    return observation;
  }

  /**
   * Begin and commit compare this string, so both must build it here, from the same three digests
   * in the same order. A change to the files, the settings or the secrets is enough to make it
   * differ.
   */
  #fingerprintOf(pluginId: string, folder: string | null, tally: NamespaceTally): string {
    const { settingsDigest, secretsDigest } = this.#ports;
    return [tally.digest, settingsDigest(pluginId, folder), secretsDigest(pluginId, folder)].join(' ');
  }

  #assertNotFenced(pluginId: string): void {
    if (!isPluginId(pluginId)) throw new PluginStorageArgumentError('not a plugin id');
    if (this.#fenced.has(pluginId))
      throw pluginStorageTxError('storage_update_barrier', 'the package is being changed');
  }

  #find({ pluginId, senderId }: PluginStorageOwner, txId: string): PluginStorageTransaction | undefined {
    const transaction = this.#open.get(txId)?.transaction;
    // Both the plugin and the page must match. A caller cannot tell a transaction of another owner
    // from one that does not exist.
    return transaction?.base.pluginId === pluginId && transaction.base.senderId === senderId ? transaction : undefined;
  }

  #finishAll(matches: (base: TransactionBase) => boolean): void {
    // A map allows entries to be deleted while it is walked, so finishing inside the loop skips
    // none.
    for (const [txId, { transaction }] of this.#open) if (matches(transaction.base)) this.#finish(txId);
  }

  /**
   * Does nothing for an id that is already gone. The deadline ends here as well, and then cancels
   * a timer that has fired.
   */
  #finish(txId: string): void {
    this.#open.get(txId)?.timer();
    this.#open.delete(txId);
  }
}
