/*
 * Routes calls on the MCP server and skill registries straight to the host API. The principal
 * comes from the call and goes first, so a plugin's arguments can't take its place; the credential
 * entry alone reaches no host method.
 */
import type { BrokerHandlers } from '../../contract.ts';

/** The MCP servers and the skills that agents are given. */
export const agentRegistries: BrokerHandlers = {
  'agents.mcpRegistry.inspect': ({ api, principal }) => api.mcpRegistryInspect(principal),
  'agents.mcpRegistry.save': ({ api, principal }, args) => api.mcpRegistrySave(principal, ...args),
  'agents.mcpRegistry.remove': ({ api, principal }, args) => api.mcpRegistryRemove(principal, ...args),
  'agents.mcpRegistry.oauth': ({ api, principal }, args) => api.mcpRegistryOAuth(principal, ...args),
  'agents.mcpRegistry.credential'() {
    // Refuses at once, whatever the arguments, so no credential is returned through this handler.
    throw new Error('mcp_registry_main_owner_required');
  },
  'agents.skillsRegistry.inspect': ({ api, principal }) => api.skillsRegistryInspect(principal),
  'agents.skillsRegistry.read': ({ api, principal }, args) => api.skillsRegistryRead(principal, ...args),
  'agents.skillsRegistry.save': ({ api, principal }, args) => api.skillsRegistrySave(principal, ...args),
  'agents.skillsRegistry.remove': ({ api, principal }, args) => api.skillsRegistryRemove(principal, ...args),
};
