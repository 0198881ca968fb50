/** The registry's servers for an agent that the host itself starts. Secrets go by the environment, never the command. */
import { hash } from 'node:crypto';
import { oneOf } from '#contracts/shared/records/shapes.ts';
import type { McpRegistryRow } from '#contracts/shared/channels/agents/registries.ts';
import { codedError } from '../../plugin-host/services/contract.ts';
import { mcpRegistryAgentEntry } from './agent-entry.ts';
import type { McpRegistryOwner } from './owner.ts';

/** What an agent takes, and how its configuration names a variable. */
interface RuntimeRules {
  readonly takes: (row: McpRegistryRow) => boolean;
  readonly secrets: number;
  readonly reference: (variable: string) => string;
}

const RULES = {
  // The managed runtime takes no local servers, and few variables.
  vorn: { takes: ({ transport }) => transport === 'http', secrets: 4, reference: (name) => `{env:${name}}` },
  claude: { takes: () => true, secrets: 16, reference: (name) => `\${${name}}` },
  // It passes variables on only under their own names.
  codex: {
    takes: ({ transport, storedCredentials }) => transport === 'http' || storedCredentials.length === 0,
    secrets: 16,
    reference: (name) => name,
  },
} as const satisfies Readonly<Record<string, RuntimeRules>>;

export type McpRegistryRuntimeAgent = keyof typeof RULES;
export const isMcpRegistryRuntimeAgent = oneOf(...(Object.keys(RULES) as McpRegistryRuntimeAgent[]));

export interface McpRegistryProjection {
  readonly generation: string;
  /** By name, in the agent's own form. */
  readonly servers: Readonly<Record<string, unknown>>;
  readonly environmentNames: readonly string[];
  /** Throws once the registry, or the window's project, has changed. */
  assertCurrent(): void;
  /** The variables with their secrets. */
  materializeEnvironment(): Readonly<Record<string, string>>;
}

function variableOf({ scope, id }: McpRegistryRow, name: string): string {
  return `VORN_MCP_${hash('sha256', `${scope}\0${id}`).slice(0, 16).toUpperCase()}_${name}`;
}

function entryFor(row: McpRegistryRow, agent: McpRegistryRuntimeAgent, names: readonly string[]): object {
  const { reference } = RULES[agent];
  const values = Object.fromEntries(names.map((name) => [name, reference(variableOf(row, name))]));
  if (agent !== 'codex' || row.transport === 'stdio') return mcpRegistryAgentEntry(row, agent, values);
  const [token] = Object.values(values);
  return { url: row.url, ...(token !== undefined && { bearer_token_env_var: token }) };
}

/** A project's server hides the machine's of the same name. */
export function projectMcpRegistry(owner: McpRegistryOwner, agent: McpRegistryRuntimeAgent): McpRegistryProjection {
  const { generation, rows } = owner.inspect();
  const servers: Record<string, unknown> = {};
  const variables = new Map<string, { readonly row: McpRegistryRow; readonly name: string }>();
  const { takes, secrets } = RULES[agent];
  for (const row of rows.toSorted((one, other) => other.scope.localeCompare(one.scope))) {
    const { name, agents, storedCredentials } = row;
    if (!agents.includes(agent) || Object.hasOwn(servers, name) || !takes(row)) continue;
    if (variables.size + storedCredentials.length > secrets) continue;
    servers[name] = entryFor(row, agent, storedCredentials);
    for (const secret of storedCredentials) variables.set(variableOf(row, secret), { row, name: secret });
  }
  const assertCurrent = (): void => {
    owner.assertCurrent();
    if (owner.inspect().generation !== generation) throw codedError('mcp_registry_stale');
  };
  return Object.freeze<McpRegistryProjection>({
    generation,
    servers: Object.freeze(servers),
    environmentNames: Object.freeze([...variables.keys()]),
    assertCurrent,
    materializeEnvironment() {
      assertCurrent();
      return Object.fromEntries(
        Array.from(variables, ([variable, { row, name }]) => {
          const value = owner.materialize(row).values[name];
          if (!value) throw codedError('mcp_registry_stale');
          return [variable, value];
        }),
      );
    },
  });
}
