/*
 * Binds a request's file fields to leases on sources and staging files for targets, passes
 * numbered pieces of bytes between them and the sidecar, and settles each binding with one
 * outcome. `settle` is where every path ends: a job's answer, a fault in the bytes, a commit, an
 * abandoned call or a closed generation. The map of live bindings is the shared truth, and an id
 * that is missing there has ended or never was. The journal mirrors the open bindings, so a later
 * process can remove the staging files of one that died.
 */
import { renameSync, rmSync } from 'node:fs';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { SidecarResponse } from '#contracts/plugin-api/sidecars/answers.ts';
import {
  PLUGIN_SIDECAR_TRANSFER_LIMITS as LIMITS,
  PLUGIN_SIDECAR_TRANSFER_TERMINAL_STATUSES as TERMINAL_STATUSES,
  pluginSidecarTransferJobOf,
  type PluginSidecarTransferJob,
  type PluginSidecarTransferOutcome,
  type PluginSidecarTransferWireSlots,
} from '#contracts/plugin-api/workers/sidecar-transfer.ts';
import type { ApplicationInstances } from '../../../workspace/instances.ts';
import { transferTargetIdentity } from '../../resources/targets/identity.ts';
import { sidecarEnvelopeOf, withoutCreditUrls } from './answers.ts';
import { enableSinkCredits, readSourceCredit, sinkCredit, sinkSeal, type FailBinding } from './bytes/byte-lanes.ts';
import { PluginTransferCreditCursor, type TransferCreditAnswer } from './bytes/credit-cursor.ts';
import { openBoundTransferSources } from './bytes/source-lease.ts';
import type {
  TransferBinding,
  TransferDurability,
  TransferFileSystem,
  TransferQuotaClass,
  TransferReceipt,
  TransferResolver,
  TransferSeal,
  TransferSettlement,
  TransferSlot,
} from './contract.ts';
import { PluginTransferError, transferFault } from './errors.ts';
import { type OpenTransferIntent, PluginTransferJournal, type TransferJournalDocument } from './journal.ts';
import { fillTransferPayload } from './payload.ts';
import { resolveTransferSlot } from './resolver.ts';
import { hasTransferBindingCapacity, settleTransferBinding } from './settlement.ts';
import { MAX_TOLD_URLS } from './limits.ts';
import { isStagingPath, mintTransferId } from './staging-path.ts';

const HOST_FILE_SYSTEM: TransferFileSystem = {
  rename: renameSync,
  // A missing file counts as removed, so a binding that ends before it has written anything still
  // cleans up, and a cleanup can be repeated.
  remove: (path) => rmSync(path, { force: true }),
};

export interface TransferBrokerOptions {
  readonly journalPath: string;
  readonly instances: Pick<ApplicationInstances, 'claim' | 'abandoned'>;
  readonly fs?: TransferFileSystem;
  /** They can only lower the limits. */
  readonly limits?: { readonly perPackage?: number; readonly application?: number };
  readonly mintId?: () => string;
  /**
   * Called when the binding is already gone but its receipt is not kept yet, so `receipt` still
   * answers undefined inside it; `reasonOf` already answers.
   */
  readonly onSettled?: (bindingId: string) => void;
}

export interface TransferBindingRequest {
  readonly generation: string;
  readonly pluginId: string;
  readonly slots: PluginSidecarTransferWireSlots;
  readonly resolver: TransferResolver;
  /**
   * Without it the binding is 'legacy': its first credit arms a source, and its job's final status
   * settles it. A 'declared' upload must be armed by `enableSourceCredits`, and a 'declared'
   * download waits for `commitDeclaredDownload`.
   */
  readonly quotaClass?: TransferQuotaClass;
  readonly maxBytes?: number;
}

export interface TransferBindingHandle {
  readonly id: string;
  readonly slots: readonly TransferSlot[];
  /** Of all bound sources. */
  readonly sourceBytes: number;
  /** The request's body with a credit URL for each field. */
  fill(body: unknown, urls: Readonly<Record<string, string>>): string;
  /** Throws when a bound file is no longer what it was. */
  verify(): void;
}

