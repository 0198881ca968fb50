/** The plugin runtime sized to the machine, and the message that tells a worker its present share. */
import { hasOnlyDataMembers, isRecord, isWholeNumber } from './argument-primitives/primitives.ts';
import { optional, wholeNumber, type Tested } from './argument-primitives/shapes.ts';
import { typedMessage } from './messages/row.ts';

const MIB = 2 ** 20;
const GIB = 2 ** 30;

export interface PluginRuntimeProfile {
  readonly name: 'compact' | 'balanced' | 'large';
  /** The pool of all lane grants. It holds the minimum for four directions of every session that may be open. */
  readonly applicationBytes: number;
  /** What the last session still gets, and so the largest message that every plugin can count on. */
  readonly minimumLaneBytes: number;
  /** What a sender aims to have in flight. */
  readonly laneBytes: number;
}

export const PLUGIN_RUNTIME_PROFILES = Object.freeze({
  compact: Object.freeze({ name: 'compact', applicationBytes: 2 * GIB, minimumLaneBytes: 8 * MIB, laneBytes: 8 * MIB }),
  balanced: Object.freeze({
    name: 'balanced',
    applicationBytes: 4 * GIB,
    minimumLaneBytes: 16 * MIB,
    laneBytes: 16 * MIB,
  }),
  large: Object.freeze({ name: 'large', applicationBytes: 8 * GIB, minimumLaneBytes: 32 * MIB, laneBytes: 32 * MIB }),
} satisfies Record<PluginRuntimeProfile['name'], PluginRuntimeProfile>);

export interface PluginMachineFacts {
  readonly memoryBytes?: unknown;
  readonly parallelism?: unknown;
}

/** A machine that can't say what it has gets the smallest profile. */
export function selectPluginRuntimeProfile(machine?: PluginMachineFacts | null): PluginRuntimeProfile {
  const { memoryBytes, parallelism } = machine ?? {};
  if (!isWholeNumber(memoryBytes, 8 * GIB) || !isWholeNumber(parallelism, 4)) return PLUGIN_RUNTIME_PROFILES.compact;
  return memoryBytes >= 24 * GIB && parallelism >= 8 ? PLUGIN_RUNTIME_PROFILES.large : PLUGIN_RUNTIME_PROFILES.balanced;
}

function isSlotCount(value: unknown): value is number {
  return isWholeNumber(value) && !Object.is(value, -0);
}

const isBudget = typedMessage('runtime-budget', {
  revision: wholeNumber(1),
  backgroundSlots: isSlotCount,
  observerSlots: isSlotCount,
  laneBytes: optional(wholeNumber(MIB / 2, PLUGIN_RUNTIME_PROFILES.large.laneBytes)),
});
export type PluginRuntimeBudgetMessage = Tested<typeof isBudget>;

/** `capacity` is `pluginLaneBrokerCallCapacity` of the session's grant toward the worker. */
export function isPluginRuntimeBudgetMessage(value: unknown, capacity: number): value is PluginRuntimeBudgetMessage {
  return (
    isRecord(value) &&
    hasOnlyDataMembers(value) &&
    isBudget(value) &&
    value.backgroundSlots <= Math.floor(capacity / 2) &&
    value.observerSlots <= Math.min(Math.floor(capacity / 4), value.backgroundSlots)
  );
}
