/*
 * Builds a modal search window once and puts it into the document only while it is open. Typing,
 * options and Enter lead to #runSearch, which asks the folder searches, stores the outcome and
 * renders it; rendering selects a row, and the selection loads the preview. #stopSearch is the
 * common way to end a search, and its generation number drops answers that come too late. Keys are
 * caught at the document, so the focus can stay in the query while the arrows walk through the
 * hits. The owner must call dispose, because the language listener outlives close.
 */
import type { SearchHit, SearchOptions } from '#contracts/shared/channels/search.ts';
import { onLanguageChanged, t } from '#contracts/shared/i18n/translation.ts';
import { element, setAttribute } from '../../../../ui/kit/element.ts';
import { icon } from '../../../../ui/kit/icon.ts';
import { isPressed, labelButton, toggleButton } from '../../../../ui/kit/toggle-button.ts';
import { describeResult } from '../describe-result.ts';
import { FolderSearches, type FindOutcome, type FolderSearchPorts } from '../folder-searches.ts';
import { SEARCH_DELAY_MS } from '../limits.ts';
import { SearchModeToggle } from '../mode-toggle.ts';
import './find-popup.css';
import { PopupPreview, type PopupPreviewPorts } from './popup-preview.ts';
import { resizeGrips } from './popup-resize.ts';
import { PopupResults } from './popup-results.ts';

export interface FindPopupPorts extends FolderSearchPorts, PopupPreviewPorts {
  displayPath(path: string): string;
  /** Opens the file of a hit and goes to its line. */
  open(hit: SearchHit): void;
  /** Goes on with the search in the panel beside the editors. */
  openPanel(query: string, options: SearchOptions): void;
  maxResults?(): number;
}

