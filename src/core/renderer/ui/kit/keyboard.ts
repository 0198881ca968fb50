const FIELD =
  'textarea, [contenteditable=true], input:not([type=checkbox], [type=radio], [type=button], [type=range], [type=file])';
const CARET_KEY = /^(?:Arrow\w+|Home|End|Page(?:Up|Down)|Backspace|Delete|Dead|Process)$/;
/** With Control: by words, to the ends, and what undo and the clipboard do. */
const CARET_CHORD = /^(?:Arrow\w+|Home|End|Backspace|Delete|[acvxyz])$/i;
/** They say nothing yet. */
const SILENT_KEY = /^(?:Shift|Control|Alt|AltGraph|Meta|CapsLock|Escape)$/;
const OF_PERSON = /^(?:key|pointer|mouse|click|dblclick|auxclick|contextmenu|drop|paste)/;

/** The field in which the person did the last thing that they did in this window; null when that asked for something. */
let field: Element | null = null;

/**
 * Whether the person types, or has just put the caret, in a field that still has the keyboard; with `place`, in a field
 * there. Then nothing that comes by itself may take the keyboard, or the field's place on the screen: the next words would
 * land elsewhere.
 */
export function isTyping(place?: Element): boolean {
  if (!field || field !== document.activeElement || place?.contains(field) === false) return false;
  // What a key or a click does at once is the person's own doing.
  // eslint-disable-next-line typescript/no-deprecated -- nothing else tells from where a call comes
  if (window.event?.isTrusted && OF_PERSON.test(window.event.type)) return false;
  return field.checkVisibility({ visibilityProperty: true }) && !field.closest('[inert]');
}

/** Takes what comes next for the person's wish, whatever they did last. */
export function grantKeyboard(): void {
  field = null;
}

/** Makes every way to the keyboard ask `isTyping` first, also those of the editor's and the terminal's own libraries. */
export function guardKeyboard(): void {
  window.addEventListener('keydown', followKey, { capture: true, passive: true });
  window.addEventListener('pointerdown', followPress, { capture: true, passive: true });
  window.addEventListener('keydown', keepFromHiddenText);
  for (const { prototype } of [HTMLElement, SVGElement]) {
    const { focus } = prototype;
    prototype.focus = function guardedFocus(options) {
      if (this === field || !isTyping()) focus.call(this, options);
    };
  }
}

/** The browser gives these keys to the text that was edited last, also when that has no keyboard and is out of sight. */
function keepFromHiddenText(event: KeyboardEvent): void {
  const { key, ctrlKey, metaKey, shiftKey, altKey } = event;
  const isCommand = ctrlKey || metaKey;
  const isEditing =
    (isCommand && /^[vxyz]$/i.test(key)) ||
    (shiftKey && /^(?:Insert|Delete)$/.test(key)) ||
    (altKey && key === 'Backspace') ||
    // Of a page that is only read, it selects all.
    (isCommand && /^a$/i.test(key) && getSelection()?.anchorNode?.parentElement?.closest('[contenteditable=true]'));
  if (isEditing && !document.activeElement?.matches(FIELD)) event.preventDefault();
}

function followKey(event: KeyboardEvent): void {
  if (!event.isTrusted || SILENT_KEY.test(event.key)) return;
  const focused = document.activeElement;
  field = focused?.matches(FIELD) && isOfCaret(event, focused) ? focused : null;
}

function isOfCaret(event: KeyboardEvent, focused: Element): boolean {
  const { key, ctrlKey, metaKey, altKey } = event;
  if (event.getModifierState('AltGraph')) return true;
  if (ctrlKey || metaKey) return !altKey && CARET_CHORD.test(key);
  if (altKey) return false;
  // In other fields these keys send what was typed, or go on to the next.
  if (key === 'Enter' || key === 'Tab') return focused.ariaMultiLine === 'true';
  return key.length === 1 || CARET_KEY.test(key);
}

function followPress({ isTrusted, target, button, ctrlKey, metaKey, altKey }: PointerEvent): void {
  if (!isTrusted || !(target instanceof Element)) return;
  const isPlain = button === 0 && !ctrlKey && !metaKey && !altKey && !target.closest('button, a, [role=button]');
  field = isPlain ? target.closest(FIELD) : null;
}
