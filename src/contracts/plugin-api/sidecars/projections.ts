/** Values of a fixed shape that take the place of a sidecar's answer, so that nothing else in it gets out. */
import { isBoolean, isNumber } from '../workers/argument-primitives/primitives.ts';
import {
  distinct,
  having,
  listOf,
  nullable,
  oneOf,
  shape,
  wholeNumber,
  type Tested,
} from '../workers/argument-primitives/shapes.ts';

export const COPILOT_QUOTA_IDS = Object.freeze(['premium_interactions', 'chat', 'completions'] as const);

/**
 * The latest time that a JavaScript `Date` can hold, in milliseconds since 1970.
 */
const LATEST_DATE_MS = 8_640_000_000_000_000;
const MAX_CODEX_WINDOWS = 8;

/** A request may count as a fraction of one. */
const count = (max = Number.MAX_SAFE_INTEGER) => having(isNumber, (value) => value >= 0 && value <= max);

/**
 * `unlimited` and a null `remainingPercent` go together: true with 40 is refused, and so is false
 * with null.
 */
const isCopilotWindow = having(
  shape({
    id: oneOf(...COPILOT_QUOTA_IDS),
    unlimited: isBoolean,
    remainingPercent: nullable(count(100)),
    usedRequests: nullable(count()),
    entitlementRequests: nullable(count()),
    resetsAt: nullable(wholeNumber(1, LATEST_DATE_MS)),
  }),
  ({ unlimited, remainingPercent }) => unlimited === (remainingPercent === null),
);

/**
 * Windows are present exactly when the state is "ready": "ready" with an empty list is refused,
 * and so is "failed" with one window. As ids may not repeat, each quota appears at most once.
 */
export const isCopilotQuotaProjection = having(
  shape({
    state: oneOf('ready', 'unauthorized', 'unsupported', 'failed'),
    windows: distinct(listOf(isCopilotWindow, 0, COPILOT_QUOTA_IDS.length), ({ id }) => id),
  }),
  ({ state, windows }) => (state === 'ready') === windows.length > 0,
);
export type CopilotQuotaProjection = Tested<typeof isCopilotQuotaProjection>;

/**
 * Use beyond the quota is valid, so 130 percent passes; the bound is 1000.
 */
const isCodexWindow = shape({
  bucket: oneOf('default', 'codex'),
  slot: oneOf('primary', 'secondary'),
  usedPercent: count(1000),
  windowDurationMins: nullable(wholeNumber()),
  resetsAt: nullable(wholeNumber()),
});

/**
 * Looser than the Copilot rule: "ready" may come with no windows, but the other states must have
 * none.
 */
const isCodexUsageProjection = having(
  shape({ state: oneOf('ready', 'unauthorized', 'failed'), windows: listOf(isCodexWindow, 0, MAX_CODEX_WINDOWS) }),
  ({ state, windows }) => state === 'ready' || windows.length === 0,
);
export type CodexUsageProjection = Tested<typeof isCodexUsageProjection>;

const isClosedProjection = shape({ closed: isBoolean });

/** A new record; null for an unknown projector, or a value that has not exactly its shape. */
export function projectedValue(
  projector: unknown,
  value: unknown,
): CopilotQuotaProjection | CodexUsageProjection | { readonly closed: boolean } | null {
  // The clone shares no object with the sidecar's answer, so a later change to that answer cannot
  // alter the projection.
  if (projector === 'copilot-usage@1') return isCopilotQuotaProjection(value) ? structuredClone(value) : null;
  if (projector === 'closed@1') return isClosedProjection(value) ? { closed: value.closed } : null;
  // By now only one projector is left, so this one test turns away both an unknown name and a
  // value of the wrong shape.
  if (projector !== 'codex-usage@2' || !isCodexUsageProjection(value)) return null;
  // Each window is built anew from named members; one added to `isCodexWindow` must be added here
  // too, or it is dropped.
  const windows = value.windows.map(({ bucket, slot, usedPercent, windowDurationMins, resetsAt }) => ({
    bucket,
    slot,
    usedPercent,
    windowDurationMins,
    resetsAt,
  }));
  return { state: value.state, windows };
}
