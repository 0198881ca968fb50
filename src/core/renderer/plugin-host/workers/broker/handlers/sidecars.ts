/*
 * Serves a plugin's calls to its sidecar processes and the file transfers made with them. Refs
 * from the worker are resolved in the host's registry, and the work itself goes to the bridges
 * together with the ports they need. A transfer source is picked under a live invocation and comes
 * back with the byte limit declared for its slot. The transfer operations then share one owner,
 * made of the api, the principal and the registry.
 */
import { CONSENT_REQUIRED_REFUSAL } from '#contracts/plugin-api/contracts/action-slots.ts';
import { pickBoundTransferSource } from '../../../api/documents/transfer-sources.ts';
import { secretCallPorts } from '../../bridges/secret-call-ports.ts';
import { callWorkerSidecar } from '../../bridges/sidecar-calls.ts';
import {
  createWorkerSidecarTransfer,
  workerSidecarTransferOperation,
  type TransferOwner,
} from '../../bridges/transfer-jobs.ts';
import { assertDeclaredTransferSourceSlot, declaredTransferSourceBytes } from '../../bridges/transfer-slots.ts';
import { askThroughHost, portOf, type BrokerCall, type BrokerHandlers } from '../contract.ts';

const ownerOf = ({ api, principal, host }: BrokerCall): TransferOwner => ({ api, principal, registry: host.refs });
/**
 * The processes port takes the plain handle, so a ref is resolved as a ProcessRef before the port
 * is asked.
 */
const handleOf = ({ host }: BrokerCall, ref: unknown): string => host.refs.resolve('ProcessRef', ref).handle;

export const sidecars: BrokerHandlers = {
  'process.sidecarReady': (call, [ref]) => portOf(call, 'processes').sidecarReady(handleOf(call, ref)),
  'process.sidecarCancel': (call, [ref, requestId]) =>
    portOf(call, 'processes').sidecarCancel(handleOf(call, ref), requestId),
  'process.sidecarCall'(call, args) {
    const { manifest, host, api, principal, invocation } = call;
    return callWorkerSidecar({
      manifest,
      args,
      registry: host.refs,
      processes: portOf(call, 'processes'),
      endpoints: host.services?.endpointOf?.bind(host.services),
      mainEndpoints: host.mainServiceEndpoints,
      secrets: secretCallPorts(host, principal, invocation),
      views: host.views,
      signal: call.effect?.signal,
      // A picked file is closed under the same principal that the call runs for.
      closePicked: (picked) => api.closeFileTarget(picked, principal),
    });
  },

  async 'sidecar.transfer.pickSource'(call, [bound]) {
    const { manifest, host, api, principal, invocation } = call;
    // The slot is checked before anything is shown, so a binding the manifest doesn't declare
    // opens no picker.
    assertDeclaredTransferSourceSlot(manifest, bound);
    // The source ends with the call that it was picked in.
    if (invocation === undefined) throw new Error(CONSENT_REQUIRED_REFUSAL);
    host.scopes.assertInteractionWait(invocation);
    const source = await askThroughHost(call, 'picker', () =>
      pickBoundTransferSource(api, host.refs, bound, invocation, principal),
    );
    try {
      // The invocation can end while the picker is open. The ref picked by then would reach
      // nobody, so it is closed before the error goes on; a dismissed picker leaves no ref to
      // close.
      host.scopes.assertCallable(invocation, undefined);
    } catch (error) {
      host.refs.close('TransferSourceRef', source?.ref);
      throw error;
    }
    // A dismissed picker's empty result is passed on as it is, without a limit.
    return source && { ...source, maxBytes: declaredTransferSourceBytes(manifest, bound) };
  },
  'sidecar.transfer.create': (call, args) =>
    createWorkerSidecarTransfer({
      ...ownerOf(call),
      manifest: call.manifest,
      args,
      // The handle is looked up when the bridge asks for it, so the processes port isn't needed
      // before that.
      sidecarHandle: (sidecarId) => portOf(call, 'processes').sidecarHandle(sidecarId),
      signal: call.effect?.signal,
    }),
  'sidecar.transfer.start': (call, [ref]) => workerSidecarTransferOperation('start', ownerOf(call), ref),
  'sidecar.transfer.watch': (call, args) => workerSidecarTransferOperation('watch', ownerOf(call), ...args),
  'sidecar.transfer.snapshot': (call, [ref]) => workerSidecarTransferOperation('snapshot', ownerOf(call), ref),
  'sidecar.transfer.cancel': (call, [ref]) => workerSidecarTransferOperation('cancel', ownerOf(call), ref),
  'sidecar.transfer.close': (call, [ref]) => workerSidecarTransferOperation('close', ownerOf(call), ref),
};
