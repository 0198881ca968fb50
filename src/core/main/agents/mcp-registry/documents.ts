/*
 * Describes to the shared registry code the document that holds a scope's MCP servers, and finds
 * that document's path through the same description.
 */
import {
  isMcpRegistryServer,
  MCP_REGISTRY_POLICY,
  type McpRegistryServer,
} from '#contracts/shared/agent-registries/mcp-servers.ts';
import type { RegistryScope } from '#contracts/shared/agent-registries/names.ts';
import { registryFile, type RegistryKind } from '../registries/documents.ts';

export const MCP_REGISTRY: RegistryKind<McpRegistryServer> = {
  folder: 'agent-mcp-registry',
  projectRequired: 'mcp_registry_project_required',
  member: 'servers',
  policy: MCP_REGISTRY_POLICY,
  maxEntries: MCP_REGISTRY_POLICY.servers,
  isEntry: isMcpRegistryServer,
  // Counts credential names over all servers together: two servers with three names each count as
  // six. A list can thus keep within `maxEntries` and still fail here.
  holds: (servers) =>
    servers.reduce((sum, { credentialNames }) => sum + credentialNames.length, 0) <=
    MCP_REGISTRY_POLICY.credentialRefsPerScope,
};

export function mcpRegistryFile(dataDirectory: string, scope: RegistryScope, project: string | null): string {
  return registryFile(MCP_REGISTRY, dataDirectory, scope, project);
}
