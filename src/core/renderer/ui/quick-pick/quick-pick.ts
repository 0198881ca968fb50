/*
 * Opens a modal box with an input and a list, and settles a promise with the chosen item or null.
 * Each change of the text starts a refresh that aborts the one before, gets the items, ranks them
 * in slices and presents the rows. The rows of the current text are kept apart from the rows on
 * screen, so keys act on the former and clicks on the latter. Every way out goes through close,
 * which ends the listeners, gives back the focus and settles once.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { element } from '../kit/element.ts';
import { PressGuard } from '../kit/press-guard.ts';
import { isInMenu } from '../menus/context-menu.ts';
import type { QuickPickItem, QuickPickOptions, ScoredRow } from './contract.ts';
import { createItemRow } from './item-row.ts';
import { PAGE_ITEMS, STEPS_PER_SLICE } from './limits.ts';
import './quick-pick.css';
import { rankQuickPickSteps } from './rank.ts';
import { QuickPickViewport } from './viewport.ts';

/**
 * Set while a pick is open; at most one is.
 */
let closeOpenPick: (() => void) | undefined;

/** Lets a person choose one item from a list that narrows while they type. Null when they choose none. */
export function showQuickPick<Item extends QuickPickItem>(options: QuickPickOptions<Item>): Promise<Item | null> {
  // Comes before the new pick is built: closing gives the focus back at once, so the new pick
  // remembers the element in the page and not the input of the old pick.
  closeQuickPick();
  return new Promise((resolve) => {
    const pick = new QuickPick(options, (item) => {
      closeOpenPick = undefined;
      resolve(item);
    });
    closeOpenPick = () => pick.close(null);
    pick.open();
  });
}

/** Closes the open pick, if any, with nothing chosen. */
export function closeQuickPick(): void {
  closeOpenPick?.();
}

class QuickPick<Item extends QuickPickItem> {
  readonly #options: QuickPickOptions<Item>;
  readonly #settle: (item: Item | null) => void;
  /**
   * Its signal ends the page-wide listeners and also tells whether the pick is closed.
   */
  readonly #listeners = new AbortController();
  readonly #input: HTMLInputElement;
  readonly #list: HTMLElement;
  readonly #overlay: HTMLElement;
  readonly #viewport: QuickPickViewport<Item>;
  readonly #press: PressGuard;
  /**
   * Read when the pick is created, before open moves the focus to the input.
   */
  #focusBefore = document.activeElement;
  /**
   * Belongs to the latest refresh; aborting it makes an earlier one drop its result.
   */
  #refreshing = new AbortController();
  #ranking: CooperativeTask | undefined;
  /** The rows of the latest text; undefined until they are found. */
  #presented: readonly ScoredRow<Item | ErrorItem>[] | undefined;
  /** The rows that the person sees, also while those of a later text are sought. */
  #shown: readonly ScoredRow<Item | ErrorItem>[] = [];
  /**
   * Enter was pressed before the rows of the current text were there.
   */
  #acceptsNext = false;
  /**
   * Index into the presented rows, -1 for none.
   */
  #highlighted = -1;
  /**
   * What onHighlight heard last, so that it isn't told the same item twice.
   */
  #announced: Item | undefined;

