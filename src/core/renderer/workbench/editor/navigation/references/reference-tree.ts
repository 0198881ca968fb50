/*
 * Keeps a short history of reference searches and shows one of them as a tree that is prepared in
 * slices. Each change of search, filter, expansion or language goes through #render, which closes
 * the preparation before it, runs #prepare and hands the outcome to #adopt. The graph is built
 * anew only when the entries or labels may have changed; otherwise the kept one is projected
 * again. What a person did to a search lives in a state by its id, so it outlasts new results and
 * visits to other searches. Keys, not row elements, tie that state to the rows, because rows come
 * and go with scrolling.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { element, setAttribute } from '../../../../ui/kit/element.ts';
import { EmptyState } from '../../../../ui/views/empty-state.ts';
import type { ReferencePanePorts, ReferenceResult, ReferenceSearch } from '../contract.ts';
import { reportNavigationFailure } from '../failures.ts';
import { MAX_REFERENCE_HISTORY, REFERENCE_SLICE_STEPS } from '../limits.ts';
import { createRow, kindLabel, ReferenceControls } from './reference-controls.ts';
import {
  prepareReferenceGraph,
  projectVisibleReferences,
  type ReferenceGraph,
  type ReferenceProjection,
} from './reference-graph.ts';
import { ReferenceViewport } from './reference-viewport.ts';
import { isExpanded, treeMessage } from './tree-rows.ts';
import { TreeSelection } from './tree-selection.ts';

/** How a person left one search. */
interface SearchViewState {
  /** Only the current search keeps one. */
  graph: ReferenceGraph | null;
  /**
   * Only the records that were toggled one by one; the others follow defaultExpanded.
   */
  readonly expanded: Map<string, boolean>;
  defaultExpanded: boolean;
  scrollTop: number;
  /**
   * The key of a record, which stays here while the filter or a closed parent hides its row.
   */
  selected: string | null;
}

