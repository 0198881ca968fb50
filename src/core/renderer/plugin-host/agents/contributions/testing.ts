/*
 * Builds plugin contributions, and the publication that carries them, from a few arguments, so
 * that a test names just the ids, tools or generation it is about and takes fixed values for the
 * rest.
 */
import type { PluginAgentContribution } from '#contracts/plugin-api/agents/declarations.ts';
import type { AgentContributionPublication } from './contract.ts';

export function tool(id: string, title = id): PluginAgentContribution {
  return { id, kind: 'agent.tool@1', title };
}

/** An analysis that works with these tools. */
export function action(id: string, ...tools: string[]): PluginAgentContribution {
  return {
    id,
    kind: 'agent.action@1',
    title: id,
    config: {
      context: [],
      guidance: [],
      tools,
      verifiers: [],
      deliveries: [],
      subjectKind: 'document',
      subjectSchema: 'sample.subject',
      subjectVersion: 1,
      subjectBytes: 1024,
      routeCapabilities: ['structured-result', 'workspace-read'],
      workspace: 'read-only',
      permissions: ['read'],
      resultSchema: 'sample.result',
      resultVersion: 1,
      resultBytes: 1024,
      resultDataSchema: { type: 'object' },
      risk: 'analysis',
    },
  };
}

export function publication(
  pluginId: string,
  generation: number,
  contributions: readonly PluginAgentContribution[],
  more: Partial<AgentContributionPublication> = {},
): AgentContributionPublication {
  return {
    pluginId,
    generation,
    contributions,
    tier: 'standard',
    // The answer echoes the call, so a test can tell which publication served it: plugin p at
    // generation 2 answers with by set to p:2. Since more is spread last, it can replace this
    // function as well.
    invoke: (localId, operation, input) => ({ by: `${pluginId}:${generation}`, localId, operation, input }),
    ...more,
  };
}
