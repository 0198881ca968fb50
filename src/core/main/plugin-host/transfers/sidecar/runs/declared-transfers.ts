/** Transfers that a manifest declares, from the window's first call until their job is forgotten. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { admittedPluginSidecarTransferById } from '#contracts/plugin-api/sidecars/declarations.ts';
import type { SidecarTransferSnapshot } from '#contracts/plugin-api/sidecars/transfer-jobs.ts';
import {
  type PluginSidecarTransferOperation,
  S3_STAGING_PROTOCOL,
} from '#contracts/plugin-api/sidecars/transfer-operations.ts';
import type { PluginSidecarTransferWireSlots } from '#contracts/plugin-api/workers/sidecar-transfer.ts';
import { sha256Hex } from '#contracts/shared/json/sha256.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { PluginTargetRegistry } from '../../../resources/targets/registry.ts';
import type { ServiceProcessManager } from '../../../runtime/sidecars/manager.ts';
import type { RemoteStagingSubject } from '../../staging/contract.ts';
import type { PluginRemoteStagingJournal } from '../../staging/journal.ts';
import { MAX_DISPLAY_TARGET_BYTES } from '../../staging/limits.ts';
import type { PluginTransferBroker, TransferBindingHandle } from '../broker.ts';
import { canonicalText } from '../canonical-text.ts';
import type { PluginTransferCreditServer } from '../credit-server.ts';
import { PluginTransferError, transferFault } from '../errors.ts';
import { type PluginSidecarTransferJobs, SidecarTransferJobError } from '../jobs/jobs.ts';
import type { TransferResolverFactory } from '../resolver.ts';
import { runDeclaredDownload } from './download.ts';
import { runDeclaredUpload } from './upload.ts';

/**
 * What the transfers borrow from the rest of the host. The subset types name just the calls that
 * are made here.
 */
export interface DeclaredTransferPorts {
  readonly broker: PluginTransferBroker;
  readonly creditServer: PluginTransferCreditServer;
  readonly jobs: PluginSidecarTransferJobs;
  readonly services: Pick<
    ServiceProcessManager,
    'isDeclaredSidecar' | 'sidecarReady' | 'sidecarRequest' | 'sidecarCancel'
  >;
  readonly resolver: TransferResolverFactory;
  /** Whether a plugin may run depends on the window's project, and a queue starts the work from anywhere. */
  readonly runFor: <Answer>(window: Page, work: () => Answer) => Answer;
  readonly manifestFor: (pluginId: string) => unknown;
  /** Throws for a plugin that may not run. */
  readonly subjectFor: (pluginId: string) => { readonly installationId: string; readonly packageDigest: string };
  readonly windowOwnerId: (window: Page) => string;
  readonly targets: Pick<
    PluginTargetRegistry,
    'adoptSaveTarget' | 'discardAdoptedSave' | 'discardPendingLocation' | 'adoptSavedLocation'
  >;
  readonly staging: PluginRemoteStagingJournal;
  readonly onDispatchedEffect?: (pluginId: string) => void;
}

/**
 * The call is kept until its work starts. Its ids and slots are then hashed again, while the input
 * is used only in the text frozen at creation.
 */
export interface DeclaredTransferCall {
  readonly window: Page;
  readonly pluginId: string;
  readonly processId: string;
  readonly sidecarId: string;
  readonly operationId: string;
  readonly input: object;
  readonly transfers: PluginSidecarTransferWireSlots;
}

/**
 * What the host remembers of a transfer from the creation of its job until dispose. The owner and
 * the plugin decide who may use it.
 */
interface Declared {
  readonly ownerId: string;
  readonly pluginId: string;
  /** Of a download, until the window has got its place. */
  target?: PluginRef;
  /**
   * Set once the file is at its place. From then on dispose discards this and no longer the
   * target.
   */
  location?: PluginRef;
}

/** What the person reads when a crash leaves it. */
function displayTargetOf(input: object, { pluginId, operationId }: DeclaredTransferCall): string {
  const { bucket, key } = input as Readonly<Record<string, unknown>>;
  // A bucket 'photos' with the key '2024/a.jpg' reads 'photos/2024/a.jpg'. If only one of them is
  // a non-empty string it stands alone, and with neither the plugin and operation ids are shown.
  const named = [bucket, key].filter((part) => typeof part === 'string' && part !== '');
  const target = named.length > 0 ? named.join('/') : `${pluginId}: ${operationId}`;
  // encodeInto stops before a character that no longer fits, and read counts string units, not
  // bytes. With room for 5 bytes, 'ab€€' takes 1 + 1 + 3 bytes and read is 3, so the cut gives
  // 'ab€' and never half a character.
  const { read } = new TextEncoder().encodeInto(target, new Uint8Array(MAX_DISPLAY_TARGET_BYTES));
  return utf8Length(target) > MAX_DISPLAY_TARGET_BYTES ? target.slice(0, read) : target;
}

