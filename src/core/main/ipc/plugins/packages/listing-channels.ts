/*
 * Answers four window requests for plugin listings by handing each one to the `PluginListings`
 * that `load` brings. `load` is awaited anew for every request, so a null answer is not remembered
 * and a later request can reach real listings. While it is null, fixed empty answers stand in, and
 * the window gets a result of the usual shape and no error.
 */
import type { PluginRuntimeEntry, PluginRuntimePlan } from '#contracts/plugin-api/activation/runtime-plan.ts';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import type { Call, ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { pluginListingChannels } from '#contracts/shared/channels/plugins/plugins.ts';

export interface PluginListings {
  list(call: Call): Promise<readonly PluginPackageEntry[]>;
  hostActions(call: Call): Promise<string | null>;
  runtimeList(call: Call, requestId: string | undefined): Promise<readonly PluginRuntimeEntry[]>;
  runtimePlan(call: Call, requestId: string | undefined): Promise<PluginRuntimePlan>;
}

const NO_LISTINGS: PluginListings = {
  list: async () => [],
  hostActions: async () => null,
  runtimeList: async () => [],
  runtimePlan: async () => ({
    entries: [],
    plan: { ordered: [], blocked: [], awaiting: [], deferred: [], dependencies: [] },
  }),
};

/** `load` answers null while there is no plugin, and has then loaded nothing. */
export function registerPluginRuntimeCatalogueIpc(
  channels: ChannelRegistrar,
  load: () => Promise<PluginListings | null>,
): void {
  // Null alone leads to the empty answers. A rejection of `load` passes through and fails the
  // request.
  const listings = async (): Promise<PluginListings> => (await load()) ?? NO_LISTINGS;
  const { pluginsList, pluginsHostActions, pluginsRuntimeList, pluginsRuntimePlan } = pluginListingChannels;
  channels.handle(pluginsList, async (call) => (await listings()).list(call));
  channels.handle(pluginsHostActions, async (call) => (await listings()).hostActions(call));
  channels.handle(pluginsRuntimeList, async (call, requestId) => (await listings()).runtimeList(call, requestId));
  channels.handle(pluginsRuntimePlan, async (call, requestId) => (await listings()).runtimePlan(call, requestId));
}
