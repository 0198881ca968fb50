/*
 * Shows the editor's search state in a panel and keeps it in step both ways. Input goes through
 * `commit` to the editor as an effect; a query set elsewhere comes in through `update` and fills
 * the fields. Either way the old matches are dropped and `collect` starts, which first tries a
 * held pattern in a worker, then gathers matches in slices, moves the selection if the person was
 * typing, and writes the count. A newer collection ends the one before it, so after each wait the
 * code checks that it is still the current one.
 */
import {
  closeSearchPanel,
  findNext,
  findPrevious,
  replaceAll,
  replaceNext,
  SearchQuery,
  selectMatches,
  setSearchQuery,
} from '@codemirror/search';
import { Annotation, StateEffect } from '@codemirror/state';
import { runScopeHandlers, EditorView, type Panel, type ViewUpdate } from '@codemirror/view';
import { onLanguageChanged, t } from '#contracts/shared/i18n/translation.ts';
import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import { element } from '../../../ui/kit/element.ts';
import { leadToNextField } from '../../../ui/kit/next-field.ts';
import { icon, type IconName } from '../../../ui/kit/icon.ts';
import { isPressed, labelButton, setPressed, toggleButton } from '../../../ui/kit/toggle-button.ts';
import type { CreateWorker } from '../jobs/worker-job.ts';
import { givenQuery, isHeld, tryHeldPattern } from './held-patterns.ts';
import { MATCH_MARGIN_PX, RECOUNT_DELAY_MS } from './limits.ts';
import { collectMatches, firstMatchFrom, type Matches } from './matches.ts';
import './search.css';

/** Asks an open panel for the row with the replacement. */
export const openReplacement = StateEffect.define<null>();

/**
 * The parts of a query that decide what is found. `replace` is left out on purpose, and `literal`
 * needs no place because `commit` derives it from `regexp`.
 */
const WHAT_MATCHES = ['search', 'caseSensitive', 'regexp', 'wholeWord'] as const;

/** Marks a selection that only follows what is typed into the panel. */
const isFollowing = Annotation.define<true>();

/** The editor's find and replace panel: it shows and drives the editor component's search state. */
export class VornSearchPanel implements Panel {
  readonly dom: HTMLElement;
  readonly top = true;

  readonly #view: EditorView;
  readonly #createTrialWorker: CreateWorker;
  /**
   * The query the fields stand for. It is compared with incoming effects to tell a foreign query
   * from the panel's own.
   */
  #query: SearchQuery;
  /** The matches last collected for the query; those of an earlier text are on their way out. */
  #matches: Matches | undefined;
  /**
   * The collection under way, which also serves as its mark: a run that finds another task here,
   * or none, must not touch the panel.
   */
  #collecting: CooperativeTask | undefined;
  #trial: AbortController | undefined;
  /**
   * Set when the trial of the pattern did not come to its end; every new collection clears it
   * first.
   */
  #isSlow = false;
  /** Where the person was when they began to type what they look for. */
  #start: number;
  /** The selection goes to the first match as soon as that is known. */
  #isFollowed = false;
  #recount: ReturnType<typeof setTimeout> | undefined;