/** The one owner of the files that sidecars read and write. Every binding ends once, and leaves a receipt. */
export class PluginTransferBroker {
  readonly #journal: PluginTransferJournal;
  readonly #fs: TransferFileSystem;
  readonly #limits: { readonly perPackage: number; readonly application: number };
  readonly #mintId: () => string;
  readonly #onSettled: (bindingId: string) => void;
  /**
   * Live bindings only; `settle` is the one place that removes them.
   */
  readonly #bindings = new Map<string, TransferBinding>();
  /**
   * In order of insertion, so that the oldest can be dropped first.
   */
  readonly #receipts = new Map<string, TransferReceipt>();
  /** Why a request for bytes has ended a binding, as long as its receipt is kept. */
  readonly #reasons = new Map<string, unknown>();
  /** Not in the journal yet. */
  #unwritten: TransferReceipt[] = [];
  /** Ended bindings whose staging files are still there. */
  readonly #pendingCleanups = new Map<string, OpenTransferIntent>();
  /**
   * From generation and job id to binding id.
   */
  readonly #jobs = new Map<string, string>();
  /**
   * From the key of an exclusive slot to the binding that holds it.
   */
  readonly #reserved = new Map<string, string>();
  /**
   * The credit URLs handed out in each generation. They outlive their bindings, because a sidecar
   * may still repeat a URL after the transfer has ended.
   */
  readonly #told = new Map<string, Set<string>>();
  readonly #fail: FailBinding = (bindingId, reason) => {
    console.warn(`[plugins] transfer ${bindingId} was ended: ${reason instanceof Error ? reason.message : 'refused'}`);
    // Must come before `settle`, which removes the binding. A reason is dropped together with its
    // receipt, so one is stored only for a binding that is about to get a receipt.
    if (this.#bindings.has(bindingId)) this.#reasons.set(bindingId, reason);
    this.settle(bindingId, 'failed');
  };