/** The References pane: one search at a time, by kind, file and line, and the recent ones to go back to. */
export class ReferenceTree {
  readonly el: HTMLElement;
  readonly #ports: ReferencePanePorts;
  readonly #tree = element('div', { class: 'reference-tree reference-virtual', role: 'tree', tabindex: 0 });
  readonly #message = treeMessage('');
  readonly #empty = new EmptyState({
    messageKey: 'workbenchViews.referencesEmpty',
    detailKey: 'referencesView.emptyDetail',
  });
  readonly #controls: ReferenceControls;
  readonly #viewport = new ReferenceViewport(this.#tree, createRow);
  readonly #selection: TreeSelection;
  readonly #states = new Map<number, SearchViewState>();
  /**
   * The reruns that have not ended, by the id of their search.
   */
  readonly #refreshing = new Map<number, Promise<void>>();
  /** The newest first. */
  #searches: readonly ReferenceSearch[] = [];
  #current: ReferenceSearch | null = null;
  /** The state of the search whose rows are on screen. */
  #displayed: SearchViewState | null = null;
  /** The preparation that is running. Until it has published, no row opens anything. */
  #task: CooperativeTask | null = null;
  /**
   * True while #adopt moves the selection itself, so that this is not stored as a person's choice.
   */
  #isReconciling = false;
  #isDisposed = false;

  constructor(ports: ReferencePanePorts) {
    this.#ports = ports;
    this.#controls = new ReferenceControls(
      (id) => this.#makeCurrent(this.#searches.find((search) => search.id === id) ?? null),
      () => void this.#render(false),
    );
    // Comes after the viewport, whose logical rows let the selection reach rows that are not in
    // the page.
    this.#selection = new TreeSelection(this.#tree, {
      logical: this.#viewport.logical,
      activate: (row) => void this.#activate(row),
      toggle: (row, isOpen) => this.#toggle(row, isOpen),
      selected: (row) => {
        const key = row?.dataset['key'] ?? null;
        // Tells the viewport which row to keep mounted, so the selected row stays in the page when
        // it is scrolled away.
        this.#viewport.restore(key);
        if (!this.#isReconciling && this.#displayed) this.#displayed.selected = key;
      },
    });
    this.#tree.prepend(this.#message);
    this.el = element('div', { class: 'reference-pane' }, this.#controls.el, this.#tree, this.#empty.el);
    this.refreshLabels();
  }

  show(search: ReferenceSearch): void {
    if (this.#isDisposed) return;
    // Puts the search first and drops an older value with the same id, then cuts the oldest. With
    // 3, 2, 1 in the history, showing 2 gives 2, 3, 1.
    this.#searches = [search, ...this.#searches.filter(({ id }) => id !== search.id)].slice(0, MAX_REFERENCE_HISTORY);
    // A state goes with its search, or states would pile up for ids that can't be chosen any more.
    for (const id of this.#states.keys()) if (!this.#searches.some((each) => each.id === id)) this.#states.delete(id);
    // Before #makeCurrent, since the render it starts reads the pressed chips.
    this.#controls.releaseChips();
    this.#makeCurrent(search);
  }

  /** Takes a newer value of a search of the history. */
  update(search: ReferenceSearch): void {
    // The search keeps its place. An id that has left the history matches nothing, so a late
    // result does not bring it back.
    this.#searches = this.#searches.map((each) => (each.id === search.id ? search : each));
    if (this.#current?.id === search.id) this.#makeCurrent(search);
    else this.#controls.renderHistory(this.#searches, this.#current);
  }

  /** Searches again. A second call meanwhile joins the first. */
  refresh(): Promise<void> {
    if (!this.#current) return Promise.resolve();
    // Taken now, so the result goes to this search even when another has become current by the
    // time it arrives.
    const { id, rerun } = this.#current;
    const isCurrent = (): boolean => this.#searches.some((search) => search.id === id);
    const publish = (result: ReferenceResult): void => this.update({ ...result, id });
    // rerun is called inside then, so an exception it throws at once also ends in the catch. The
    // returned promise therefore does not reject for a failed search.
    const running =
      this.#refreshing.get(id) ??
      Promise.resolve()
        .then(async () => publish(await rerun(publish, isCurrent)))
        .catch((error: unknown) => {
          if (this.#current?.id === id) reportNavigationFailure(this.#ports.notify, error);
        })
        .finally(() => this.#refreshing.delete(id));
    this.#refreshing.set(id, running);
    return running;
  }

  collapseAll(): void {
    const state = this.#current && this.#stateOf(this.#current);
    if (!state) return;
    state.expanded.clear();
    // Together with the cleared map this closes everything, including records that a later rerun
    // adds.
    state.defaultExpanded = false;
    void this.#render(false);
  }

  /** Forgets the history too. */
  clear(): void {
    this.#searches = [];
    // Without a search #render reaches #adopt before any await, so the rows are gone when this
    // call returns.
    this.#makeCurrent(null);
    this.#states.clear();
  }

  focus(): void {
    this.#selection.focus();
  }

  refreshLabels(): void {
    this.#controls.refreshLabels();
    this.#empty.refreshLabels();
    this.#tree.ariaLabel = t('workbenchViews.references');
    this.#message.textContent = t('navigation.noResults');
    // Rebuilds the graph, because the labels of the kinds are stored in its records.
    void this.#render(true);
  }

  dispose(): void {
    // Set first, so that a show from now on is ignored and a failed opening is no longer reported.
    this.#isDisposed = true;
    this.clear();
    for (const owned of [this.#selection, this.#viewport, this.#empty]) owned.dispose();
    this.el.remove();
  }

  /**
   * Drops the graph of the search that is left. When update passes a newer value of the same
   * search, this also discards the graph of the old entries.
   */
  #makeCurrent(search: ReferenceSearch | null): void {
    const left = this.#current && this.#states.get(this.#current.id);
    if (left) left.graph = null;
    this.#current = search;
    void this.#render(true);
  }

  /**
   * The first request for an id stores a state with everything open, at the top and with nothing
   * selected.
   */
  #stateOf({ id }: ReferenceSearch): SearchViewState {
    const state = this.#states.get(id) ?? {
      graph: null,
      expanded: new Map(),
      defaultExpanded: true,
      scrollTop: 0,
      selected: null,
    };
    this.#states.set(id, state);
    return state;
  }

  /**
   * Controls and visibility change at once, the rows only when the preparation is done; until then
   * the former rows stay. Pass true when entries or labels may have changed, false for a filter or
   * a toggle.
   */
  async #render(rebuild: boolean): Promise<void> {
    const search = this.#current;
    this.#controls.renderHistory(this.#searches, search);
    this.#task?.close();
    this.#setTask(null);
    this.#empty.el.hidden = search !== null;
    this.#tree.hidden = search === null;
    if (!search) return this.#adopt(null, null);
    const state = this.#stateOf(search);
    const task = new CooperativeTask(REFERENCE_SLICE_STEPS, MessageChannel);
    // Each call has its own task, so a newer render makes this false for the older one, which then
    // neither publishes nor reports nor clears the newer task.
    const isLive = (): boolean => this.#task === task;
    if (rebuild) state.graph = null;
    this.#setTask(task);
    try {
      const projection = await runSteps(this.#prepare(search, state), task, isLive);
      if (!projection || !isLive()) return;
      // Kept only once the preparation has ended, so a graph that was cut short is never used
      // again.
      state.graph = projection.graph;
      this.#controls.renderCounts(search, projection.graph);
      this.#adopt(state, projection);
    } catch (error) {
      if (isLive()) reportNavigationFailure(this.#ports.notify, error);
    } finally {
      if (isLive()) this.#setTask(null);
    }
  }

  #setTask(task: CooperativeTask | null): void {
    this.#task = task;
    setAttribute(this.#tree, 'aria-busy', task ? true : undefined);
  }

  /**
   * Takes the kept graph or builds one, forgets toggles of records that are no longer in it, then
   * lists the visible rows.
   */
  *#prepare(search: ReferenceSearch, state: SearchViewState): Steps<ReferenceProjection> {
    const graph = state.graph ?? (yield* prepareReferenceGraph(search, this.#ports.displayPath, kindLabel));
    for (const key of state.expanded.keys()) {
      if (!graph.byKey.has(key)) state.expanded.delete(key);
      yield;
    }
    const isOpen = (key: string): boolean => state.expanded.get(key) ?? state.defaultExpanded;
    return yield* projectVisibleReferences(graph, isOpen, (kind) => this.#controls.shows(kind));
  }

  /**
   * The scroll position of the state on screen is saved first, since new rows change the height
   * and can move it. Then the old selection is dropped, the rows are replaced, and scroll and
   * selection of the new state are put back.
   */
  #adopt(state: SearchViewState | null, projection: ReferenceProjection | null): void {
    // Off screen a tree tells of no scrolling.
    if (this.#displayed && this.#tree.clientHeight > 0) this.#displayed.scrollTop = this.#tree.scrollTop;
    // Shown only for a search without any file. Without a projection the left side is undefined,
    // so the message is hidden.
    this.#message.hidden = projection?.graph.files !== 0;
    // #displayed is still the former state here; without the flag, selecting null would wipe its
    // stored key.
    this.#isReconciling = true;
    this.#selection.select(null);
    this.#viewport.adopt(projection);
    this.#viewport.restoreScroll(state?.scrollTop ?? 0);
    // restore mounts the row before it is selected. It answers null for a hidden record, but the
    // stored key remains and is selected again once its row is back.
    this.#selection.select(this.#viewport.restore(state?.selected ?? null));
    this.#isReconciling = false;
    this.#displayed = state;
  }

  /**
   * Records the choice and renders from the kept graph. The row itself changes when the new
   * projection is adopted.
   */
  #toggle(row: HTMLElement, isOpen: boolean): void {
    const key = this.#viewport.record(row)?.key;
    if (key === undefined) return;
    this.#displayed?.expanded.set(key, isOpen);
    void this.#render(false);
  }

  async #activate(row: HTMLElement): Promise<void> {
    if (this.#task) return;
    const entry = this.#viewport.record(row)?.entry;
    // Groups and files have no entry, so activating one opens or closes it.
    if (!entry) return this.#toggle(row, !isExpanded(row));
    try {
      await this.#ports.openLocation(entry.filePath, entry.range);
    } catch (error) {
      if (!this.#isDisposed) reportNavigationFailure(this.#ports.notify, error);
    }
  }
}
