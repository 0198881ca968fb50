/*
 * Resolves the references in an action's config to the exact generations that serve them now. A
 * first pass checks the references of the action rows and collects frozen lists; a second writes
 * those lists back as `dependencyGenerations`. A refusal throws during the first pass, before any
 * write. The caller's map is changed in place.
 */
import {
  ACTION_DEPENDENCY_KINDS,
  type AgentActionDependencyRole,
} from '#contracts/plugin-api/agents/action-definitions.ts';
import { parsePluginAgentContributionRef } from '#contracts/plugin-api/agents/references.ts';
import { asText } from '#contracts/plugin-api/contracts/own.ts';
import type { AgentActionDependency, AgentContributionDescriptor } from './contract.ts';

type Descriptors = Map<string, AgentContributionDescriptor>;

/** It must not return. */
export type AgentBindingRefusal = (code: string, message: string) => never;

const ROLES = Object.entries(ACTION_DEPENDENCY_KINDS) as [AgentActionDependencyRole, string][];

/**
 * Ties each action to the generations that serve its references, or refuses and changes nothing. `descriptors` are the
 * plugin's own, as they are being published; `resolveExternal` answers what other owners offer now.
 */
export function bindAgentActionDependencies(
  pluginId: string,
  descriptors: Descriptors,
  resolveExternal: (canonicalId: string) => AgentContributionDescriptor | undefined,
  fail: AgentBindingRefusal,
): void {
  const bound = new Map<string, readonly AgentActionDependency[]>();
  for (const [id, descriptor] of descriptors) {
    if (descriptor.kind !== 'agent.action@1') continue;
    const dependencies = ROLES.flatMap(([role, kind]) => {
      const references = descriptor.config?.[role];
      if (!Array.isArray(references)) {
        return fail('agent_action_manifest_invalid', `Invalid agent action dependency list: ${id}/${role}`);
      }
      return references.map((reference: unknown) => bindingOf(reference, kind));
    });
    bound.set(id, Object.freeze(dependencies));
  }
  // Each action row gives way to a frozen copy, so a caller that keys by descriptor object must
  // read the map again afterwards.
  for (const [id, dependencyGenerations] of bound) {
    descriptors.set(id, Object.freeze({ ...descriptors.get(id)!, dependencyGenerations }));
  }

  function bindingOf(reference: unknown, kind: string): AgentActionDependency {
    const incompatible = 'agent_action_dependency_incompatible';
    const parsed = parsePluginAgentContributionRef(reference);
    if (!parsed) return fail(incompatible, `Invalid agent action dependency reference: ${asText(reference)}`);
    const { canonicalId, version } = parsed;
    // The slash is part of the prefix: for plugin `a`, `a/find` is its own and `ab/find` is not.
    const isOwn = canonicalId.startsWith(`${pluginId}/`);
    // An own reference is looked up among the new rows alone, so an older generation of the same
    // plugin can't serve it.
    const serving = isOwn ? descriptors.get(canonicalId) : resolveExternal(canonicalId);
    if (!serving) {
      return fail('agent_action_dependency_unavailable', `Agent action dependency is unavailable: ${canonicalId}`);
    }
    if (serving.kind !== kind || Number(serving.kind.split('@')[1]) !== version) {
      return fail(incompatible, `Agent action dependency is incompatible: ${canonicalId}@${version}`);
    }
    return Object.freeze({ canonicalId, pluginId: serving.pluginId, generation: serving.generation });
  }
}
