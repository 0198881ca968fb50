/** Whether a provider may perform an effect on its consumer's behalf. Contract, provider and consumer must all agree. */
import { asText } from '../contracts/own.ts';
import { isRecord } from '../workers/argument-primitives/primitives.ts';
import {
  PLUGIN_SERVICE_DELEGATION_LIMITS,
  pluginServiceEffectBindingIssue,
  type PluginDelegatedEffect,
  type PluginServiceEffectBinding,
} from './delegation-declarations.ts';

export const PLUGIN_SERVICE_DELEGATION_REFUSALS = Object.freeze({
  effectNotPermitted: 'delegated_effect_not_permitted',
  effectNotDeclared: 'delegated_effect_not_declared',
  effectNotBound: 'delegated_effect_not_bound',
  gestureRequired: 'service_gesture_required',
  handleCapacity: 'service_handle_capacity_exceeded',
  refCapacity: 'service_ref_capacity_exceeded',
  refNotDelegable: 'service_ref_not_delegable',
  responseTooLarge: 'service_response_limit_exceeded',
} as const);
/**
 * A short name for the code below, from which the union of refusal codes is derived: a code added
 * to the object joins the type by itself.
 */
const REFUSALS = PLUGIN_SERVICE_DELEGATION_REFUSALS;
export type PluginServiceDelegationRefusal = (typeof REFUSALS)[keyof typeof REFUSALS];

/** What both plugins must hold. */
export const DELEGATED_EFFECT_CAPABILITY = Object.freeze({ 'network-tunnel': 'network-tunnel' } as const);

/**
 * Anything but an array counts as an empty list. For capabilities, declared effects, bindings and
 * action slots this means that a malformed value leads to a refusal and not to an exception.
 */
function elementsOf(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}

/** Every operation with an effect has exactly one binding, and every binding such an operation. */
export function pluginServiceDelegationPlanIssue(plan: unknown): string | null {
  if (!isRecord(plan)) return 'a delegation plan must be an object';
  const bindings = elementsOf(plan['effectBindings']);
  const max = PLUGIN_SERVICE_DELEGATION_LIMITS.effectBindings;
  if (bindings.length > max) return `a provider declaration may carry at most ${max} effect bindings`;

  // Keyed by digest and operation id together, so two contracts may each have an operation "open".
  // The NUL between them keeps the two parts apart.
  const operations = new Map<string, { readonly id: string; readonly effect: unknown }>();
  for (const contract of elementsOf(plan['contracts'])) {
    if (!isRecord(contract)) return 'a contract must be an object';
    for (const operation of elementsOf(contract['operations'])) {
      if (!isRecord(operation)) return 'an operation must be an object';
      const id = asText(operation['id']);
      // An absent effect becomes null, the one value that the last loop takes for "needs no
      // binding". Should an id occur twice in one contract, the later operation replaces the
      // earlier.
      operations.set(`${asText(contract['digest'])}\0${id}`, { id, effect: operation['delegatedEffect'] ?? null });
    }
  }

  const bound = new Set<string>();
  for (const binding of bindings) {
    // Has to come first: the cast two lines below relies on the shape checked here.
    const issue = pluginServiceEffectBindingIssue(binding);
    if (issue) return issue;
    const { contractDigest, operationId, effect } = binding as PluginServiceEffectBinding;
    const key = `${contractDigest}\0${operationId}`;
    // Asked before the operation is looked up, so a second binding for the same operation is
    // reported as a repeat, even if it names another tool or effect.
    if (bound.has(key)) return `two effect bindings name operation ${operationId}`;
    bound.add(key);
    const operation = operations.get(key);
    if (!operation) return `an effect binding names an unknown operation ${operationId}`;
    if (operation.effect !== effect) return `operation ${operationId} does not declare the effect ${effect}`;
  }
  // The other direction, possible only once all bindings are in "bound". An operation with an
  // effect outside PLUGIN_DELEGATED_EFFECTS can't get through at all, since a binding for that
  // effect fails its own check.
  for (const [key, { id, effect }] of operations) {
    if (effect !== null && !bound.has(key)) return `operation ${id} declares ${asText(effect)} and is not bound`;
  }
  return null;
}

type Names = readonly string[] | undefined;

export interface PluginDelegatedEffectRequest {
  readonly contractDigest: string;
  readonly operation: { readonly id: string; readonly delegatedEffect?: string | null | undefined };
  readonly provider: {
    readonly tier: string;
    readonly capabilities?: Names;
    readonly effectBindings?: readonly unknown[] | undefined;
  };
  readonly consumer: { readonly capabilities?: Names; readonly delegatedEffects?: Names };
  readonly actionSlots?: Names;
}

/**
 * Three outcomes: an effect with its binding, a refusal code, or null throughout. The last means
 * that the operation declares no effect, so callers must not take a missing effect for a refusal.
 */
export type PluginDelegatedEffectAnswer =
  | { readonly effect: PluginDelegatedEffect; readonly binding: PluginServiceEffectBinding; readonly refusal: null }
  | { readonly effect: null; readonly binding: null; readonly refusal: PluginServiceDelegationRefusal | null };

function withoutEffect(refusal: PluginServiceDelegationRefusal | null): PluginDelegatedEffectAnswer {
  return Object.freeze({ effect: null, binding: null, refusal });
}

/** It only reads the slots: the caller spends the gesture after a grant. */
export function resolvePluginServiceDelegatedEffect(
  request: PluginDelegatedEffectRequest,
): PluginDelegatedEffectAnswer {
  const { contractDigest, operation, provider, consumer, actionSlots } = request;
  // Undefined and null both stand for an operation without an effect.
  const effect = operation.delegatedEffect ?? null;
  if (effect === null) return withoutEffect(null);
  // Also narrows the type to the literal, which the capability lookup below depends on.
  if (effect !== 'network-tunnel') return withoutEffect(REFUSALS.effectNotPermitted);
  // The consumer's own declaration is checked before anything of the provider, so this refusal
  // wins when the binding is missing too.
  if (!elementsOf(consumer.delegatedEffects).includes(effect)) return withoutEffect(REFUSALS.effectNotDeclared);
  // Malformed rows are skipped here, not reported. Of the rest a binding must match in effect,
  // operation and contract digest; one made for another digest of the same service doesn't count.
  const [binding, ...more] = elementsOf(provider.effectBindings)
    .filter((row): row is PluginServiceEffectBinding => pluginServiceEffectBindingIssue(row) === null)
    .filter(
      (row) => row.effect === effect && row.operationId === operation.id && row.contractDigest === contractDigest,
    );
  // Two matches are refused just like none, because nothing says which of the two tools should
  // act.
  if (!binding || more.length > 0) return withoutEffect(REFUSALS.effectNotBound);
  const capability = DELEGATED_EFFECT_CAPABILITY[effect];
  // Holding the capability on one side is not enough: a provider with it can't lend it to a
  // consumer without it.
  const bothHold = [provider, consumer].every(({ capabilities }) => elementsOf(capabilities).includes(capability));
  if (provider.tier !== 'product' || !bothHold) return withoutEffect(REFUSALS.effectNotPermitted);
  // Comes last, so a caller that receives gestureRequired knows that everything else already
  // agrees and that only the user's gesture is lacking.
  if (!elementsOf(actionSlots).includes('service-gesture')) return withoutEffect(REFUSALS.gestureRequired);
  // The freeze is shallow, and "binding" is the provider's own row, not a copy.
  return Object.freeze({ effect, binding, refusal: null });
}
