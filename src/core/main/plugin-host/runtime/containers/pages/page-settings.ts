import type { PluginContainerSpawnSpec } from './contract.ts';

/**
 * All that differs between containers' pages. Sandbox, isolation, timers at full speed and the lack of dialogs, spell
 * checks and navigation are the shell's for every hidden page; images, frames and embedded objects fall to the policy.
 */
export interface PluginContainerWebPreferences {
  readonly devTools: boolean;
}

export function pluginContainerWebPreferences(devTools: boolean): PluginContainerWebPreferences {
  return Object.freeze({ devTools });
}

/** Only for the plugin that its author is developing, alone in its container, in a build that is not packaged. */
export function pluginContainerDevToolsAllowed(
  packaged: boolean,
  { product, logicalProduct, containment, pluginId }: PluginContainerSpawnSpec,
  inspectionAllowed: (pluginId: string, packaged: boolean) => boolean = () => false,
): boolean {
  if (packaged || product || logicalProduct || containment !== 'dedicated' || !pluginId) return false;
  return inspectionAllowed(pluginId, packaged);
}
