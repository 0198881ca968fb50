/** How much of an agent tool's quota is left, as a plugin gets it. */
import { isBoolean, isNumber } from '../workers/argument-primitives/primitives.ts';
import {
  having,
  listOf,
  nullable,
  oneOf,
  optional,
  shape,
  text,
  type Tested,
} from '../workers/argument-primitives/shapes.ts';

export const AGENT_USAGE_SNAPSHOT_FORMAT = 'agent-usage-snapshot@1';
export const AGENT_USAGE_STATES = Object.freeze(['ready', 'signed-out', 'unsupported', 'unavailable'] as const);

const anyText = text(0, Infinity);
/**
 * Both ends are included, so 0 and `max` pass; NaN fails the comparisons.
 */
const upTo = (max: number) => having(isNumber, (value) => value >= 0 && value <= max);
const requests = optional(upTo(1e12));

/**
 * `remainingPercent` is null exactly when `unlimited` is true. A window with `unlimited: true` and
 * 40 percent is refused, and so is one with null and no `unlimited`.
 */
const isUsageWindow = having(
  shape({
    id: anyText,
    label: anyText,
    unlimited: optional(isBoolean),
    remainingPercent: nullable(upTo(100)),
    usedRequests: requests,
    entitlementRequests: requests,
    resetsAt: nullable(isNumber),
    resetUnreadable: optional(isBoolean),
  }),
  ({ unlimited, remainingPercent }) => (unlimited === true) === (remainingPercent === null),
);

/**
 * The list of windows may be empty, and `state` is not compared with it: a `ready` snapshot
 * without windows passes.
 */
export const isAgentUsageSnapshot = shape({
  state: oneOf(...AGENT_USAGE_STATES),
  fetchedAt: isNumber,
  source: anyText,
  message: anyText,
  windows: listOf(isUsageWindow, 0, Infinity),
});
export type AgentUsageSnapshot = Tested<typeof isAgentUsageSnapshot>;
