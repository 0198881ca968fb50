/** How much one attempt of a task may use, frozen when it is admitted, and the operations by which it spends that. */
import {
  either,
  nullable,
  oneOf,
  optional,
  shape,
  text,
  textLike,
  wholeNumber,
  type Tested,
} from '../../../shared/records/shapes.ts';

const MIB = 1024 * 1024;

/**
 * Both the upper bounds and the defaults: a budget that leaves a limit out gets the ceiling, for
 * example 86,400,000 ms of duration.
 */
export const AGENT_TASK_BUDGET_CEILINGS = Object.freeze({
  maxDurationMs: 24 * 60 * 60_000,
  maxModelCalls: 10_000,
  maxContributionCalls: 10_000,
  maxEffectCalls: 10_000,
  maxQueuedEvents: 100_000,
  maxInputBytes: 1024 * MIB,
  maxOutputBytes: 1024 * MIB,
  maxTokens: 100_000_000,
  /** Of one reservation or debit. */
  maxReservationBytes: 64 * MIB,
});
const CEILINGS = AGENT_TASK_BUDGET_CEILINGS;

/**
 * The limits that a budget carries. The bytes of one reservation are left out, because that
 * ceiling bounds a single operation and cannot be asked for.
 */
const NUMERIC_FIELDS = [
  'maxDurationMs',
  'maxModelCalls',
  'maxContributionCalls',
  'maxEffectCalls',
  'maxQueuedEvents',
  'maxInputBytes',
  'maxOutputBytes',
  'maxTokens',
] as const;
type NumericField = (typeof NUMERIC_FIELDS)[number];

/**
 * Tests the form alone: "EUR" passes and "eur" does not, and whether such a currency exists is not
 * looked up.
 */
const CURRENCY_RE = /^[A-Z]{3}$/;
const SNAPSHOT_RE = /^[A-Za-z0-9][\w.:-]*$/;
/**
 * Counted from 1 without leading zeros, so one number has one spelling: "reservation-7" passes,
 * "reservation-07" does not.
 */
export const RESERVATION_RE = /^reservation-[1-9][0-9]{0,15}$/;

export const AGENT_TASK_BUDGET_CALL_KINDS = Object.freeze(['model', 'contribution', 'effect'] as const);
export type AgentTaskBudgetCallKind = (typeof AGENT_TASK_BUDGET_CALL_KINDS)[number];
export const AGENT_TASK_BUDGET_OUTCOMES = Object.freeze(['succeeded', 'failed', 'cancelled', 'unknown'] as const);

export const isMonetary = shape({
  currency: textLike(CURRENCY_RE, 3),
  /** Cents, for a currency with cents. */
  maxMinorUnits: wholeNumber(1),
  /** The prices by which the calls are reckoned. */
  priceSnapshot: textLike(SNAPSHOT_RE, 128),
});
export type AgentTaskMonetaryCeiling = Tested<typeof isMonetary>;

/**
 * May be absent but not zero. It has no upper bound, because freezeAgentTaskBudget brings a
 * request that is too high down to the ceiling instead of refusing it.
 */
const isLimit = optional(wholeNumber(1));

export const isAgentTaskBudgetRequest = shape({
  maxDurationMs: isLimit,
  maxModelCalls: isLimit,
  maxContributionCalls: isLimit,
  maxEffectCalls: isLimit,
  maxQueuedEvents: isLimit,
  maxInputBytes: isLimit,
  maxOutputBytes: isLimit,
  maxTokens: isLimit,
  monetary: optional(isMonetary),
});
export type AgentTaskBudgetRequest = Tested<typeof isAgentTaskBudgetRequest>;

/**
 * Unlike a request, it has a number for each limit, and null stands for no money ceiling or no
 * tokenizer, so readers need no defaults.
 */
export interface AgentTaskBudget extends Readonly<Record<NumericField, number>> {
  readonly schemaVersion: 1;
  readonly monetary: AgentTaskMonetaryCeiling | null;
  readonly tokenizerDigest: string | null;
}

/** What the attempt's own cost ceiling says, whatever its budget asks for. */
export interface AgentTaskBudgetPins {
  /** "unknown" when no price is known for the calls. */
  readonly costTier: string;
  readonly maxCalls: number;
  readonly tokenizerDigest?: string | undefined;
}

/**
 * The pins are held to the ceiling strictly: 20,000 asked for in a request is narrowed to 10,000
 * or less, but 20,000 as maxCalls makes the budget invalid.
 */
const isCallCount = wholeNumber(1, CEILINGS.maxModelCalls);

