/** The "config" of each kind of agent contribution. */
import { AGENT_ACTION_ROUTE_CAPABILITIES } from '../../shared/ai-tasks/actions.ts';
import { isAgentWord } from '../../shared/ai-tasks/values.ts';
import { isContributionId } from '../contracts/identity.ts';
import { isBoolean, isNumber, isRecord } from '../workers/argument-primitives/primitives.ts';
import {
  distinct,
  either,
  having,
  listOf,
  oneOf,
  recordOf,
  shape,
  text,
  wholeNumber,
  type Tested,
} from '../workers/argument-primitives/shapes.ts';
import { WIRE_FORBIDDEN_KEYS } from '../workers/limits.ts';
import { parsePluginAgentContributionRef } from './references.ts';

export const PLUGIN_AGENT_CONTRIBUTION_LIMITS = Object.freeze({
  maxContributions: 64,
  maxConfigEntries: 32,
  maxConfigListItems: 32,
  /** Guidance, or the description of a tool. */
  maxConfigTextLength: 8192,
});
const LIMITS = PLUGIN_AGENT_CONTRIBUTION_LIMITS;

/** Of a verdict, and of a delivery's receipt. */
export const PLUGIN_AGENT_VERDICT_MAX_BYTES = 64 * 1024;
export const PLUGIN_AGENT_EVIDENCE_MAX_ASSERTIONS = 256;
export const PLUGIN_AGENT_EVIDENCE_MAX_BLOCK_BYTES = 64 * 1024;
/**
 * The ceiling for the requestBytes that a model router may declare; the next one is for each event
 * of its stream.
 */
const MAX_REQUEST_BYTES = 256 * 1024;
const MAX_STREAM_EVENT_BYTES = 1024 * 1024;

/**
 * The same list as the shared actions use, so a capability added there is accepted here as well.
 */
export const PLUGIN_AGENT_ACTION_ROUTE_CAPABILITIES = AGENT_ACTION_ROUTE_CAPABILITIES;
/**
 * A provider that claims containment can't list "direct": containment with "isolated" passes,
 * containment with "isolated" and "direct" fails.
 */
export const PLUGIN_AGENT_WORKSPACE_PROVIDER_MODES = Object.freeze(['read-only', 'isolated', 'direct'] as const);
export const PLUGIN_AGENT_VERIFIER_INTENTS = Object.freeze(['build', 'test', 'lint', 'diagnostics', 'review'] as const);
export const PLUGIN_AGENT_DELIVERY_KINDS = Object.freeze([
  'apply',
  'commit',
  'push',
  'pull-request',
  'export',
] as const);
export const PLUGIN_AGENT_CONTEXT_SOURCE_PROFILES = Object.freeze(['evidence'] as const);
export const PLUGIN_AGENT_EVIDENCE_CLASSES = Object.freeze(['observed', 'derived', 'reported'] as const);

const isPositive = wholeNumber(1);

/**
 * At least one of the words, none of them twice. The number of words serves as the longest length,
 * since a longer list would have to repeat one; the three workspace modes allow lists of one to
 * three.
 */
function someOf<const Word extends string>(words: readonly Word[]) {
  return distinct(listOf(oneOf(...words), 1, words.length));
}

/**
 * Shared by model routers and actions: a list without "structured-result" fails, whatever else it
 * names.
 */
const areRouteCapabilities = having(someOf(PLUGIN_AGENT_ACTION_ROUTE_CAPABILITIES), (capabilities) =>
  capabilities.includes('structured-result'),
);

/**
 * Empty text is a valid scalar, but null and nested records are not, which keeps a generic config
 * flat.
 */
export const isAgentConfigScalar = either(text(0, LIMITS.maxConfigTextLength), isNumber, isBoolean);

/** A flat record of scalars and short lists of them. Each typed config below but the action's is one too. */
export const isPluginAgentContributionConfig = recordOf(
  (name) => name.length <= 128 && !WIRE_FORBIDDEN_KEYS.has(name),
  either(isAgentConfigScalar, listOf(isAgentConfigScalar, 0, LIMITS.maxConfigListItems)),
  LIMITS.maxConfigEntries,
);

