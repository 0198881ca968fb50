/*
 * Answers a plugin's questions about tool configuration with projections, the home directory, the
 * roots of its window and a parser, each looked up at the time of the call. It holds no state and
 * needs no shutdown.
 */
import { registerAgentEnvironmentIpc } from '../../../ipc/agents/register-agent-environment-ipc.ts';
import type { HostFeature } from '../../feature.ts';
import type { AgentLedgers } from './compose-agent-ledgers.ts';
import type { PluginProcessRights } from '../compose-process-rights.ts';
import type { PluginResources } from '../compose-resources.ts';
import type { PluginHostServices } from '../feature.ts';

/** What the plugin that runs agents may see of the tools' own configuration. */
export function composeAgentEnvironment(
  host: PluginHostServices,
  { authorizeOwner }: Pick<AgentLedgers, 'authorizeOwner'>,
  { pluginRoots }: Pick<PluginResources, 'pluginRoots'>,
  { hooks }: Pick<PluginProcessRights, 'hooks'>,
): HostFeature {
  registerAgentEnvironmentIpc(host.channels, {
    authorize: authorizeOwner,
    projections: () => host.plugins.agentEnvironmentProjections(),
    home: () => host.homeDirectory,
    roots(page) {
      const ownerId = host.windowOwnerId(page);
      // A root without a real path is left out. Of two roots, one of them with a null path, only
      // the other is returned, together with its reference.
      return pluginRoots.list(ownerId).flatMap((ref) => {
        const realPath = pluginRoots.pathOf(ownerId, ref);
        return realPath === null ? [] : { realPath, ref };
      });
    },
    parser: () => hooks.projector(),
  });
  return {};
}
