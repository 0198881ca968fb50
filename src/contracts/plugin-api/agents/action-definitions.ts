/**
 * What an agent action is, made from its row in the manifest. Host and window both derive it, and a task names the
 * revision that it was started under, so both must come to the same text.
 */
import { sha256Hex } from '../../shared/json/sha256.ts';
import {
  AGENT_ACTION_DEFINITION_KIND,
  AGENT_ACTION_SCHEMA_VERSION,
  validateAgentActionDefinition,
  type AgentActionDefinition,
} from '../../shared/ai-tasks/actions.ts';
import { freezeTree } from '../contracts/freeze-tree.ts';
import { isPluginAgentActionConfig } from './configs.ts';
import type { PluginAgentContribution } from './declarations.ts';
import { parsePluginAgentContributionRef } from './references.ts';

/** The one kind of contribution that each list of an action's config may name, in the order of the lists. */
export const ACTION_DEPENDENCY_KINDS = Object.freeze({
  context: 'agent.context-source@1',
  guidance: 'agent.guidance@1',
  tools: 'agent.tool@1',
  verifiers: 'agent.verifier@1',
  deliveries: 'agent.delivery@1',
} as const);
export type AgentActionDependencyRole = keyof typeof ACTION_DEPENDENCY_KINDS;

export interface AgentActionContributionRef {
  readonly id: string;
  readonly version: number;
}

/** Null when one of them is no reference. */
export function contributionRefs2(values: readonly unknown[]): readonly AgentActionContributionRef[] | null {
  const refs = values.flatMap((value) => {
    const parsed = parsePluginAgentContributionRef(value);
    return parsed ? [{ id: parsed.canonicalId, version: parsed.version }] : [];
  });
  return refs.length === values.length ? freezeTree(refs) : null;
}

/** Null when a reference doesn't parse, or when risk, route and result don't agree. */
export function deriveAgentActionDefinition(
  pluginId: string,
  { id: localId, title, config }: Pick<PluginAgentContribution, 'id' | 'title' | 'config'>,
): AgentActionDefinition | null {
  if (!isPluginAgentActionConfig(config)) return null;
  const context = contributionRefs2(config.context);
  const guidance = contributionRefs2(config.guidance);
  const tools = contributionRefs2(config.tools);
  const verifiers = contributionRefs2(config.verifiers);
  const deliveries = contributionRefs2(config.deliveries);
  if (!context || !guidance || !tools || !verifiers || !deliveries) return null;
  // The order of the members is part of the revision.
  const core = {
    schemaVersion: AGENT_ACTION_SCHEMA_VERSION,
    kind: AGENT_ACTION_DEFINITION_KIND,
    id: `${pluginId}/${localId}`,
    ownerPlugin: pluginId,
    localId,
    actionVersion: 1,
    presentation: { title: structuredClone(title), description: structuredClone(title) },
    subjects: [
      {
        kind: config.subjectKind,
        schemaId: config.subjectSchema,
        schemaVersion: config.subjectVersion,
        maxBytes: config.subjectBytes,
      },
    ],
    requirements: {
      context,
      guidance,
      tools,
      verifiers,
      deliveries,
      route: {
        schemaVersion: AGENT_ACTION_SCHEMA_VERSION,
        capabilities: [...config.routeCapabilities],
        workspace: config.workspace,
        permissions: [...config.permissions],
        verification: verifiers.length > 0,
        delivery: deliveries.length > 0,
      },
      result: {
        id: config.resultSchema,
        version: config.resultVersion,
        maxBytes: config.resultBytes,
        dataSchema: structuredClone(config.resultDataSchema),
      },
    },
    risk: config.risk,
  };
  const definition = freezeTree({ ...core, descriptorRevision: `sha256:${sha256Hex(JSON.stringify(core))}` });
  return validateAgentActionDefinition(definition, pluginId) ? definition : null;
}
