/*
 * Offers a plugin's suggestions in a listbox next to an input or textarea and writes the chosen
 * one into the field. Each set carries the revision of the input that it was computed for, and it
 * is drawn only while the surface reports that same revision for the field. New sets, local input
 * and focus all end in one refresh, which removes the old list before it decides whether to draw
 * another. While a list is shown it takes its keys ahead of the field, and a choice is sent to the
 * plugin as a `suggestion` event.
 */
import type { PluginViewSuggestions } from '#contracts/plugin-api/views/operations/widget-properties.ts';
import { element } from '../../../../ui/kit/element.ts';
import type { SurfaceWidget, ViewSurface } from '../../surface/contract.ts';
import { clamp, NodeDrawings } from '../drawings.ts';

type Field = HTMLInputElement | HTMLTextAreaElement;

/**
 * Kept free between field and list and again between list and window edge, hence counted twice
 * when the room is measured.
 */
const GAP_PX = 4;
const MAX_HEIGHT_PX = 248;
/**
 * Set only while a list is shown. `aria-autocomplete` is not among them, as the constructor sets
 * it once for the field.
 */
const FIELD_ATTRIBUTES = ['aria-controls', 'aria-activedescendant'];

/** The suggestion lists of one view's fields. */
export class PluginViewSuggestionPopups extends NodeDrawings<SuggestionPopup> {
  readonly components: NonNullable<SurfaceWidget['components']> = {
    suggestions: (nodeId, field, suggestions) => this.applySuggestions(nodeId, field, suggestions),
  };

  /**
   * A node's popup is made with its first set and then reused, so listeners are added to the field
   * once. Null goes to the popup too and takes its list away.
   */
  applySuggestions(nodeId: number, field: HTMLElement, suggestions: PluginViewSuggestions | null): void {
    if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) {
      throw new Error('suggestions belong to an input or a textarea only');
    }
    const popup = this.drawings.get(nodeId) ?? new SuggestionPopup(this.surface, nodeId, field);
    this.drawings.set(nodeId, popup);
    popup.set(suggestions);
  }

  /**
   * Typing moves the field's revision on, so a set computed for the earlier text disappears here
   * without waiting for the plugin.
   */
  localInput(nodeId: number): void {
    this.drawings.get(nodeId)?.refresh();
  }
}

/** Shown only while its field has the caret and the very text that the set was computed for. */
class SuggestionPopup {
  readonly #surface: ViewSurface;
  readonly #nodeId: number;
  readonly #field: Field;
  /**
   * Ends the listeners on the field. The window listeners of a single shown list hang on the
   * controller in `#shown`.
   */
  readonly #life = new AbortController();
  #suggestions: PluginViewSuggestions | null = null;
  #active = 0;
  #shown: { readonly list: HTMLElement; readonly life: AbortController } | undefined;

