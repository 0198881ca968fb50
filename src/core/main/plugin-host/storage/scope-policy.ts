/*
 * Decides between the machine and the project layer by putting a plugin's manifest to the settings
 * functions of the contracts. Writes may carry a requested scope, which is narrowed by
 * payloadScope and then accepted or refused with a PluginScopeError. The manifest is fetched anew
 * on each call, so nothing is remembered here.
 */
import {
  pluginDataScope,
  pluginFreeSecretScope,
  pluginMachineSettingKeys,
  pluginSettingScope,
} from '#contracts/plugin-api/packages/contributions/settings.ts';
import type { PluginDataScope } from '#contracts/plugin-api/packages/manifest.ts';

export class PluginScopeError extends Error {
  override readonly name = 'PluginScopeError';
  readonly code = 'plugin_scope_refused';
}

function pluginScopeRefused(text: string): PluginScopeError {
  return new PluginScopeError(`plugin_scope_refused: ${text}`);
}

/**
 * Anything but the two known words counts as no request: "global" or 7 gives undefined, and the
 * manifest's own scope is used without a refusal.
 */
function payloadScope(requested: unknown): PluginDataScope | undefined {
  return requested === 'machine' || requested === 'project' ? requested : undefined;
}

/** Whether a plugin's data, settings and secrets belong to the machine or the project. Only its manifest decides. */
export function createPluginScopePolicy(manifestOf: (pluginId: string) => unknown) {
  const settingScope = (pluginId: string, key: string) => pluginSettingScope(manifestOf(pluginId), key);
  return {
    dataScope: (pluginId: string) => pluginDataScope(manifestOf(pluginId)),
    settingScope,
    machineSettingKeys: (pluginId: string) => pluginMachineSettingKeys(manifestOf(pluginId)),
    settingWriteScope(pluginId: string, key: string, requested?: unknown): PluginDataScope {
      const scope = settingScope(pluginId, key);
      // With the scope "project", undefined and "project" pass and "machine" throws.
      if ((payloadScope(requested) ?? scope) === scope) return scope;
      throw pluginScopeRefused(`the package manifest keeps this key in the ${scope} layer`);
    },
    /** Of a secret that no slot covers. */
    freeSecretScope(pluginId: string, requested?: unknown): PluginDataScope {
      const scope = pluginFreeSecretScope(manifestOf(pluginId), payloadScope(requested));
      // Null is the contract function's way of refusing the requested scope.
      if (scope === null) throw pluginScopeRefused('this package keeps its secrets in the project');
      return scope;
    },
  };
}
