/*
 * Shows a filter box with a listbox below an anchor element and runs one BreadcrumbList at a time
 * through it. A list is loaded first, then filtered in slices against the input's text, and the
 * result fills the viewport. Choosing an item either closes the picker or loads the list that the
 * item answers into the same surface. Late results are dropped by two checks: the abort signal of
 * the listing, and the identity of the filter run in progress. A module variable holds the open
 * picker, so that opening another closes it first.
 */
import '../../../../ui/quick-pick/quick-pick.css';
import { t } from '#contracts/shared/i18n/translation.ts';
import { CooperativePreparation } from '../../../../model/symbols/cooperative-preparation.ts';
import { element, setAttribute } from '../../../../ui/kit/element.ts';
import type { QuickPickItem } from '../../../../ui/quick-pick/contract.ts';
import { QuickPickViewport } from '../../../../ui/quick-pick/viewport.ts';
import { PICKER_ROOM_PX } from '../limits.ts';
import { filterBreadcrumbItems, type BreadcrumbItem, type BreadcrumbList } from './breadcrumb-items.ts';

export interface PickerOptions {
  readonly onClose?: (restoreFocus: boolean) => void;
}

const LIST_ID = 'breadcrumb-picker-list';
const EDGE_PX = 4;
const GAP_PX = 2;

let currentPicker: PickerSurface | undefined;

/** Shows a list below a crumb, in the place of any other. */
export function openBreadcrumbPicker(
  anchor: Element,
  list: BreadcrumbList,
  options: PickerOptions = {},
): PickerSurface {
  // Closed before the new one is built: the old owner's onClose runs first, and the new input
  // takes the focus last.
  currentPicker?.close();
  currentPicker = new PickerSurface(anchor, options);
  currentPicker.show(list);
  return currentPicker;
}

