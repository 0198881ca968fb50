/** The three kinds of entry in a visual's contract file: resource slots, events and render operations. */
import { actionSlotAuthorized, isActionSlotClass, MAX_ACTION_CONTEXT_SLOTS } from '../../contracts/action-slots.ts';
import { asText } from '../../contracts/own.ts';
import { pluginValueSchemaRefUse } from '../../contracts/value-matching.ts';
import { isPluginValueSchema } from '../../contracts/value-schema.ts';
import { hasOnlyKeys, isRecord, isWholeNumber } from '../../workers/argument-primitives/primitives.ts';
import { distinct, listOf, oneOf, shape, textLike, wholeNumber } from '../../workers/argument-primitives/shapes.ts';
import { isPluginVisualId } from './declarations.ts';
import {
  PLUGIN_VISUAL_LATENCY_CLASSES,
  PLUGIN_VISUAL_LIMITS as LIMITS,
  PLUGIN_VISUAL_RENDER_MEDIA_TYPES,
  RASTER_MEDIA_TYPES,
} from './limits.ts';
import { PLUGIN_VISUAL_CODES as CODES, visualRefusal, type PluginVisualRefusal } from './refusals.ts';

const MEDIA_TYPE_RE = /^[a-z][a-z0-9.+-]*\/[a-z0-9][a-z0-9.+-]*$/;

/**
 * A slot must name at least one media type, and none twice.
 */
const isResourceSlot = shape({
  mediaTypes: distinct(listOf(textLike(MEDIA_TYPE_RE, 128), 1, LIMITS.slotMediaTypes)),
  maxBytes: wholeNumber(1, LIMITS.resourceBytes),
});
const isLatencyClass = oneOf(...PLUGIN_VISUAL_LATENCY_CLASSES);
/**
 * Accepts any element on purpose. It settles only length and repeats, and `eventIssue` then goes
 * through the elements so that it can name the one at fault.
 */
const isShortDistinctList = distinct(listOf(() => true, 0, MAX_ACTION_CONTEXT_SLOTS));
/**
 * Settles only the form of the ids; `renderIssue` checks that the contract really has such slots.
 */
const areSlotIds = distinct(listOf(isPluginVisualId, 0, LIMITS.resourceSlots));

/** A page holds no refs, so its schemas name none: files reach it through resource slots. */
export function schemaIssue(schema: unknown, code: string, path: string): PluginVisualRefusal | null {
  // The order matters: the refs of a schema are collected only after it has proved to be a valid
  // one. Both faults give the same refusal.
  return isPluginValueSchema(schema) && pluginValueSchemaRefUse(schema).size === 0 ? null : visualRefusal(code, path);
}

export function slotIssue(id: string, slot: unknown): PluginVisualRefusal | null {
  return isPluginVisualId(id) && isResourceSlot(slot) ? null : visualRefusal(CODES.resourceSlotInvalid, id);
}

/** `held` is the authorities of the plugin. */
export function eventIssue(id: string, event: unknown, held: ReadonlySet<string>): PluginVisualRefusal | null {
  if (!isEntry(id, event, ['payload', 'latencyClass', 'allowedActionSlots'])) {
    return visualRefusal(CODES.eventInvalid, id);
  }
  // No slots is a valid choice, and an absent list means the same.
  const { payload, latencyClass, allowedActionSlots: slots = [] } = event;
  const issue = schemaIssue(payload, CODES.eventInvalid, `${id}.payload`);
  if (issue) return issue;
  if (!isLatencyClass(latencyClass)) return visualRefusal(CODES.eventInvalid, `${id}.latency`);
  if (!isShortDistinctList(slots)) return visualRefusal(CODES.eventSlotsInvalid, id);
  // A slot has to be a known class and also be covered by what the plugin holds. The first that
  // fails is named in the refusal.
  for (const slot of slots) {
    if (isActionSlotClass(slot) && actionSlotAuthorized(slot, held)) continue;
    return visualRefusal(CODES.eventSlotsInvalid, `${id}.${asText(slot)}`);
  }
  // A continuous event may not name any action slot, even one the plugin is authorized for. With
  // an empty list it passes; with one slot it is refused under `.rate`. This comes last, so an
  // unknown slot is reported as such first.
  const isStream = latencyClass === 'continuous';
  return isStream && slots.length > 0 ? visualRefusal(CODES.eventSlotsInvalid, `${id}.rate`) : null;
}

/**
 * All faults share one code, so the detail tells them apart: for an operation `export` it is
 * `export`, `export.input`, `export.resources` or a path under `export.output`.
 */
export function renderIssue(id: string, operation: unknown, slotIds: ReadonlySet<string>): PluginVisualRefusal | null {
  const code = CODES.renderOperationInvalid;
  if (!isEntry(id, operation, ['input', 'resources', 'output'])) return visualRefusal(code, id);
  const { input, resources = [], output } = operation;
  const issue = schemaIssue(input, code, `${id}.input`);
  if (issue) return issue;
  // The output is looked at only when the resources are in order. If the contract has just the
  // slot `font`, an operation that lists `logo` is refused under `.resources`.
  const part =
    areSlotIds(resources) && resources.every((slot) => slotIds.has(slot)) ? outputFault(output) : 'resources';
  return part ? visualRefusal(code, `${id}.${part}`) : null;
}

/**
 * Returns the path of the fault within the operation; the caller puts the operation's id in front.
 */
function outputFault(output: unknown): string | null {
  if (!isRecord(output) || !hasOnlyKeys(output, ['mediaType', 'maxBytes', 'maxPixels', 'deadlineMs'])) return 'output';
  const { mediaType, maxBytes, maxPixels, deadlineMs } = output;
  if (typeof mediaType !== 'string' || !PLUGIN_VISUAL_RENDER_MEDIA_TYPES.includes(mediaType)) return 'output.mediaType';
  if (!isWholeNumber(maxBytes, 1, LIMITS.renderBytes)) return 'output.maxBytes';
  const isRaster = RASTER_MEDIA_TYPES.includes(mediaType);
  // A raster must state its pixel limit and any other type must not, so a stray `maxPixels` is a
  // fault too. An explicit undefined counts as absent.
  if (isRaster ? !isWholeNumber(maxPixels, 1, LIMITS.renderPixels) : maxPixels !== undefined) return 'output.maxPixels';
  return isWholeNumber(deadlineMs, 1, LIMITS.renderDeadlineMs) ? null : 'output.deadlineMs';
}

/**
 * Refuses unknown keys but not missing ones, so the callers must still check each required member.
 * It also narrows the entry to a record, which they need before they take it apart.
 */
function isEntry(id: string, entry: unknown, keys: readonly string[]): entry is Record<string, unknown> {
  return isPluginVisualId(id) && isRecord(entry) && hasOnlyKeys(entry, keys);
}
