import type { PluginListings } from '../../ipc/plugins/listing-channels.ts';
import type { HostFeature, HostServices } from '../feature.ts';

/** What every feature of the plugin host builds on. */
export interface PluginCore {
  readonly listings: PluginListings | null;
}

export function composeManager(_host: HostServices): HostFeature & { readonly services: PluginCore } {
  return { services: { listings: null } };
}
