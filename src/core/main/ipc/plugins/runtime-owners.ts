/** Makes the owners of what plugins share, each after those that it needs. */
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { StartDelegatedTunnel } from '../../plugin-host/services/plugin-services/calls/delegated-tunnels.ts';
import { createPluginRootServiceComposition, type PluginRootServices, type ServiceRootPorts } from './service-root.ts';

export interface PluginRuntimeOwnerPorts<Containers> extends Omit<ServiceRootPorts, 'startTunnel'> {
  /**
   * Registers the channels of tunnels, which start a provider's tunnel by `startService`. No request comes before the
   * registration has ended. Without them no service opens a tunnel.
   */
  readonly tunnels?:
    | ((startService: PluginRootServices['startTunnel']) => { readonly startDelegated: StartDelegatedTunnel })
    | undefined;
  readonly lifecycle?: { own(end: () => unknown): void } | undefined;
  /** Lets every container session that opens from now on have its part in the services. */
  containers(services: PluginRootServices): Containers;
}

export function registerPluginRuntimeOwners<Containers>(
  channels: ChannelRegistrar,
  { tunnels, lifecycle, containers, ...ports }: PluginRuntimeOwnerPorts<Containers>,
): { readonly services: PluginRootServices; readonly containers: Containers } {
  const tunnelOwner = tunnels?.((...request) => services.startTunnel(...request));
  const services: PluginRootServices = createPluginRootServiceComposition(channels, {
    ...ports,
    startTunnel: tunnelOwner?.startDelegated,
  });
  lifecycle?.own(() => services.dispose());
  return { services, containers: containers(services) };
}
