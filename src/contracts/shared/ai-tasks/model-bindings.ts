/** Which provider and model a task runs on, and why these. */
import { listOf, nullable, oneOf, shape, text, type Tested } from '../records/shapes.ts';
import { inspectAiTaskGraph } from './graph.ts';
import { AI_TASK_DTO_BUDGETS } from './limits.ts';
import { isAgentToken, isAgentWord } from './values.ts';

export const AI_MODEL_BINDING_SCHEMA_VERSION = 2;
/** In the place of a model: the agent's tool chooses one itself. */
export const AI_RUNTIME_SELECTED_MODEL_ID = 'runtime-selected';
export const AI_MODEL_INTENTS = Object.freeze(['native-session', 'structured-session', 'agent-action'] as const);
export const AI_COST_TIERS = Object.freeze(['unknown', 'free', 'low', 'medium', 'high'] as const);

const MAX_CANDIDATES = 128;
const isModelId = text(1, 256);
const words = listOf(isAgentWord, 0, 32);

/**
 * Tests each member for itself. The rules that join several members, such as the sorted lists and
 * the one selected candidate, are kept by validateModelBindingShape.
 */
const hasCurrentForm = shape({
  schemaVersion: oneOf(AI_MODEL_BINDING_SCHEMA_VERSION),
  providerId: isAgentToken,
  modelId: isModelId,
  intent: oneOf(...AI_MODEL_INTENTS),
  capabilities: words,
  costTier: oneOf(...AI_COST_TIERS),
  policy: shape({
    candidateFacts: listOf(
      shape({ providerId: isAgentToken, modelId: isModelId, decision: oneOf('selected', 'rejected') }),
      1,
      MAX_CANDIDATES,
    ),
    requiredCapabilities: words,
    reasonCode: isAgentToken,
    userOverride: nullable(shape({ providerId: isAgentToken, modelId: isModelId })),
    fallbackFromReasonCode: nullable(isAgentToken),
  }),
});
export type ModelBinding = Tested<typeof hasCurrentForm>;

const hasLegacyForm = shape({ schemaVersion: oneOf(1), providerId: isAgentToken, modelId: isModelId });
export type LegacyModelBinding = Tested<typeof hasLegacyForm>;

/**
 * Strictly ascending by UTF-16 code units, so a repeated entry fails as well as a misplaced one:
 * a, b passes, while b, a and a, a do not. An empty list passes.
 */
function isAscending(texts: readonly string[]): boolean {
  return texts.every((entry, index) => index === 0 || texts[index - 1]! < entry);
}

export function validateModelBindingShape(value: unknown): value is ModelBinding | LegacyModelBinding {
  if (!inspectAiTaskGraph(value, AI_TASK_DTO_BUDGETS.modelBinding).ok) return false;
  // The old form has no intent, policy or cost tier to hold against isLeftToRuntime, so it may not
  // use the placeholder model.
  if (hasLegacyForm(value)) return value.modelId !== AI_RUNTIME_SELECTED_MODEL_ID;
  if (!hasCurrentForm(value)) return false;
  const { policy, capabilities } = value;
  // Exactly one candidate is selected, and it must be the pair named at the top. Candidates are
  // sorted by provider and model joined with a zero character, which keeps ab with c apart from a
  // with bc.
  const selected = policy.candidateFacts.filter(({ decision }) => decision === 'selected');
  return (
    selected.length === 1 &&
    selected[0]!.providerId === value.providerId &&
    selected[0]!.modelId === value.modelId &&
    isAscending(policy.candidateFacts.map(({ providerId, modelId }) => `${providerId}\0${modelId}`)) &&
    isAscending(capabilities) &&
    isAscending(policy.requiredCapabilities) &&
    (value.modelId === AI_RUNTIME_SELECTED_MODEL_ID ? isLeftToRuntime(value) : capabilities.includes('text'))
  );
}

/** Nothing is known of a model that the tool will choose, so nothing may be claimed of it. */
function isLeftToRuntime({ intent, capabilities, costTier, policy }: ModelBinding): boolean {
  // The empty capabilities take the place of the text capability that a named model in the current
  // form must list. Counting one candidate is enough here, since the caller has already found a
  // selected one that names this model.
  return (
    intent === 'native-session' &&
    capabilities.length === 0 &&
    costTier === 'unknown' &&
    policy.reasonCode === 'runtime_selected' &&
    policy.requiredCapabilities.length === 0 &&
    policy.userOverride === null &&
    policy.fallbackFromReasonCode === null &&
    policy.candidateFacts.length === 1
  );
}
