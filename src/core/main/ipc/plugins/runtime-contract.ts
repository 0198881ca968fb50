/** What the channels that list and prepare plugins are made of. */
import type { Page } from '#contracts/shared/shell/index.ts';
import type { PluginManager } from '../../plugin-host/manager/plugin-manager.ts';
import type { PluginPrincipalRegistry } from '../../plugin-host/principals/registry.ts';

export interface PluginRuntimeChannelPorts {
  readonly plugins: PluginManager;
  readonly principals: Pick<PluginPrincipalRegistry, 'issue' | 'reconcile'>;
  readonly revokePluginResources: (page: Page, pluginId: string, reason: string) => unknown;
  /** The page gets its room, and takes part in every quiesce from now on. */
  readonly ensureRendererResources: (page: Page) => void;
  readonly applyPluginReadPaths: () => void;
}
