/*
 * Lets a person search the text below one folder and draws the state of that search in the tree's
 * own element. Typing starts a search after a delay and Enter starts it at once; both go through
 * runSearch, which gives up the search before, asks the host and draws. Since answers can come
 * late, each search keeps the number that #run had at its start and drops its answer if the number
 * has moved on. A query that isn't empty means that the search holds the tree, and leaving it asks
 * for a refresh to bring the rows back.
 */
import type { SearchAnswer } from '#contracts/shared/channels/search.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import { element } from '../../kit/element.ts';
import { icon } from '../../kit/icon.ts';
import type { ExplorerHost } from '../contract.ts';
import { SEARCH_DELAY_MS } from '../limits.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { SearchResults } from '../search-results.ts';

interface TreeSearchPorts {
  readonly tree: HTMLElement;
  readonly clock: Clock;
  readonly host: Pick<ExplorerHost, 'searchText' | 'cancelSearchText'>;
  readonly results: SearchResults;
  roots(): readonly string[];
  /** Takes the rows off the tree. */
  hideRows(): void;
  /** Brings the rows back. */
  requestRefresh(): Promise<void>;
}

/** Searches the text of the files below a folder, and shows what it finds in the place of the tree. */
export class TreeSearch {
  readonly #ports: TreeSearchPorts;
  readonly #input = element('input', {
    type: 'search',
    class: 'tree-search-input',
    spellcheck: false,
    oninput: () => this.#onInput(),
  });
  readonly #close = element(
    'button',
    { type: 'button', class: 'v-btn v-ghost v-icon tree-search-close', onclick: () => this.closeSearch() },
    icon('close'),
  );
  readonly #row = element(
    'div',
    { class: 'tree-search hidden', onkeydown: (event) => this.#onFieldKey(event) },
    this.#input,
    this.#close,
  );
  #scope: string | undefined;
  #cancelTimer: CancelTimer | undefined;
  /** Only the answer to the latest search counts. */
  #run = 0;
  /**
   * Set before the host is asked, so the tree already counts as searching while the answer is
   * awaited.
   */
  #query = '';
  /**
   * At most one of the result and the error is set. With neither, a drawn search is still waiting.
   */
  #result: SearchAnswer | undefined;
  #error: string | undefined;
  /** The folder in which the host searches now. */
  #activeRoot: string | undefined;

  constructor(ports: TreeSearchPorts) {
    this.#ports = ports;
    ports.tree.before(this.#row);
  }

  /** Whether the tree shows a search in place of its rows. */
  get searching(): boolean {
    return this.#query !== '';
  }

  /** Shows the field for searching a folder: the first root, if none is given. */
  openSearch(scope = this.#ports.roots()[0]): void {
    if (scope === undefined) return;
    if (scope !== this.#scope) this.#supersede();
    this.#scope = scope;
    this.#row.classList.remove('hidden');
    this.refreshLabels();
    this.#input.focus();
    this.#input.select();
    const query = this.#input.value.trim();
    // Text still in the field is searched again, so what is shown belongs to the folder just
    // opened.
    if (query !== '') void this.runSearch(query);
  }

  closeSearch(): void {
    // Both facts are read before the reset, which empties the query and hides the field that may
    // hold the focus.
    const wasSearching = this.searching;
    const hadFocus = this.#row.contains(document.activeElement);
    this.#reset();
    if (wasSearching) void this.#leave();
    if (hadFocus) this.#ports.tree.focus({ preventScroll: true });
  }

  /** Other folders are open: their first one is searched from now on. */
  resetForRoots([first]: readonly string[]): void {
    this.#reset();
    this.#scope = first;
  }

  /**
   * An empty query ends the search. A cancelled answer is tried once more: "foo" cancelled runs
   * "foo" again without a further retry, and a second cancellation runs the empty query, which
   * brings the rows back.
   */
  async runSearch(query: string, retryAfterCancel = true): Promise<void> {
    const root = this.#scope ?? this.#ports.roots()[0];
    if (root === undefined) return;
    this.#supersede();
    this.#result = undefined;
    this.#error = undefined;
    if (query === '') {
      const wasSearching = this.searching;
      this.#query = '';
      if (wasSearching) await this.#leave();
      return;
    }
    // Taken after #supersede has raised the number, so it stands for this search alone.
    const run = this.#run;
    this.#query = query;
    this.#activeRoot = root;
    this.#draw();
    const answer = await this.#ports.host.searchText(root, query).catch(failedAnswer);
    // Typing, closing or a newer search came in between. The fields may describe that one by now,
    // #activeRoot included, so nothing is touched.
    if (run !== this.#run) return;
    // The host has answered, so a later #supersede has nothing to cancel.
    this.#activeRoot = undefined;
    if (answer.errorCode === 'cancelled') {
      await this.runSearch(retryAfterCancel ? query : '', false);
      return;
    }
    // A failure without a text is kept as an empty string: undefined would make #draw show the
    // note for a search still under way.
    if (answer.errorCode === undefined) this.#result = answer;
    else this.#error = answer.error ?? '';
    this.#draw();
  }

  /** The keyboard in what was found. */
  onKey(event: KeyboardEvent): void {
    if (event.key === 'Escape') this.closeSearch();
    else this.#ports.results.onKey(event);
  }

  refreshLabels(): void {
    const scope = this.#scope;
    this.#input.placeholder = scope ? t('sidebar.searchPlaceholder', { name: baseName(scope) }) : t('sidebar.search');
    this.#input.ariaLabel = this.#input.placeholder;
    this.#close.title = t('sidebar.searchClose');
    this.#close.ariaLabel = this.#close.title;
    if (this.searching) this.#draw();
  }

  dispose(): void {
    this.#reset();
    this.#row.remove();
  }

  #onInput(): void {
    // Gives up the earlier search at once and not after the delay. Typing "a" and soon "ab" stops
    // the timer of "a", and only "ab" is searched.
    this.#supersede();
    const query = this.#input.value.trim();
    if (query === '') void this.runSearch('');
    else this.#cancelTimer = this.#ports.clock.after(SEARCH_DELAY_MS, () => void this.runSearch(query));
  }

  #onFieldKey(event: KeyboardEvent): void {
    // While an input method composes text, Enter and Escape belong to it.
    if (event.isComposing) return;
    if (event.key === 'Escape') this.closeSearch();
    else if (event.key === 'Enter' && event.target === this.#input) void this.runSearch(this.#input.value.trim());
    else if (event.key === 'ArrowDown' && this.#ports.results.isVisible) {
      this.#ports.tree.focus({ preventScroll: true });
      this.#ports.results.onKey(event);
    } else return;
    // Reached only by keys handled above; others have returned and keep their usual effect.
    event.preventDefault();
    event.stopPropagation();
  }

  #draw(): void {
    const { results, tree } = this.#ports;
    this.#ports.hideRows();
    // An answer without hits goes on to the note below, which then says that nothing was found.
    if (this.#result && this.#result.hits.length > 0) {
      results.show(this.#scope ?? '', this.#result);
      return;
    }
    results.hide();
    const text =
      this.#error !== undefined
        ? t('sidebar.searchFailed', { error: this.#error })
        : t(this.#result ? 'findInFiles.noResults' : 'sidebar.searching');
    tree.replaceChildren(element('div', { class: 'tree-note', role: 'status' }, text));
  }

  async #leave(): Promise<void> {
    this.#ports.results.hide();
    await this.#ports.requestRefresh();
  }

  #reset(): void {
    this.#supersede();
    this.#row.classList.add('hidden');
    this.#input.value = '';
    this.#query = '';
    this.#result = undefined;
    this.#error = undefined;
  }

  /** Nobody wants the answer of the present search any more. */
  #supersede(): void {
    this.#cancelTimer?.();
    this.#cancelTimer = undefined;
    this.#run += 1;
    const root = this.#activeRoot;
    if (root === undefined) return;
    // Forgotten before the call, so that superseding twice in a row cancels once.
    this.#activeRoot = undefined;
    // Not awaited, and a failure is only logged: the raised number already keeps the old answer
    // from being drawn.
    this.#ports.host.cancelSearchText(root).catch((error: unknown) => {
      console.warn('[tree-search] could not cancel search:', failureText(error));
    });
  }
}

function failedAnswer(error: unknown): SearchAnswer {
  return { hits: [], scannedFiles: 0, truncated: false, errorCode: 'failed', error: failureText(error) };
}
