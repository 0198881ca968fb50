/*
 * Holds the downloads that plugins ask for and takes each from its plan through one GET to a saved
 * file or a claimable resource. `create` and `download` only plan and register a record; `start`
 * sets it going, and `#run` carries it on in the background while the plugin looks at it with
 * `snapshot` or `watch`. The record's journal decides which step is allowed, and its revision
 * tells callers whether they are up to date. Expiry has no timer of its own: it is applied
 * whenever a transfer is added or looked up.
 */
import { mintPluginRefHandle, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginHttpTransferCreated, PluginHttpTransferView } from '#contracts/plugin-api/http/answers.ts';
import {
  claimPluginHttpTransfer,
  planPluginHttpTransfer,
  type PluginHttpTransferState,
  pluginHttpTransferSnapshot,
  settlePluginHttpTransfer,
  startPluginHttpTransfer,
  TERMINAL_TRANSFER_STATES,
} from '#contracts/plugin-api/http/transfer-journal.ts';
import { PLUGIN_SENSITIVE_REF_LIMITS } from '#contracts/plugin-api/secrets/limits.ts';
import { type HttpTransferRef, pluginHttpTransferRefIssue } from '#contracts/plugin-api/secrets/refs.ts';
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import { errorCode } from '../../../../filesystem/file-errors.ts';
import type { createPluginTransferResources } from '../../../resources/transfer-resources.ts';
import type { PluginTargetRegistry } from '../../../resources/targets/registry.ts';
import type { PluginSecretHolder } from '../../../secrets/contract.ts';
import type { PluginSecrets } from '../../../secrets/effects.ts';
import type { PluginSecretLease } from '../../../secrets/leases.ts';
import { HttpTransferError, pluginHttpFailureCode } from '../errors.ts';
import {
  HTTP_TRANSFER_DEFAULTS as DEFAULTS,
  HTTP_TRANSFER_PROGRESS_MS,
  HTTP_TRANSFER_WATCH_MS,
  PLUGIN_HTTP_TRANSFER_LIMITS,
  type PluginHttpTransferLimits,
} from '../limits.ts';
import type { GuardedFetchOptions } from '../network/guarded-fetch.ts';
import type { HttpCallControl } from '../requests/flight.ts';
import { isOriginAllowed, prepareScopedRequest, type PreparedScopedRequest } from '../scoped/prepare.ts';
import { scopeGuard } from '../scoped/scoped-request.ts';
import { withDownload } from './download.ts';
import { hasDestinationChanged, keepDownload, saveDownload } from './outcomes.ts';
import type { TransferDestination, TransferRecord, TransferRequest } from './record.ts';
import { type HttpTransferTempJournal } from './temporary-files.ts';
import { assertHttpTransferControl, existingIdentity, waitHttpTransferRevision } from './waiting.ts';

export interface HttpTransferPorts {
  readonly journal: HttpTransferTempJournal;
  /** For downloads that become resources. */
  readonly directory: string;
  readonly leases: PluginSecrets['leases'];
  /**
   * Gives back the function that frees the slot, which `start` calls when the transfer ends or
   * can't begin.
   */
  readonly takeSlot: (holder: PluginSecretHolder) => () => void;
  readonly targets: Pick<
    PluginTargetRegistry,
    'adoptSaveTarget' | 'completeAdoptedSave' | 'adoptSavedLocation' | 'discardPendingLocation' | 'discardAdoptedSave'
  >;
  readonly resources: ReturnType<typeof createPluginTransferResources>;
  readonly limits?: Partial<PluginHttpTransferLimits>;
  readonly clock?: Clock;
  readonly network?: Pick<GuardedFetchOptions, 'transport' | 'resolve'>;
}

function isTerminal(state: PluginHttpTransferState): boolean {
  return TERMINAL_TRANSFER_STATES.some((terminal) => terminal === state);
}