  constructor(surface: ViewSurface, nodeId: number, field: Field) {
    const { signal } = this.#life;
    this.#surface = surface;
    this.#nodeId = nodeId;
    this.#field = field;
    // Capture together with the immediate stop keeps a key that the list used from later
    // listeners. A key that it did not use passes untouched, so Enter still breaks a line in a
    // textarea without a list.
    const onKey = (event: Event): void => {
      if (!this.key(event as KeyboardEvent)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    };
    field.setAttribute('aria-autocomplete', 'list');
    field.addEventListener('keydown', onKey, { capture: true, signal });
    field.addEventListener('focus', () => this.refresh(), { signal });
    // Also when the window loses the focus, which leaves the field active.
    field.addEventListener('blur', () => this.#hide(), { signal });
  }

  set(suggestions: PluginViewSuggestions | null): void {
    // Must be read before the new set is stored, because the index points into the old one.
    const activeId = this.#suggestions?.items[this.#active]?.id;
    const isSameText = suggestions?.inputRevision === this.#suggestions?.inputRevision;
    this.#suggestions = suggestions;
    // For the same text the highlight follows the item's id: with `b` active in `a, b`, a new set
    // `c, a, b` gives index 2. An id that is gone gives -1, which is lifted to 0. Another text
    // starts at the top.
    this.#active = isSameText ? Math.max(0, suggestions?.items.findIndex(({ id }) => id === activeId) ?? 0) : 0;
    this.refresh();
  }

  /** True when the key was the list's. */
  key({ key, isComposing, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean {
    // Undefined without a list and 0 with an empty one; both leave every key to the field and keep
    // the modulo below from dividing by zero.
    const count = this.#shown && this.#suggestions?.items.length;
    if (!count || isComposing || ctrlKey || metaKey || altKey || shiftKey) return false;
    // The arrows wrap round. With three items ArrowUp on the first gives (0 + 3 - 1) % 3 = 2;
    // adding the count avoids -1. Escape drops the set itself, so a later focus does not bring the
    // list back.
    if (key === 'Enter') this.#choose(this.#active);
    else if (key === 'Escape') this.set(null);
    else if (key === 'ArrowDown') this.#activate((this.#active + 1) % count);
    else if (key === 'ArrowUp') this.#activate((this.#active + count - 1) % count);
    else return false;
    return true;
  }

  refresh(): void {
    const field = this.#field;
    const suggestions = this.#suggestions;
    // Comes first, so that each early return below leaves no list behind.
    this.#hide();
    if (suggestions?.inputRevision !== this.#surface.inputRevision(field)) return;
    if (field.ownerDocument.activeElement !== field || field.readOnly || this.#surface.isSecret(field)) return;
    const list = this.#draw(suggestions);
    const life = new AbortController();
    this.#shown = { list, life };
    // In the top layer neither the view nor a dialog cuts it off; in the root the plugin's style sheet reaches it.
    list.popover = 'manual';
    // An element has to be in the document before `showPopover`, which throws otherwise.
    this.#surface.root.append(list);
    list.showPopover();
    field.setAttribute('aria-controls', list.id);
    // Scroll events of inner elements do not bubble; only a capturing listener on the window hears
    // them and keeps the list at its field.
    for (const type of ['scroll', 'resize']) {
      addEventListener(type, () => this.#place(list), { capture: true, passive: true, signal: life.signal });
    }
    // Placed only once shown, because a hidden popover has no size to measure.
    this.#place(list);
    this.#activate(this.#active);
  }

  dispose(): void {
    this.#life.abort();
    this.#hide();
  }

  #hide(): void {
    if (!this.#shown) return;
    this.#shown.life.abort();
    this.#shown.list.remove();
    this.#shown = undefined;
    for (const name of FIELD_ATTRIBUTES) this.#field.removeAttribute(name);
  }

  #draw({ items, classes = {} }: PluginViewSuggestions): HTMLElement {
    // The options add their index to this id, which gives `aria-activedescendant` something to
    // point at.
    const id = `${this.#surface.scope}:${this.#nodeId}:suggestions`;
    const options = items.map(({ label, detail }, index) => {
      const onclick = (event: MouseEvent): void => {
        event.stopPropagation();
        this.#choose(index);
      };
      return element(
        'div',
        { id: `${id}:${index}`, role: 'option', onclick },
        element('span', { class: classes.label }, label),
        detail && element('span', { class: classes.detail }, detail),
      );
    });
    const attributes = { id, class: classes.popup, role: 'listbox', tabindex: -1, 'data-view-widget': 'suggestions' };
    // The caret stays in the field.
    const onmousedown = (event: MouseEvent): void => event.preventDefault();
    const field = this.#field;
    // The first text that is not empty wins: own label, labelling element, placeholder.
    const name =
      field.ariaLabel || (field.ariaLabelledByElements ?? field.labels)?.[0]?.textContent || field.placeholder;
    return element('div', { ...attributes, 'aria-label': name || undefined, onmousedown }, ...options);
  }

  #place(list: HTMLElement): void {
    const { left, top, bottom, width } = this.#field.getBoundingClientRect();
    // In a window 800 high, a field from 670 to 700 leaves 92 below and 662 above. A list 200 high
    // then goes above, with its bottom edge 134 from the window's. Below is preferred when the
    // list fits there or when above has no more room.
    const below = innerHeight - bottom - 2 * GAP_PX;
    const above = top - 2 * GAP_PX;
    const isBelow = below >= Math.min(list.scrollHeight, MAX_HEIGHT_PX) || below >= above;
    Object.assign(list.style, {
      width: `${width}px`,
      maxHeight: `${Math.min(MAX_HEIGHT_PX, isBelow ? below : above)}px`,
      inset: isBelow ? `${bottom + GAP_PX}px auto auto` : `auto auto ${innerHeight - top + GAP_PX}px`,
    });
    // Follows the assignment above for two reasons: `inset` resets `left`, and `offsetWidth`
    // depends on the new width.
    list.style.left = `${clamp(left, 0, innerWidth - list.offsetWidth)}px`;
  }

  #activate(active: number): void {
    const { item, active: activeClass } = this.#suggestions?.classes ?? {};
    this.#active = active;
    for (const [index, option] of [...(this.#shown?.list.children ?? [])].entries()) {
      // The whole class is rewritten, so the former active option loses its mark in the same pass.
      option.className = [item, index === active && activeClass].filter(Boolean).join(' ');
      option.ariaSelected = String(index === active);
      if (index !== active) continue;
      this.#field.setAttribute('aria-activedescendant', option.id);
      option.scrollIntoView({ block: 'nearest' });
    }
  }

  /** The text changes without an "input": the plugin knows from the choice what the field holds. */
  #choose(index: number): void {
    const field = this.#field;
    const { items, inputRevision, replaceFrom, replaceTo } = this.#suggestions!;
    const { id: suggestionId, insertText } = items[index]!;
    // With `git che`, a range from 4 to 7 and the insert `checkout`, the head is `git checkout`
    // and the caret lands at 12.
    const head = field.value.slice(0, replaceFrom) + insertText;
    // Drops the set before the text changes. What is needed from it was taken out above.
    this.set(null);
    field.value = head + field.value.slice(replaceTo);
    // Input types without a text selection, such as email, report null here and would throw on
    // `setSelectionRange`.
    if (field.selectionStart !== null) field.setSelectionRange(head.length, head.length);
    // The range and the revision are those of the text before the insertion.
    this.#surface.emit(this.#nodeId, 'suggestion', { suggestionId, inputRevision, replaceFrom, replaceTo });
  }
}
