/*
 * Registers the IPC of the IDE's tools with an empty set: the catalogue lists nothing, invoking
 * and verifying reject with `ide_tools_unavailable`, and cancelling answers false. Lease owners
 * are still authorized by the agents' workspaces.
 */
import { registerAgentIdeIpc } from '../../ipc/agents/register-agent-ide-ipc.ts';
import type { HostFeature } from '../feature.ts';
import type { AgentWorkspaces } from './compose-agent-workspaces.ts';
import type { PluginHostServices } from './feature.ts';

/** The IDE's tools for agents' tasks. */
export function composeAgentIde(host: PluginHostServices, { authorizeLeaseOwner }: AgentWorkspaces): HostFeature {
  const unavailable = (): Promise<never> => Promise.reject(new Error('ide_tools_unavailable'));
  const tools = { catalogue: async () => [], invoke: unavailable, cancel: () => false, verify: unavailable };
  registerAgentIdeIpc(host.channels, { tools, authorizeLeaseOwner });
  return {};
}