/** Why a download failed, as its plugin may know it. */
function failureOf(error: unknown): string {
  const own = pluginHttpFailureCode(error);
  if (own !== null) return own;
  const code = errorCode(error) ?? '';
  // Failures of the file system share one code, so the plugin learns no more about the disk than
  // that storing failed.
  if (/^(?:ENOSPC|EDQUOT|EFBIG|EROFS|EACCES|EPERM|EIO|EMFILE|ENOENT|ENOTDIR|EISDIR)$/.test(code)) {
    return 'transfer_storage_failed';
  }
  if (code === 'EEXIST') return 'transfer_target_changed';
  // Codes of the resource side pass as they are. Anything else, with or without a code, counts as
  // a failure of the network.
  return /^(?:resource|spool|target)_/.test(code) ? code : 'transfer_network_failed';
}

/** The downloads that the host runs for plugins. They outlive the calls that made them, not the plugin's session. */
export class PluginHttpTransfers {
  readonly #ports: HttpTransferPorts;
  readonly #clock: Clock;
  readonly #limits: PluginHttpTransferLimits;
  /**
   * By the handle of the transfer's journal. A record leaves this map before its download is
   * stopped, so the map never shows one that is being retired.
   */
  readonly #records = new Map<string, TransferRecord>();

  constructor(ports: HttpTransferPorts) {
    this.#ports = ports;
    this.#clock = ports.clock ?? systemClock;
    const { perGeneration, perApplication } = PLUGIN_HTTP_TRANSFER_LIMITS;
    // Ports can lower the two counts but not raise them: against a built-in 16, a given 4 holds
    // and a given 64 leaves 16. Other limits that are given replace the built-in ones.
    this.#limits = {
      ...PLUGIN_HTTP_TRANSFER_LIMITS,
      ...ports.limits,
      perGeneration: Math.min(perGeneration, ports.limits?.perGeneration ?? Infinity),
      perApplication: Math.min(perApplication, ports.limits?.perApplication ?? Infinity),
    };
  }

  /** Into the file that the person chose, which the transfer has for itself from now on. */
  create(request: TransferRequest, target: PluginRef, authorize: (path: string) => string): PluginHttpTransferCreated {
    const { ownerId, pluginId } = request;
    const { targets } = this.#ports;
    const destination = targets.adoptSaveTarget(ownerId, pluginId, target);
    try {
      // Noted now and compared again at the start and just before publishing, so that a file
      // changed meanwhile isn't overwritten.
      const identity = existingIdentity(authorize(destination));
      return this.#add(request, { target, path: destination, identity, authorize });
    } catch (error) {
      // Without this the target would stay adopted with no transfer that could ever give it up.
      targets.discardAdoptedSave(ownerId, pluginId, target);
      throw error;
    }
  }

  /** Into a resource, which the plugin has to claim. */
  download(request: TransferRequest): PluginHttpTransferCreated {
    return this.#add(request);
  }

  /**
   * Returns without waiting for the download. A bad ref, an ended call or a wrong revision throws,
   * whereas a failure while setting up ends the transfer as failed and shows in the view.
   */
  start(
    holder: PluginSecretHolder,
    ref: unknown,
    expectedRevision: number,
    control: HttpCallControl,
  ): PluginHttpTransferView {
    const record = this.record(holder, ref);
    assertHttpTransferControl(control);
    const started = startPluginHttpTransfer(record.journal, { expectedRevision, now: this.#clock.now() });
    if (!started.ok) throw new HttpTransferError(started.refusal, 'that transfer cannot start');
    // The transfer was started before. The plugin gets its present state, and no second download
    // begins.
    if (!started.dispatched) return this.#deliver(record);
    this.#keep(record, started.journal);
    let lease: PluginSecretLease | undefined;
    // Does nothing until a slot is taken, so the `catch` below can call it in either case.
    let release = (): void => {};
    try {
      const prepared = this.#prepare(record);
      release = this.#ports.takeSlot(holder);
      lease = this.#ports.leases.open({
        ...holder,
        sink: `http-transfer:${record.journal.handle}`,
        values: prepared.values,
      });
      const held = lease;
      const controller = new AbortController();
      // `#run` works at once up to its first `await`, but this callback comes later even if it
      // fails early. So `running` is set below before it can be deleted here.
      const done = this.#run(record, prepared, held, controller).finally(() => {
        delete record.running;
        held.close();
        release();
      });
      // `done` settles only after the lease is closed and the slot is free, which is what `stop`
      // waits for.
      record.running = { controller, done };
    } catch (error) {
      lease?.close();
      release();
      this.#fail(record, pluginHttpFailureCode(error) ?? errorCode(error) ?? 'transfer_stale');
    }
    return this.#deliver(record);
  }

  claim(holder: PluginSecretHolder, ref: unknown, expectedRevision: number): PluginRef {
    const record = this.record(holder, ref);
    const claimed = claimPluginHttpTransfer(record.journal, { expectedRevision, now: this.#clock.now() });
    if (!claimed.ok) throw new HttpTransferError(claimed.refusal, 'that transfer cannot be claimed');
    const { resource } = record;
    // Once the claim time has passed, `#dropUnclaimed` has taken the resource off the record
    // although the journal may still name it.
    if (resource?.handle !== claimed.resource) {
      throw new HttpTransferError('transfer_claim_expired', 'that result is no longer held');
    }
    record.journal = claimed.journal;
    // From here on the resource is the plugin's, and `#dropUnclaimed` leaves it alone.
    record.claimed = true;
    return resource;
  }

  snapshot(holder: PluginSecretHolder, ref: unknown): PluginHttpTransferView {
    return this.#deliver(this.record(holder, ref));
  }

  /** Answers when the transfer has passed the observed revision, and at the latest after a while. */
  async watch(
    holder: PluginSecretHolder,
    ref: unknown,
    observed: number,
    control: HttpCallControl,
  ): Promise<PluginHttpTransferView> {
    assertHttpTransferControl(control);
    const { journal, waiters } = this.record(holder, ref);
    // Waits only if nothing new can be told: with 3 observed and the journal at 5 the answer comes
    // at once, and so it does after the end, when no further revision is due.
    if (journal.revision <= observed && !isTerminal(journal.state)) {
      await waitHttpTransferRevision(waiters, HTTP_TRANSFER_WATCH_MS, control, this.#clock);
    }
    // Looks the ref up again, so a transfer that was retired during the wait is refused and not
    // shown from an old record.
    return this.snapshot(holder, ref);
  }

  /** Answers when nothing of an unfinished file is left. */
  async cancel(holder: PluginSecretHolder, ref: unknown): Promise<PluginHttpTransferView> {
    const record = this.record(holder, ref);
    await this.stop(record, 'cancelled', 'cancelled');
    // The download may have been published before the abort took hold, and then this view says
    // that it succeeded.
    return this.#deliver(record);
  }

  async close(holder: PluginSecretHolder, ref: unknown): Promise<void> {
    const record = this.record(holder, ref);
    this.#records.delete(record.journal.handle);
    await this.stop(record, 'cancelled', 'cancelled');
    this.#remove(record);
  }

  /** Ends what a window has, or one plugin in it. */
  async forget(ownerId?: string, pluginId?: string): Promise<void> {
    // An argument left out matches everything: no arguments mean all transfers, and an owner alone
    // means all of that window.
    const meant = [...this.#records.values()].filter(
      (record) => (ownerId ?? record.ownerId) === record.ownerId && (pluginId ?? record.pluginId) === record.pluginId,
    );
    await Promise.all(meant.map((record) => this.#retire(record)));
  }

  /** How many of them are under way. */
  running({ ownerId, pluginId }: PluginSecretHolder): number {
    const held = [...this.#records.values()];
    return held.filter((record) => record.running && record.ownerId === ownerId && record.pluginId === pluginId).length;
  }

  /** For a ref that never reached its plugin, or whose plugin has ended. */
  async discard({ ownerId, pluginId }: PluginSecretHolder, { handle }: HttpTransferRef): Promise<void> {
    const record = this.#records.get(handle);
    // An unknown handle, or one of another holder, is passed over in silence.
    if (record?.ownerId === ownerId && record.pluginId === pluginId) await this.#retire(record);
  }

  /**
   * The way in for calls that carry a ref. It sweeps first, so an expired transfer is refused even
   * though no timer has removed it, and it gives the same code for unknown and foreign refs.
   */
  record({ ownerId, pluginId }: PluginSecretHolder, ref: unknown): TransferRecord {
    if (pluginHttpTransferRefIssue(ref) !== null) {
      throw new HttpTransferError('invalid_http_transfer_ref', 'that is not a transfer ref');
    }
    this.sweep();
    const record = this.#records.get((ref as { readonly handle: string }).handle);
    if (record?.ownerId !== ownerId || record.pluginId !== pluginId) {
      throw new HttpTransferError('invalid_http_transfer_ref', 'this package holds no such transfer');
    }
    // This is the control under which the transfer was made, which may have ended while the
    // caller's own still holds.
    assertHttpTransferControl(record.control);
    return record;
  }

  /** Anything but the first end is too late, and changes nothing. */
  settle(
    record: TransferRecord,
    state: PluginHttpTransferState,
    receivedBytes: number,
    totalBytes: number | null,
    errorCode?: string,
  ): void {
    const { journal, location, resource } = record;
    // Read from the record, so `#run` has to put the results there before it settles a success.
    const result = state === 'succeeded' ? { location: location?.handle, resource: resource?.handle } : {};
    const settled = settlePluginHttpTransfer(journal, {
      state,
      revision: journal.revision + 1,
      receivedBytes: Math.min(receivedBytes, journal.maxBytes),
      ...(totalBytes !== null && { totalBytes }),
      ...(errorCode !== undefined && { errorCode }),
      ...result,
      now: this.#clock.now(),
    });
    if (!settled.ok || !settled.applied) return;
    // The times for claiming and for forgetting count from here.
    if (isTerminal(state)) record.terminalAt = this.#clock.now();
    this.#keep(record, settled.journal);
  }

  async stop(record: TransferRecord, state: 'cancelled' | 'failed', reason: string): Promise<void> {
    if (isTerminal(record.journal.state)) return;
    if (record.running) {
      // `#run` settles the transfer itself from this error's code. Waiting for `done` means that
      // its partial file has been dealt with before the caller goes on.
      record.running.controller.abort(new HttpTransferError('transfer_cancelled', reason));
      return await record.running.done;
    }
    // It never ran, so nothing else would give the target back or settle the journal.
    this.#discardTarget(record);
    this.settle(record, state, 0, null, reason);
  }

  /** Ends what nobody started, and forgets what nobody fetched. */
  sweep(): void {
    const now = this.#clock.now();
    const { claimMs, recoveryMs } = this.#limits;
    // `#retire` takes the record out of the map before its first wait. Deleting entries during the
    // loop is allowed for a Map.
    for (const record of this.#records.values()) {
      const { journal, terminalAt } = record;
      if (journal.state === 'created' && now - journal.createdAt > claimMs) void this.#retire(record);
      if (terminalAt === undefined) continue;
      // Tested before the shorter step, as retiring drops an unclaimed resource as well. Between
      // the two times the transfer can still be looked at, but its resource is gone.
      if (now - terminalAt > recoveryMs) void this.#retire(record);
      else if (now - terminalAt > claimMs) this.#dropUnclaimed(record);
    }
  }

  #add(request: TransferRequest, destination?: TransferDestination): PluginHttpTransferCreated {
    // Expired transfers have to go first, or they would count against the limits below.
    this.sweep();
    const { ownerId, pluginId, scope, options, url, control } = request;
    // A signal that is already aborted never calls the listener added below, so such a transfer
    // would outlast its session.
    assertHttpTransferControl(control);
    const all = [...this.#records.values()];
    const own = all.filter((held) => held.ownerId === ownerId && held.pluginId === pluginId);
    if (own.length >= this.#limits.perGeneration || all.length >= this.#limits.perApplication) {
      throw new HttpTransferError('ref_capacity_exhausted', 'too many transfers are held');
    }
    const { largeDownload } = scope;
    // The cap when the options name none: the scope's own for a saved file, and the general one
    // for a resource.
    const longest = destination ? largeDownload?.maxBytes : PLUGIN_SENSITIVE_REF_LIMITS.httpTransfer.maxBytes;
    const planned = planPluginHttpTransfer(
      {
        ...options,
        variant: destination ? 'save-target' : 'resource',
        handle: mintPluginRefHandle(),
        method: 'GET',
        url,
        saveTarget: destination?.target.handle,
        largeDownload,
        maxBytes: options.maxBytes ?? longest,
        now: this.#clock.now(),
      },
      { transfers: own.length, applicationTransfers: all.length },
    );
    if (!planned.ok) throw new HttpTransferError(planned.refusal, 'that transfer cannot be made');
    const { journal, transfer, revision } = planned;
    // `record` is declared further down, which works because the listener can run only after this
    // method has returned.
    const end = (): void => void this.#retire(record);
    control.signal.addEventListener('abort', end, { once: true });
    const record: TransferRecord = {
      ...request,
      ...(destination && { destination }),
      journal,
      waiters: new Set(),
      // Needs the very function that was added. Otherwise the session's signal would hold on to
      // each finished record until the session ends.
      releaseControl: () => control.signal.removeEventListener('abort', end),
    };
    this.#records.set(journal.handle, record);
    return { transfer, revision };
  }

  #prepare(record: TransferRecord): PreparedScopedRequest {
    const { url, options, destination, resolve } = record;
    // Asked again at the start, since the grant may have been withdrawn after the transfer was
    // made.
    if (!isOriginAllowed(record, new URL(url).origin)) {
      throw new HttpTransferError('http_origin_not_granted', 'the origin grant is gone');
    }
    const { headers, bindings } = options;
    const prepared = prepareScopedRequest(
      record,
      url,
      { method: 'GET', ...(headers && { headers }), ...(bindings && { bindings }) },
      resolve,
    );
    if (destination && hasDestinationChanged(destination)) {
      throw new HttpTransferError('transfer_target_invalid', 'the destination changed');
    }
    return prepared;
  }

  async #run(
    record: TransferRecord,
    prepared: PreparedScopedRequest,
    { patterns }: PluginSecretLease,
    controller: AbortController,
  ): Promise<void> {
    const { options, scope, destination, policy, journal } = record;
    const { largeDownload } = scope;
    // The option counts up to the scope's limit: 90 000 under a limit of 60 000 gives 60 000.
    // Without an option the scope's value holds, and without either the default.
    const within = (name: 'idleTimeoutMs' | 'totalTimeoutMs'): number =>
      Math.min(options[name] ?? largeDownload?.[name] ?? DEFAULTS[name], largeDownload?.[name] ?? Infinity);
    let received = 0;
    let total: number | null = null;
    let stopTelling: (() => void) | undefined;
    const request = {
      prepared,
      patterns,
      controller,
      guard: { ...this.#ports.network, policy, onHop: scopeGuard(record) },
      clock: this.#clock,
      maxBytes: journal.maxBytes,
      idleTimeoutMs: within('idleTimeoutMs'),
      totalTimeoutMs: within('totalTimeoutMs'),
      onProgress: (receivedBytes: number, totalBytes: number | null): void => {
        // Only the figures change with each piece. A timer that is already set stays, and tells
        // whatever is the latest when it fires, so a fast download doesn't make a revision for
        // every piece.
        [received, total] = [receivedBytes, totalBytes];
        // A server may fall silent after any piece, so that the latest figure needs a timer of its own.
        stopTelling ??= this.#clock.after(
          HTTP_TRANSFER_PROGRESS_MS,
          () => {
            // Cleared so that the next piece can set a new timer.
            stopTelling = undefined;
            this.#progress(record, received, total);
          },
          { background: true },
        );
      },
    };
    try {
      const outcome = await withDownload(request, (download) =>
        destination
          ? saveDownload(this.#ports, record, destination, download, controller.signal)
          : keepDownload(this.#ports, record, download, prepared.url, controller.signal),
      );
      const { bytes, ...results } = outcome;
      // Puts the location or the resource on the record, where `settle` and `#deliver` look for
      // it.
      Object.assign(record, results);
      this.settle(record, 'succeeded', bytes, total);
    } catch (error) {
      this.#discardTarget(record);
      const code = failureOf(error);
      // This code comes from the abort in `stop`. Time-outs abort with codes of their own and
      // count as failures.
      if (code === 'transfer_cancelled') this.settle(record, 'cancelled', received, total, 'cancelled');
      else this.settle(record, 'failed', received, total, code);
    } finally {
      stopTelling?.();
    }
  }

  #progress(record: TransferRecord, receivedBytes: number, totalBytes: number | null): void {
    const { state, receivedBytes: known } = record.journal;
    // An unchanged count makes no revision, so watchers aren't woken for nothing.
    if (!isTerminal(state) && receivedBytes !== known) this.settle(record, 'running', receivedBytes, totalBytes);
  }

  #fail(record: TransferRecord, code: string): void {
    this.#discardTarget(record);
    this.settle(record, 'failed', 0, null, code);
  }

  #keep(record: TransferRecord, journal: TransferRecord['journal']): void {
    record.journal = journal;
    // The new journal is in place before anyone wakes, so a watcher that looks again sees the
    // change.
    for (const wake of record.waiters) wake();
  }

  /** The plugin gets its saved file with the first look at the outcome. */
  #deliver(record: TransferRecord): PluginHttpTransferView {
    const { journal, location, ownerId, pluginId, achievedDurability } = record;
    // The journal knows the location only by its handle. The view carries the whole ref from the
    // record, and only after a success.
    const { location: _handle, errorCode: failure, ...snapshot } = pluginHttpTransferSnapshot(journal);
    if (journal.state !== 'succeeded' || !location) {
      return Object.freeze({ ...snapshot, ...(failure !== undefined && { errorCode: failure }) });
    }
    // The location is adopted once, and later looks show the same ref again.
    if (!record.locationDelivered) {
      this.#ports.targets.adoptSavedLocation(ownerId, pluginId, location);
      record.locationDelivered = true;
    }
    return Object.freeze({ ...snapshot, location, ...(achievedDurability && { achievedDurability }) });
  }

  async #retire(record: TransferRecord): Promise<void> {
    // Done before any wait, so no lookup, sweep or count meets a transfer that is ending.
    this.#records.delete(record.journal.handle);
    await this.stop(record, 'cancelled', 'cancelled');
    this.#remove(record);
  }

  #remove(record: TransferRecord): void {
    const { ownerId, pluginId, location, waiters } = record;
    record.releaseControl();
    // A location that the plugin never saw is given up. One that was delivered stays with the
    // plugin.
    if (location && !record.locationDelivered) {
      this.#ports.targets.discardPendingLocation(ownerId, pluginId, location);
    }
    this.#dropUnclaimed(record);
    // With a location the save was completed, and there is no adopted target left to give back.
    if (!location) this.#discardTarget(record);
    // Watchers look the ref up again and are refused now, and needn't wait out their time.
    for (const wake of waiters) wake();
  }

  #dropUnclaimed(record: TransferRecord): void {
    const { ownerId, pluginId, resource } = record;
    if (!resource || record.claimed) return;
    // Taken off first, so a later claim finds nothing and a second call has nothing to close.
    delete record.resource;
    try {
      this.#ports.resources.close(ownerId, pluginId, resource);
    } catch {
      // The plugin has been uninstalled, and its resources with it.
    }
  }

  #discardTarget({ ownerId, pluginId, destination }: TransferRecord): void {
    if (destination) this.#ports.targets.discardAdoptedSave(ownerId, pluginId, destination.target);
  }
}
