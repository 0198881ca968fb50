/*
 * Shows the store's problems as a filtered list whose rows are made in slices, so that a long list
 * does not block the window. A change marks the list dirty and asks for an animation frame; the
 * frame starts a preparation, which runs the projection as a cooperative task, keeps the result
 * and paints it if the view is on screen. Off screen, only a waiting step or whenReady gets a list
 * made. A generation number and the scope version tell a preparation that it is out of date.
 * Steps, keys and opened rows share one cursor.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import { element } from '../../kit/element.ts';
import { icon } from '../../kit/icon.ts';
import type { WorkbenchView } from '../contract.ts';
import { isOnScreen } from '../on-screen.ts';
import type { ProblemsPorts, ProblemStore } from './contract.ts';
import { STEPS_PER_SLICE } from './limits.ts';
import { problemIdentity, projectProblems, type ProblemProjection } from './projection.ts';
import { createProblemRow } from './problem-row.ts';
import { describeCounts } from './severity.ts';
import { ProblemsViewport } from './viewport.ts';

type Direction = 1 | -1;

/** The list of all problems the window knows of, by file, with a filter. */
export class ProblemsView implements WorkbenchView {
  readonly el: HTMLElement;
  readonly #store: ProblemStore;
  readonly #ports: ProblemsPorts;
  readonly #input: HTMLInputElement;
  readonly #summary = element('span', { class: 'problems-summary', role: 'status' });
  readonly #empty = element('div', { class: 'problems-empty hidden' });
  readonly #list = element('div', { class: 'problems-list' }, this.#empty);
  readonly #viewport: ProblemsViewport;
  readonly #unsubscribe: readonly (() => void)[];
  #filter = '';
  /**
   * The latest finished projection. It is newer than the painted one if it was made while the view
   * was off screen.
   */
  #projection: ProblemProjection | undefined;
  /** The projection that the list shows. */
  #painted: ProblemProjection | undefined;
  /**
   * An index into the projection's entries, not into its rows, which include file headers; -1
   * means no entry.
   */
  #cursor = -1;
  /** A step to another problem that waits for the list. */
  #pendingStep: Direction | undefined;
  #task: CooperativeTask | undefined;
  #frame: number | undefined;
  /** Grows with every preparation and whatever retires one. */
  #generation = 0;
  #scopeVersion: number;
  #isDirty = true;
  #hasFailed = false;
  #isDisposed = false;
  #preparation: Promise<void> = Promise.resolve();

