/*
 * Routes calls on the MCP server and skill registries to the host API that optionalHostApi gives
 * for the call. Apart from the credential entry, which throws, the entries put the calling
 * principal ahead of the plugin's own arguments and return the host's answer unchanged.
 */
import { optionalHostApi } from '../../../api/facades/optional-host-api.ts';
import type { BrokerCall, BrokerHandlers } from '../contract.ts';

const hostOf = ({ api }: BrokerCall) => optionalHostApi(api);

/** The MCP servers and the skills that agents are given. */
export const agentRegistries: BrokerHandlers = {
  'agents.mcpRegistry.inspect': (call) => hostOf(call).mcpRegistryInspect(call.principal),
  'agents.mcpRegistry.save': (call, args) => hostOf(call).mcpRegistrySave(call.principal, ...args),
  'agents.mcpRegistry.remove': (call, args) => hostOf(call).mcpRegistryRemove(call.principal, ...args),
  'agents.mcpRegistry.oauth': (call, args) => hostOf(call).mcpRegistryOAuth(call.principal, ...args),
  'agents.mcpRegistry.credential'() {
    // Thrown before any host call and without a look at the arguments, so asking for a credential
    // here ends in this error code.
    throw new Error('mcp_registry_main_owner_required');
  },
  'agents.skillsRegistry.inspect': (call) => hostOf(call).skillsRegistryInspect(call.principal),
  'agents.skillsRegistry.read': (call, args) => hostOf(call).skillsRegistryRead(call.principal, ...args),
  'agents.skillsRegistry.save': (call, args) => hostOf(call).skillsRegistrySave(call.principal, ...args),
  'agents.skillsRegistry.remove': (call, args) => hostOf(call).skillsRegistryRemove(call.principal, ...args),
};
