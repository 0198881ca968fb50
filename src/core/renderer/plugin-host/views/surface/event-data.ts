/** What a plugin is told of an event in its view. */
import type { SecretDraftRef } from '#contracts/plugin-api/secrets/drafts.ts';
import type { PluginViewEventData } from '#contracts/plugin-api/views/operations/events.ts';
import { PLUGIN_VIEW_LIMITS } from '#contracts/plugin-api/views/operations/limits.ts';
import { wholeCharacters } from '#core/shared/text/whole-characters.ts';
import { isTextField } from './attributes.ts';
import type { ViewNodeTable } from './node-table.ts';

/**
 * What reading an event needs from its view: the plugin's ids of the nodes, and which fields hold
 * a secret.
 */
export interface EventDataPorts {
  readonly nodes: ViewNodeTable;
  isSecret(target: EventTarget | null): boolean;
  secretDraft(target: EventTarget | null): SecretDraftRef | null;
}

/**
 * A text within the limit passes unchanged. With a limit of 4, "abcdef" is cut to "abcd" and
 * handed on with its full length of 6.
 */
export function cutText(text: string, limit: number = PLUGIN_VIEW_LIMITS.attributeLength): string {
  return text.length <= limit ? text : wholeCharacters(text.slice(0, limit), text.length);
}

/** By these a form is sent, left or gone through. Any other, "Shift" or "Backspace" too, tells something of a text. */
export function isFormKey(key: string): boolean {
  // Anchored at both ends, so "F5" and "F12" match while a typed "F" does not.
  return /^(?:Enter|Escape|Tab|ArrowUp|ArrowDown|PageUp|PageDown|F\d\d?)$/.test(key);
}

/** Of a secret field it tells the draft, and nothing that was typed. */
export function serializeViewEvent(event: Event, element: HTMLElement, ports: EventDataPorts): PluginViewEventData {
  // The target can be something other than an element, such as a text node; the listening element
  // then stands in for it.
  const target = event.target instanceof Element ? event.target : element;
  // The target may be an inner part of a widget that has no id of its own, so the id is that of
  // the nearest node around it that has one.
  const targetId = ports.nodes.nearestId(target);
  const isSecret = ports.isSecret(target);
  const secretDraft = ports.secretDraft(target);
  // Spreading false or null adds nothing, so a condition that fails leaves its properties out
  // instead of sending them empty.
  return {
    targetTag: target.localName,
    targetIsCurrent: target === element,
    ...(targetId !== undefined && { targetId }),
    ...(event instanceof MouseEvent && pointerData(event, element)),
    ...(event instanceof KeyboardEvent && keyData(event)),
    ...(event.type === 'scroll' && scrollData(target)),
    // The fields of the window's own widgets are not the plugin's.
    ...(!isSecret && ports.nodes.idOf(target) !== undefined && fieldData(target)),
    ...(secretDraft && { secretDraft }),
  };
}

/**
 * Width and height are those of the visible part, the scroll sizes those of the whole content.
 * With height 200 and scrollHeight 600, the end is reached at scrollTop 400.
 */
export function scrollData({ scrollLeft, scrollTop, scrollWidth, scrollHeight, clientWidth, clientHeight }: Element) {
  return { width: clientWidth, height: clientHeight, scrollLeft, scrollTop, scrollWidth, scrollHeight };
}

/**
 * Measured from the corner of the viewport and rounded to whole pixels, so a left of 10.6 is told
 * as 11.
 */
export function placeData(element: Element): { left: number; top: number } {
  const { left, top } = element.getBoundingClientRect();
  return { left: Math.round(left), top: Math.round(top) };
}

function modifiers({ ctrlKey, metaKey, shiftKey, altKey }: MouseEvent | KeyboardEvent): PluginViewEventData {
  return { ctrlKey, metaKey, shiftKey, altKey };
}

/** The offsets are those in the element that listens, whichever of its children was hit. */
function pointerData(event: MouseEvent, element: HTMLElement): PluginViewEventData {
  const { clientX, clientY, button, buttons } = event;
  // The rectangle and the pointer are both measured in the viewport, so a clientX of 120 over an
  // element that starts at 100 gives an offset of 20.
  const { left, top } = element.getBoundingClientRect();
  return {
    clientX,
    clientY,
    offsetX: clientX - left,
    offsetY: clientY - top,
    button,
    buttons,
    ...modifiers(event),
    ...(event instanceof PointerEvent && { pointerId: event.pointerId, pointerType: event.pointerType }),
    ...(event instanceof WheelEvent && { deltaX: event.deltaX, deltaY: event.deltaY }),
  };
}

function keyData(event: KeyboardEvent): PluginViewEventData {
  return { key: cutText(event.key), code: cutText(event.code), repeat: event.repeat, ...modifiers(event) };
}

function fieldData(field: Element): PluginViewEventData {
  if (field instanceof HTMLDetailsElement) return { open: field.open };
  // With no option chosen the index is -1 and the value is empty.
  if (field instanceof HTMLSelectElement) return { value: cutText(field.value), selectedIndex: field.selectedIndex };
  if (!isTextField(field)) return {};
  const { value, selectionStart, selectionEnd, type } = field;
  // Input types without a text selection answer null for both ends, which are then left out. Each
  // input has "checked", so the type decides whether it means anything.
  return {
    value: cutText(value),
    ...(selectionStart !== null && selectionEnd !== null && { selectionStart, selectionEnd }),
    ...('checked' in field && (type === 'checkbox' || type === 'radio') && { checked: field.checked }),
  };
}
