import { MAX_SEARCH_REPLACEMENT_BYTES, type SearchHit, type SearchOptions } from '#contracts/shared/channels/search.ts';
import { onLanguageChanged, t } from '#contracts/shared/i18n/translation.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { FileTextEdits } from '#core/shared/text/text-edits.ts';
import { element } from '../../../ui/kit/element.ts';
import { icon } from '../../../ui/kit/icon.ts';
import { leadToNextField } from '../../../ui/kit/next-field.ts';
import type { CreateWorker } from '../jobs/worker-job.ts';
import { isPressed, labelButton, setPressed, toggleButton } from '../../../ui/kit/toggle-button.ts';
import { describeResult } from './describe-result.ts';
import './find.css';
import { FolderSearches, type FindOutcome, type FindResult, type FolderSearchPorts } from './folder-searches.ts';
import { renderHitText } from './hit-text.ts';
import { RENEWAL_DELAY_MS, RENEWAL_FACTOR, SEARCH_DELAY_MS } from './limits.ts';
import { SearchModeToggle, type SearchMode } from './mode-toggle.ts';
import { type CollectedReplacements, collectReplacements } from './replacement-jobs.ts';
import { FindResultsViewport } from './results-viewport.ts';

export interface FindInFilesPorts extends FolderSearchPorts {
  displayPath(path: string): string;
  /** Opens the file of a hit and goes to its line. */
  open(hit: SearchHit): void;
  /** Whether the results may be looked up again: the host has one search for each folder, whoever asks. */
  mayRenew?(): boolean;
  /** The most hits that the person wants to see. */
  maxResults(): number;
  /** Begins a replacement. Its edits are made from the texts that it reads, and hold for exactly these. */
  startReplacement(): Replacement;
  notify(message: string, isError?: boolean): void;
  readonly createReplacementWorker: CreateWorker;
}

export interface Replacement {
  /** A file's text as the person sees it: of an open editor, else from disk. Null when it can't be read. */
  readText(path: string): Promise<string | null>;
  /**
   * Shows the edits for review, applies what the person keeps and remembers how to undo it. `recompute` makes them anew
   * from the files as they are then.
   */
  review(
    edits: readonly FileTextEdits[],
    label: string,
    recompute: () => Promise<readonly FileTextEdits[]>,
  ): Promise<'applied' | 'conflict' | 'failed' | 'cancelled'>;
}

/** Finds text in all files of the window's folders, and replaces it after a review. */
export class FindInFilesPanel {
  readonly el: HTMLElement;

