/** Makes the owners of what plugins share, each after those that it needs. */
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import {
  createPluginRootServiceComposition,
  type PluginRootServices,
  type ServiceRootPorts,
} from './services/service-root.ts';

export interface PluginRuntimeOwnerPorts<Containers> extends ServiceRootPorts {
  readonly lifecycle?: { own(end: () => unknown): void } | undefined;
  /** Lets every container session that opens from now on have its part in the services. */
  containers(services: PluginRootServices): Containers;
}

export function registerPluginRuntimeOwners<Containers>(
  channels: ChannelRegistrar,
  { lifecycle, containers, ...ports }: PluginRuntimeOwnerPorts<Containers>,
): { readonly services: PluginRootServices; readonly containers: Containers } {
  const services = createPluginRootServiceComposition(channels, ports);
  lifecycle?.own(() => services.dispose());
  return { services, containers: containers(services) };
}