  readonly #searchInput = this.#field('search-input');
  readonly #replaceInput = this.#field('replace-input');
  readonly #caseButton = toggleButton('', 'Aa', () => this.commit());
  readonly #wordButton = toggleButton('', 'W', () => this.commit());
  readonly #regexpButton = toggleButton('', '.*', () => this.commit());
  readonly #count = element('span', { class: 'search-count', role: 'status' });
  readonly #previousButton = this.#button('up', findPrevious);
  readonly #nextButton = this.#button('down', findNext);
  readonly #selectAllButton = this.#button('list', selectMatches);
  readonly #closeButton = this.#button('close', closeSearchPanel);
  readonly #replaceOneButton = this.#textButton(replaceNext);
  readonly #replaceAllButton = this.#textButton(replaceAll);
  readonly #expandButton = element(
    'button',
    {
      type: 'button',
      class: 'v-btn v-ghost v-icon search-expand',
      onclick: () => this.showReplace(!this.#replaceOpen),
    },
    icon('chevron-right'),
  );
  /**
   * Field initializers run from top to bottom, so this has to stay below the input and the buttons
   * it contains.
   */
  readonly #searchWrap = element(
    'div',
    { class: 'search-wrap' },
    this.#searchInput,
    this.#caseButton,
    this.#wordButton,
    this.#regexpButton,
  );
  readonly #stopLanguageListener: () => void;

  constructor(view: EditorView, createTrialWorker: CreateWorker) {
    this.#view = view;
    this.#createTrialWorker = createTrialWorker;
    this.#query = givenQuery(view.state);
    this.#start = view.state.selection.main.from;
    // By this name the editor component finds the field to focus.
    this.#searchInput.setAttribute('main-field', 'true');
    leadToNextField(this.#searchInput, this.#replaceInput);
    this.dom = element(
      'div',
      { class: 'vorn-search', onkeydown: (event) => this.keydown(event) },
      element(
        'div',
        { class: 'search-row' },
        view.state.readOnly ? undefined : this.#expandButton,
        this.#searchWrap,
        this.#count,
        this.#previousButton,
        this.#nextButton,
        this.#selectAllButton,
        this.#closeButton,
      ),
      element(
        'div',
        { class: 'search-row replace-row' },
        element('div', { class: 'search-wrap' }, this.#replaceInput),
        this.#replaceOneButton,
        this.#replaceAllButton,
      ),
    );
    this.setQuery(this.#query);
    // Has to follow the assignment of `dom`, whose class is read for the label of the expand
    // button.
    this.refreshLabels();
    this.#stopLanguageListener = onLanguageChanged(() => this.refreshLabels());
  }

  mount(): void {
    this.#searchInput.focus();
    this.#searchInput.select();
  }

  update(update: ViewUpdate): void {
    for (const effect of update.transactions.flatMap((transaction) => transaction.effects)) {
      // The effect that `commit` sends comes back here too. It equals the query already stored, so
      // the fields are not written again while someone types in them.
      if (effect.is(setSearchQuery) && !effect.value.eq(this.#query)) this.setQuery(effect.value);
      if (effect.is(openReplacement)) this.showReplace(true);
    }
    // Keeps the place on the same text through edits: four letters inserted before a start of 10
    // move it to 14.
    this.#start = update.changes.mapPos(this.#start);
    // A selection made by the panel itself must not count as the person's place, or each typed
    // letter would search on from the last match instead of from where they began.
    if (update.selectionSet && !update.transactions.some((each) => each.annotation(isFollowing)))
      this.#start = update.state.selection.main.from;
    if (update.docChanged) {
      // Every edit starts the wait anew, so a burst of typing leads to one collection. Until then
      // the count is left alone, because the known ranges belong to the text before the edit.
      clearTimeout(this.#recount);
      this.#recount = setTimeout(() => void this.collect(), RECOUNT_DELAY_MS);
    } else if (update.selectionSet) this.updateCount();
  }

  /**
   * Ends all that could still call back into the panel: the waiting recount, the trial, the
   * collection and the language listener. With no current task, a collection that is just
   * finishing fails its check and changes nothing.
   */
  destroy(): void {
    clearTimeout(this.#recount);
    this.#trial?.abort();
    this.#collecting?.close();
    this.#collecting = undefined;
    this.#stopLanguageListener();
  }

  /** Shows or hides the row with the replacement and takes the focus there, or first to the text to find. */
  showReplace(open: boolean): void {
    this.dom.classList.toggle('replace-open', open);
    // Reads the class that was toggled just before, so the order matters.
    this.#labelExpandButton();
    (open && this.#searchInput.value !== '' ? this.#replaceInput : this.#searchInput).focus();
  }

  refreshLabels(): void {
    for (const [input, label] of [
      [this.#searchInput, t('search.find')],
      [this.#replaceInput, t('search.replace')],
    ] as const) {
      input.placeholder = label;
      input.setAttribute('aria-label', label);
    }
    labelButton(this.#caseButton, t('search.caseSensitive'));
    labelButton(this.#regexpButton, t('search.regexp'));
    labelButton(this.#wordButton, t('search.wholeWord'));
    labelButton(this.#previousButton, t('search.previousHint'));
    labelButton(this.#nextButton, t('search.nextHint'));
    labelButton(this.#selectAllButton, t('search.selectAll'));
    labelButton(this.#closeButton, t('search.closeHint'));
    for (const [button, label] of [
      [this.#replaceOneButton, t('search.replaceOne')],
      [this.#replaceAllButton, t('search.replaceAll')],
    ] as const) {
      button.textContent = label;
      labelButton(button, label);
    }
    this.#labelExpandButton();
    // The count is translated text as well and has to change with the language.
    this.updateCount();
  }

  /** Takes over a query that was set elsewhere. */
  setQuery(query: SearchQuery): void {
    // Does not ask for the selection to follow: a query from elsewhere leaves the cursor where it
    // is.
    this.#query = query;
    this.#searchInput.value = query.search;
    this.#replaceInput.value = query.replace;
    setPressed(this.#caseButton, query.caseSensitive);
    setPressed(this.#regexpButton, query.regexp);
    setPressed(this.#wordButton, query.wholeWord);
    this.#collectAnew();
  }

  /** Hands the query of the fields to the editor. */
  commit(): void {
    const query = new SearchQuery({
      search: this.#searchInput.value,
      caseSensitive: isPressed(this.#caseButton),
      regexp: isPressed(this.#regexpButton),
      wholeWord: isPressed(this.#wordButton),
      replace: this.#replaceInput.value,
      literal: !isPressed(this.#regexpButton),
    });
    // Nothing changed, so the matches and the count stay valid and no work is started.
    if (query.eq(this.#query)) return;
    // Another replacement leads nowhere.
    this.#isFollowed ||= WHAT_MATCHES.some((name) => query[name] !== this.#query[name]);
    // Stored before the dispatch, since `update` runs within it and would otherwise take this
    // query for a foreign one.
    this.#query = query;
    this.#view.dispatch({ effects: setSearchQuery.of(query) });
    this.#collectAnew();
  }

  keydown(event: KeyboardEvent): void {
    // The panel's key bindings come first, such as Escape. The test for a held pattern has to
    // precede the plain Enter cases, which would run a search command.
    if (runScopeHandlers(this.#view, event, 'search-panel')) {
      event.preventDefault();
    } else if (event.key === 'Enter' && event.target instanceof HTMLInputElement && isHeld(this.#view.state)) {
      // The editor component would open the panel anew.
      event.preventDefault();
    } else if (event.key === 'Enter' && event.target === this.#searchInput) {
      event.preventDefault();
      (event.shiftKey ? findPrevious : findNext)(this.#view);
    } else if (event.key === 'Enter' && event.target === this.#replaceInput) {
      event.preventDefault();
      replaceNext(this.#view);
    }
  }

  /** Collects the matches anew, in slices beside other work, and then shows their number. */
  async collect(): Promise<void> {
    // Both earlier kinds of work are ended before anything is awaited, so at most one trial or
    // collection can still deliver a result.
    this.#trial?.abort();
    this.#collecting?.close();
    this.#collecting = undefined;
    this.#isSlow = false;
    // Returns also when a newer collection ended this trial; that one then does the rest.
    if (isHeld(this.#view.state) && !(await this.#tryPattern())) return;
    const task = new CooperativeTask(Number.POSITIVE_INFINITY, MessageChannel);
    this.#collecting = task;
    // The editor state is immutable, so all ranges of one result belong to one revision of the
    // text, even if someone types between two slices.
    const matches = await runSteps(
      collectMatches(this.#query, this.#view.state),
      task,
      () => task === this.#collecting,
    );
    // Another collection may have taken over between the last slice and this line, and its query
    // must not get these matches.
    if (!matches || task !== this.#collecting) return;
    // Stored before the selection moves, because that dispatch leads to `updateCount`, which looks
    // the selection up in these ranges. The call at the end serves the case that nothing was
    // selected.
    this.#matches = matches;
    this.#followQuery(matches);
    this.updateCount();
  }

  /** Shows the first match behind the place where the person was, or else the text's first. */
  #followQuery(matches: Matches): void {
    // With a start of 4 and matches at 0, 3 and 11 the one at 11 is taken; were there only the one
    // at 0, it would be that.
    const match = this.#isFollowed && firstMatchFrom(this.#start, this.#query, this.#view.state, matches);
    // Used up even if nothing matched, so that a later recount after an edit does not carry the
    // cursor away.
    this.#isFollowed = false;
    if (!match) return;
    // The annotation tells `update` to keep `#start`, so the next letter typed searches from the
    // same place.
    this.#view.dispatch({
      selection: { anchor: match.from, head: match.to },
      effects: EditorView.scrollIntoView(match.from, { yMargin: MATCH_MARGIN_PX }),
      annotations: isFollowing.of(true),
      userEvent: 'select.search',
    });
  }

  /** Answers whether the matches can be collected now. */
  async #tryPattern(): Promise<boolean> {
    const trial = new AbortController();
    this.#trial = trial;
    const isDone = await tryHeldPattern(this.#view, this.#createTrialWorker, trial.signal);
    // Checked before the panel is touched: a newer collection has already reset `#isSlow`, and
    // this outcome says nothing about it.
    if (trial.signal.aborted) return false;
    this.#isSlow = !isDone;
    this.updateCount();
    // A trial that ended in time is not enough; the editor's state must have released the pattern
    // too.
    return isDone && !isHeld(this.#view.state);
  }

  updateCount(): void {
    // An empty query is not valid for the editor component either. It is told apart here, or a
    // panel just opened would show an error.
    const { search, valid } = this.#query;
    this.#searchWrap.classList.toggle('invalid', search !== '' && !valid);
    this.#count.textContent = search === '' ? '' : valid ? this.#countText() : t('search.badPattern');
  }

  /** What the last query matched says nothing of this one, which takes long in a large text. */
  #collectAnew(): void {
    this.#matches = undefined;
    this.updateCount();
    void this.collect();
  }

  #countText(): string {
    if (this.#isSlow) return t('search.slowPattern');
    if (!this.#matches) return '';
    const { ranges, capped } = this.#matches;
    if (ranges.length === 0) return t('search.noMatches');
    const { from, to } = this.#view.state.selection.main;
    // One is added so that 0 means no match is selected. For matches at 0-3, 8-11 and 12-15, a
    // selection of 8-11 gives 2; one that covers only part of a match gives 0.
    const index = ranges.findIndex((match) => match.from === from && match.to === to) + 1;
    const total = capped ? `${ranges.length}+` : ranges.length;
    return index > 0 ? t('search.matches', { index, total }) : t('search.count', { count: total });
  }

  /**
   * The class is the only record of whether the row is open, so style and label cannot disagree.
   */
  get #replaceOpen(): boolean {
    return this.dom.classList.contains('replace-open');
  }

  #labelExpandButton(): void {
    labelButton(this.#expandButton, t(this.#replaceOpen ? 'search.hideReplace' : 'search.showReplace'));
    this.#expandButton.setAttribute('aria-expanded', String(this.#replaceOpen));
  }

  #field(className: string): HTMLInputElement {
    return element('input', {
      type: 'text',
      class: `v-input ${className}`,
      spellcheck: false,
      autocomplete: 'off',
      oninput: () => this.commit(),
    });
  }

  #button(name: IconName, command: (view: EditorView) => boolean): HTMLButtonElement {
    // The view is read at the click, not now: the buttons are built before the constructor has
    // stored it.
    return element(
      'button',
      { type: 'button', class: 'v-btn v-ghost v-icon', onclick: () => void command(this.#view) },
      icon(name),
    );
  }

  #textButton(command: (view: EditorView) => boolean): HTMLButtonElement {
    return element('button', { type: 'button', class: 'v-btn v-mini', onclick: () => void command(this.#view) });
  }
}
