/** What a view's listener may ask for, and what the window tells it. */
import { isActionSlotClass, MAX_ACTION_CONTEXT_SLOTS } from '../../contracts/action-slots.ts';
import { ownRow } from '../../contracts/own.ts';
import { viewEventActionSlots } from '../../packages/contributions/commands.ts';
import { isSecretDraftRef } from '../../secrets/drafts.ts';
import { isPluginViewTransferAcceptance, type PluginViewTransferAcceptance } from '../../transfers/acceptance.ts';
import { isPluginViewTransferDelivery } from '../../transfers/delivery.ts';
import { isMediaType } from '../../transfers/vocabulary.ts';
import { isBoolean, isNumber, isRecord } from '../../workers/argument-primitives/primitives.ts';
import { distinct, either, listOf, oneOf, optional, shape, text } from '../../workers/argument-primitives/shapes.ts';
import type { Test, Tested } from '../../workers/argument-primitives/shapes.ts';
import { PLUGIN_VIEW_EVENTS } from '../../workers/events.ts';
import { isPluginInlineDiffDecision } from '../inline-diff.ts';
import { isPluginVisualEventEnvelope } from '../visuals/value-shape.ts';
import { PLUGIN_VIEW_LIMITS as LIMITS } from './limits.ts';

export const isPluginViewEventName = oneOf(...PLUGIN_VIEW_EVENTS);

/** In lower case, as the platform lists the types of a drag. "Files" stands for files from outside. */
export function isDragType(value: unknown): value is string {
  return value === 'Files' || isMediaType(value);
}

/**
 * An empty list is allowed; a repeated type is not.
 */
export const isDragTypeList = distinct(listOf(isDragType, 0, LIMITS.dragTypes));

/**
 * The part of the options that can be judged without knowing the event. `acceptTransfer` is tested
 * here only for being an object, although its type already promises more; isListenerOptions
 * examines its content.
 */
export const hasListenerOptionsForm = shape({
  /** "modifier": only while Control or Meta is held. */
  preventDefault: optional(either(isBoolean, oneOf('modifier'))),
  preventDefaultKeys: optional(listOf(text(1, 32), 0, LIMITS.listenerKeys)),
  acceptDrag: optional(isDragTypeList),
  acceptTransfer: optional(isRecord as Test<object> as Test<PluginViewTransferAcceptance>),
  actionSlots: optional(distinct(listOf(isActionSlotClass, 1, MAX_ACTION_CONTEXT_SLOTS))),
});
/**
 * Derived from the test, so a member added to the form shows up in the type as well.
 */
export type PluginViewListenerOptions = Tested<typeof hasListenerOptionsForm>;

/**
 * Tests the form first, then the two members whose validity depends on the event. The slot
 * "dialog", for example, is accepted for a click and refused for a scroll, so options accepted for
 * one event must not be reused for another without a new check.
 */
export function isListenerOptions(options: unknown, eventType: unknown): options is PluginViewListenerOptions {
  if (!hasListenerOptionsForm(options)) return false;
  // Without slots the default is an empty list, which passes the last test.
  const { acceptTransfer, actionSlots = [] } = options;
  if (acceptTransfer !== undefined && !isPluginViewTransferAcceptance(acceptTransfer, eventType)) return false;
  return actionSlots.every((slot) => viewEventActionSlots(eventType).includes(slot));
}

/**
 * Gives one test to many keys. The `const` type parameter keeps the literal names, and the cast
 * restores them after `Object.fromEntries`, which knows its keys only as strings; without both,
 * the event data type would lose its exact members.
 */
function each<const Key extends string, T>(test: Test<T>, ...keys: readonly Key[]): Record<Key, Test<T>> {
  return Object.fromEntries(keys.map((key) => [key, test])) as Record<Key, Test<T>>;
}

/**
 * The empty text passes, and so does one of 65,536 units; one more unit is refused.
 */
const isText = text(0, LIMITS.attributeLength);

/**
 * The single list of what an event may carry: it drives the check at run time and the type below.
 * A new key needs only an entry here. Where a key is given twice, the later entry replaces the
 * earlier one.
 */
export const EVENT_DATA_KEYS = Object.freeze({
  ...each(isNumber, 'width', 'height', 'left', 'top', 'scrollLeft', 'scrollTop', 'scrollWidth', 'scrollHeight'),
  ...each(isNumber, 'clientX', 'clientY', 'offsetX', 'offsetY', 'button', 'buttons', 'pointerId', 'deltaX', 'deltaY'),
  ...each(isNumber, 'targetId', 'selectionStart', 'selectionEnd', 'selectedIndex', 'ratioPermille', 'splitRevision'),
  ...each(isNumber, 'diffRow', 'logMatches', 'logLines', 'inputRevision', 'replaceFrom', 'replaceTo'),
  ...each(isNumber, 'listRevision', 'listFirst', 'listCount'),
  ...each(isText, 'pointerType', 'key', 'code', 'targetTag', 'dragType', 'dragValue', 'clipboardText', 'value'),
  ...each(isText, 'suggestionId', 'rowId', 'treeId', 'treeRow'),
  ...each(isBoolean, 'ctrlKey', 'metaKey', 'shiftKey', 'altKey', 'repeat', 'targetIsCurrent', 'checked', 'open'),
  expanded: isBoolean,
  inlineDiffDecision: isPluginInlineDiffDecision,
  visual: isPluginVisualEventEnvelope,
  transfer: isPluginViewTransferDelivery,
  secretDraft: isSecretDraftRef,
});

type DataKeys = typeof EVENT_DATA_KEYS;
/**
 * Every key is optional, because an event carries just the data that applies to it.
 */
export type PluginViewEventData = { readonly [Key in keyof DataKeys]?: Tested<DataKeys[Key]> };

/**
 * An empty record passes. A key that is present must pass its test, so a number key set to
 * undefined is refused, unlike one left out.
 */
export function isPluginViewEventData(data: unknown): data is PluginViewEventData {
  // Widened to string keys, since the names in the data are not known beforehand.
  const tests: Readonly<Record<string, (value: unknown) => boolean>> = EVENT_DATA_KEYS;
  // A key without an entry yields undefined instead of true and so refuses the record. The lookup
  // must not find inherited names, or `toString` would count as known.
  return isRecord(data) && Object.keys(data).every((key) => ownRow(tests, key)?.(data[key]) === true);
}
