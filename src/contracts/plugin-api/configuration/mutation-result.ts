/** What a plugin learns of its change to other tools' configuration: a state for each target, and never a text. */
import { isPluginRefRevision } from '../contracts/refs.ts';
import { exactArrayValues, hasExactKeys, isIdentifier, isRecord } from '../workers/argument-primitives/primitives.ts';
import { either, oneOf, shape, type Tested } from '../workers/argument-primitives/shapes.ts';

/** The person settles a broken change as one row, which names all its targets. */
export const MAX_PLUGIN_CONFIG_APPLY_TARGETS = 16;

const isEffect = either(
  shape({ localId: isIdentifier, state: oneOf('unchanged', 'applied', 'rolled-back', 'not-attempted') }),
  shape({
    localId: isIdentifier,
    state: oneOf('failed', 'recovery-required'),
    errorCode: oneOf('stale', 'unsupported', 'capacity', 'io', 'recovery_required'),
  }),
);
export type PluginConfigTargetEffect = Tested<typeof isEffect>;

export interface PluginConfigMutationResult {
  readonly outcome: 'applied' | 'partial';
  readonly mutationRevision: string;
  readonly targets: readonly PluginConfigTargetEffect[];
}

export type PluginConfigTargetMutationResult =
  | PluginConfigMutationResult
  | { readonly outcome: 'cancelled' | 'dismissed'; readonly targets: readonly [] };

/** With `targetIds`, its rows name exactly those, in that order. */
export function isPluginConfigMutationResult(
  value: unknown,
  targetIds?: readonly string[],
): value is PluginConfigMutationResult {
  if (!isRecord(value) || !hasExactKeys(value, ['outcome', 'mutationRevision', 'targets'])) return false;
  const targets = exactArrayValues(value['targets'], MAX_PLUGIN_CONFIG_APPLY_TARGETS);
  if (!targets?.length || !targets.every(isEffect) || !isPluginRefRevision(value['mutationRevision'])) return false;
  const ids = targets.map(({ localId }) => localId);
  if (new Set(ids).size !== ids.length) return false;
  if (targetIds && (targetIds.length !== ids.length || targetIds.some((id, index) => id !== ids[index]))) return false;
  const whole = targets.every(({ state }) => state === 'unchanged' || state === 'applied');
  return value['outcome'] === (whole ? 'applied' : 'partial');
}

/** A result, or the answer to a plan that the person declined. */
export function isPluginConfigTargetMutationResult(
  value: unknown,
  targetIds?: readonly string[],
): value is PluginConfigTargetMutationResult {
  if (!isRecord(value) || !hasExactKeys(value, ['outcome', 'targets'])) {
    return isPluginConfigMutationResult(value, targetIds);
  }
  return oneOf('cancelled', 'dismissed')(value['outcome']) && exactArrayValues(value['targets'], 0) !== null;
}
