/*
 * Holds which of two search modes is on and draws it on one button. A click flips the mode through
 * set, which stores it, lets refresh redraw the button and the literal-only toggles, and then
 * reports the change, so that the listener already reads the new mode.
 */
import { element } from '../../../ui/kit/element.ts';
import { labelButton, setPressed } from '../../../ui/kit/toggle-button.ts';

/** "literal" finds the query itself, "fullText" the lines of files that hold all its words. */
export type SearchMode = 'literal' | 'fullText';

export interface SearchModeTexts {
  label(mode: SearchMode): string;
  hint(mode: SearchMode): string;
}

/** Switches between the two ways to search. Options that full text doesn't know are off meanwhile. */
export class SearchModeToggle {
  readonly button = element('button', {
    type: 'button',
    class: 'search-toggle fif-mode',
    onclick: () => this.set(this.#mode === 'literal' ? 'fullText' : 'literal'),
  });
  readonly #literalOnly: readonly HTMLButtonElement[];
  readonly #texts: SearchModeTexts;
  readonly #changed: () => void;
  readonly #refreshed: ((fullText: boolean) => void) | undefined;
  #mode: SearchMode = 'literal';

  constructor(
    literalOnly: readonly HTMLButtonElement[],
    texts: SearchModeTexts,
    changed: () => void,
    refreshed?: (fullText: boolean) => void,
  ) {
    this.#literalOnly = literalOnly;
    this.#texts = texts;
    this.#changed = changed;
    this.#refreshed = refreshed;
    // This calls refreshed before the owner has the new instance.
    this.refresh();
  }

  get current(): SearchMode {
    return this.#mode;
  }

  /**
   * With runSearch false the mode is applied without a report, and even the current mode is drawn
   * again. Otherwise setting the current mode does nothing and starts no second search.
   */
  set(mode: SearchMode, runSearch = true): void {
    if (mode === this.#mode && runSearch) return;
    this.#mode = mode;
    this.refresh();
    if (runSearch) this.#changed();
  }

  refresh(): void {
    const fullText = this.#mode === 'fullText';
    this.button.textContent = this.#texts.label(this.#mode);
    labelButton(this.button, this.#texts.hint(this.#mode));
    setPressed(this.button, fullText);
    for (const toggle of this.#literalOnly) toggle.disabled = fullText;
    this.#refreshed?.(fullText);
  }
}