export function freezeAgentTaskBudget(
  request: unknown,
  pins: AgentTaskBudgetPins,
):
  | { readonly ok: true; readonly budget: AgentTaskBudget }
  | { readonly ok: false; readonly code: 'agent_budget_invalid' | 'agent_budget_cost_unavailable' } {
  // A request that is null or left out asks for nothing in particular and gets the ceilings.
  const asked = request ?? {};
  if (!isAgentTaskBudgetRequest(asked) || !isCallCount(pins.maxCalls))
    return { ok: false, code: 'agent_budget_invalid' };
  // A money ceiling could not be kept without a price for the calls, so it is refused rather than
  // dropped.
  if (asked.monetary && pins.costTier === 'unknown') return { ok: false, code: 'agent_budget_cost_unavailable' };
  // Takes the lower of what is asked and what is allowed. With maxCalls 5, asking for 8 model
  // calls gives 5, asking for 3 gives 3, and asking for none in particular gives 5.
  const narrowed = (field: NumericField, ceiling: number = CEILINGS[field]): number =>
    Math.min(asked[field] ?? ceiling, ceiling);
  // The money ceiling is copied before it is frozen, so the caller's request stays changeable and
  // later changes to it do not reach the budget.
  const budget: AgentTaskBudget = Object.freeze({
    schemaVersion: 1,
    maxDurationMs: narrowed('maxDurationMs'),
    maxModelCalls: narrowed('maxModelCalls', pins.maxCalls),
    maxContributionCalls: narrowed('maxContributionCalls'),
    maxEffectCalls: narrowed('maxEffectCalls'),
    maxQueuedEvents: narrowed('maxQueuedEvents'),
    maxInputBytes: narrowed('maxInputBytes'),
    maxOutputBytes: narrowed('maxOutputBytes'),
    maxTokens: narrowed('maxTokens'),
    monetary: asked.monetary ? Object.freeze({ ...asked.monetary }) : null,
    tokenizerDigest: pins.tokenizerDigest ?? null,
  });
  return { ok: true, budget };
}

/**
 * Zero is allowed, for a call without input or a debit that counts events alone; the top is 64 MiB
 * for each single amount.
 */
const isReservationBytes = wholeNumber(0, CEILINGS.maxReservationBytes);
/**
 * The longest name the pattern takes is 12 characters and 16 digits, 28 in all, which fits into
 * the 32.
 */
const isReservation = textLike(RESERVATION_RE, 32);

/**
 * Carries no reservation name, while a debit and a settlement must give one.
 */
const isReserve = shape({
  type: oneOf('reserve'),
  call: oneOf(...AGENT_TASK_BUDGET_CALL_KINDS),
  inputBytes: isReservationBytes,
  maxOutputBytes: isReservationBytes,
  /** The most that this call may cost. */
  maxMinorUnits: optional(wholeNumber()),
});
/**
 * Bytes and events are spent together, and each may be zero.
 */
const isDebit = shape({
  type: oneOf('debit'),
  reservation: isReservation,
  outputBytes: isReservationBytes,
  events: wholeNumber(0, CEILINGS.maxQueuedEvents),
});
/**
 * The outcome may be "unknown", so a call whose end nobody saw can still be settled; the token
 * count may be missing.
 */
const isSettle = shape({
  type: oneOf('settle'),
  reservation: isReservation,
  outcome: oneOf(...AGENT_TASK_BUDGET_OUTCOMES),
  /** As the provider counted them. */
  providerTokens: optional(wholeNumber()),
});
export type AgentTaskReserve = Tested<typeof isReserve>;
export type AgentTaskDebit = Tested<typeof isDebit>;
export type AgentTaskSettle = Tested<typeof isSettle>;

/**
 * The three are told apart by their "type", which each shape fixes to one word.
 */
export const isAgentTaskMeterOperation = either(isReserve, isDebit, isSettle);
export type AgentTaskMeterOperation = AgentTaskReserve | AgentTaskDebit | AgentTaskSettle;

const isName = text(1, 256);
const isTarget = text(1, 1024);
/**
 * Begins with a letter, digit or underscore, and may then have separators: "acme.notes/task-1"
 * passes, "/task-1" does not.
 */
const TASK_KEY_RE = /^[A-Za-z0-9_][\w.:/@-]*$/;

/**
 * Narrower than a task key: "a-1" passes, but "a.1" and "a/1" do not.
 */
export const isAgentTaskAttemptToken = textLike(/^[A-Za-z0-9_-]+$/, 128);

/** What a plugin asks for when it starts an attempt of a task. */
export const isAgentTaskAttemptRequest = shape({
  schemaVersion: oneOf(1),
  task: textLike(TASK_KEY_RE, 256),
  attempt: isAgentTaskAttemptToken,
  generation: optional(wholeNumber(1)),
  provider: shape({ canonicalId: isName, catalogGeneration: isName }),
  runtime: shape({ profileId: isName, version: optional(nullable(isName)) }),
  costCeiling: shape({
    tier: isName,
    maxCalls: wholeNumber(1),
    tokenizerDigest: optional(isName),
  }),
  automation: optional(shape({ ttlMs: wholeNumber(1, CEILINGS.maxDurationMs), target: isTarget, effect: isName })),
  start: optional(shape({ target: isTarget })),
  budget: optional(isAgentTaskBudgetRequest),
});
/**
 * The cost ceiling's maxCalls has no upper bound in this test, so 20,000 passes here, although
 * freezeAgentTaskBudget would refuse it as a pin.
 */
export type AgentTaskAttemptRequest = Tested<typeof isAgentTaskAttemptRequest>;

/**
 * This generation is a text of 1 to 256, not a number to count up like those of tasks and access
 * lists.
 */
export function agentTaskAttemptCatalogGeneration({ provider }: AgentTaskAttemptRequest): string {
  return provider.catalogGeneration;
}

export function agentTaskAttemptProfileId({ runtime }: AgentTaskAttemptRequest): string {
  return runtime.profileId;
}
