/** The two declarations without which a provider does nothing on a consumer's behalf. */
import { isPluginLocalId } from '../contracts/identity.ts';
import { isRepeat } from '../packages/contributions/rows.ts';
import { isRecord } from '../workers/argument-primitives/primitives.ts';
import { oneOf } from '../workers/argument-primitives/shapes.ts';
import { isPluginContractDigest } from './requirement.ts';

/**
 * The type, the test and the text of the messages all derive from this list. A new effect also
 * needs an entry in DELEGATED_EFFECT_CAPABILITY and a change in
 * resolvePluginServiceDelegatedEffect, which compares with the literal name.
 */
export const PLUGIN_DELEGATED_EFFECTS = Object.freeze(['network-tunnel'] as const);
export type PluginDelegatedEffect = (typeof PLUGIN_DELEGATED_EFFECTS)[number];
export const isPluginDelegatedEffect = oneOf(...PLUGIN_DELEGATED_EFFECTS);

export const PLUGIN_SERVICE_DELEGATION_LIMITS = Object.freeze({ delegatedEffects: 4, effectBindings: 16 });

/** Which of the provider's tools performs the effect of one operation. */
export interface PluginServiceEffectBinding {
  readonly contractDigest: string;
  readonly effect: PluginDelegatedEffect;
  readonly operationId: string;
  readonly localToolId: string;
  readonly catalogOperationId: string;
}

/**
 * Members that must each be a local id. The order decides which one is named first when several
 * are faulty.
 */
const ID_FIELDS = ['operationId', 'localToolId', 'catalogOperationId'];
const EFFECTS = PLUGIN_DELEGATED_EFFECTS.join(', ');

/**
 * Returns the first fault as text, or null when the binding fits. Both the manifest check and the
 * delegation code call it, so a rule added here applies to both.
 */
export function pluginServiceEffectBindingIssue(binding: unknown): string | null {
  if (!isRecord(binding)) return 'an effect binding must be an object';
  // Unknown fields are sought before the known ones are tested, so a misspelt field is named
  // itself instead of showing up as a missing one.
  const key = Object.keys(binding).find((name) => !['contractDigest', 'effect', ...ID_FIELDS].includes(name));
  if (key !== undefined) return `an effect binding has no field ${key}`;
  if (!isPluginContractDigest(binding['contractDigest'])) {
    return 'an effect binding must name a contract by its sha256 digest';
  }
  if (!isPluginDelegatedEffect(binding['effect'])) return `an effect must be one of ${EFFECTS}`;
  // A binding without operationId and localToolId is reported for operationId alone.
  const field = ID_FIELDS.find((name) => !isPluginLocalId(binding[name]));
  return field === undefined ? null : `an effect binding needs a local ${field}`;
}

/**
 * Undefined and an empty list both pass, and both mean that the consumer allows no effect.
 */
export function pluginServiceDelegatedEffectsIssue(effects: unknown): string | null {
  if (effects === undefined) return null;
  if (!Array.isArray(effects)) return 'delegatedEffects must be an array';
  const max = PLUGIN_SERVICE_DELEGATION_LIMITS.delegatedEffects;
  // Tested before the elements are looked at, so a list of 5 is refused for its length whatever it
  // holds.
  if (effects.length > max) return `a requirement may name at most ${max} delegated effects`;
  const seen = new Set<string>();
  for (const effect of effects) {
    if (!isPluginDelegatedEffect(effect)) return `a delegated effect must be one of ${EFFECTS}`;
    // The effect is known to be a listed one by now, so the message can quote it.
    if (isRepeat(seen, effect)) return `a delegated effect is named twice: ${effect}`;
  }
  return null;
}
