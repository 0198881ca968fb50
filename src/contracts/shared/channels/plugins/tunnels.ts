/** The network tunnels that a window asks for in a plugin's name. It names each by the handle of the plugin's ref. */
import type { TunnelServiceProof } from '../../../plugin-api/services/control-requests.ts';
import { isPluginId } from '../../../plugin-api/contracts/identity.ts';
import type { SidecarEndpoint } from '../../../plugin-api/sidecars/network-endpoints.ts';
import { isPluginTunnelRequest, type PluginTunnelRequest } from '../../../plugin-api/tunnels/request.ts';
import type { PluginTunnelSnapshot } from '../../../plugin-api/tunnels/snapshot.ts';
import { request } from '../channel.ts';
import { having, record, text, wholeNumber, type Check } from '../checks.ts';
import { pluginPrincipal as principal, type PluginPrincipal as Principal } from '../principal.ts';

const handle = text({ min: 1, max: 128 });
const name = text({ min: 1, max: 512 });
const tunnelRequest: Check<PluginTunnelRequest> = (value, field) =>
  isPluginTunnelRequest(value) ? null : `${field} must be a tunnel request`;

/** The service call of a consumer, as the window has admitted and charged it. */
export interface TunnelServiceCall {
  readonly consumer: Principal;
  readonly service: string;
  readonly contractDigest: string;
  readonly operationId: string;
  readonly selector?: unknown;
}

const serviceCall: Check<TunnelServiceCall> = record({
  consumer: principal,
  service: name,
  contractDigest: name,
  operationId: name,
  selector: () => null,
});
/** Of one call that the host itself has passed on to the provider. */
const serviceProof: Check<TunnelServiceProof> = record({ ticket: name, invocationId: name });
/** Answered also when the window has left its project or the plugin has been switched off. */
const CLOSING = { binding: 'window' } as const;

type OnTunnel<Rest extends unknown[], Answer> = (principal: Principal, handle: string, ...rest: Rest) => Answer;

export const pluginTunnelChannels = {
  /** Asks the person, and answers once the tunnel stands. */
  pluginTunnelStart: request<OnTunnel<[request: PluginTunnelRequest], PluginTunnelSnapshot>>('tunnels:start', [
    principal,
    handle,
    tunnelRequest,
  ]),
  pluginTunnelStartDelegated: request<
    OnTunnel<[request: PluginTunnelRequest, call: TunnelServiceCall], PluginTunnelSnapshot>
  >('tunnels:start-delegated', [principal, handle, tunnelRequest, serviceCall]),
  pluginTunnelStartService: request<
    OnTunnel<[request: PluginTunnelRequest, proof: TunnelServiceProof], PluginTunnelSnapshot>
  >('tunnels:start-service', [principal, handle, tunnelRequest, serviceProof]),
  pluginTunnelSnapshot: request<OnTunnel<[], PluginTunnelSnapshot>>('tunnels:snapshot', [principal, handle]),
  /** Answers when there is news, or after a while. */
  pluginTunnelWatch: request<OnTunnel<[observedRevision: number], PluginTunnelSnapshot>>('tunnels:watch', [
    principal,
    handle,
    wholeNumber({ min: 0 }),
  ]),
  pluginTunnelStop: request<OnTunnel<[], PluginTunnelSnapshot>>('tunnels:stop', [principal, handle], CLOSING),
  /** Also gives up a start whose person hasn't answered yet. */
  pluginTunnelClose: request<OnTunnel<[], void>>('tunnels:close', [principal, handle], CLOSING),
  /** For the consumer that the tunnel was opened for, while it stands. */
  pluginTunnelEndpoint: request<OnTunnel<[consumerId: string], SidecarEndpoint>>('tunnels:endpoint', [
    principal,
    handle,
    having(text(), isPluginId, 'must be a plugin id'),
  ]),
};
