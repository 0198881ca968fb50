/** What a plugin offers to the workbench's agents, and which offers of others it needs. */
import type { LocalizedText } from '../../shared/i18n/localized-text.ts';
import { isContributionId, isPluginLocalId } from '../contracts/identity.ts';
import { isLocalizedText } from '../contracts/localized-text.ts';
import { ownRow } from '../contracts/own.ts';
import { faultyField, isRepeat, optionalListIssue } from '../packages/contributions/rows.ts';
import { manifestIssue, type PluginManifestIssue } from '../packages/manifest-issue.ts';
import { manifestProperty, type PluginManifestRecord } from '../packages/manifest-reading.ts';
import { isBoolean, isRecord } from '../workers/argument-primitives/primitives.ts';
import {
  distinct,
  either,
  having,
  listOf,
  oneOf,
  optional,
  shape,
  type Members,
  type Tested,
} from '../workers/argument-primitives/shapes.ts';
import * as configs from './configs.ts';
import { isPluginAgentContributionId } from './references.ts';

/** In the order in which a list of contributions is shown. */
const CONFIG_BY_KIND = {
  'agent.action@1': configs.isPluginAgentActionConfig,
  'agent.context-source@1': configs.isPluginAgentContextSourceConfig,
  'agent.guidance@1': optional(configs.isPluginAgentContributionConfig),
  'agent.tool@1': optional(configs.isPluginAgentContributionConfig),
  'agent.model-router@1': configs.isPluginAgentModelRouterConfig,
  'agent.workspace-provider@1': configs.isPluginAgentWorkspaceProviderConfig,
  'agent.verifier@1': configs.isPluginAgentVerifierConfig,
  'agent.delivery@1': configs.isPluginAgentDeliveryConfig,
  'agent.task-view@1': configs.isPluginAgentTaskViewConfig,
} satisfies Members;
/**
 * Taken from the table's keys, so a new row there extends this type, the list of kinds and the
 * test of a kind together. PLUGIN_AGENT_SET_KINDS is kept by hand.
 */
export type PluginAgentContributionKind = keyof typeof CONFIG_BY_KIND;

/**
 * None of the keys looks like an integer, so Object.keys gives them in the order in which the
 * table is written. Moving a row there moves it in this list and in KIND_ORDER.
 */
export const PLUGIN_AGENT_CONTRIBUTION_KINDS = Object.freeze(
  Object.keys(CONFIG_BY_KIND) as PluginAgentContributionKind[],
);
export const KIND_ORDER = PLUGIN_AGENT_CONTRIBUTION_KINDS;
export const isPluginAgentContributionKind = oneOf(...PLUGIN_AGENT_CONTRIBUTION_KINDS);

export interface PluginAgentContribution {
  readonly id: string;
  readonly kind: PluginAgentContributionKind;
  readonly title: LocalizedText;
  readonly description?: LocalizedText;
  /**
   * Loosely typed, because its form depends on `kind`. Code that reads it has to narrow it first,
   * as deriveAgentActionDefinition does. Context sources, guidance and tools may go without one.
   */
  readonly config?: PluginManifestRecord;
}

/**
 * Names a field that fails its test, or gives null for a sound row. What is no record has no
 * fields to test and is reported under "id".
 */
function contributionFault(row: unknown): string | null {
  if (!isRecord(row)) return 'id';
  return faultyField(row, {
    id: isContributionId,
    kind: isPluginAgentContributionKind,
    title: isLocalizedText,
    description: optional(isLocalizedText),
    // The row's own kind selects the test. For a kind without a row in the table the call yields
    // undefined, and the comparison with true makes that a failure instead of a pass.
    config: (config) => ownRow<Members[string]>(CONFIG_BY_KIND, row['kind'])?.(config) === true,
  });
}

/**
 * The set of ids is new for each call, so repeats are looked for within one list only.
 */
export function pluginAgentContributionsIssue(rows: unknown): PluginManifestIssue | null {
  const ids = new Set<unknown>();
  const max = configs.PLUGIN_AGENT_CONTRIBUTION_LIMITS.maxContributions;
  return optionalListIssue(
    rows,
    { invalid: 'agentContributionsArray', tooLong: 'agentContributionsLimit', max },
    (row) => {
      // Read before the row is tested, so that the issue can name a faulty row; the text is empty
      // where there is no id.
      const id = manifestProperty(row, 'id') ?? '';
      const field = contributionFault(row);
      if (field !== null) return manifestIssue('agentContributionField', { id, field });
      // Reached only by a row without faults, so a faulty row's id doesn't count as taken. Of two
      // sound rows with the same id, the second gets the duplicate issue.
      return isRepeat(ids, id) ? manifestIssue('agentContributionDuplicate', { id }) : null;
    },
  );
}

export const PLUGIN_AGENT_REQUIREMENT_LIMITS = Object.freeze({ maxRequirements: 32, maxProviders: 16 });
export const PLUGIN_AGENT_REQUIREMENT_SELECTIONS = Object.freeze(['single', 'user', 'set'] as const);

/** The kinds of which several can serve at once. */
export const PLUGIN_AGENT_SET_KINDS: readonly PluginAgentContributionKind[] = Object.freeze([
  'agent.action@1',
  'agent.context-source@1',
  'agent.guidance@1',
  'agent.tool@1',
  'agent.verifier@1',
]);

/**
 * The last condition ties two members together: "set" with "agent.model-router@1" fails, while
 * "single", "user" or no selection passes for any kind. Providers are either the word "open" or 1
 * to 16 distinct ids, so an empty list is refused and not taken for "open".
 */
export const isPluginAgentRequirement = having(
  shape({
    id: isPluginLocalId,
    kind: isPluginAgentContributionKind,
    optional: optional(isBoolean),
    selection: optional(oneOf(...PLUGIN_AGENT_REQUIREMENT_SELECTIONS)),
    providers: either(
      oneOf('open'),
      distinct(listOf(isPluginAgentContributionId, 1, PLUGIN_AGENT_REQUIREMENT_LIMITS.maxProviders)),
    ),
  }),
  ({ kind, selection }) => selection !== 'set' || PLUGIN_AGENT_SET_KINDS.includes(kind),
);
export type PluginAgentRequirement = Tested<typeof isPluginAgentRequirement>;

/**
 * Works as the check of contributions does, except that the test of a requirement answers only yes
 * or no. The issue therefore carries the id but no field, also when kind and selection don't go
 * together.
 */
export function pluginAgentRequirementsIssue(rows: unknown): PluginManifestIssue | null {
  const ids = new Set<unknown>();
  const max = PLUGIN_AGENT_REQUIREMENT_LIMITS.maxRequirements;
  return optionalListIssue(
    rows,
    { invalid: 'agentRequirementsArray', tooLong: 'agentRequirementsLimit', max },
    (row) => {
      const id = manifestProperty(row, 'id') ?? '';
      if (!isPluginAgentRequirement(row)) return manifestIssue('agentRequirement', { id });
      return isRepeat(ids, id) ? manifestIssue('agentRequirementDuplicate', { id }) : null;
    },
  );
}
