import type { PluginTrustTier } from '#contracts/plugin-api/contracts/identity.ts';
import { pluginDeclaredCapabilities } from '#contracts/plugin-api/packages/capabilities.ts';
import { pluginWorkerMethodRefusal, type PluginBrokerMethod } from '#contracts/plugin-api/workers/methods/table.ts';

/** The window's first step for every call of a plugin. It asks what is declared; what is granted is asked later. */
export function assertPluginWorkerMethodServed(
  method: string,
  tier: PluginTrustTier,
  manifest: { readonly id: string },
): asserts method is PluginBrokerMethod {
  const refusal = pluginWorkerMethodRefusal(method, tier, pluginDeclaredCapabilities(manifest));
  switch (refusal?.reason) {
    case 'unknown':
      throw new Error(`Plugin ${manifest.id} called an unknown host method ${method}`);
    case 'tier':
      throw new Error(`Host method ${method} is not served to ${tier} plugins`);
    case 'capability':
      throw new Error(`Plugin ${manifest.id} did not declare capability ${refusal.capability}`);
    case undefined:
  }
}
