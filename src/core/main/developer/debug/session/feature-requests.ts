/*
 * Sends an optional debugger request to the adapter and returns a bounded copy of the answer.
 * `requestDapFeature` checks the capability first, then compares the target's generation before
 * and after the wait, to decide whether the answer still holds and whether the program is to be
 * marked as running. `boundDebugFeatureResult` then walks the answer and throws at the first
 * breach of a limit.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import {
  movesExecution,
  supportsDebugFeature,
  type DebugCapabilities,
  type DebugFeatureMethod,
  type DebugFeatureRequest,
  type DebugFeatureResult,
} from '#contracts/shared/debug/features.ts';
import {
  MAX_DEBUG_EVALUATE_RESULT_CHARS,
  MAX_DEBUG_FEATURE_ITEMS,
  MAX_DEBUG_FEATURE_RESULT_BYTES,
} from '#contracts/shared/debug/limits.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { FEATURE_RESULT_LIMITS } from '../limits.ts';
import type { DapRequest } from '../protocol/requests.ts';

export interface FeaturePorts {
  readonly capabilities: DebugCapabilities;
  /** Changes with every stop. */
  generation(): number;
  /**
   * Asked after the answer has come, so it must give the present state.
   */
  isClosed(): boolean;
  request: DapRequest;
  resumed(): void;
}

/** Their answers describe one stop, and mean nothing at the next. */
const OF_ONE_STOP: ReadonlySet<DebugFeatureMethod> = new Set([
  'exceptionInfo',
  'dataBreakpointInfo',
  'gotoTargets',
  'stepInTargets',
  'completions',
]);

export async function requestDapFeature(
  ports: FeaturePorts,
  { method, args }: DebugFeatureRequest,
): Promise<DebugFeatureResult> {
  // Refused here, before anything is sent.
  if (!supportsDebugFeature(ports.capabilities, method))
    throw new Error('The debug adapter does not support this action');
  const generation = ports.generation();
  const answer = await ports.request(method, args);
  if (ports.isClosed()) throw new Error('The debug session ended');
  // If the generation went from 2 to 3 during the wait, an answer about the old stop is useless,
  // and marking the target as resumed would hide the new stop.
  const hasStoppedSince = ports.generation() !== generation;
  if (hasStoppedSince && OF_ONE_STOP.has(method)) throw new Error('The debug session or selected frame changed');
  if (!hasStoppedSince && movesExecution(method)) ports.resumed();
  return boundDebugFeatureResult(answer);
}

/** A copy of an adapter's answer that may travel to the window. One beyond the bounds is refused, never cut. */
export function boundDebugFeatureResult(root: unknown): DebugFeatureResult {
  // Many requests are answered without a body, which counts as an empty result.
  if (root == null) return {};
  if (!isPlainRecord(root)) throw new Error('Invalid DAP feature response root');
  // Objects are never taken out again, so a cycle is refused, and so is one object reached by two
  // paths.
  const met = new Set<object>();
  let values = 0;
  let bytes = 0;

  const spend = (more: number): void => {
    bytes += more;
    if (bytes > MAX_DEBUG_FEATURE_RESULT_BYTES) throw new Error('DAP feature response exceeds byte limits');
  };
  const copy = (value: unknown, depth: number): unknown => {
    // The root is value 1 at depth 0. Every nested value counts, even null and booleans, which
    // cost no bytes.
    if (++values > FEATURE_RESULT_LIMITS.values || depth > FEATURE_RESULT_LIMITS.depth) {
      throw new Error('DAP feature response exceeds structural limits');
    }
    // NaN and the infinities fail here and end up refused below.
    if (value === null || typeof value === 'boolean' || Number.isFinite(value)) return value;
    if (typeof value === 'string') {
      // Infinity breaks the byte limit at once, without measuring an overlong text.
      spend(value.length > MAX_DEBUG_EVALUATE_RESULT_CHARS ? Infinity : utf8Length(value));
      return value;
    }
    if ((!Array.isArray(value) && !isPlainRecord(value)) || met.has(value))
      throw new Error('Invalid DAP feature response');
    met.add(value);
    if (Array.isArray(value)) {
      if (value.length > MAX_DEBUG_FEATURE_ITEMS) throw new Error('DAP feature response exceeds item limits');
      return Array.from(value, (item) => copy(item, depth + 1));
    }
    return Object.fromEntries(
      Object.entries(value).flatMap(([key, member]) => {
        if (key.length > FEATURE_RESULT_LIMITS.keyChars) throw new Error('Invalid DAP feature response key');
        // A UTF-16 unit takes at most 3 bytes in UTF-8, so this is an upper bound: "name" is
        // charged 12 bytes and needs 4.
        spend(key.length * 3);
        // An undefined member is left out, as JSON would do, though its key has been charged.
        return member === undefined ? [] : [[key, copy(member, depth + 1)]];
      }),
    );
  };
  return copy(root, 0) as DebugFeatureResult;
}
