import { CooperativeTask } from '#core/shared/lifecycle/cooperative-task.ts';
import { mapWithConcurrency } from '#core/shared/lifecycle/map-with-concurrency.ts';
import type { TreeDirectorySource, TreeEntry, WorkControl } from '../contract.ts';
import { EXPAND_ALL_MAX_DIRS, REFRESH_SLICE_STEPS, TREE_READ_CONCURRENCY } from '../limits.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { drain } from '../steps.ts';
import { projectTreeRows, type TreeProjection, type TreeRow } from './rows.ts';
import type { TreeState } from './state.ts';

interface TreeRefreshPorts {
  readonly state: TreeState;
  readonly source: TreeDirectorySource;
  /** Whether the tree shows something else than its rows, or an input among them: nothing is refreshed then. */
  isPaused(): boolean;
  commitRows(rows: readonly TreeRow[]): void;
}

type Listings = Map<string, readonly TreeEntry[]>;

interface ExpandAll {
  readonly task: CooperativeTask;
  readonly done: Promise<void>;
}

/**
 * Turns the state of the tree into rows. Only listings that are missing or marked as old are read; a pass that nobody
 * wants any more commits nothing, so that the tree keeps its rows until new ones are complete.
 */
export class TreeRefresh {
  readonly #ports: TreeRefreshPorts;
  #task: CooperativeTask | undefined;
  #isQueued = false;
  #draining: Promise<void> | undefined;
  #expanding: ExpandAll | undefined;
  #latest: TreeProjection | undefined;
  /** The folders in each listing, so that a pass need not look at every file. */
  readonly #folders = new WeakMap<readonly TreeEntry[], readonly string[]>();

  constructor(ports: TreeRefreshPorts) {
    this.#ports = ports;
  }