/** Find in files as a window above the workbench: type, walk through the hits and their files, go to one. */
export class FindPopup {
  readonly #ports: FindPopupPorts;
  readonly #searches: FolderSearches;
  readonly #results: PopupResults;
  readonly #preview: PopupPreview;
  readonly #query = element('input', {
    type: 'text',
    class: 'v-input',
    role: 'combobox',
    'aria-controls': 'find-popup-results',
    spellcheck: false,
    autocomplete: 'off',
    oninput: () => this.#schedule(),
  });
  readonly #caseToggle = this.#flag('Aa');
  readonly #wordToggle = this.#flag('W');
  readonly #regexToggle = this.#flag('.*');
  /**
   * Stands below the word and regex toggles, because field initialisers run in order and it takes
   * both as options that only literal search knows.
   */
  readonly #mode = new SearchModeToggle(
    [this.#wordToggle, this.#regexToggle],
    {
      label: (mode) => t(`findInFiles.${mode}`),
      hint: (mode) => t(mode === 'literal' ? 'findInFiles.literalHint' : 'findInFiles.fullTextHint'),
    },
    () => void this.#runSearch(),
  );
  readonly #title = element('h2', { class: 'find-popup-title' });
  readonly #count = element('span', { class: 'find-popup-count', role: 'status' });
  readonly #closeButton = element(
    'button',
    { type: 'button', class: 'v-btn v-ghost v-icon find-popup-close', onclick: () => this.close() },
    icon('close'),
  );
  readonly #panelButton = element('button', {
    type: 'button',
    class: 'v-btn v-mini find-popup-open-panel',
    onclick: () => this.#leave(() => this.#ports.openPanel(this.#query.value, this.#options())),
  });
  readonly #popup = element('div', { class: 'find-popup', role: 'dialog', 'aria-modal': true, tabindex: -1 });
  readonly #overlay = element('div', { class: 'find-popup-overlay' }, this.#popup);
  readonly #stopLanguageListener = onLanguageChanged(() => this.refreshLabels());

  /** There while the popup is open; owns what listens to the document. */
  #opening: AbortController | null = null;
  #previouslyFocused: Element | null = null;
  #timer: ReturnType<typeof setTimeout> | undefined;
  /**
   * Raised whenever a search is stopped, so a run can tell after its wait that it has been
   * overtaken.
   */
  #generation = 0;
  /** What is listed is of an earlier query. */
  #searching = false;
  /**
   * Stays while a new search runs, so the old list remains on screen until the answer. Null after
   * an empty query or without a folder.
   */
  #outcome: FindOutcome | null = null;

  constructor(ports: FindPopupPorts) {
    this.#ports = ports;
    this.#searches = new FolderSearches(ports);
    this.#preview = new PopupPreview(ports);
    this.#results = new PopupResults({
      displayPath: (path) => ports.displayPath(path),
      open: (hit) => this.#leave(() => ports.open(hit)),
      selected: (hit, row) => {
        this.#query.setAttribute('aria-activedescendant', row.id);
        // A change of language renders the list again even while the popup is closed; that must
        // not read a file.
        if (this.isOpen) void this.#preview.show(hit);
      },
    });
    const flags = [this.#caseToggle, this.#wordToggle, this.#regexToggle];
    // After a click on an option, Enter still means the chosen hit.
    for (const option of [...flags, this.#mode.button]) {
      option.addEventListener('mousedown', (event) => event.preventDefault());
    }
    const field = element('div', { class: 'search-wrap' }, this.#query, ...flags);
    this.#popup.append(
      element('div', { class: 'find-popup-head' }, this.#title, this.#count, this.#closeButton),
      element('div', { class: 'find-popup-input-row' }, field, this.#mode.button),
      this.#results.el,
      this.#preview.el,
      element('div', { class: 'find-popup-foot' }, this.#panelButton),
      ...resizeGrips(this.#popup),
    );
    this.#overlay.addEventListener('mousedown', (event) => {
      if (event.target !== this.#overlay) return;
      // Otherwise the press itself would move the focus that close gives back.
      event.preventDefault();
      this.close();
    });
    this.refreshLabels();
  }

  get isOpen(): boolean {
    return this.#opening !== null;
  }

  /** Without a text to find, the last one is searched again. An open popup keeps its own. */
  open(initialQuery = ''): void {
    if (!this.#opening) {
      this.#opening = new AbortController();
      const { signal } = this.#opening;
      // Taken before the query gets the focus, or close would have nothing to return to.
      this.#previouslyFocused = document.activeElement;
      document.body.append(this.#overlay);
      // Listening in the capture phase lets the popup act on a key before the element that has the
      // focus.
      document.addEventListener('keydown', (event) => this.#onKey(event), { capture: true, signal });
      document.addEventListener('focusin', ({ target }) => this.#keepFocus(target), { signal });
      if (initialQuery) this.#query.value = initialQuery;
      if (this.#query.value.trim() !== '') void this.#runSearch();
      else this.#tellCount();
    }
    this.#query.focus();
    this.#query.select();
  }

  close(): void {
    if (!this.#opening) return;
    this.#opening.abort();
    this.#opening = null;
    this.#stopSearch();
    this.#preview.clear();
    this.#overlay.remove();
    if (this.#previouslyFocused instanceof HTMLElement) this.#previouslyFocused.focus();
    this.#previouslyFocused = null;
  }

  refreshLabels(): void {
    this.#title.textContent = t('findPopup.title');
    this.#popup.setAttribute('aria-label', t('findPopup.title'));
    this.#query.placeholder = t('findInFiles.query');
    this.#query.setAttribute('aria-label', t('findInFiles.query'));
    labelButton(this.#caseToggle, t('search.caseSensitive'));
    labelButton(this.#wordToggle, t('search.wholeWord'));
    labelButton(this.#regexToggle, t('search.regexp'));
    labelButton(this.#closeButton, t('findPopup.close'));
    this.#panelButton.textContent = t('findPopup.openInPanel');
    this.#mode.refresh();
    this.#preview.refreshLabels();
    this.#render(this.#results.selectedIndex);
  }

  dispose(): void {
    this.close();
    this.#stopLanguageListener();
    this.#preview.dispose();
  }

  #schedule(): void {
    if (this.#query.value === '') {
      void this.#runSearch();
      return;
    }
    this.#stopSearch();
    // Set after #stopSearch, which turns it off. From here Enter searches at once instead of
    // opening a hit of the old query.
    this.#searching = true;
    this.#tellCount();
    this.#timer = setTimeout(() => void this.#runSearch(), SEARCH_DELAY_MS);
  }

  /**
   * Stops what ran before and remembers the generation that results. If the query changes from
   * tide to tides during the wait, the next stop raises the generation, say from 4 to 5, and the
   * answer for tide is dropped on return.
   */
  async #runSearch(): Promise<void> {
    this.#stopSearch();
    const generation = this.#generation;
    const query = this.#query.value;
    let outcome: FindOutcome | null = null;
    if (query !== '' && this.#ports.workspaceFolders().length > 0) {
      this.#searching = true;
      this.#tellCount();
      // Without an outcome the folders changed meanwhile.
      outcome = (await this.#searches.run(query, this.#options(), new Set())) ?? { kind: 'interrupted' };
      if (generation !== this.#generation) return;
    }
    this.#searching = false;
    this.#outcome = outcome;
    this.#render(0);
  }

  /**
   * Ends the timer, the running search and the loading preview together. The new generation also
   * covers an answer that arrives in spite of the cancel. The outcome and its list are left alone.
   */
  #stopSearch(): void {
    clearTimeout(this.#timer);
    this.#generation++;
    this.#searching = false;
    this.#searches.cancel();
    this.#preview.invalidate();
  }

  #render(selected: number): void {
    const outcome = this.#outcome;
    const error = outcome && errorOf(outcome);
    // A result with an error code may hold hits too; the error wins and they are not listed.
    const groups = outcome?.kind === 'found' && error === null ? outcome.result.model.groups : [];
    if (groups.length > 0) this.#results.show(groups, t('findPopup.title'));
    else if (error !== null) this.#results.showNote(element('div', { class: 'v-banner v-err', role: 'alert' }, error));
    else if (outcome) this.#results.showNote(element('div', { class: 'find-popup-empty' }, t('findPopup.noResults')));
    else this.#results.showNote();
    setAttribute(this.#query, 'aria-expanded', groups.length > 0);
    // Removed before select, whose callback sets it to the id of the chosen row.
    this.#query.removeAttribute('aria-activedescendant');
    if (groups.length > 0) this.#results.select(selected);
    else this.#preview.clear();
    // Comes last, because hits are counted only when one of them is selected.
    this.#tellCount();
  }

  #tellCount(): void {
    const outcome = this.#outcome;
    let text = '';
    if (this.#ports.workspaceFolders().length === 0) text = t('palette.openFolderFirst');
    else if (this.#searching) text = t('findPopup.searching');
    else if (outcome?.kind === 'found' && this.#results.selectedHit) {
      const { merged, model } = outcome.result;
      // Cut or incomplete results are left to describeResult, since a bare count would pass for
      // the whole.
      const isPartial = merged.truncated || merged.skippedLargeFiles !== undefined;
      const counts = { hits: merged.hits.length, files: model.groups.length };
      text = isPartial ? describeResult(outcome.result) : t('findPopup.results', counts);
    }
    this.#count.textContent = text;
  }

  /**
   * Keys during text composition belong to the input method, and keys in a layer above belong to
   * that layer. What is handled here goes no further; other keys reach the field as usual.
   */
  #onKey(event: KeyboardEvent): void {
    const { target, key } = event;
    if (event.isComposing || isAbove(target, this.#popup)) return;
    if (key === 'Escape') this.close();
    else if (key === 'Tab') this.#tab(event.shiftKey ? -1 : 1);
    else if (!this.#onNavKey(key, target)) return;
    event.preventDefault();
    event.stopPropagation();
  }

  /** A button keeps its Enter, and the preview the keys that scroll it. */
  #onNavKey(key: string, target: EventTarget | null): boolean {
    if (target instanceof Node && this.#preview.el.contains(target) && key !== 'Enter') return false;
    if (key === 'ArrowDown' || key === 'ArrowUp') {
      this.#results.select(this.#results.selectedIndex + (key === 'ArrowDown' ? 1 : -1));
      return true;
    }
    if (key !== 'Enter' || target instanceof HTMLButtonElement) return false;
    const hit = this.#results.selectedHit;
    // Enter opens a hit only if the list answers the text now in the field. With tides typed over
    // a list for tide, it searches at once.
    const isListed =
      !this.#searching && this.#outcome?.kind === 'found' && this.#outcome.result.query === this.#query.value;
    if (hit && isListed) this.#leave(() => this.#ports.open(hit));
    else void this.#runSearch();
    return true;
  }

  #tab(direction: 1 | -1): void {
    // The rows of hits are left out, since the arrow keys walk through them.
    const stops = [
      ...this.#popup.querySelectorAll<HTMLElement>('input, button:not(:disabled, .find-popup-hit), [tabindex="0"]'),
    ];
    const current = stops.findIndex((stop) => stop === document.activeElement);
    // Wraps both ways. Of 5 stops, Tab on the last gives 5 % 5 = 0, the first; Shift+Tab on the
    // first gives -1, which "at" counts from the end.
    stops.at((current + direction) % stops.length)?.focus();
  }

  /** A view that asks for the focus late must not get the keys that are meant for the query. */
  #keepFocus(target: EventTarget | null): void {
    if (target instanceof Node && !this.#popup.contains(target) && !isAbove(target, this.#popup)) this.#query.focus();
  }

  #leave(then: () => void): void {
    // The focus goes back first, so that the action can then move it on, for example to an opened
    // file.
    this.close();
    then();
  }

  #options(): SearchOptions {
    // In full text the word and regex buttons may stay pressed though disabled, so their state
    // counts only in literal mode and holds again after switching back.
    const literal = this.#mode.current === 'literal';
    const maxHits = this.#ports.maxResults?.();
    return {
      mode: this.#mode.current,
      caseSensitive: isPressed(this.#caseToggle),
      wholeWord: literal && isPressed(this.#wordToggle),
      regex: literal && isPressed(this.#regexToggle),
      ...(maxHits !== undefined && { maxHits }),
    };
  }

  #flag(sign: string): HTMLButtonElement {
    const toggle = toggleButton('', sign, () => void this.#runSearch());
    toggle.classList.add('fif-icon', 'fif-flag');
    return toggle;
  }
}

function errorOf(outcome: FindOutcome): string | null {
  if (outcome.kind === 'failed') return outcome.error;
  if (outcome.kind === 'interrupted') return t('findInFiles.interrupted');
  return outcome.result.merged.errorCode === undefined ? null : describeResult(outcome.result);
}

/** Whether something lies in a menu, a picker or a dialog that opened above the popup. */
function isAbove(target: EventTarget | null, popup: HTMLElement): boolean {
  // The nearest layer decides: inside the popup that is usually the popup itself, which is not
  // above. A target without a layer, such as an editor below, gives false too, so #keepFocus takes
  // the focus back from it.
  const layer =
    target instanceof Element ? target.closest('[role="dialog"], [role="alertdialog"], [role="menu"]') : null;
  return layer !== null && layer !== popup;
}
