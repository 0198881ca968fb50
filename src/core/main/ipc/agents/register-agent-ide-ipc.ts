/*
 * Puts the workspace's IDE tools within reach of plugins that run agents. Each handler builds a
 * caller from the authorized actor and passes it, with the rest of the request, to the matching
 * tool method.
 */
import { agentIdeChannels as rows } from '#contracts/shared/channels/agents/ide.ts';
import type { Call, ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { IdeToolCaller, IdeWorkspaceTools } from '../../agents/ide/contract.ts';
import type { PluginFileActor } from '../../plugin-host/resources/contract.ts';

export interface AgentIdeIpcPorts {
  readonly tools: IdeWorkspaceTools;
  /** Throws, now or at any later check of the actor, for a plugin that may run no agents. */
  readonly authorizeLeaseOwner: (call: Call, principal: PluginPrincipal) => PluginFileActor;
}

export function registerAgentIdeIpc(
  channels: ChannelRegistrar,
  { tools, authorizeLeaseOwner }: AgentIdeIpcPorts,
): void {
  // Built anew for each call, so no authorization is carried over from an earlier one. The signal
  // and `assertCurrent` go along, which lets a tool notice after a wait that its caller has
  // lapsed. `assertCurrent` leaves the actor here, so it must not need the actor as its `this`.
  const callerOf = (call: Call, principal: PluginPrincipal): IdeToolCaller => {
    const { ownerId, pluginId, installationId, signal, assertCurrent } = authorizeLeaseOwner(call, principal);
    return { page: call.page, ownerId, pluginId, installationId, signal, assertCurrent };
  };
  channels.handle(rows.agentIdeCatalogue, (call, principal, attempt) =>
    tools.catalogue(callerOf(call, principal), attempt),
  );
  channels.handle(rows.agentIdeInvoke, (call, principal, ...request) =>
    tools.invoke(callerOf(call, principal), ...request),
  );
  channels.handle(rows.agentIdeCancel, (call, principal, callId) => tools.cancel(callerOf(call, principal), callId));
  channels.handle(rows.agentIdeVerify, (call, principal, ...request) =>
    tools.verify(callerOf(call, principal), ...request),
  );
}
