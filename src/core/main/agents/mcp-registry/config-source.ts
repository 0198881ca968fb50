/** Lets agents' own configuration files have the registry's servers. No plugin sees what is written. */
import { MCP_REGISTRY_POLICY, type McpRegistryAgent } from '#contracts/shared/agent-registries/mcp-servers.ts';
import { isRegistryScope, type RegistryScope } from '#contracts/shared/agent-registries/names.ts';
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { ConfigHostSourceProvider } from '../../plugin-host/config/catalog/contract.ts';
import { AGENT_REGISTRY_POLICY, type AgentRegistryPolicy } from '../../plugin-host/manager/agent-registry-policy.ts';
import { mcpRegistryAgentEntry } from './agent-entry.ts';
import type { McpRegistryOwner } from './owner.ts';

/**
 * Narrowed to the two reading methods, so publishing can't change the registry.
 */
type Owner = Pick<McpRegistryOwner, 'inspect' | 'materialize'>;

/** More would not fit into one entry's input. */
const MAX_PUBLISHED_SERVERS = 16;

/** Null unless every server is there, for this agent, in the generation that was asked for. */
export function registryPublicationInput(
  owner: Owner,
  generation: string,
  scope: RegistryScope,
  ids: string | readonly string[],
  agent: McpRegistryAgent,
): string | null {
  // Generation and rows are taken from this one snapshot, so the rows belong to the generation
  // that is compared.
  const snapshot = owner.inspect();
  const list = typeof ids === 'string' ? [ids] : ids;
  // One to sixteen ids without repeats: `['a', 'a']` has length 2 but a set of size 1 and is
  // refused.
  const isListed = list.length >= 1 && list.length <= MAX_PUBLISHED_SERVERS && new Set(list).size === list.length;
  if (snapshot.generation !== generation || !isListed) return null;
  const entries: object[] = [];
  for (const id of list) {
    // Scope and id must both match. One missing row fails the whole request, so a partial list is
    // not published.
    const row = snapshot.rows.find((one) => one.scope === scope && one.id === id && one.agents.includes(agent));
    if (!row) return null;
    const { server, values } = owner.materialize(row);
    entries.push({ name: server.name, entry: mcpRegistryAgentEntry(server, agent, values) });
  }
  // The form of the question decides the form of the answer: `'a'` gives a bare `{ name, entry }`,
  // while `['a']` gives `{ entries: [...] }` with one item.
  const input = JSON.stringify(typeof ids === 'string' ? entries[0] : { entries });
  // Measured in UTF-8 bytes, not characters: an `é` counts as 2.
  return utf8Length(input) <= MCP_REGISTRY_POLICY.publicationBytes ? input : null;
}

/**
 * Exactly one of the two must be given; both or neither gives null. An empty list passes here and
 * is refused by the length check in `registryPublicationInput`.
 */
function idsOf({ serverId, serverIds }: Readonly<Record<string, unknown>>): string | readonly string[] | null {
  if ((serverId === undefined) === (serverIds === undefined)) return null;
  if (typeof serverId === 'string') return serverId;
  return Array.isArray(serverIds) && serverIds.every((id): id is string => typeof id === 'string') ? serverIds : null;
}

export function createMcpRegistryConfigSource(
  current: () => Owner | null,
  policy: AgentRegistryPolicy = AGENT_REGISTRY_POLICY,
): ConfigHostSourceProvider {
  return Object.freeze<ConfigHostSourceProvider>({
    slotId: 'registry',
    sourceId: 'mcp-registry',
    compatibility: 'mcp-registry:entry:v1',
    currentGeneration: () => current()?.inspect().generation ?? null,
    // The agent follows from the catalog coordinate through the policy's table, not from `params`,
    // so a caller can't name another one. Each refusal is a plain null that doesn't say which
    // condition failed.
    materialize({ generation, catalogCoordinate, operationId, params }) {
      const owner = current();
      const agent = ownRow(policy.mcpCoordinates, catalogCoordinate);
      const ids = idsOf(params);
      const { scope } = params;
      if (!owner || !agent || ids === null || !isRegistryScope(scope)) return null;
      if (operationId !== 'replace-owned' && operationId !== 'upsert-owned-if-absent') return null;
      const adapterInput = registryPublicationInput(owner, generation, scope, ids, agent);
      return adapterInput === null ? null : Object.freeze({ adapterInput });
    },
  });
}