  /** Draws the tree anew after a change by the person: a pass that runs on the old state stops at once. */
  requestRefresh(): Promise<void> {
    if (this.#expanding) return this.#expanding.done;
    this.cancelRefresh();
    return this.queueRefresh();
  }

  /**
   * Asks for one more pass after the running one. Steady changes on disk come this way: if each of them stopped the
   * pass, none would ever end.
   */
  queueRefresh(): Promise<void> {
    if (this.#expanding) return this.#expanding.done;
    if (!this.#isUsable()) return Promise.resolve();
    this.#isQueued = true;
    this.#draining ??= this.#drainQueue();
    return this.#draining;
  }

  /** Opens every folder from the top, up to a limit. The rows are drawn once, at the end. */
  expandAll(): Promise<void> {
    if (!this.#isUsable()) return Promise.resolve();
    this.cancel();
    const task = createTask();
    this.#expanding = { task, done: this.#expandAndDraw(task) };
    return this.#expanding.done;
  }

  /** The person opens or closes folders by hand again. */
  cancelExpandAll(): void {
    this.#expanding?.task.close();
    this.#expanding = undefined;
  }

  cancelRefresh(): void {
    this.#task?.close();
    this.#task = undefined;
  }

  cancel(): void {
    this.cancelExpandAll();
    this.cancelRefresh();
    this.#isQueued = false;
  }

  #isUsable(): boolean {
    return !this.#ports.isPaused() && this.#ports.state.roots.length > 0;
  }

  async #drainQueue(): Promise<void> {
    // The requests of one task are one pass.
    await Promise.resolve();
    try {
      while (this.#isQueued) {
        this.#isQueued = false;
        await this.#pass();
      }
    } finally {
      this.#draining = undefined;
    }
  }

  async #pass(): Promise<void> {
    if (this.#expanding || !this.#isUsable()) return;
    const task = createTask();
    this.#task = task;
    const control = this.#controlOf(task, () => this.#task === task);
    try {
      const listings = await this.#readExpanded(control);
      if (!listings) return;
      await this.#draw(listings, control);
    } finally {
      task.close();
      if (this.#task === task) this.#task = undefined;
    }
  }

  async #draw(listings: Listings, control: WorkControl): Promise<void> {
    const { commitRows, state } = this.#ports;
    const roots = state.roots.map((path) => ({ path, name: baseName(path) }));
    const steps = projectTreeRows(roots, state.expanded, listings, this.#latest?.blocks);
    const projection = await drain(steps, control);
    if (!projection || !control.current()) return;
    this.#latest = projection;
    commitRows(projection.rows);
  }

  /** Shows the first entries of a folder that was never shown, among what is known of the others. */
  async #drawFirst(directory: string, entries: readonly TreeEntry[], control: WorkControl): Promise<void> {
    const { directoryCache, expanded } = this.#ports.state;
    const listings: Listings = new Map([[directory, entries]]);
    for (const each of expanded) {
      const known = directoryCache.get(each);
      if (known) listings.set(each, known);
    }
    await this.#draw(listings, control);
  }

  #controlOf(task: CooperativeTask, isOwn: () => boolean): WorkControl {
    return { current: () => isOwn() && !this.#ports.isPaused(), checkpoint: () => task.checkpoint() };
  }

  /** Breadth first, so that folders on one level are read side by side. */
  async #readExpanded(control: WorkControl): Promise<Listings | undefined> {
    const { expanded, roots } = this.#ports.state;
    const listings: Listings = new Map();
    let wave = roots.filter((root) => expanded.has(root));
    while (wave.length > 0) {
      const read = await this.#readWave(wave, control);
      if (!read) return undefined;
      for (const [directory, entries] of read) listings.set(directory, entries);
      const isNext = (path: string): boolean => expanded.has(path) && !listings.has(path);
      wave = (await drain(this.#foldersSteps(read.values(), isNext), control)) ?? [];
    }
    if (!control.current()) return undefined;
    return listings;
  }

  async #readWave(directories: readonly string[], control: WorkControl): Promise<Listings | undefined> {
    const distinct = [...new Set(directories)];
    const read = await mapWithConcurrency(distinct, TREE_READ_CONCURRENCY, (directory) =>
      this.#readDirectory(directory, control),
    );
    if (!control.current()) return undefined;
    return new Map(distinct.map((directory, at) => [directory, read[at] ?? []]));
  }

  async #readDirectory(directory: string, control: WorkControl): Promise<readonly TreeEntry[]> {
    if (!control.current()) return [];
    const { directoryCache, dirtyDirectories, unreadable } = this.#ports.state;
    const cached = directoryCache.get(directory);
    const mark = dirtyDirectories.get(directory);
    if (cached && mark === undefined) {
      directoryCache.touch(directory);
      return cached;
    }
    const showFirst = (first: readonly TreeEntry[]): Promise<void> => this.#drawFirst(directory, first, control);
    const isFirstLook = !cached && !this.#expanding;
    const entries = await this.#ports.source.read(directory, control, isFirstLook ? showFirst : undefined);
    if (!control.current()) return [];
    if (dirtyDirectories.get(directory) === mark) dirtyDirectories.delete(directory);
    if (entries) {
      unreadable.delete(directory);
      await drain(directoryCache.updateSteps(directory, entries), control);
      return entries;
    }
    unreadable.add(directory);
    await drain(directoryCache.pruneSubtreeSteps(directory), control);
    return [];
  }

  async #expandAndDraw(task: CooperativeTask): Promise<void> {
    // Lets the caller record this run first.
    await Promise.resolve();
    const isOwn = (): boolean => this.#expanding?.task === task;
    try {
      await this.#openFolders(this.#controlOf(task, isOwn));
    } finally {
      task.close();
    }
    // Whoever ended it early draws the tree.
    if (!isOwn()) return;
    this.#expanding = undefined;
    await this.requestRefresh();
  }

  async #openFolders(control: WorkControl): Promise<void> {
    const { expanded, roots } = this.#ports.state;
    let frontier = [...roots];
    let count = 0;
    while (frontier.length > 0 && count < EXPAND_ALL_MAX_DIRS && control.current()) {
      const wave = frontier.slice(0, EXPAND_ALL_MAX_DIRS - count);
      for (const directory of wave) expanded.add(directory);
      count += wave.length;
      const read = await this.#readWave(wave, control);
      const left = EXPAND_ALL_MAX_DIRS - count;
      frontier =
        (await drain(
          this.#foldersSteps(read?.values() ?? [], () => true, left),
          control,
        )) ?? [];
    }
  }

  /** The wanted folders among the entries of some listings. */
  *#foldersSteps(
    listings: Iterable<readonly TreeEntry[]>,
    isWanted: (path: string) => boolean,
    limit = Number.POSITIVE_INFINITY,
  ): Generator<void, string[], void> {
    const found: string[] = [];
    for (const entries of listings) {
      let folders = this.#folders.get(entries);
      if (!folders) {
        folders = entries.flatMap(({ path, type }) => (type === 'directory' ? path : []));
        this.#folders.set(entries, folders);
      }
      for (const path of folders) {
        if (found.length >= limit) return found;
        if (isWanted(path)) found.push(path);
        yield;
      }
    }
    return found;
  }
}

function createTask(): CooperativeTask {
  return new CooperativeTask(REFRESH_SLICE_STEPS, MessageChannel);
}
