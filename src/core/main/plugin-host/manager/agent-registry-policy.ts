/** For which configuration targets of which agents the registries have entries. */
import type { McpRegistryAgent } from '#contracts/shared/agent-registries/mcp-servers.ts';
import type { SkillsRegistryTarget } from '#contracts/shared/agent-registries/skills.ts';

export interface AgentRegistryPolicy {
  /** By the target's coordinate in the catalogue. */
  readonly mcpCoordinates: Readonly<Record<string, McpRegistryAgent>>;
  readonly skillsCoordinates: Readonly<Record<string, SkillsRegistryTarget>>;
  /** The package that has this target publishes the entries. */
  readonly mcpProviderCoordinate?: string;
  readonly skillsProviderCoordinate?: string;
}

const AGENTS = ['claude', 'codex', 'copilot', 'gemini', 'opencode', 'vorn', 'zuzu'] as const;
const coordinates = (kind: string) =>
  Object.freeze(Object.fromEntries(AGENTS.map((agent) => [`agent.${kind}.${agent}`, agent])));

export const AGENT_REGISTRY_POLICY: AgentRegistryPolicy = Object.freeze({
  mcpCoordinates: coordinates('mcp'),
  skillsCoordinates: coordinates('skills'),
});

/** The policy of a product whose packages have these targets: the first of each kind names the publisher. */
export function agentRegistryPolicyOf(shipped: readonly string[]): AgentRegistryPolicy {
  const first = (known: object): string | undefined => shipped.find((coordinate) => Object.hasOwn(known, coordinate));
  const mcp = first(AGENT_REGISTRY_POLICY.mcpCoordinates);
  const skills = first(AGENT_REGISTRY_POLICY.skillsCoordinates);
  return {
    ...AGENT_REGISTRY_POLICY,
    ...(mcp !== undefined && { mcpProviderCoordinate: mcp }),
    ...(skills !== undefined && { skillsProviderCoordinate: skills }),
  };
}