/** A filter above a list of entries or symbols. */
export class PickerSurface {
  readonly #options: PickerOptions;
  readonly #input = element('input', {
    class: 'v-input',
    type: 'text',
    role: 'combobox',
    spellcheck: false,
    placeholder: t('breadcrumbs.filter'),
    'aria-label': t('breadcrumbs.filter'),
    'aria-controls': LIST_ID,
    'aria-expanded': true,
    oninput: () => void this.render(false),
    onkeydown: (event) => this.onKey(event),
  });
  readonly #list = element('div', {
    id: LIST_ID,
    class: 'quick-pick-list',
    role: 'listbox',
    tabindex: -1,
    // Pressing a row would otherwise move the focus out of the input, and typing would stop
    // filtering.
    onmousedown: (event) => event.preventDefault(),
  });
  readonly #element = element('div', { class: 'breadcrumb-picker' }, this.#input, this.#list);
  readonly #viewport = new QuickPickViewport<QuickPickItem>(this.#list, {
    selectedClass: 'active',
    // The id is the place in #visible that render wrote as a string, so #visible must be set
    // before the viewport is updated.
    create: ({ item }) => this.createRow(this.#visible[Number(item.id)]!, Number(item.id)),
    highlight: (index) => this.select(index),
    accept: (index) => this.choose(index),
  });
  /**
   * Aborting it removes the pointer listener and also marks the picker as closed.
   */
  readonly #lifetime = new AbortController();
  #listing: AbortController | undefined;
  /** Undefined until the list has come. */
  #items: readonly BreadcrumbItem[] | undefined;
  #visible: readonly BreadcrumbItem[] = [];
  #active = 0;
  /** While it runs, the rows on display answer an older query and can't be chosen. */
  #filtering: CooperativePreparation<unknown> | undefined;

  constructor(anchor: Element, options: PickerOptions) {
    this.#options = options;
    const { bottom, left } = anchor.getBoundingClientRect();
    // Keeps room on the right, but the left edge wins. If the room were 300, a crumb at 900 in a
    // window 1000 wide would put the picker at 700, and one at 2 would put it at 4.
    const fitted = innerWidth > 0 ? Math.max(EDGE_PX, Math.min(left, innerWidth - PICKER_ROOM_PX)) : left;
    Object.assign(this.#element.style, { left: `${fitted}px`, top: `${bottom + GAP_PX}px` });
    document.body.append(this.#element);
    const onPress = (event: PointerEvent): void => {
      if (!event.composedPath().includes(this.#element)) this.close();
    };
    // The capture phase hears a press even where a handler further down stops it.
    document.addEventListener('pointerdown', onPress, { capture: true, signal: this.#lifetime.signal });
    this.#input.focus();
  }

  get hasFocus(): boolean {
    return this.#element.contains(document.activeElement);
  }

  /**
   * Also takes an open picker to the next list, so the old work is stopped before a new controller
   * replaces the one it belongs to.
   */
  show(list: BreadcrumbList): void {
    this.#stopWork();
    this.#listing = new AbortController();
    this.#input.value = '';
    this.renderMessage(t('breadcrumbs.loading'));
    void this.#load(list, this.#listing.signal);
  }

  async render(selectCurrent: boolean): Promise<void> {
    if (!this.#items) return;
    this.#filtering?.cancel();
    const steps = filterBreadcrumbItems(this.#items, this.#input.value, selectCurrent);
    const work = new CooperativePreparation(steps, () => true, MessageChannel);
    this.#filtering = work;
    this.#list.ariaBusy = 'true';
    const result = await work.done.catch((error: unknown) => console.error('[breadcrumbs] filter failed:', error));
    // A newer filter run or a stop has taken over; its state must not be overwritten by this
    // result.
    if (this.#filtering !== work) return;
    // Cleared before select is called below, which does nothing while a filter runs.
    this.#filtering = undefined;
    this.#list.ariaBusy = null;
    this.#visible = result?.value.visible ?? [];
    this.#viewport.update(
      this.#visible.map(({ label, detail }, index) => ({
        item: { id: String(index), label, description: detail },
        score: 0,
        matches: [],
      })),
      t('breadcrumbs.empty'),
    );
    this.select(result?.value.index ?? 0);
  }

  renderMessage(text: string): void {
    this.#visible = [];
    this.#viewport.update([], text);
  }

  createRow(item: BreadcrumbItem, index: number): HTMLElement {
    return element(
      'div',
      { class: 'breadcrumb-picker-row', 'data-index': index },
      item.icon(),
      element('span', { class: 'breadcrumb-picker-label' }, item.label),
      item.detail && element('span', { class: 'breadcrumb-picker-detail' }, item.detail),
    );
  }

  select(index: number): void {
    if (this.#filtering) return;
    // Infinity lands on the last row. With 5 rows, ArrowDown from 4 asks for 5 and stays at 4;
    // with none the result is 0.
    this.#active = Math.max(0, Math.min(index, this.#visible.length - 1));
    this.#viewport.highlight(this.#active);
    setAttribute(this.#input, 'aria-activedescendant', this.#viewport.elementOf(this.#active)?.id);
  }

  choose(index: number): void {
    const item = this.#visible[index];
    if (this.#filtering || !item) return;
    // The action may itself close this picker, for instance by changing the editor, so the
    // lifetime is checked before another list is shown.
    const next = item.choose();
    if (!next) this.close();
    else if (!this.#lifetime.signal.aborted) this.show(next);
  }

  onKey(event: KeyboardEvent): void {
    // While an input method composes, Enter and the arrows belong to it.
    if (event.isComposing) return;
    const { key } = event;
    if (key === 'ArrowDown' || key === 'ArrowUp') this.select(this.#active + (key === 'ArrowDown' ? 1 : -1));
    else if (key === 'Home' || key === 'End') this.select(key === 'Home' ? 0 : Infinity);
    else if (key === 'Enter') this.choose(this.#active);
    else if (key === 'Escape') {
      event.stopPropagation();
      this.close(true);
    } else {
      // Tab closes but keeps its default, so the browser still moves the focus. Other keys go on
      // to the input as text.
      if (key === 'Tab') this.close();
      return;
    }
    event.preventDefault();
  }

  close(restoreFocus = false): void {
    // A second call does nothing, so onClose runs at most once.
    if (this.#lifetime.signal.aborted) return;
    this.#lifetime.abort();
    this.#stopWork();
    this.#viewport.dispose();
    this.#visible = [];
    this.#element.remove();
    if (currentPicker === this) currentPicker = undefined;
    this.#options.onClose?.(restoreFocus);
  }

  async #load(list: BreadcrumbList, signal: AbortSignal): Promise<void> {
    // Lets the opener store the picker before the list is asked. A picker closed in the same turn
    // asks for nothing.
    await Promise.resolve();
    if (signal.aborted) return;
    // A listing that fails is shown as an empty one.
    const items = await list.items(signal).catch(() => []);
    if (signal.aborted) return;
    this.#items = items;
    await this.render(true);
  }

  #stopWork(): void {
    this.#listing?.abort();
    this.#filtering?.cancel();
    // Without items render returns at once, so typing during a load leaves the loading message in
    // place.
    this.#items = this.#filtering = undefined;
    this.#list.ariaBusy = null;
  }
}