  constructor(options: TransferBrokerOptions) {
    // A limit left out becomes Infinity, and the minimum below then picks the built-in one.
    const { perPackage = Infinity, application = Infinity } = options.limits ?? {};
    this.#journal = new PluginTransferJournal(options.journalPath, options.instances);
    this.#fs = options.fs ?? HOST_FILE_SYSTEM;
    this.#limits = {
      perPackage: Math.min(perPackage, LIMITS.perPackage),
      application: Math.min(application, LIMITS.application),
    };
    this.#mintId = options.mintId ?? mintTransferId;
    this.#onSettled = options.onSettled ?? (() => {});
  }

  /** Removes what dead processes left, and answers the receipts of their transfers. */
  recover(): readonly TransferReceipt[] {
    let left: readonly OpenTransferIntent[];
    try {
      left = this.#journal.takeAbandoned();
    } catch (error) {
      console.error('[plugins] the journal of transfers could not be read for recovery:', error);
      return [];
    }
    // Loaded before the loop, so that a transfer which had ended and only left files behind keeps
    // its outcome and is not reported as interrupted.
    for (const receipt of this.#journal.read().receipts) this.#receipts.set(receipt.bindingId, receipt);
    this.#pendingCleanups.clear();
    const interrupted: TransferReceipt[] = [];
    for (const intent of left) {
      const { bindingId } = intent;
      // What can't be removed stays listed as open when the journal is written below, so its
      // staging paths are not forgotten. It gets no receipt here.
      if (!this.#removeStaging(intent.staging)) this.#pendingCleanups.set(bindingId, intent);
      else if (!this.#receipts.has(bindingId)) {
        interrupted.push(this.#keep({ bindingId, outcome: 'interrupted', bytes: 0 }));
      }
    }
    this.persist();
    return interrupted;
  }

  /**
   * Nothing is entered in the broker's maps until the capacity, the slots, the exclusive keys and
   * the sources have all passed, so a refused request leaves no reservation behind.
   */
  bind(request: TransferBindingRequest): TransferBindingHandle {
    const { generation, pluginId, resolver, quotaClass = 'legacy', maxBytes } = request;
    const { perPackage, application } = this.#limits;
    const live = [...this.#bindings.values()];
    if (!hasTransferBindingCapacity(live, pluginId, quotaClass === 'declared', perPackage, application)) {
      throw new PluginTransferError('capacity', 'too many transfers are bound');
    }
    // Minted before the slots are resolved, because the id is part of what a slot is resolved
    // from.
    const id = this.#mintId();
    const slots = Object.entries(request.slots).map(([field, slot]) => resolveTransferSlot(id, field, slot, resolver));
    const exclusive = slots.filter((slot) => slot.exclusive);
    for (const [index, { key, direction }] of exclusive.entries()) {
      // A key must be free among the live bindings and also occur once in this request. For keys
      // [k, k] the second entry finds itself at index 0, not 1, and is refused.
      if (!this.#reserved.has(key) && exclusive.findIndex((other) => other.key === key) === index) continue;
      throw direction === 'read'
        ? new PluginTransferError('spent', 'that source is already being read')
        : new PluginTransferError('targetUnknown', 'that save target is already being written');
    }
    const binding: TransferBinding = {
      id,
      generation,
      pluginId,
      slots,
      resolver,
      quotaClass,
      maxBytes,
      sourceLeases: openBoundTransferSources(slots, maxBytes),
      sourceCredits: new Map(),
      sinkCredits: new Map(),
      loaded: 0,
      state: 'reserved',
    };
    this.#bindings.set(id, binding);
    for (const { key } of exclusive) this.#reserved.set(key, id);
    // All bindings of a generation share one set, so an answer to one call is also cleared of URLs
    // that another call carried.
    const told = this.#told.get(generation) ?? new Set();
    this.#told.set(generation, told);
    // Before the first staging file can be.
    this.persist();
    return {
      id,
      slots,
      sourceBytes: binding.sourceLeases.values().reduce((sum, { bytes }) => sum + bytes, 0),
      fill(body, urls) {
        const filled = fillTransferPayload(binding, body, urls, told);
        // A set iterates in order of insertion, so the oldest URLs go first and the loop stops
        // once the size fits.
        for (const oldest of told) {
          if (told.size <= MAX_TOLD_URLS) break;
          told.delete(oldest);
        }
        return filled;
      },
      verify: () => this.#verify(binding),
    };
  }

  /** Ties the binding to the sidecar's job, once, so that no answer ends another transfer's files. */
  adopt(bindingId: string, jobId: string): void {
    const binding = this.#bindings.get(bindingId);
    if (!binding) throw new PluginTransferError('closed', 'that binding has ended');
    // Both conditions hold together from the first adoption on, so a second job can't take over a
    // running transfer.
    if (binding.state !== 'reserved' || binding.jobId !== undefined) {
      throw new PluginTransferError('started', 'that binding has already started');
    }
    // Job ids are compared only within a generation. The separator keeps 'a' with 'bc' apart from
    // 'ab' with 'c'.
    const key = `${binding.generation}\0${jobId}`;
    if (this.#jobs.has(key)) throw new PluginTransferError('started', 'that job belongs to another binding');
    // Changed only after every check, so a refused adoption leaves the binding and the map as they
    // were.
    binding.state = 'started';
    binding.jobId = jobId;
    this.#jobs.set(key, bindingId);
  }

  /** For the answer of the very call that carried the binding. Answers what the window may see of it. */
  started(bindingId: string, response: Pick<SidecarResponse, 'ok' | 'body'>): string {
    const binding = this.#bindings.get(bindingId);
    const redacted = this.#redacted(binding?.generation ?? '', response.body);
    if (!binding) return redacted;
    const envelope = response.ok ? sidecarEnvelopeOf(response.body) : null;
    const job = pluginSidecarTransferJobOf(envelope);
    // The order decides the outcome. A refused call or an envelope without `ok: true` fails; a
    // good answer without a job, such as `{"ok":true,"value":null}`, completes at once; only a job
    // keeps the binding open.
    if (envelope?.['ok'] !== true) this.settle(bindingId, 'failed');
    else if (!job) this.settle(bindingId, 'completed');
    else {
      try {
        this.adopt(bindingId, job.id);
      } catch (error) {
        // The sidecar named a job that this binding can't have. Only this binding ends; the one
        // that owns the job goes on.
        this.settle(bindingId, 'failed');
        throw error;
      }
      // The first answer may already carry a final status, and then no later one needs to come.
      this.#observeJob(binding, job);
    }
    return redacted;
  }

  /** For every other answer of a sidecar. */
  observe(generation: string, body: string): string {
    // Without a credit URL in this generation there is nothing to hide, and the job in the answer
    // is not looked at either.
    if (!this.#told.get(generation)?.size) return body;
    const job = pluginSidecarTransferJobOf(sidecarEnvelopeOf(body));
    const binding = job && this.#bindings.get(this.#jobs.get(`${generation}\0${job.id}`) ?? '');
    if (binding) this.#observeJob(binding, job);
    return this.#redacted(generation, body);
  }

  enableSourceCredits(bindingId: string, field: string): void {
    const binding = this.#bindings.get(bindingId);
    if (!binding) throw new PluginTransferError('closed', 'that binding has ended');
    const lease = binding.sourceLeases.get(field);
    if (!lease) throw new PluginTransferError('invalid', 'not an upload byte slot');
    // The file may have changed between binding and arming, so it is checked before any byte can
    // go out.
    if (!lease.verify()) {
      this.settle(bindingId, 'failed');
      throw new PluginTransferError('sourceChanged', 'the source changed');
    }
    // A second call keeps the existing cursor, since a new one would lose the position already
    // reached.
    if (!binding.sourceCredits.has(field)) binding.sourceCredits.set(field, new PluginTransferCreditCursor(lease));
  }

  /** The first credit of a plain call arms its slot; a declared upload waits for its job. */
  sourceCredit(bindingId: string, field: string, sequence: number, credit: number): TransferCreditAnswer {
    const binding = this.#bindings.get(bindingId);
    if (binding?.quotaClass === 'legacy' && !binding.sourceCredits.has(field)) {
      this.enableSourceCredits(bindingId, field);
    }
    // The byte lane ends the binding through this callback, so a fault in one field ends the
    // transfer for all fields.
    const fail = (reason: unknown): void => this.#fail(bindingId, reason);
    return readSourceCredit(binding?.sourceCredits.get(field), sequence, credit, fail);
  }

  isSourceArmed(bindingId: string, field: string): boolean {
    const binding = this.#bindings.get(bindingId);
    // Also true for an id that is not bound, so it tells nothing about whether the transfer still
    // lives.
    return binding?.quotaClass !== 'declared' || binding.sourceCredits.has(field);
  }

  sinkCredit(bindingId: string, field: string, sequence: number, chunk: Uint8Array): number {
    // Answers the total taken so far, not the size of this piece: 'ne' and then 'w' give 2 and 3.
    return sinkCredit(this.#withSink(bindingId, field), bindingId, this.#fail, field, sequence, chunk);
  }

  sinkSeal(bindingId: string, field: string, sequence: number, bytes: number, digest: string): TransferSeal {
    // The seal takes the next sequence number after the pieces: pieces 0 and 1 are followed by a
    // seal with 2.
    return sinkSeal(this.#withSink(bindingId, field), bindingId, this.#fail, field, sequence, bytes, digest);
  }

  /** Only once the sidecar's job, its result and the known length have been checked. */
  commitDeclaredDownload(
    bindingId: string,
    field: string,
    knownTotal: number | undefined,
    durability: TransferDurability,
  ): { readonly bytes: number; readonly location: PluginRef; readonly achievedDurability: TransferDurability } {
    const binding = this.#bindings.get(bindingId);
    const seal = binding?.sinkCredits.get(field)?.verifiedSeal();
    // Refused without settling, so the binding stays open and its owner must still end it.
    if (binding?.quotaClass !== 'declared' || !seal) throw transferFault('transfer_protocol_error');
    // An unknown total skips the comparison. If 4 bytes were announced and 3 are sealed, the
    // binding fails and its staging file is removed.
    if (knownTotal !== undefined && knownTotal !== seal.bytes) {
      this.settle(bindingId, 'failed');
      throw transferFault('transfer_length_mismatch');
    }
    const settled = this.settle(bindingId, 'completed', durability);
    // `settle` can answer another outcome than the one asked for, and a download without a
    // location has not reached its place.
    if (settled?.outcome !== 'completed' || !settled.location) throw transferFault('transfer_target_changed');
    return { bytes: seal.bytes, location: settled.location, achievedDurability: settled.achieved ?? durability };
  }

  /** Ends the binding. A second call answers the first one's receipt. */
  settle(
    bindingId: string,
    requested: PluginSidecarTransferOutcome,
    durability: TransferDurability = 'atomic',
  ): TransferSettlement | undefined {
    const binding = this.#bindings.get(bindingId);
    if (!binding) return this.#receipts.get(bindingId);
    // Comes first, while the cursors and leases are still open. It decides the real outcome, which
    // can be 'failed' although 'completed' was requested.
    const publication = settleTransferBinding(binding, requested, this.#fs, durability);
    const { outcome, bytes, digest, location, achievedDurability: achieved } = publication;
    // Removed before the callback runs, so a nested call for the same id can't end the binding
    // twice.
    this.#bindings.delete(bindingId);
    this.#onSettled(bindingId);
    for (const held of [binding.sourceCredits, binding.sinkCredits, binding.sourceLeases]) {
      for (const each of held.values()) each.close();
    }
    // The job id and the exclusive keys become free here, and another binding may take them from
    // now on.
    if (binding.jobId !== undefined) this.#jobs.delete(`${binding.generation}\0${binding.jobId}`);
    for (const [key, holder] of this.#reserved) if (holder === bindingId) this.#reserved.delete(key);
    const intent = intentOf(binding);
    // Staging files are removed after every outcome but 'completed'. If that fails, the intent
    // stays in the journal, although the binding has its receipt.
    if (outcome !== 'completed' && !this.#removeStaging(intent.staging)) this.#pendingCleanups.set(bindingId, intent);
    const receipt = this.#keep({ bindingId, outcome, bytes, ...(digest !== undefined && { digest }) });
    this.persist();
    // Only the call that ends the binding learns the location. The stored receipt lacks it, so a
    // repeated call does not answer it.
    return location ? { ...receipt, location, ...(achieved && { achieved }) } : receipt;
  }

  /** Ends a binding that will not complete. */
  abandon(bindingId: string): void {
    if (this.#bindings.has(bindingId)) this.settle(bindingId, 'cancelled');
  }

  knows(generation: string): boolean {
    // True from the first binding of a generation until it is closed, even when no transfer is
    // live.
    return this.#told.has(generation);
  }

  /** The sidecar's process has ended. */
  closeGeneration(generation: string): void {
    // `settle` deletes from this map during the loop, which a Map's iterator allows without
    // skipping an entry.
    for (const binding of this.#bindings.values()) {
      if (binding.generation === generation) this.settle(binding.id, 'interrupted');
    }
    this.#told.delete(generation);
  }

  receipt(bindingId: string): TransferReceipt | undefined {
    // Undefined while the transfer is live, and again once newer receipts have pushed this one
    // out.
    return this.#receipts.get(bindingId);
  }

  /** The fault that ended the binding, when it was one of its bytes. */
  reasonOf(bindingId: string): unknown {
    return this.#reasons.get(bindingId);
  }

  /** What the host itself has handed out. */
  sourceProgress(bindingId: string, field: string): number {
    // Zero for a slot that is not armed and also once the binding has ended, so the last figure
    // must be taken before that.
    return this.#bindings.get(bindingId)?.sourceCredits.get(field)?.transferredBytes() ?? 0;
  }

  /** What the host itself has written. */
  sinkProgress(bindingId: string, field: string): number {
    return this.#bindings.get(bindingId)?.sinkCredits.get(field)?.transferredBytes() ?? 0;
  }

  readJournal(): TransferJournalDocument {
    return this.#journal.read();
  }

  /** False when it could not be written. The next write then carries all that this one would have. */
  persist(): boolean {
    try {
      // The whole list of open transfers is built anew each time: the live ones and the ended ones
      // whose files remain.
      const open = [...this.#pendingCleanups.values(), ...Array.from(this.#bindings.values(), intentOf)];
      this.#journal.write(open, this.#unwritten);
      // Reached only when the write did not throw, so after a failure the receipts wait for the
      // next one.
      this.#unwritten = [];
      return true;
    } catch (error) {
      console.error('[plugins] the journal of transfers could not be written:', error);
      return false;
    }
  }

  #keep(receipt: TransferReceipt): TransferReceipt {
    // The map, the journal's queue and the callers all hold this one object, so it must not
    // change.
    const kept = Object.freeze(receipt);
    this.#receipts.set(kept.bindingId, kept);
    // While writes keep failing the queue holds only the newest receipts, up to the same limit as
    // the map.
    this.#unwritten = [...this.#unwritten, kept].slice(-LIMITS.receipts);
    // Starts at the oldest entry, and stops as soon as the size fits. One receipt over the limit
    // drops exactly one, with its reason.
    for (const oldest of this.#receipts.keys()) {
      if (this.#receipts.size <= LIMITS.receipts) break;
      this.#receipts.delete(oldest);
      this.#reasons.delete(oldest);
    }
    return kept;
  }

  /** Whether nothing is left. A path that no transfer has made is never touched. */
  #removeStaging(staging: readonly string[]): boolean {
    // One path that fails does not stop the others from being removed. A foreign path also counts
    // as left over, which keeps its entry in the journal.
    let isClean = true;
    for (const path of staging) {
      try {
        if (isStagingPath(path)) this.#fs.remove(path);
        else isClean = false;
      } catch {
        isClean = false;
      }
    }
    return isClean;
  }

  #withSink(bindingId: string, field: string): TransferBinding | undefined {
    const binding = this.#bindings.get(bindingId);
    // The first piece or the seal sets the slot up. An ended binding is passed on as undefined,
    // and the byte lane refuses it as closed.
    if (binding && !binding.sinkCredits.has(field)) enableSinkCredits(binding, bindingId, this.#fail, field);
    return binding;
  }

  #verify({ id, slots, sourceLeases, resolver }: TransferBinding): void {
    // This check only throws and settles nothing, so ending the binding is left to the caller.
    if (!this.#bindings.has(id)) throw new PluginTransferError('closed', 'that binding has ended');
    for (const slot of slots) {
      if (slot.direction === 'read') {
        // A source without a lease is treated as one that changed.
        if (sourceLeases.get(slot.field)?.verify()) continue;
        throw new PluginTransferError('sourceChanged', 'the source changed');
      }
      const { destination, targetIdentity } = slot;
      // Permission is asked for again, and it must give the very same path. The identity is then
      // compared with the one taken when the slot was resolved.
      const path = resolver.authorizeWrite(destination);
      if (path !== destination || transferTargetIdentity(destination) !== targetIdentity) {
        throw new PluginTransferError('targetChanged', 'that destination changed');
      }
    }
  }

  #observeJob(binding: TransferBinding, { status, loaded }: PluginSidecarTransferJob): void {
    // Progress never goes back: a report of 3 after one of 5 leaves 5.
    binding.loaded = Math.max(binding.loaded, loaded);
    // The status comes from the sidecar. Looking at own keys only keeps a word such as
    // 'constructor' from finding an inherited member.
    const outcome = Object.hasOwn(TERMINAL_STATUSES, status) ? TERMINAL_STATUSES[status] : undefined;
    // For a declared binding that writes, no final status settles it, not even a failed one. Its
    // owner must commit it or end it.
    const isCommitted =
      binding.quotaClass === 'declared' && binding.slots.some(({ direction }) => direction === 'write');
    if (outcome && !isCommitted) this.settle(binding.id, outcome);
  }

  #redacted(generation: string, body: string): string {
    return withoutCreditUrls(body, this.#told.get(generation) ?? []);
  }
}

function intentOf({ id: bindingId, pluginId, slots }: TransferBinding): OpenTransferIntent {
  // Only write slots have a file to clean up. An upload gives an empty list, which counts as
  // removed, so after a crash it gets its 'interrupted' receipt at once.
  const staging = slots.filter(({ direction }) => direction === 'write').map(({ hostPath }) => hostPath);
  return { bindingId, pluginId, staging };
}