export const isPluginAgentModelRouterConfig = shape({
  requestSchema: isAgentWord,
  requestVersion: isPositive,
  requestBytes: wholeNumber(1, MAX_REQUEST_BYTES),
  streamSchema: isAgentWord,
  streamVersion: isPositive,
  streamEventBytes: wholeNumber(1, MAX_STREAM_EVENT_BYTES),
  routeCapabilities: areRouteCapabilities,
});

/** What works in the project itself contains nothing. */
export const isPluginAgentWorkspaceProviderConfig = having(
  shape({ containment: isBoolean, modes: someOf(PLUGIN_AGENT_WORKSPACE_PROVIDER_MODES) }),
  ({ containment, modes }) => !(containment && modes.includes('direct')),
);

/**
 * The number is the verifier's own ceiling for a verdict, which may be lower than the common
 * maximum but not above it.
 */
export const isPluginAgentVerifierConfig = shape({
  intents: someOf(PLUGIN_AGENT_VERIFIER_INTENTS),
  verdictBytes: wholeNumber(1, PLUGIN_AGENT_VERDICT_MAX_BYTES),
});

/**
 * One kind for each contribution, where a verifier lists several intents. A plugin that offers
 * both a commit and a push declares two deliveries.
 */
export const isPluginAgentDeliveryConfig = shape({
  deliveryKind: oneOf(...PLUGIN_AGENT_DELIVERY_KINDS),
  receiptBytes: wholeNumber(1, PLUGIN_AGENT_VERDICT_MAX_BYTES),
});

const isEvidenceSourceConfig = shape({
  profile: oneOf(...PLUGIN_AGENT_CONTEXT_SOURCE_PROFILES),
  evidenceClass: oneOf(...PLUGIN_AGENT_EVIDENCE_CLASSES),
  maxAssertions: wholeNumber(1, PLUGIN_AGENT_EVIDENCE_MAX_ASSERTIONS),
  blockBytes: wholeNumber(1, PLUGIN_AGENT_EVIDENCE_MAX_BLOCK_BYTES),
});

/** With a `profile` it is a source of evidence; without, any config or none will do. */
export function isPluginAgentContextSourceConfig(value: unknown): boolean {
  // The presence of the key decides, not its value. A misspelled or undefined profile therefore
  // fails the strict test and doesn't slip through as a generic config.
  if (isRecord(value) && Object.hasOwn(value, 'profile')) return isEvidenceSourceConfig(value);
  return value === undefined || isPluginAgentContributionConfig(value);
}

/**
 * Only `view` is required to be a contribution's id; further members are free within the limits of
 * the flat record.
 */
export const isPluginAgentTaskViewConfig = having(isPluginAgentContributionConfig, ({ view }) =>
  isContributionId(view),
);

/**
 * Tests that the reference parses and drops the result. Whether it names the kind that its list is
 * meant for isn't decided here; ACTION_DEPENDENCY_KINDS holds those pairs.
 */
const isReference = (value: unknown): value is string => parsePluginAgentContributionRef(value) !== null;
/**
 * An empty list passes. For verifiers and deliveries that has a meaning:
 * deriveAgentActionDefinition then sets the route's verification or delivery to false.
 */
const references = listOf(isReference, 0, LIMITS.maxConfigListItems);

/** The form alone. Whether risk, route and result schema agree is decided of the definition that is made from it. */
export const isPluginAgentActionConfig = shape({
  context: references,
  guidance: references,
  tools: references,
  verifiers: references,
  deliveries: references,
  subjectKind: isAgentWord,
  subjectSchema: isAgentWord,
  subjectVersion: isPositive,
  subjectBytes: isPositive,
  routeCapabilities: areRouteCapabilities,
  workspace: isAgentWord,
  permissions: distinct(listOf(isAgentWord, 0, LIMITS.maxConfigListItems)),
  resultSchema: isAgentWord,
  resultVersion: isPositive,
  resultBytes: isPositive,
  resultDataSchema: isRecord,
  risk: isAgentWord,
});
/**
 * deriveAgentActionDefinition copies these members by name, so a new one has no effect on an
 * action's revision until it is copied there as well.
 */
export type PluginAgentActionConfig = Tested<typeof isPluginAgentActionConfig>;
