/*
 * Turns a worker's request into the frozen host object that the handlers of its plugin's calls
 * receive. The request's ports are carried over, its entry is reduced to the plugin id, and its
 * window internals move to `internals`. Optional callbacks become functions that can be called
 * without a check, while a port the request lacks stays absent for handlers to detect.
 */
import type { PluginHostInternals } from '../../internals.ts';
import type { PluginWorkerAuthority, PluginWorkerPorts, PluginWorkerRequest } from '../request.ts';

export interface PluginComputePort {
  start(name: string): Promise<unknown>;
  stop(name: string): unknown;
}

/** What the handlers of one plugin's calls may use: the ports of its request, and the window. */
export interface PluginBrokerHost extends PluginWorkerPorts, PluginWorkerAuthority {
  readonly pluginId: string;
  readonly internals: PluginHostInternals;
  readonly compute?: PluginComputePort | undefined;
  /** The host process fills a sidecar call's network endpoints itself. */
  readonly mainServiceEndpoints?: true;
  readonly onPackageProgress: NonNullable<PluginWorkerPorts['onPackageProgress']>;
  readonly onRuntimeProgress: NonNullable<PluginWorkerPorts['onRuntimeProgress']>;
  readonly setCloseGuard: NonNullable<PluginWorkerPorts['setCloseGuard']>;
}

export function pluginWorkerTunnelPorts({
  tunnels,
  delegatedTunnels,
  nativeServices,
}: PluginWorkerRequest): Pick<PluginBrokerHost, 'tunnels' | 'delegatedTunnels' | 'mainServiceEndpoints'> {
  // A missing port adds no key at all, and `nativeServices` only leaves a flag here.
  return {
    ...(tunnels && { tunnels }),
    ...(delegatedTunnels && { delegatedTunnels }),
    ...(nativeServices && { mainServiceEndpoints: true }),
  };
}

export function createWorkerBrokerHost(request: PluginWorkerRequest, compute?: PluginComputePort): PluginBrokerHost {
  // `host` is renamed because the result is itself called the host.
  const { entry, host: internals, ...ports } = request;
  return Object.freeze({
    ...ports,
    ...pluginWorkerTunnelPorts(request),
    pluginId: entry.id,
    internals,
    compute,
    // Each wrapper looks its callback up on the request when called, and does nothing if there is
    // none.
    onPackageProgress: (requestId, progress) => request.onPackageProgress?.(requestId, progress),
    onRuntimeProgress: (requestId, progress) => request.onRuntimeProgress?.(requestId, progress),
    setCloseGuard: (reason) => request.setCloseGuard?.(reason),
  } satisfies PluginBrokerHost);
}