function assertSlot(
  { byteSlotId, direction, bindingSlots }: PluginSidecarTransferOperation,
  call: DeclaredTransferCall,
) {
  const slots = Object.entries(call.transfers);
  const slot = slots[0]?.[1];
  const isUpload = slot !== undefined && 'source' in slot;
  // True when the slot takes nothing but TransferSourceRef. An upload into such a slot has to
  // bring once as well.
  const needsOnce = bindingSlots[0].refKinds.every((kind) => kind === 'TransferSourceRef');
  // There must be exactly one slot, under the declared name and in the declared direction. A slot
  // with a source given to a download makes isUpload true against false, and the call is refused.
  const fits =
    slots.length === 1 &&
    slots[0]?.[0] === byteSlotId &&
    isUpload === (direction === 'upload') &&
    (!isUpload || !needsOnce || slot.once !== undefined);
  if (!fits) throw new PluginTransferError('slotMismatch', 'the operation declares another byte slot');
  // The credit URL is later filled in under this very name, so the window's input must not use it
  // already.
  if (Object.hasOwn(call.input, byteSlotId)) {
    throw new PluginTransferError('fieldTaken', `the payload already has ${byteSlotId}`);
  }
}

export class DeclaredSidecarTransfers {
  readonly #ports: DeclaredTransferPorts;
  /**
   * Keyed by the transfer id. create adds an entry, dispose removes it, and assertOwned and
   * deliver rely on it in between.
   */
  readonly #declared = new Map<string, Declared>();

  constructor(ports: DeclaredTransferPorts) {
    this.#ports = ports;
  }

  create(call: DeclaredTransferCall): { readonly transfer: string; readonly revision: number } {
    const { broker, creditServer, jobs, targets, resolver, staging } = this.#ports;
    const { window, pluginId, processId, input, transfers } = call;
    const operation = this.#admitted(call);
    if (!operation) throw transferFault('sidecar_transfer_undeclared');
    assertSlot(operation, call);
    // From here on the input is this text. Later changes to the window's object reach neither the
    // digest nor the sidecar.
    const payload = canonicalText(input);
    const digest = this.#digestOf(call, operation, payload);
    const { direction, maxBytes, totalTimeoutMs, stagingProtocol } = operation;
    // The binding exists before the job does, so a failure in the block below has to undo it
    // through dispose.
    const binding = broker.bind({
      generation: processId,
      pluginId,
      slots: transfers,
      resolver: resolver(window, pluginId),
      quotaClass: 'declared',
      maxBytes,
    });
    const declared: Declared = { ownerId: this.#ports.windowOwnerId(window), pluginId };
    let reserved: RemoteStagingSubject | undefined;
    // Tells dispose whether the reserved stage is still its to release. Once the work has begun,
    // the upload settles or releases it.
    let hasBegun = false;
    let transfer = '';
    // Undoes whatever creation got hold of. It serves both the job and a creation that failed
    // before there was one, so each step copes with parts that were never set.
    const dispose = (): void => {
      if (reserved && !hasBegun) quietly(() => staging.releaseUndispatched(transfer, reserved!));
      // Cleared so that a second call doesn't release the same stage again.
      reserved = undefined;
      broker.abandon(binding.id);
      creditServer.revoke(binding.id);
      const { ownerId, target, location } = declared;
      // Only one of the two is discarded, and a saved location comes first. After deliver both are
      // gone, so a file that was handed over stays.
      if (location) targets.discardPendingLocation(ownerId, pluginId, location);
      else if (target) targets.discardAdoptedSave(ownerId, pluginId, target);
      this.#declared.delete(transfer);
    };
    try {
      const slot = binding.slots[0];
      if (slot?.direction === 'write') {
        targets.adoptSaveTarget(declared.ownerId, pluginId, slot.target);
        // Noted only after the adoption has worked, so that dispose doesn't discard a target that
        // was never adopted.
        declared.target = slot.target;
      }
      const job = jobs.create({
        pluginId,
        generation: processId,
        direction,
        maxBytes,
        ...(direction === 'upload' && { totalBytes: binding.sourceBytes }),
        ...(totalTimeoutMs !== undefined && { totalTimeoutMs }),
        dispose,
        // The work reads transfer and reserved from the outer variables, which get their values
        // only after jobs.create has returned. It must therefore not start inside that call.
        run: (signal, startedAt) =>
          this.#ports.runFor(window, async () => {
            // Refused while hasBegun is still false, so dispose releases the stage that was
            // reserved.
            if (!this.#isStillFrozen(call, payload, digest)) throw transferFault('revoked');
            hasBegun = true;
            await this.#run({ call, operation, payload, binding, transfer, signal, startedAt, declared, reserved });
          }),
      });
      ({ transfer } = job);
      this.#declared.set(transfer, declared);
      if (stagingProtocol === S3_STAGING_PROTOCOL) {
        const { sidecarId, operationId } = call;
        const subject = { ...this.#ports.subjectFor(pluginId), sidecarId, operationId, generation: processId };
        // Covers the input alone, unlike the digest above, which also takes in the plugin, the
        // package, the operation and the slots.
        const inputDigest = `sha256:${sha256Hex(payload)}`;
        staging.reserve({ transfer, subject, inputDigest, displayTarget: displayTargetOf(input, call) });
        // Set only after the journal took the reservation. If reserve throws, dispose has nothing
        // to release.
        reserved = subject;
      }
      return job;
    } catch (error) {
      // No job exists yet, so nobody else would clean up. Otherwise the job is cancelled and
      // closed, as it was given dispose itself.
      if (transfer === '') dispose();
      else {
        jobs.cancel(transfer);
        jobs.close(transfer);
      }
      throw error;
    }
  }

  /** Throws for a transfer of another window or plugin. */
  assertOwned(window: Page, pluginId: string, transfer: string): void {
    const declared = this.#declared.get(transfer);
    // An unknown transfer and a foreign one give the same error, so a window can't tell whether
    // somebody else's exists.
    const isOwn = declared?.ownerId === this.#ports.windowOwnerId(window) && declared.pluginId === pluginId;
    if (!isOwn) throw new SidecarTransferJobError('transfer_ref_unknown');
  }

  /** The snapshot for the window. With the first one that names it, a saved file's location becomes the plugin's. */
  deliver(transfer: string, snapshot: SidecarTransferSnapshot): SidecarTransferSnapshot {
    const declared = this.#declared.get(transfer);
    const { location } = declared ?? {};
    // The handle and the revision both have to match, so a snapshot that names another location
    // hands nothing over.
    const isIts =
      snapshot.state === 'succeeded' &&
      location !== undefined &&
      snapshot.location?.handle === location.handle &&
      snapshot.location.revision === location.revision;
    if (!declared || !isIts) return snapshot;
    // Forgotten before the adoption, so dispose won't discard the file that the plugin now gets,
    // and a second delivery returns the snapshot without adopting it again.
    delete declared.location;
    delete declared.target;
    try {
      this.#ports.targets.adoptSavedLocation(declared.ownerId, declared.pluginId, location);
    } catch {
      // Without the adoption the plugin couldn't use the location, so the job is closed and the
      // window gets an error instead of a success.
      this.#ports.jobs.close(transfer);
      throw new SidecarTransferJobError('transfer_ref_unknown');
    }
    return snapshot;
  }

  #admitted({ window, pluginId, processId, sidecarId, operationId }: DeclaredTransferCall) {
    const { manifestFor, services } = this.#ports;
    // Runs at the creation and again before the work starts. A process that is no longer this
    // declared sidecar makes the operation count as undeclared.
    if (!services.isDeclaredSidecar(window, processId, pluginId, sidecarId)) return undefined;
    return admittedPluginSidecarTransferById(manifestFor(pluginId), sidecarId, operationId);
  }

