import { canonicalPluginServiceName } from '../contracts/service-names.ts';

/** Names one contract file within its package. */
export function pluginServiceAdapterKey(name: string, providerVersion: number, consumerVersion: number): string {
  return `${canonicalPluginServiceName(name)}@${providerVersion}:${consumerVersion}`;
}

/** Names one offer of a service in every window and at every start: it holds no window and no generation. */
export function pluginServiceProviderCoordinate(
  pluginId: string,
  name: string,
  providerVersion: number,
  consumerVersion: number = providerVersion,
): string {
  return `${pluginId}/${pluginServiceAdapterKey(name, providerVersion, consumerVersion)}`;
}
