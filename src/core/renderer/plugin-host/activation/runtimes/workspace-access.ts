/**
 * What editors, tabs and problems show of the project never passes the host process, so the window itself must follow
 * what the person decided. A plugin is stopped for each such decision: one answer holds for a whole generation.
 */
import { pluginCapabilityCandidates, pluginDeclaredCapabilities } from '#contracts/plugin-api/packages/capabilities.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginWorkerEntry, PluginWorkspaceAccess } from '../../workers/request.ts';

export async function readWorkspaceAccess(
  { id, manifest }: Pick<PluginWorkerEntry, 'id' | 'manifest'>,
  api: Pick<HostApi, 'pluginsPermissions'>,
): Promise<PluginWorkspaceAccess> {
  const declared = pluginCapabilityCandidates(pluginDeclaredCapabilities(manifest), 'files-workspace');
  if (declared.length === 0) return 'undeclared';
  const { rows = [] } = (await api.pluginsPermissions(id)) ?? {};
  return rows.some(({ capability, permitted }) => permitted && declared.includes(capability)) ? 'allowed' : 'denied';
}