  constructor(store: ProblemStore, ports: ProblemsPorts) {
    this.#store = store;
    this.#ports = ports;
    this.#scopeVersion = store.scopeVersion;
    this.#input = element('input', {
      type: 'text',
      class: 'v-input problems-filter',
      spellcheck: false,
      oninput: () => this.#applyFilter(),
      onkeydown: (event) => this.#onFilterKey(event),
    });
    const search = element('label', { class: 'v-search' }, icon('filter'), this.#input);
    const toolbar = element('div', { class: 'problems-toolbar' }, search, this.#summary);
    this.el = element('div', { class: 'problems-view' }, toolbar, this.#list);
    this.#list.addEventListener('keydown', (event) => this.#onListKey(event));
    this.#viewport = new ProblemsViewport(this.#list, (row) =>
      createProblemRow(row, ports, (index) => this.#openEntry(index)),
    );
    this.#unsubscribe = [store.onChange(() => this.scheduleRender()), store.onScopeChange(() => this.#onScopeChange())];
    this.refreshLabels();
  }

  /**
   * Catches up once the view is on screen again: a dirty list is made anew, while one that was
   * finished out of sight only needs painting.
   */
  refresh(): void {
    if (this.#isDirty) this.scheduleRender();
    else if (this.#projection && this.#projection !== this.#painted) this.#paint(this.#projection);
  }

  refreshLabels(): void {
    const label = t('problems.filterPlaceholder');
    this.#input.placeholder = label;
    this.#input.setAttribute('aria-label', label);
    this.#updateSummary();
    // Rows hold translated texts: the same projection is painted anew.
    if (this.#projection) this.#paint(this.#projection);
  }

  focus(): void {
    this.#input.focus();
  }

  /** Goes to the next problem, or the previous one, and shows its place. Waits for the list if that is being made. */
  step(direction: Direction): void {
    // Only the last request is kept: two steps made while the list is being prepared move the
    // cursor once.
    this.#pendingStep = direction;
    if (this.#projection && !this.#isDirty) this.#takePendingStep();
    else this.scheduleRender();
  }

  /** `strict` retires a preparation that is under way; without it that one's result is shown first. */
  scheduleRender(strict = false): void {
    if (this.#isDisposed) return;
    // A changed scope makes the request strict even if the store's scope listeners have not run
    // yet, since rows of the old scope must not be shown.
    const isStrict = strict || this.#scopeVersion !== this.#store.scopeVersion;
    this.#scopeVersion = this.#store.scopeVersion;
    this.#isDirty = true;
    this.#updateSummary();
    // The running task may finish; as the list is marked dirty, #makeRows or #complete then finds
    // out whether another round is due.
    if (this.#task && !isStrict) return;
    this.#retire();
    // One frame serves all changes that arrive before it. A view that is not wanted stays dirty,
    // and refresh() picks that up.
    if (!this.#isWanted() || this.#frame !== undefined) return;
    this.#frame = requestAnimationFrame(() => {
      this.#frame = undefined;
      if (this.#isDirty && this.#isWanted()) this.#prepare();
    });
  }

  /** Settles when the list shows the store's present state, or could not be made. */
  async whenReady(): Promise<void> {
    while (!this.#isDisposed) {
      // Does the frame's work at once instead of waiting for it, which also makes the list when
      // the view is off screen.
      if (this.#frame !== undefined) cancelAnimationFrame(this.#frame);
      this.#frame = undefined;
      if (this.#isDirty && !this.#task) this.#prepare();
      const preparation = this.#preparation;
      await preparation;
      // A preparation that was replaced while it was awaited does not count, so the loop goes on
      // with the newer one. A failure ends the wait, as the list would otherwise stay dirty and be
      // tried forever.
      if (this.#hasFailed || (!this.#isDirty && preparation === this.#preparation)) return;
    }
  }

  dispose(): void {
    this.#isDisposed = true;
    for (const unsubscribe of this.#unsubscribe) unsubscribe();
    this.#retire();
    if (this.#frame !== undefined) cancelAnimationFrame(this.#frame);
    this.#viewport.dispose();
    this.el.remove();
  }

  #prepare(): void {
    this.#retire();
    // Whether to paint is settled at the start: a run begun off screen goes on out of sight, while
    // one begun on screen stops when nobody waits for it any more.
    this.#preparation = this.#makeRows(isOnScreen(this.el));
  }

  /** Makes the rows for the store's present state, in slices, and paints them if asked to. */
  async #makeRows(paint: boolean): Promise<void> {
    this.#hasFailed = false;
    const generation = this.#generation;
    const scopeVersion = this.#store.scopeVersion;
    const filter = this.#filter;
    const task = new CooperativeTask(STEPS_PER_SLICE, MessageChannel);
    this.#task = task;
    const isCurrent = (): boolean =>
      !this.#isDisposed &&
      generation === this.#generation &&
      scopeVersion === this.#store.scopeVersion &&
      (!paint || this.#isWanted());
    this.#list.setAttribute('aria-busy', 'true');
    if (!this.#projection && isOnScreen(this.el)) this.#showEmpty('problems.preparing');
    try {
      const projection = await runSteps(this.#projectionSteps(filter), task, isCurrent);
      // Asked again after the await, because the scope, the filter or the visibility may have
      // changed since the last slice.
      if (projection && isCurrent()) this.#complete(projection, paint);
    } catch (error) {
      if (isCurrent()) this.#fail(error);
    }
    // Whoever retired this run has cleared or replaced #task, and that state belongs to the newer
    // run.
    if (this.#task !== task) return;
    this.#task = undefined;
    // Reached when the store changed during the slices, or when it gave no snapshot; both call for
    // another round.
    if (isCurrent() && this.#isDirty && !this.#hasFailed) this.scheduleRender();
  }

  *#projectionSteps(filter: string): Generator<unknown, ProblemProjection | undefined, void> {
    const snapshot = yield* this.#store.snapshotSteps();
    const known = this.#projection;
    // The same snapshot object with the same filter gives the known projection back, so #paint can
    // be skipped by refresh(). Without a snapshot the result is undefined and nothing is replaced.
    if (!snapshot || (known?.snapshot === snapshot && known.filter === filter)) return snapshot && known;
    return yield* projectProblems(snapshot, filter, problemIdentity);
  }

  #complete(projection: ProblemProjection, paint: boolean): void {
    this.#projection = projection;
    // If the store went from version 4 to 5 while version 4 was being projected, the rows are
    // shown but the list stays dirty.
    this.#isDirty = projection.snapshot.version !== this.#store.version;
    // The cursor keeps its index and not its problem; past the new end it is dropped.
    if (this.#cursor >= projection.entries.length) this.#cursor = -1;
    if (paint && isOnScreen(this.el)) this.#paint(projection);
    this.#updateSummary();
    this.#list.setAttribute('aria-busy', 'false');
    this.#takePendingStep();
  }

  #fail(error: unknown): void {
    console.error('[problems] the list could not be made:', error);
    // Keeps #makeRows from trying again by itself. The list stays dirty, so the next change or
    // refresh() makes a new attempt.
    this.#hasFailed = true;
    this.#summary.setAttribute('role', 'alert');
    this.#summary.textContent = t('problems.failed');
    this.#list.setAttribute('aria-busy', 'false');
  }

  #paint(projection: ProblemProjection): void {
    this.#painted = projection;
    this.#viewport.update(projection, this.#cursor);
    this.#showEmpty(projection.entries.length > 0 ? undefined : this.#filter ? 'problems.noMatches' : 'problems.none');
  }

  #showEmpty(key: 'problems.none' | 'problems.noMatches' | 'problems.preparing' | undefined): void {
    this.#empty.classList.toggle('hidden', key === undefined);
    if (key) this.#empty.textContent = t(key);
  }

  #updateSummary(): void {
    // Puts back the role that #fail changed to an alert.
    this.#summary.setAttribute('role', 'status');
    this.#summary.textContent = describeCounts(this.#store.counts());
  }

  /** Whether anyone waits for the list. */
  #isWanted(): boolean {
    return this.#pendingStep !== undefined || isOnScreen(this.el);
  }

  #retire(): void {
    // Counts up even without a task, so that a run whose task has been closed also fails its
    // isCurrent check.
    this.#generation += 1;
    this.#task?.close();
    this.#task = undefined;
  }

  #onScopeChange(): void {
    this.#projection = undefined;
    this.#painted = undefined;
    this.#cursor = -1;
    // A step asked for in the old scope must not open a problem of the new one.
    this.#pendingStep = undefined;
    this.#viewport.update(undefined);
    this.scheduleRender(true);
  }

  #applyFilter(): void {
    this.#filter = this.#input.value.trim().toLowerCase();
    // Strict, because #complete compares only store versions and would take rows made with the old
    // filter for up to date.
    this.scheduleRender(true);
  }

  #takePendingStep(): void {
    const direction = this.#pendingStep;
    this.#pendingStep = undefined;
    const count = this.#projection?.entries.length ?? 0;
    if (direction === undefined || count === 0) return;
    // With three entries and no cursor, a step forward gives (-1 + 1 + 3) % 3 = 0, the first.
    // Backward, starting from 0 gives (0 - 1 + 3) % 3 = 2, the last; starting from -1 would give
    // 1.
    const from = this.#cursor < 0 && direction < 0 ? 0 : this.#cursor;
    this.#openEntry((from + direction + count) % count);
  }

  #openEntry(index: number): void {
    const entry = this.#projection?.entries[index];
    if (!entry) return;
    this.#moveCursor(index);
    this.#ports.open(entry.filePath, entry.diagnostic);
  }

  #moveCursor(index: number): void {
    this.#cursor = index;
    this.#viewport.select(index);
  }

  #onFilterKey(event: KeyboardEvent): void {
    if (event.key === 'ArrowDown' && this.#projection?.entries.length) {
      event.preventDefault();
      this.#focusEntry(Math.max(0, this.#cursor));
    } else if (event.key === 'Escape' && this.#input.value !== '') {
      // Escape is kept from outer handlers only while it has a filter to clear; in an empty field
      // it goes on to them.
      event.stopPropagation();
      this.#input.value = '';
      this.#applyFilter();
    }
  }

  #onListKey(event: KeyboardEvent): void {
    const last = (this.#projection?.entries.length ?? 0) - 1;
    // One row less than fit, but at least one: a height of 200 gives floor(6.25) - 1 = 5.
    const page = Math.max(1, Math.floor(this.#list.clientHeight / 32) - 1);
    const targets: Readonly<Record<string, number>> = {
      ArrowUp: this.#cursor - 1,
      ArrowDown: this.#cursor + 1,
      PageUp: this.#cursor - page,
      PageDown: this.#cursor + page,
      Home: 0,
      End: last,
    };
    const target = targets[event.key];
    if (target === undefined || last < 0) return;
    event.preventDefault();
    // Going up from the first entry leads back to the filter; the other keys stop at the ends.
    if (event.key === 'ArrowUp' && target < 0) this.#input.focus();
    else this.#focusEntry(Math.min(Math.max(target, 0), last));
  }

  #focusEntry(index: number): void {
    // Selecting comes first: it scrolls the entry into sight and mounts its row, and the viewport
    // can focus only a mounted row.
    this.#moveCursor(index);
    this.#viewport.focus(index);
  }
}