  #digestOf(call: DeclaredTransferCall, operation: PluginSidecarTransferOperation, payload: string): string {
    const { pluginId, processId, sidecarId, transfers } = call;
    const subject = this.#ports.subjectFor(pluginId);
    // The subject carries the package digest and the operation its limits, so a change in either
    // between creation and start gives another hash.
    return sha256Hex(canonicalText([pluginId, processId, sidecarId, subject, operation, payload, transfers]));
  }

  /** Whether what was agreed on at the creation still holds: the package may have been updated since. */
  #isStillFrozen(call: DeclaredTransferCall, payload: string, digest: string): boolean {
    // subjectFor throws for a plugin that may not run. Here that simply means the agreement no
    // longer holds.
    try {
      const operation = this.#admitted(call);
      return operation !== undefined && this.#digestOf(call, operation, payload) === digest;
    } catch {
      return false;
    }
  }

  #run({
    call,
    payload,
    declared,
    reserved,
    ...rest
  }: {
    readonly call: DeclaredTransferCall;
    readonly operation: PluginSidecarTransferOperation;
    readonly payload: string;
    readonly binding: TransferBindingHandle;
    readonly transfer: string;
    readonly signal: AbortSignal;
    readonly startedAt: number;
    readonly declared: Declared;
    readonly reserved: RemoteStagingSubject | undefined;
  }): Promise<void> {
    const { window, pluginId, processId } = call;
    const { services, broker, creditServer, jobs, staging, onDispatchedEffect } = this.#ports;
    // The payload is parsed from the frozen text, so the run gets an object that it shares with
    // nobody.
    const run = {
      ...rest,
      window,
      pluginId,
      processId,
      payload: JSON.parse(payload) as Readonly<Record<string, unknown>>,
      services,
      broker,
      creditServer,
      jobs,
      ...(onDispatchedEffect && { onDispatchedEffect }),
    };
    // An upload gets the journal and the subject together or neither. A download writes its
    // location into the shared entry, where deliver and dispose find it.
    return rest.operation.direction === 'upload'
      ? runDeclaredUpload({ ...run, ...(reserved && { staging, subject: reserved }) })
      : runDeclaredDownload({ ...run, onCommitted: (location) => void (declared.location = location) });
  }
}

/**
 * Dispose still has to end the binding, revoke the credit and discard targets, so a journal that
 * throws is only logged.
 */
function quietly(work: () => void): void {
  try {
    work();
  } catch (error) {
    console.error('[plugins] a reserved remote stage could not be released:', error);
  }
}