  readonly #ports: FindInFilesPorts;
  readonly #searches: FolderSearches;
  readonly #results: FindResultsViewport;
  readonly #query = this.#field(() => this.schedule());
  readonly #replacement = this.#field(
    () => undefined,
    () => void this.replaceAllMatches(),
  );
  readonly #include = this.#field(() => this.schedule());
  readonly #exclude = this.#field(() => this.schedule());
  readonly #caseToggle = toggleButton('', 'Aa', () => void this.runSearch());
  readonly #wordToggle = toggleButton('', 'W', () => void this.runSearch());
  readonly #regexToggle = toggleButton('', '.*', () => void this.runSearch());
  readonly #mode = new SearchModeToggle(
    [this.#wordToggle, this.#regexToggle],
    {
      label: (mode) => t(`findInFiles.${mode}`),
      hint: (mode) => t(mode === 'literal' ? 'findInFiles.literalHint' : 'findInFiles.fullTextHint'),
    },
    () => void this.runSearch(),
  );
  readonly #expand = element(
    'button',
    {
      type: 'button',
      class: 'v-btn v-ghost v-icon search-expand',
      onclick: () => this.#showReplace(!this.#replaceOpen),
    },
    icon('chevron-right'),
  );
  readonly #replaceAll = element(
    'button',
    { type: 'button', class: 'v-btn v-ghost v-icon', onclick: () => void this.replaceAllMatches() },
    icon('replace'),
  );
  readonly #status = element('span', { class: 'fif-status', role: 'status' });
  readonly #stopLanguageListener: () => void;

  #timer: ReturnType<typeof setTimeout> | undefined;
  /** What the status line tells; asked again in another language. */
  #statusText = (): string => '';
  #last: FindResult | null = null;
  #interrupted = false;
  /** The results of the query as it stands are still to come. */
  #searching = false;
  /** Files changed since the last search. */
  #outdated = false;
  #renewal: ReturnType<typeof setTimeout> | undefined;
  #renewalDelay = RENEWAL_DELAY_MS;
  #replacing: AbortController | null = null;
  #disposed = false;

  constructor(ports: FindInFilesPorts) {
    this.#ports = ports;
    this.#searches = new FolderSearches(ports);
    const list = element('div', { class: 'fif-results' });
    leadToNextField(this.#query, this.#replacement);
    this.el = element(
      'div',
      { class: 'fif-panel' },
      element(
        'div',
        { class: 'fif-fields' },
        element(
          'div',
          { class: 'search-row' },
          this.#expand,
          element('div', { class: 'search-wrap' }, this.#query, this.#caseToggle, this.#wordToggle, this.#regexToggle),
        ),
        element(
          'div',
          { class: 'search-row fif-replace-row' },
          element('div', { class: 'search-wrap' }, this.#replacement),
          this.#replaceAll,
        ),
        element('div', { class: 'search-row' }, element('div', { class: 'search-wrap' }, this.#include)),
        element('div', { class: 'search-row' }, element('div', { class: 'search-wrap' }, this.#exclude)),
        element('div', { class: 'search-row fif-status-row' }, this.#status, this.#mode.button),
      ),
      list,
    );
    this.#results = new FindResultsViewport(list, {
      displayPath: (path) => ports.displayPath(path),
      renderText: (target, hit) => renderHitText(target, hit),
      open: (hit) => ports.open(hit),
      current: (model) => model === this.#last?.model,
    });
    this.refreshLabels();
    this.#stopLanguageListener = onLanguageChanged(() => this.refreshLabels());
  }

  /** Takes the focus, with the text to find and the row with the replacement when they are given. */
  focus(initialQuery = '', withReplace = false, mode?: SearchMode): void {
    if (mode) this.#mode.set(mode, false);
    if (initialQuery) this.#query.value = initialQuery;
    if (withReplace) this.#showReplace(true);
    if (initialQuery || this.#interrupted || this.#outdated) this.schedule();
    this.#query.focus();
    this.#query.select();
  }

  /** Goes on with a search that began elsewhere. */
  adopt(query: string, { mode, caseSensitive = false, wholeWord = false, regex = false }: SearchOptions): void {
    setPressed(this.#caseToggle, caseSensitive);
    setPressed(this.#wordToggle, wholeWord);
    setPressed(this.#regexToggle, regex);
    this.focus(query, false, mode);
  }

  /** Searches when typing pauses; an empty query clears the results at once. */
  schedule(): void {
    if (this.#disposed) return;
    this.#stopSearch();
    if (this.#query.value === '') {
      void this.runSearch();
      return;
    }
    this.#searching = true;
    this.#tell(() => t('findInFiles.searching'));
    this.#timer = setTimeout(() => void this.runSearch(), SEARCH_DELAY_MS);
  }

  async runSearch(): Promise<void> {
    if (this.#disposed) return;
    this.#stopSearch();
    const query = this.#query.value;
    const hasFolder = this.#ports.workspaceFolders().length > 0;
    if (query === '' || !hasFolder) {
      this.#show(null, () => (hasFolder ? '' : t('palette.openFolderFirst')));
      return;
    }
    this.#searching = true;
    this.#tell(() => t('findInFiles.searching'));
    const collapsed = this.#last?.model.collapsedPaths ?? new Set<string>();
    const outcome = await this.#searches.run(query, this.#options(), collapsed);
    if (outcome && !this.#disposed) this.#showOutcome(outcome);
  }

  /** Something changed on disk, so other lines may match now. */
  filesChanged(): void {
    if (!this.#last) return;
    this.#outdated = true;
    this.#renewal ??= setTimeout(() => void this.#renew(), this.#renewalDelay);
  }

  /** Shows what replacing every match would change, in the files whose matches are listed. */
  async replaceAllMatches(): Promise<void> {
    if (this.#disposed || this.#replacing) return;
    // What is listed may be of an earlier query, or of files that changed since.
    if (this.#searching || (this.#last && (this.#outdated || !this.#searches.isCurrent()))) await this.runSearch();
    const last = this.#last;
    if (this.#searching || this.#replacing || !last || !this.#canReplace(last)) return;
    const newText = this.#replacement.value;
    if (utf8Length(newText) > MAX_SEARCH_REPLACEMENT_BYTES) {
      this.#ports.notify(t('findInFiles.replacementTooLong', { bytes: MAX_SEARCH_REPLACEMENT_BYTES }), true);
      return;
    }
    const { caseSensitive = false, wholeWord = false, regex = false } = last.options;
    const rules = { query: last.query, replacement: newText, caseSensitive, wholeWord, regex };
    const replacing = new AbortController();
    this.#replacing = replacing;
    const replacement = this.#ports.startReplacement();
    this.#tell(() => t('findInFiles.preparingReplace'));
    const collect = (): Promise<CollectedReplacements> =>
      collectReplacements(
        this.#ports.createReplacementWorker,
        last.model.paths,
        rules,
        (path) => replacement.readText(path),
        replacing.signal,
      );
    try {
      const { edits, leftOut } = await collect();
      if (this.#last === last) this.#tell(() => describeResult(last));
      if (!this.#searches.isCurrent()) return;
      if (leftOut.length > 0) {
        this.#ports.notify(t('findInFiles.replaceLeftOut', { files: leftOut.length }), true);
      }
      if (edits.length === 0) {
        if (leftOut.length === 0) this.#ports.notify(t('findInFiles.nothingToReplace'));
        return;
      }
      const label = t('findInFiles.replaceLabel', { query: last.query, replacement: newText });
      const outcome = await replacement.review(edits, label, async () => (await collect()).edits);
      if (outcome === 'applied' || outcome === 'conflict') await this.runSearch();
    } catch (error) {
      if (this.#disposed) return;
      if (this.#last === last) this.#tell(() => describeResult(last));
      const reason = failureText(error);
      this.#ports.notify(t('findInFiles.replaceFailed', { error: reason }), true);
    } finally {
      this.#replacing = null;
    }
  }

  refreshLabels(): void {
    for (const [field, label] of [
      [this.#query, t('findInFiles.query')],
      [this.#replacement, t('findInFiles.replacement')],
      [this.#include, t('findInFiles.include')],
      [this.#exclude, t('findInFiles.exclude')],
    ] as const) {
      field.placeholder = label;
      field.setAttribute('aria-label', label);
    }
    labelButton(this.#caseToggle, t('search.caseSensitive'));
    labelButton(this.#wordToggle, t('search.wholeWord'));
    labelButton(this.#regexToggle, t('search.regexp'));
    labelButton(this.#replaceAll, t('findInFiles.replaceAll'));
    this.#mode.refresh();
    this.#labelExpand();
    this.#tell(this.#statusText);
    this.#results.refresh();
  }

  dispose(): void {
    this.#disposed = true;
    this.#stopLanguageListener();
    clearTimeout(this.#timer);
    clearTimeout(this.#renewal);
    this.#searches.cancel();
    this.#replacing?.abort();
    this.#results.dispose();
    this.#last = null;
    this.el.remove();
  }

  /** Lists what matches by now, in the same place and without a word. */
  async #renew(): Promise<void> {
    this.#renewal = undefined;
    const last = this.#last;
    if (!last || this.#searching || this.#replacing || !this.#ports.mayRenew?.()) return;
    this.#outdated = false;
    const start = performance.now();
    const outcome = await this.#searches.run(last.query, last.options, last.model.collapsedPaths);
    this.#renewalDelay = Math.max(RENEWAL_DELAY_MS, RENEWAL_FACTOR * (performance.now() - start));
    if (this.#disposed || this.#last !== last || this.#searching) return;
    if (outcome?.kind !== 'found') this.#outdated = true;
    else if (JSON.stringify(outcome.result.merged) !== JSON.stringify(last.merged))
      this.#show(outcome.result, () => describeResult(outcome.result), true);
  }

  #stopSearch(): void {
    clearTimeout(this.#timer);
    this.#interrupted = false;
    this.#outdated = false;
    this.#results.lock();
    this.#searches.cancel();
  }

  #showOutcome(outcome: FindOutcome): void {
    switch (outcome.kind) {
      case 'found':
        this.#show(outcome.result, () => describeResult(outcome.result));
        break;
      case 'failed':
        this.#show(null, () => t('findInFiles.searchFailed', { error: outcome.error }));
        break;
      case 'interrupted':
        this.#show(null, () => t('findInFiles.interrupted'));
        this.#interrupted = true;
        break;
    }
  }

  /** A failed folder shows no list: what can't be seen must not be replaced either. */
  #show(result: FindResult | null, status: () => string, keepsPlace = false): void {
    this.#searching = false;
    this.#last = result?.merged.errorCode === undefined ? result : null;
    this.#tell(status);
    this.#results.update(this.#last?.model ?? null, keepsPlace);
    this.#replaceAll.disabled = !this.#last || !this.#canReplace(this.#last);
  }

  #canReplace({ options, merged }: FindResult): boolean {
    return options.mode === 'literal' && merged.hits.length > 0 && this.#searches.isCurrent();
  }

  #options(): SearchOptions {
    const literal = this.#mode.current === 'literal';
    return {
      mode: this.#mode.current,
      caseSensitive: isPressed(this.#caseToggle),
      wholeWord: literal && isPressed(this.#wordToggle),
      regex: literal && isPressed(this.#regexToggle),
      include: splitPatterns(this.#include.value),
      exclude: splitPatterns(this.#exclude.value),
      maxHits: this.#ports.maxResults(),
    };
  }

  #tell(status: () => string): void {
    this.#statusText = status;
    this.#status.textContent = status();
  }

  get #replaceOpen(): boolean {
    return this.el.classList.contains('replace-open');
  }

  #showReplace(open: boolean): void {
    this.el.classList.toggle('replace-open', open);
    this.#labelExpand();
  }

  #labelExpand(): void {
    labelButton(this.#expand, t(this.#replaceOpen ? 'findInFiles.hideReplace' : 'findInFiles.showReplace'));
    this.#expand.setAttribute('aria-expanded', String(this.#replaceOpen));
  }

  /** A text field; Enter in one that belongs to the search searches without waiting for a pause. Down leads to the results. */
  #field(edited: () => void, entered = () => void this.runSearch()): HTMLInputElement {
    return element('input', {
      type: 'text',
      class: 'v-input',
      spellcheck: false,
      autocomplete: 'off',
      oninput: edited,
      onkeydown: (event) => {
        if (event.isComposing) return;
        if (event.key === 'Enter') entered();
        if (event.key !== 'ArrowDown' || event.shiftKey) return;
        // Otherwise the list, which has the focus then, would scroll.
        event.preventDefault();
        this.#results.focus(0);
      },
    });
  }
}

function splitPatterns(text: string): string[] {
  return text
    .split(',')
    .map((pattern) => pattern.trim())
    .filter(Boolean);
}
