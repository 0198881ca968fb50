/** What a visual's page sends back, and which action slots a person's gesture in it unlocks. */
import { MAX_ACTION_CONTEXT_SLOTS, type ActionSlotClass } from '../../contracts/action-slots.ts';
import { ownRow } from '../../contracts/own.ts';
import { pluginValueMatches } from '../../contracts/value-matching.ts';
import { manifestValues } from '../../packages/manifest-reading.ts';
import { hasOnlyKeys, isRecord } from '../../workers/argument-primitives/primitives.ts';
import { isCompiledPluginVisualContract } from './contract.ts';
import { NOT_COMPILED, PLUGIN_VISUAL_CODES as CODES, visualRefusal, type PluginVisualRefusal } from './refusals.ts';
import { valueShapeIssue } from './value-shape.ts';

/** What a gesture marker is held against. */
export interface PluginVisualSessionFacts {
  readonly sessionId: string;
  readonly viewKey: string;
  readonly modelRevision: number;
  readonly visible: boolean;
  readonly active: boolean;
}

/**
 * A null `code` means only that nothing was refused. The slots can still be empty then, as when
 * the event came without a marker.
 */
export interface PluginVisualGesture {
  readonly code: string | null;
  readonly detail: string;
  /** Empty on a refusal, which costs the event its slots but not its delivery. */
  readonly actionSlots: readonly ActionSlotClass[];
}

const MARKER_FIELDS = ['nonce', 'sessionId', 'viewKey', 'modelRevision', 'kind', 'spent'];

/** The event's size is the caller's to bound. */
export function pluginVisualEventIssue(
  contract: unknown,
  event: unknown,
  options: { readonly modelRevision: number },
): PluginVisualRefusal | null {
  // A structural copy of a contract is refused here too, so callers must pass on the very object
  // that the compiler returned.
  if (!isCompiledPluginVisualContract(contract)) return NOT_COMPILED;
  if (!isRecord(event) || !hasOnlyKeys(event, ['eventId', 'baseModelRevision', 'payload'])) {
    return visualRefusal(CODES.eventMalformed, 'event');
  }
  const { eventId, baseModelRevision, payload } = event;
  // The lookup finds a contract's own rows only: an id such as `constructor` is unknown, not an
  // inherited member.
  const rule = ownRow(contract.events, eventId);
  if (!rule) return visualRefusal(CODES.eventUnknown, eventId);
  // The revisions must be equal, not merely close: with the model at 4, an event based on 3 or on
  // 5 is stale. Without `options` nothing can match, so the event is refused as stale.
  if (!Number.isSafeInteger(baseModelRevision) || baseModelRevision !== options?.modelRevision) {
    return visualRefusal(CODES.eventStale, baseModelRevision);
  }
  // Both checks share this code and differ in the detail. A payload that isn't plain data names
  // the fault, such as `number` for Infinity, and one that breaks the event's schema names the
  // event.
  const code = CODES.eventPayloadInvalid;
  return (
    valueShapeIssue(payload, code) ?? (pluginValueMatches(payload, rule.payload) ? null : visualRefusal(code, eventId))
  );
}

/**
 * Judges the marker, not the payload or base revision, which are for `pluginVisualEventIssue`. It
 * reads `spent` but never sets it, so whoever keeps the marker must record its use.
 */
export function pluginVisualGestureSlots(
  contract: unknown,
  eventId: unknown,
  options?: {
    readonly marker?: unknown;
    readonly session?: PluginVisualSessionFacts | undefined;
    readonly appliedSlots?: readonly string[] | undefined;
  },
): PluginVisualGesture {
  if (!isCompiledPluginVisualContract(contract)) return gesture(NOT_COMPILED);
  const rule = ownRow(contract.events, eventId);
  if (!rule) return gesture(visualRefusal(CODES.eventUnknown, eventId));
  const { marker, session, appliedSlots } = options ?? {};
  // An event without a marker is ordinary, so it gets no slots and no refusal.
  if (marker === undefined || marker === null) return gesture(null);
  const refusal = markerIssue(marker, session);
  if (refusal) return gesture(refusal);
  // Filtering the declared list, not the applied one, keeps the contract's order, and that order
  // decides which slots survive the cut below.
  const applied = rule.allowedActionSlots.filter((slot) => manifestValues(appliedSlots).includes(slot));
  return gesture(null, applied.slice(0, MAX_ACTION_CONTEXT_SLOTS));
}

function markerIssue(marker: unknown, session: unknown): PluginVisualRefusal | null {
  if (!isRecord(marker) || !isRecord(session) || !hasOnlyKeys(marker, MARKER_FIELDS)) {
    return visualRefusal(CODES.markerMalformed, 'marker');
  }
  const { nonce, sessionId, viewKey, modelRevision, kind, spent } = marker;
  if (typeof nonce !== 'string' || nonce === '') return visualRefusal(CODES.markerMalformed, 'nonce');
  if (kind !== 'pointer' && kind !== 'keyboard') return visualRefusal(CODES.markerMalformed, 'kind');
  if (spent === true) return visualRefusal(CODES.markerSpent, nonce);
  if (sessionId !== session['sessionId'] || viewKey !== session['viewKey']) {
    return visualRefusal(CODES.markerForeign, nonce);
  }
  // Compared with `true` itself, so a missing or merely truthy flag counts as not visible.
  if (session['visible'] !== true || session['active'] !== true) return visualRefusal(CODES.markerNotVisible, nonce);
  return modelRevision === session['modelRevision'] ? null : visualRefusal(CODES.markerStale, modelRevision);
}

/**
 * Spreading a null refusal adds nothing, so the empty defaults stand; a real one overwrites both.
 * The array is frozen in place, so pass a fresh one.
 */
function gesture(refusal: PluginVisualRefusal | null, actionSlots: ActionSlotClass[] = []): PluginVisualGesture {
  return Object.freeze({ code: null, detail: '', ...refusal, actionSlots: Object.freeze(actionSlots) });
}
