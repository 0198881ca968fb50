/** A sidecar's large uploads and downloads. The host runs the job; the plugin holds a ref of it. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { admittedPluginSidecarTransferById } from '#contracts/plugin-api/sidecars/declarations.ts';
import type { PluginMethodArguments } from '#contracts/plugin-api/workers/methods/table.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { endQuietly } from '../../api/facades/contract.ts';
import type { PluginRefRegistry } from '../../api/ref-registry.ts';
import { forwardSidecarTransferBindings, type ForwardedTransfers } from './transfer-slots.ts';

const KIND = 'SidecarTransferRef';

/**
 * The host's id of the job stays in this payload. The plugin gets only the ref's handle and
 * revision.
 */
interface TransferPayload {
  readonly mainId: string;
}

export interface TransferOwner {
  readonly api: Pick<
    HostApi,
    | 'closeFileTarget'
    | 'serviceSidecarTransferCreate'
    | 'serviceSidecarTransferStart'
    | 'serviceSidecarTransferSnapshot'
    | 'serviceSidecarTransferWatch'
    | 'serviceSidecarTransferCancel'
    | 'serviceSidecarTransferClose'
  >;
  readonly principal: PluginPrincipal;
  readonly registry: PluginRefRegistry;
}

export interface SidecarTransferInput extends TransferOwner {
  readonly manifest: unknown;
  readonly args: PluginMethodArguments<'sidecar.transfer.create'>;
  readonly sidecarHandle: (sidecarId: string) => string | null;
  readonly signal?: AbortSignal | undefined;
}

/**
 * Reserves a ref, forwards the bound files, lets the host create the job and then publishes the
 * ref. The job is only created here; starting it is a separate operation on the ref. If a step
 * after the creation fails, the job is undone before the error is passed on.
 */
export async function createWorkerSidecarTransfer(
  input: SidecarTransferInput,
): Promise<{ readonly transfer: PluginRef; readonly revision: number }> {
  const { api, manifest, principal, registry } = input;
  const [sidecarId, operationId, value, { bindings }] = input.args;
  if (!admittedPluginSidecarTransferById(manifest, sidecarId, operationId))
    throw new Error('sidecar_transfer_undeclared');
  const serviceId = input.sidecarHandle(sidecarId);
  if (serviceId === null) throw new Error('sidecar_unavailable');
  const reservation = registry.reserve(KIND);
  let forwarded: ForwardedTransfers | null = null;
  // Set as soon as the host has answered, so the catch block can tell whether there is a job to
  // undo.
  let created: TransferPayload['mainId'] | undefined;
  try {
    // The forwarding reads the operation from a request body, so a minimal one is made for it. The
    // id "import" gives {"operation":"import"}, and a source bound to another operation is
    // refused.
    const body = JSON.stringify({ operation: operationId });
    forwarded = forwardSidecarTransferBindings(registry, { transfers: bindings }, { sidecarId, body });
    // Null means that no bindings were given, and a transfer needs them.
    if (!forwarded) throw new Error('transfer_binding_invalid');
    const job = await api.serviceSidecarTransferCreate(
      serviceId,
      sidecarId,
      operationId,
      value,
      forwarded.transfers,
      principal,
    );
    const mainId = (created = job.transfer);
    // An abort that came while the host was creating the job is noticed here. Throwing leads to
    // the catch block, which cancels and closes the job.
    input.signal?.throwIfAborted();
    const [record] = reservation.publish<TransferPayload>((handle, revision) => ({
      dto: { handle, revision },
      payload: { mainId },
      // If the ref is closed rather than released, the host's job is cancelled with it.
      onClose: () => endQuietly(() => api.serviceSidecarTransferCancel(mainId, principal)),
    }));
    if (!record) throw new Error('transfer_ref_capacity');
    return { transfer: record.dto, revision: job.revision };
  } catch (error) {
    const mainId = created;
    if (mainId !== undefined) {
      // The job is cancelled first and closed after that. Both go through endQuietly, because the
      // error to report is the one that led here.
      await endQuietly(() => api.serviceSidecarTransferCancel(mainId, principal));
      await endQuietly(() => api.serviceSidecarTransferClose(mainId, principal));
    }
    throw error;
  } finally {
    reservation.cancel();
    // The window's sources are spent whether or not the job came about, so another attempt needs
    // new ones.
    forwarded?.spend((picked) => api.closeFileTarget(picked, principal));
  }
}

/**
 * Resolves the plugin's ref to the host's job and passes the method on. The observed revision
 * matters only to watch.
 */
export async function workerSidecarTransferOperation(
  method: 'start' | 'snapshot' | 'watch' | 'cancel' | 'close',
  { api, principal, registry }: TransferOwner,
  ref: PluginRef,
  observedRevision = 0,
): Promise<unknown> {
  const { mainId } = registry.resolve<TransferPayload>(KIND, ref).payload;
  if (method === 'start') return api.serviceSidecarTransferStart(mainId, 0, principal);
  if (method === 'snapshot') return api.serviceSidecarTransferSnapshot(mainId, principal);
  if (method === 'watch') return api.serviceSidecarTransferWatch(mainId, observedRevision, principal);
  if (method === 'cancel') return api.serviceSidecarTransferCancel(mainId, principal);
  // The ref is released only after the host has closed the job. If closing fails, the ref stays
  // valid and the plugin can try again.
  await api.serviceSidecarTransferClose(mainId, principal);
  registry.release(KIND, ref);
  return null;
}
