/*
 * Carries the plugin's HTTP requests, HTTP streams, origin grants and tunnels. Requests go to the
 * host API with the principal, streams to the bridge on the broker host, and tunnel calls to
 * shared functions that get one bundle of what they need. An omitted request id is passed on as no
 * argument at all, because it is spread. Starting a tunnel is wrapped in whileHostAsks; the other
 * tunnel calls are not.
 */
import type { WorkerHttpStreamBridge } from '../../bridges/http-stream-bridge.ts';
import { startWorkerTunnel, workerTunnelOperation, type TunnelCall } from '../../bridges/tunnels.ts';
import { askThroughHost, portOf, spendActionSlot, type BrokerCall, type BrokerHandlers } from '../contract.ts';

function streamsOf({ host }: BrokerCall): WorkerHttpStreamBridge {
  // A host without the bridge fails here, on both start and cancel.
  if (!host.httpStreams) throw new Error('This plugin owns no HTTP streams');
  return host.httpStreams;
}

function tunnelCall(call: BrokerCall): TunnelCall {
  const { host, invocation, effect } = call;
  // Passed on as a callback, so the slot is spent only if and when the tunnel code calls it.
  const spend = (): void => spendActionSlot(host, 'service-gesture', invocation);
  return {
    registry: host.refs,
    port: portOf(call, 'tunnels'),
    spend,
    delegated: host.delegatedTunnels,
    invocation,
    signal: effect?.signal,
  };
}

export const network: BrokerHandlers = {
  'http.request': ({ api, principal }, [request, ...requestId]) => api.httpRequest(request, principal, ...requestId),
  'http.requestResources': ({ api, principal }, [request, parts, ...requestId]) =>
    api.httpRequestWithResources(request, parts, principal, ...requestId),
  async 'http.cancel'({ api, principal }, [requestId]) {
    await api.httpRequestCancel(requestId, principal);
  },
  'http.streamStart': (call, args) => streamsOf(call).start(...args),
  'http.streamCancel': (call, args) => streamsOf(call).cancel(...args),
  async 'http.grantOrigin'(call, place) {
    const { host, api, principal, invocation, effect } = call;
    // Checked before the dialog, so an invocation that may not wait asks the person nothing.
    host.scopes.assertInteractionWait(invocation);
    const answer = await askThroughHost(call, 'dialog', () => api.pluginHttpGrantOrigin(principal, ...place));
    // The call may have been given up while the dialog was open; then the plugin gets the abort's
    // reason and not the answer.
    effect?.signal.throwIfAborted();
    return answer;
  },
  'http.revokeOrigin': ({ api, principal }, place) => api.pluginHttpRevokeOrigin(principal, ...place),

  'tunnels.start': (call, [request]) =>
    call.host.actions.whileHostAsks(call.invocation, () => startWorkerTunnel(tunnelCall(call), request)),
  'tunnels.watch': (call, args) => workerTunnelOperation('watch', tunnelCall(call), ...args),
  'tunnels.snapshot': (call, args) => workerTunnelOperation('snapshot', tunnelCall(call), ...args),
  'tunnels.stop': (call, args) => workerTunnelOperation('stop', tunnelCall(call), ...args),
  'tunnels.close': (call, args) => workerTunnelOperation('close', tunnelCall(call), ...args),
};
