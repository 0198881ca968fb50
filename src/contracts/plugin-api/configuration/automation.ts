/** What a plugin and the settings learn of an automation that keeps an entry in other tools' configuration. */
import { isPluginRefRevision } from '../contracts/refs.ts';
import { MAX_PLUGIN_CONFIG_AUTOMATION_TARGETS } from '../packages/dependencies/configuration.ts';
import { exactArrayValues, hasExactKeys, isIdentifier, isRecord } from '../workers/argument-primitives/primitives.ts';
import { listOf, oneOf, optional, shape, type Tested } from '../workers/argument-primitives/shapes.ts';
import { safeTitle } from './protected-document.ts';

/**
 * Guards what is reported about automations: the status of one, the list of several, the result of
 * configuring one, and the notice of what was done. isPluginConfigAutomationStatus is the common
 * core, used for each entry of an inspection and for a configured result. The inspection and the
 * result take an optional second argument that ties the answer to the question; without it they
 * judge the form alone.
 */
export const PLUGIN_CONFIG_AUTOMATION_STATES = Object.freeze([
  'on',
  'off',
  /** Never decided, or decided for something that has changed since. */
  'review-required',
  'suspended',
  'blocked',
] as const);
export type PluginConfigAutomationState = (typeof PLUGIN_CONFIG_AUTOMATION_STATES)[number];

/**
 * A notice accepts only 'applied', 'partial' and 'failed' of these.
 */
export const PLUGIN_CONFIG_AUTOMATION_OUTCOMES = Object.freeze([
  'never',
  'unchanged',
  'applied',
  'partial',
  'failed',
] as const);
export type PluginConfigAutomationOutcome = (typeof PLUGIN_CONFIG_AUTOMATION_OUTCOMES)[number];

export interface PluginConfigAutomationStatus {
  readonly localId: string;
  readonly state: PluginConfigAutomationState;
  readonly lastOutcome: PluginConfigAutomationOutcome;
  /** Only with the state "blocked". */
  readonly blockedReason?: 'publisher-unavailable';
}

export interface PluginConfigAutomationInspection {
  readonly revision: string;
  readonly automations: readonly PluginConfigAutomationStatus[];
}

/**
 * A status comes only with 'configured'; beside the other two outcomes it makes the result
 * invalid.
 */
export type PluginConfigAutomationConfigureResult =
  | { readonly outcome: 'cancelled' | 'dismissed' }
  | { readonly outcome: 'configured'; readonly status: PluginConfigAutomationStatus };

const isState = oneOf(...PLUGIN_CONFIG_AUTOMATION_STATES);
const isOutcome = oneOf(...PLUGIN_CONFIG_AUTOMATION_OUTCOMES);

export function isPluginConfigAutomationStatus(value: unknown): value is PluginConfigAutomationStatus {
  if (!isRecord(value)) return false;
  // Presence decides, not value: a blockedReason that is present but undefined is still expected
  // to hold the one known reason, and so fails.
  const isBlockedFor = Object.hasOwn(value, 'blockedReason');
  const keys = ['localId', 'state', 'lastOutcome', ...(isBlockedFor ? ['blockedReason'] : [])];
  if (!hasExactKeys(value, keys) || !isIdentifier(value['localId'])) return false;
  if (!isState(value['state']) || !isOutcome(value['lastOutcome'])) return false;
  // The rule runs one way: 'blocked' without a reason passes, but a reason beside 'on' doesn't.
  return !isBlockedFor || (value['state'] === 'blocked' && value['blockedReason'] === 'publisher-unavailable');
}

/** With `requested`, it tells of exactly those automations, in that order. */
export function isPluginConfigAutomationInspection(
  value: unknown,
  requested?: readonly string[],
): value is PluginConfigAutomationInspection {
  if (!isRecord(value) || !hasExactKeys(value, ['automations', 'revision'])) return false;
  const statuses = exactArrayValues(value['automations'], MAX_PLUGIN_CONFIG_AUTOMATION_TARGETS);
  // An empty list is refused, so an inspection tells of at least one automation.
  if (!statuses?.length || !statuses.every(isPluginConfigAutomationStatus)) return false;
  const ids = statuses.map(({ localId }) => localId);
  // Ids must be unique even when nothing was requested, or a localId would have two statuses.
  if (!isPluginRefRevision(value['revision']) || new Set(ids).size !== ids.length) return false;
  // The lengths are compared first, since every looks only at the requested ids: asking for "a"
  // and getting "a" and "b" would pass without it.
  return !requested || (requested.length === ids.length && requested.every((id, index) => id === ids[index]));
}

export function isPluginConfigAutomationConfigureResult(
  value: unknown,
  localId?: string,
): value is PluginConfigAutomationConfigureResult {
  if (!isRecord(value)) return false;
  if (oneOf('cancelled', 'dismissed')(value['outcome'])) return hasExactKeys(value, ['outcome']);
  const { outcome, status } = value;
  // Without a localId, a valid status of any automation will do.
  return (
    outcome === 'configured' &&
    hasExactKeys(value, ['outcome', 'status']) &&
    isPluginConfigAutomationStatus(status) &&
    (localId === undefined || status.localId === localId)
  );
}

/**
 * Declares the answer of safeTitle as a type guard, so that the notice's targets are typed as
 * strings.
 */
const isLabel = (value: unknown): value is string => safeTitle(value);

/** What an automation did without asking, as the window tells the person. */
export const isPluginConfigAutomationNotice = shape({
  /** The labels of its targets. */
  targets: listOf(isLabel, 0, MAX_PLUGIN_CONFIG_AUTOMATION_TARGETS),
  outcome: oneOf('applied', 'partial', 'failed'),
  reason: optional(isIdentifier),
});
export type PluginConfigAutomationNotice = Tested<typeof isPluginConfigAutomationNotice>;
