/*
 * Turns Alt with an arrow key into a reorder event for the plugin and restores the focus after the
 * repaint that may follow. Each declaration marks its element with the shortcuts and makes it
 * focusable if needed; the first one that can be reordered also starts the listeners. A key press
 * finds the row around its target, has the move planned, and delivers the result to the list's
 * listener. Meanwhile the last focused row is remembered by its declaration, since its element may
 * be replaced, and afterApply uses that to find it again once the view is redrawn.
 */
import type { PluginViewEventData } from '#contracts/plugin-api/views/operations/events.ts';
import type { ViewDragDeclaration } from '../surface/contract.ts';
import { planPluginViewKeyboardReorder, type DropListener, type ReorderPorts, type ReorderStep } from './reorder.ts';

const STEPS: ReadonlyMap<string, ReorderStep> = new Map([
  ['ArrowUp', 'up'],
  ['ArrowDown', 'down'],
  ['ArrowLeft', 'left'],
  ['ArrowRight', 'right'],
]);
/**
 * Also serves as a mark: an element whose attribute still has exactly this value is taken to have
 * got it here.
 */
const SHORTCUTS = [...STEPS.keys()].map((key) => `Alt+${key}`).join(' ');
/** These have their own use for Alt with an arrow. */
const FIELDS = 'input:not([type=checkbox], [type=radio]), textarea, select, [contenteditable]';

/** Moves the rows of one view by Alt with an arrow, and keeps the focus on a row that the plugin draws anew. */
export class PluginViewReorderKeys {
  readonly #ports: ReorderPorts;
  readonly #deliver: (listener: DropListener, data: PluginViewEventData) => void;
  /**
   * One abort removes all three listeners, including the two on the document.
   */
  readonly #owner = new AbortController();
  /** The rows that could not take the focus by themselves. */
  readonly #madeFocusable = new WeakSet<HTMLElement>();
  /** The row that has the focus, or lost it to a repaint, until the person goes elsewhere. */
  #focused: ViewDragDeclaration | undefined;
  #listens = false;

  constructor(ports: ReorderPorts, deliver: (listener: DropListener, data: PluginViewEventData) => void) {
    this.#ports = ports;
    this.#deliver = deliver;
  }

  declared(element: HTMLElement, declaration: ViewDragDeclaration | undefined): void {
    // Undoes an earlier declaration, but only what was set here: a tabindex or shortcuts of the
    // plugin's own stay.
    if (!declaration?.reorder) {
      if (element.ariaKeyShortcuts === SHORTCUTS) element.ariaKeyShortcuts = null;
      if (this.#madeFocusable.delete(element)) element.removeAttribute('tabindex');
      return;
    }
    element.ariaKeyShortcuts = SHORTCUTS;
    // An explicit tabindex is respected, even -1; only an element that has none and can't take the
    // focus gets one.
    if (element.tabIndex < 0 && !element.hasAttribute('tabindex')) {
      element.tabIndex = 0;
      this.#madeFocusable.add(element);
    }
    this.#listen();
  }

  afterApply(): void {
    const wanted = this.#focused;
    const { root } = this.#ports;
    const { activeElement, body } = root.ownerDocument;
    // Acts only if the focus has fallen back to the body or to nothing. Anywhere else, the person
    // or the plugin has put it there, and it must not be pulled away.
    if (!wanted || (activeElement !== null && activeElement !== body)) return;
    const rows = [...root.querySelectorAll<HTMLElement>('[aria-keyshortcuts]')].filter((row) => {
      const drag = this.#ports.dragOf(row);
      return drag?.dragType === wanted.dragType && drag.reorder?.key === wanted.reorder?.key;
    });
    // In another list the row may have another zone.
    (rows.find((row) => this.#ports.dragOf(row)?.reorder?.zone === wanted.reorder?.zone) ?? rows[0])?.focus();
  }

  dispose(): void {
    this.#owner.abort();
    this.#focused = undefined;
  }

  #listen(): void {
    if (this.#listens) return;
    this.#listens = true;
    const { root } = this.#ports;
    const { signal } = this.#owner;
    const noteFocus = ({ target }: Event): void => {
      const drag = target instanceof Node ? this.#ports.dragOf(target) : undefined;
      this.#focused = drag?.reorder && drag;
    };
    // A press on something that can't take the focus may fire no focusin, so it is noted
    // separately. A press inside the focused element keeps the row remembered.
    const notePointer = ({ target }: Event): void => {
      const active = root.ownerDocument.activeElement;
      if (!(target instanceof Node && root.contains(active) && active?.contains(target))) this.#focused = undefined;
    };
    root.addEventListener('keydown', (event) => this.#move(event), { signal });
    root.ownerDocument.addEventListener('focusin', noteFocus, { capture: true, signal });
    root.ownerDocument.addEventListener('pointerdown', notePointer, { capture: true, signal });
  }

  #move(event: KeyboardEvent): void {
    const { key, altKey, ctrlKey, metaKey, shiftKey, target } = event;
    const step = STEPS.get(key);
    if (!step || !altKey || ctrlKey || metaKey || shiftKey) return;
    if (!(target instanceof HTMLElement) || target.closest(FIELDS)) return;
    let row: HTMLElement | null = target;
    // The target may be a button inside the row, so the search climbs to the nearest element that
    // can be reordered and ends at the root.
    while (row && !this.#ports.dragOf(row)?.reorder) row = row === this.#ports.root ? null : row.parentElement;
    const plan = row && planPluginViewKeyboardReorder(this.#ports, row, step);
    if (!row || !plan) return;
    // Done even when the row can't move further, or Alt with an arrow could trigger the browser's
    // own action, such as going back, at the end of a list.
    event.preventDefault();
    event.stopPropagation();
    // Set before delivery, because the plugin may redraw in answer, and the focus may have been on
    // a child and not on the row itself.
    this.#focused = this.#ports.dragOf(row);
    if (plan.data) this.#deliver(plan.listener, plan.data);
  }
}
