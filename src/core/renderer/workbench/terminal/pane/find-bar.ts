/*
 * Runs a search bar over the terminal's search add-on. Typing, the option buttons, Enter and the
 * arrow buttons all lead to `#find`, which reads the input and the buttons afresh, so the controls
 * themselves hold the state of the search. The add-on answers through its results event, from
 * which `#showCount` writes the count; only a bad pattern is reported by `#find` itself. Closing
 * clears the marks and then tells the owner.
 */
import type { ISearchOptions, SearchAddon } from '@xterm/addon-search';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Theme } from '#core/shared/themes/theme.ts';
import { element } from '../../../ui/kit/element.ts';
import { icon, type IconName } from '../../../ui/kit/icon.ts';
import { isPressed, labelButton, toggleButton } from '../../../ui/kit/toggle-button.ts';
import { SEARCH_MATCHES } from '../limits.ts';
import { opaque } from './appearance.ts';

export interface FindBarPorts {
  readonly search: Pick<SearchAddon, 'findNext' | 'findPrevious' | 'clearDecorations' | 'onDidChangeResults'>;
  readonly theme: () => Theme;
  readonly onClose: () => void;
}

/** Finds text in a terminal's output, from the latest line upwards. */
export class TerminalFindBar {
  readonly el: HTMLElement;
  readonly #ports: FindBarPorts;
  readonly #input = element('input', {
    type: 'text',
    class: 'v-input',
    spellcheck: false,
    autocomplete: 'off',
    oninput: () => this.#find('findPrevious', true),
  });
  /**
   * The order here is the order on screen, as `#wrap` takes the values one after another. It also
   * has to stand above `#wrap`, because fields are initialised from top to bottom.
   */
  readonly #options = {
    caseSensitive: toggleButton('', 'Aa', () => this.#findAnew()),
    wholeWord: toggleButton('', 'W', () => this.#findAnew()),
    regex: toggleButton('', '.*', () => this.#findAnew()),
  };
  readonly #wrap = element('div', { class: 'search-wrap' }, this.#input, ...Object.values(this.#options));
  readonly #count = element('span', { class: 'search-count', role: 'status' });
  readonly #previous = this.#button('up', () => this.#find('findPrevious'));
  readonly #next = this.#button('down', () => this.#find('findNext'));
  readonly #close = this.#button('close', () => this.close());

  constructor(ports: FindBarPorts) {
    this.#ports = ports;
    // Keys are heard on the whole bar, so Escape closes it from a button as well as from the
    // input.
    this.el = element(
      'div',
      { class: 'terminal-find search-row', role: 'search', hidden: true, onkeydown: (event) => this.#onKey(event) },
      this.#wrap,
      this.#count,
      this.#previous,
      this.#next,
      this.#close,
    );
    ports.search.onDidChangeResults(({ resultIndex, resultCount }) => this.#showCount(resultIndex, resultCount));
    this.refreshLabels();
  }

  open(seed: string): void {
    this.el.hidden = false;
    // A seed that is empty or spans several lines is ignored, and the text of the last search
    // stays.
    if (seed !== '' && !/[\n\r]/.test(seed)) this.#input.value = seed;
    this.#input.focus();
    // Selected, so that typing replaces the old text at once.
    this.#input.select();
    this.#find('findPrevious', true);
  }

  close(): void {
    this.el.hidden = true;
    this.#ports.search.clearDecorations();
    this.#ports.onClose();
  }

  refreshLabels(): void {
    this.#input.placeholder = t('search.find');
    this.#input.setAttribute('aria-label', t('search.find'));
    labelButton(this.#options.caseSensitive, t('search.caseSensitive'));
    labelButton(this.#options.wholeWord, t('search.wholeWord'));
    labelButton(this.#options.regex, t('search.regexp'));
    labelButton(this.#previous, t('terminal.findPrevious'));
    labelButton(this.#next, t('terminal.findNext'));
    labelButton(this.#close, t('search.closeHint'));
  }

  /** With other options: the add-on would keep the matches that it marked for the same text. */
  #findAnew(): void {
    this.#ports.search.clearDecorations();
    this.#find('findPrevious', true);
  }

  /** While somebody types, the match stays where it is for as long as it fits. */
  #find(direction: 'findNext' | 'findPrevious', incremental = false): void {
    const { search, theme } = this.#ports;
    const { colors } = theme();
    // Options are built anew for each search, so a changed theme colours the next one. The add-on
    // wants colours as "#rrggbb": `opaque` turns "#1a2b3c80" into "#1a2b3c".
    const options: ISearchOptions = {
      incremental,
      caseSensitive: isPressed(this.#options.caseSensitive),
      wholeWord: isPressed(this.#options.wholeWord),
      regex: isPressed(this.#options.regex),
      decorations: {
        matchBackground: opaque(colors.bgInactive),
        matchOverviewRuler: opaque(colors.statusWarning),
        activeMatchBackground: opaque(colors.selection),
        activeMatchBorder: opaque(colors.statusWarning),
        activeMatchColorOverviewRuler: opaque(colors.statusWarning),
      },
    };
    // Checked first because the text may be half typed: "(" is no pattern until its bracket is
    // closed. The add-on is then not asked, and the message takes the place of the count.
    const isValid = !options.regex || isPattern(this.#input.value);
    this.#wrap.classList.toggle('invalid', !isValid);
    if (isValid) search[direction](this.#input.value, options);
    else this.#count.textContent = t('search.badPattern');
  }

  #showCount(index: number, count: number): void {
    // The add-on marks no more than this many matches, so a count at the limit is a lower bound
    // and gets a "+".
    const isCapped = count >= SEARCH_MATCHES;
    const total = isCapped ? `${count}+` : count;
    // Empty input comes first, or a cleared field would claim that there are no matches. A
    // negative index means that there are matches but no current one is known, so only the total
    // is told. Otherwise the index counts from 0: index 4 of 20 reads as 5 of 20.
    if (this.#input.value === '') this.#count.textContent = '';
    else if (count === 0) this.#count.textContent = t('search.noMatches');
    else if (index < 0) this.#count.textContent = t('search.count', { count: total });
    else this.#count.textContent = t('search.matches', { index: index + 1, total });
  }

  #onKey(event: KeyboardEvent): void {
    if (event.key === 'Escape') this.close();
    else if (event.key === 'Enter' && event.target === this.#input) {
      // Enter goes upwards, in line with the first search, and Shift turns it round. On a button
      // Enter is left alone, so that it presses the button.
      this.#find(event.shiftKey ? 'findNext' : 'findPrevious');
    } else return;
    // Reached only for keys handled above; others return early and keep their normal effect, such
    // as typing a letter.
    event.preventDefault();
    event.stopPropagation();
  }

  #button(name: IconName, onclick: () => void): HTMLButtonElement {
    return element('button', { type: 'button', class: 'v-btn v-ghost v-icon', onclick }, icon(name));
  }
}

function isPattern(text: string): boolean {
  try {
    // The constructor throws on a bad pattern, which is the real test here. The `u` flag is
    // stricter than none: a needless escape such as "\-" outside a class counts as bad too.
    return new RegExp(text, 'u') instanceof RegExp;
  } catch {
    return false;
  }
}