  constructor(options: QuickPickOptions<Item>, settle: (item: Item | null) => void) {
    this.#options = options;
    this.#settle = settle;
    this.#list = element('div', { id: 'quick-pick-list', class: 'quick-pick-list', role: 'listbox' });
    this.#input = element('input', {
      type: 'text',
      class: 'quick-pick-input',
      role: 'combobox',
      'aria-expanded': true,
      'aria-controls': this.#list.id,
      'aria-label': options.placeholder,
      placeholder: options.placeholder,
      value: options.value ?? '',
      autocomplete: 'off',
      spellcheck: false,
      oninput: () => {
        // A waiting Enter was meant for the text before this change, so it lapses.
        this.#acceptsNext = false;
        this.#presented = undefined;
        void this.#refresh();
      },
      onkeydown: (event) => this.#onKey(event),
    });
    const box = element('div', { class: 'quick-pick', role: 'dialog', 'aria-modal': true }, this.#input, this.#list);
    box.setAttribute('aria-label', options.placeholder);
    this.#overlay = element('div', { class: 'quick-pick-overlay' }, box);
    this.#overlay.addEventListener('pointerdown', ({ target }) => {
      if (target === this.#overlay) this.close(null);
    });
    this.#press = new PressGuard(this.#list, this.#listeners.signal);
    this.#viewport = new QuickPickViewport<Item>(this.#list, {
      create: createItemRow,
      highlight: (index) => this.#highlight(index),
      // Takes the row from those on screen: a click while a later text is sought still chooses
      // what the person saw.
      accept: (index) => this.#accept(this.#shown[index]),
    });
  }

  open(): void {
    const { signal } = this.#listeners;
    document.body.append(this.#overlay);
    // Capturing at the window comes before listeners on the document and its elements, so the pick
    // can keep Escape and Tab from them.
    window.addEventListener('keydown', (event) => this.#onPageKey(event), { capture: true, signal });
    document.addEventListener('focusin', (event) => this.#keepFocus(event), { signal });
    window.addEventListener('blur', ({ target }) => target === window && this.close(null), { signal });
    const stopFollowing = this.#options.onItemsChanged?.(() => void this.#refresh());
    // The caller's subscription ends with the other listeners.
    if (stopFollowing) signal.addEventListener('abort', stopFollowing);
    this.#input.focus();
    void this.#refresh();
  }

  close(item: Item | null): void {
    // A second call does nothing, so the promise settles once and the focus is not moved again.
    if (this.#listeners.signal.aborted) return;
    // Must precede the return of the focus below: the focusin listener would otherwise pull it
    // straight back to the input.
    this.#listeners.abort();
    this.#refreshing.abort();
    this.#ranking?.close();
    this.#viewport.dispose();
    this.#overlay.remove();
    if (this.#focusBefore instanceof HTMLElement) this.#focusBefore.focus();
    this.#settle(item);
  }

  async #refresh(): Promise<void> {
    // Stops the source and the ranking of the earlier text before new ones start.
    this.#refreshing.abort();
    this.#ranking?.close();
    const refreshing = new AbortController();
    const { signal } = refreshing;
    this.#refreshing = refreshing;
    this.#list.setAttribute('aria-busy', 'true');
    const { items, filterText, preFiltered } = this.#options;
    const text = this.#input.value;
    let rows: readonly ScoredRow<Item | ErrorItem>[] | undefined;
    try {
      const found = typeof items === 'function' ? await items(text, signal) : items;
      // The text may have changed, or the pick closed, while the source was answering.
      if (signal.aborted) return;
      this.#ranking = new CooperativeTask(STEPS_PER_SLICE, MessageChannel);
      const ranking = rankQuickPickSteps(found, filterText ? filterText(text) : text, preFiltered);
      rows = await runSteps(ranking, this.#ranking, () => !signal.aborted);
    } catch (error) {
      // A failure of the source or of the ranking becomes a single disabled row, shown like any
      // other list.
      rows = [{ item: errorItem(error), score: 0, matches: [] }];
    }
    if (signal.aborted || !rows) return;
    const ranked = rows;
    this.#press.redraw(() => {
      // Checked once more, in case the text changes before redraw runs this.
      if (signal.aborted) return;
      this.#present(ranked);
      this.#list.setAttribute('aria-busy', 'false');
    });
  }

  #present(rows: readonly ScoredRow<Item | ErrorItem>[]): void {
    // Only a list for the same text has one: what the person is about to choose stays highlighted.
    const before =
      this.#itemAt(this.#highlighted)?.id ?? (this.#input.value === '' ? this.#options.selected : undefined);
    // Replaced only after the former highlight has been read above, since that lookup uses these
    // rows.
    this.#presented = rows;
    this.#shown = rows;
    this.#viewport.update(rows as readonly ScoredRow<Item>[], this.#options.emptyText ?? t('dialogs.filterEmpty'));
    // Without the reset, a new row at the old index would count as already highlighted and be
    // neither marked nor announced.
    this.#highlighted = -1;
    this.#input.removeAttribute('aria-activedescendant');
    // In order of preference: the item to keep, the first ordinary one, then any that can be
    // chosen. Given a disabled pinned 'hint', a pinned 'mode' and 'x', index 2 is taken; without
    // 'x' it is 1.
    const wanted = [
      rows.findIndex(({ item }) => item.id === before),
      rows.findIndex(({ item }) => !item.disabled && !item.pinned),
      rows.findIndex(({ item }) => !item.disabled),
    ];
    this.#highlight(wanted.find((index) => index >= 0) ?? -1);
    // With no row to highlight, the listener must hear that the earlier item no longer holds.
    if (this.#highlighted < 0) this.#announce(undefined);
    // Carries out the Enter that was waiting for these rows.
    if (this.#acceptsNext) this.#acceptHighlighted();
  }

  /**
   * Does nothing while the rows of the current text are still sought. An index past the end is
   * held at the last row, so callers may overshoot: PageDown from 0 in a list of three asks for 10
   * and gets 2.
   */
  #highlight(index: number): void {
    if (!this.#presented || this.#presented.length === 0 || index < 0) return;
    const highlighted = Math.min(index, this.#presented.length - 1);
    if (highlighted === this.#highlighted) return;
    this.#highlighted = highlighted;
    this.#viewport.highlight(highlighted);
    this.#input.setAttribute('aria-activedescendant', this.#viewport.elementOf(highlighted)?.id ?? '');
    this.#announce(this.#itemAt(highlighted));
  }

  #announce(item: Item | undefined): void {
    if (item === this.#announced) return;
    this.#announced = item;
    this.#options.onHighlight?.(item);
  }

  /**
   * Undefined for a disabled row too, so a highlighted notice is announced as no item.
   */
  #itemAt(index: number): Item | undefined {
    const item = this.#presented?.[index]?.item;
    return item && !item.disabled ? (item as Item) : undefined;
  }

  #accept(row: ScoredRow<Item | ErrorItem> | undefined): void {
    if (row && !row.item.disabled) this.close(row.item as Item);
  }

  /** Enter means the text as it stands: while its list is on the way, the choice waits for it. */
  #acceptHighlighted(): void {
    // Waits only if the rows are still sought. When they are there but empty, the index is -1 and
    // Enter does nothing.
    this.#acceptsNext = !this.#presented;
    this.#accept(this.#presented?.[this.#highlighted]);
  }

  #onKey(event: KeyboardEvent): void {
    // During composition, Enter and the arrows belong to the input method.
    if (event.isComposing) return;
    const { selectionStart, selectionEnd, value } = this.#input;
    // Home and End move the highlight only when the caret is already at that end of the text;
    // otherwise they stay undefined and the input moves its caret.
    const moves: Readonly<Record<string, number | undefined>> = {
      ArrowDown: this.#highlighted + 1,
      ArrowUp: Math.max(0, this.#highlighted - 1),
      PageDown: this.#highlighted + PAGE_ITEMS,
      PageUp: Math.max(0, this.#highlighted - PAGE_ITEMS),
      Home: selectionEnd === 0 ? 0 : undefined,
      End: selectionStart === value.length ? Number.MAX_SAFE_INTEGER : undefined,
    };
    const target = moves[event.key];
    // Compared with undefined because 0, the first row, is a valid target.
    if (target !== undefined) this.#highlight(target);
    else if (event.key === 'Enter') this.#acceptHighlighted();
    else return;
    event.preventDefault();
  }

  /** A document that was on its way when the pick opened wants the keyboard too: it gets it afterwards. */
  #keepFocus({ target }: FocusEvent): void {
    // Only focus that lands in #app is sent back; menus and dialogs outside it keep theirs.
    if (this.#overlay.inert || !(target instanceof Element) || !target.closest('#app')) return;
    this.#focusBefore = target;
    this.#input.focus();
  }

  /** Escape closes wherever the focus is, and Tab does not leave the pick. */
  #onPageKey(event: KeyboardEvent): void {
    // A dialog that opened above the pick has made it inert, and takes these keys itself.
    if (this.#overlay.inert || isInMenu(event.target)) return;
    if (event.isComposing || (event.key !== 'Escape' && event.key !== 'Tab')) return;
    event.preventDefault();
    event.stopPropagation();
    if (event.key === 'Escape') this.close(null);
    else this.#input.focus();
  }
}

type ErrorItem = QuickPickItem & { readonly disabled: true };

function errorItem(error: unknown): ErrorItem {
  // Being disabled keeps it from being accepted, which is what makes the cast to Item in #accept
  // hold.
  return { id: '__error__', label: failureText(error), disabled: true };
}
