import type { ManagedRuntimeInstallProgress, ManagedRuntimeProjection } from '../../lsp/managed-runtime.ts';
import { event, request } from '../channel.ts';
import { pluginPrincipal, type PluginPrincipal } from '../principal.ts';
import { managedRuntimeProgress } from '../received.ts';

/** The agent runtime that the product installs, for plugins with the capability "managed-opencode". */
export const managedRuntimeChannels = {
  /** Installs nothing; null while it is not installed. */
  managedRuntimeInspectOpenCode: request<(principal: PluginPrincipal) => ManagedRuntimeProjection | null>(
    'managed-runtime:inspect-opencode',
    [pluginPrincipal],
  ),
  managedRuntimeEnsureOpenCode: request<(principal: PluginPrincipal) => ManagedRuntimeProjection>(
    'managed-runtime:ensure-opencode',
    [pluginPrincipal],
  ),
  onManagedRuntimeInstallProgress: event<ManagedRuntimeInstallProgress>('managed-runtime:install-progress', {
    filter: managedRuntimeProgress,
  }),
};
