/*
 * Holds an entry for each test file under one root, up to a limit, and projects them as a tree and
 * as a list of failed tests. Discovery, edits and runs replace entries; each such change raises
 * the version, drops the finished tree and tells the listeners. The generators work in steps
 * between which the model may change, so they compare the epoch, which moves with the root, and
 * give up when it differs. The recent runs of all files share one list, which serves to find flaky
 * tests.
 */
import { IDE_TESTING_LIMITS } from '#contracts/shared/developer/test/limits.ts';
import type { DiscoveredTestFile } from '#contracts/shared/developer/test/requests.ts';
import type { TestRunResult } from '#contracts/shared/developer/test/results.ts';
import type { TestCandidate } from '#core/shared/developer/test/candidates.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { isFailure, type TestTreeNode } from './contract.ts';
import { withEarlierTests } from './earlier-tests.ts';
import { flakyTestIndexSteps } from './flaky-test-index.ts';
import { MAX_FAILED_TESTS, MAX_LISTED_CANDIDATES, MAX_MODEL_FILES } from './limits.ts';
import { depthFirst } from './result-walk.ts';
import { projectTestFile, stateOfResult, type TestFile } from './test-file-tree.ts';

export interface FailedTest extends DiscoveredTestFile {
  /**
   * Null when the result gives no location.
   */
  readonly line: number | null;
}

/**
 * The test files of the window's project, with what is known of their tests. A change replaces a file's entry, so a
 * projection that is kept by its entry can never hide one.
 */
export class TestProjectModel {
  readonly #files = new Map<string, TestFile>();
  /**
   * Weak, so that a node can go together with the entry it was built from.
   */
  readonly #projections = new WeakMap<TestFile, TestTreeNode>();
  readonly #listeners = new Set<() => void>();
  #root: string | null = null;
  #epoch = 0;
  #version = 0;
  #leftOut = new Set<string>();
  /**
   * Oldest first. A new array replaces it on each change, so a walk that has taken the list keeps
   * it whole.
   */
  #recentRuns: readonly TestRunResult[] = [];
  #projection: readonly TestTreeNode[] | null = null;
  #isDisposed = false;

  /** Advances with the root. */
  get projectEpoch(): number {
    return this.#epoch;
  }

  get dataVersion(): number {
    return this.#version;
  }

  /** How many files of the project found no room here. */
  get filesLeftOut(): number {
    return this.#leftOut.size;
  }

  projectRoot(): string | null {
    return this.#root;
  }

  paths(): readonly TestFile[] {
    return [...this.#files.values()];
  }

  file(path: string): TestFile | undefined {
    return this.#files.get(path);
  }

  hasContinuous(): boolean {
    return this.paths().some(({ continuous }) => continuous);
  }

  onChange(listener: () => void): Subscription {
    this.#listeners.add(listener);
    return { dispose: () => void this.#listeners.delete(listener) };
  }

  /**
   * Under the same root, known files keep their results and marks; another root starts from
   * nothing.
   */
  setProject(root: string | null, files: readonly DiscoveredTestFile[]): void {
    if (this.#isDisposed) return;
    if (root !== this.#root) {
      this.#root = root;
      this.#epoch += 1;
      this.#files.clear();
      this.#recentRuns = [];
    }
    const entries = files.map((file) => {
      const known = this.#files.get(file.path) ?? freshEntry(file);
      // The same object goes back in where the runner is unchanged, so its kept node stays valid.
      return known.runner === file.runner ? known : { ...known, runner: file.runner };
    });
    // Worth decides who stays, not where a row stands: the map is filled in the order of
    // discovery. The sort is stable, so among equals the earlier files win.
    const kept = new Set(entries.toSorted((left, right) => worthOf(right) - worthOf(left)).slice(0, MAX_MODEL_FILES));
    this.#files.clear();
    for (const file of entries) if (kept.has(file)) this.#files.set(file.path, file);
    this.#leftOut = new Set(entries.filter((file) => !kept.has(file)).map(({ path }) => path));
    this.#announce();
  }

  /** For a file that is opened or run before any discovery has found it, or that has found no room before. */
  include(root: string, file: DiscoveredTestFile): void {
    if (root !== this.#root) return this.setProject(root, [file]);
    if (this.#files.has(file.path)) return;
    if (this.#files.size >= MAX_MODEL_FILES) {
      // Reversed before a stable sort, so that the last of the least worthy files goes. With 1000
      // to 1511 all equal, that is 1511.
      const [spare] = this.paths()
        .toReversed()
        .toSorted((left, right) => worthOf(left) - worthOf(right));
      if (spare && this.#files.delete(spare.path)) this.#leftOut.add(spare.path);
    }
    this.#leftOut.delete(file.path);
    this.#files.set(file.path, freshEntry(file));
    this.#announce();
  }

  /** Something around the tests changed: their views draw again. */
  refresh(): void {
    this.#announce();
  }

  discovered(path: string, candidates: readonly TestCandidate[]): void {
    this.#change(path, { candidates });
  }

  coverage(path: string, coveragePercent: number | null): void {
    this.#change(path, { coveragePercent });
  }

  /** The result stays, so that a mended file is still among those to rerun. Called within keystrokes. */
  invalidate(path: string): void {
    const file = this.#files.get(path);
    // Only the first edit after a result changes anything; further keystrokes cause no new tree.
    if (file?.result && !file.edited) this.#change(path, { edited: true, coveragePercent: null });
  }

  /** A test that passes from now on may have been mended by a change in what it tests: that makes none flaky. */
  sourceSaved(): void {
    this.#recentRuns = [];
  }

  /** One file runs at a time. */
  setRunning(path: string | null): void {
    // Null takes the mark from every file. Entries whose mark is right already are not replaced.
    for (const file of this.paths())
      if (file.running !== (file.path === path)) this.#change(file.path, { running: !file.running });
  }

  setContinuous(path: string, continuous: boolean): void {
    this.#change(path, { continuous });
  }

  accept(result: TestRunResult): void {
    const file = this.#files.get(result.scope.path);
    // A result for a path without an entry does not reach the recent runs either.
    if (!file) return;
    const runs = [...this.#recentRuns, result];
    const forgotten = runs.length > IDE_TESTING_LIMITS.history ? runs.shift() : undefined;
    this.#recentRuns = runs;
    // One of its tests may no longer be flaky.
    const affected = forgotten && this.#files.get(forgotten.scope.path);
    // A copy with the same content is a new key, so its node is built again without the forgotten
    // run.
    if (affected) this.#files.set(affected.path, { ...affected });
    // The merge still needs the edited mark of the old entry, which this same change resets.
    this.#change(file.path, { result: withEarlierTests(result, file), running: false, edited: false });
  }

  /** Takes the tests of a Playwright listing as candidates. */
  *collectedPlaywrightSteps(result: TestRunResult, current: () => boolean = () => true): Steps {
    const epoch = this.#epoch;
    // Counts the places that the listing would take. The model itself stays untouched until all is
    // read, so a walk that is broken off leaves no trace.
    const admitted = new Set(this.#files.keys());
    const listed = new Map<string, TestCandidate[]>();
    for (const { name, location } of result.roots) {
      yield;
      if (epoch !== this.#epoch || !current()) return;
      // Once the places are taken, a new path is passed over, while those admitted still get their
      // tests.
      if (!location?.line || (!admitted.has(location.path) && admitted.size >= MAX_MODEL_FILES)) continue;
      admitted.add(location.path);
      const candidates = listed.get(location.path) ?? [];
      listed.set(location.path, candidates);
      // "[chromium] math > adds" becomes "math adds"; the candidate's name keeps the full text.
      const selector = name.replace(/^\[[^\]]*\] /, '').replaceAll(' > ', ' ');
      if (candidates.length < MAX_LISTED_CANDIDATES)
        candidates.push({ name, selector, startLine: location.line, endLine: location.line });
    }
    // No step is yielded after this check, so the entries are written in one piece.
    if (epoch !== this.#epoch || !current()) return;
    for (const [path, candidates] of listed) {
      const file = this.#files.get(path);
      // Files may have been added between the steps, so the limit is checked against the model
      // once more.
      if (file || this.#files.size < MAX_MODEL_FILES)
        this.#files.set(path, { ...(file ?? freshEntry({ path, runner: 'playwright' })), candidates });
    }
    this.#announce();
  }

  *failedSteps(): Steps<FailedTest[]> {
    const epoch = this.#epoch;
    const failed: FailedTest[] = [];
    // Walks the entries as they were at the start: a result accepted meanwhile does not show, and
    // another root empties the answer.
    for (const { path, runner, result } of this.paths()) {
      for (const { kind, status, location } of depthFirst(result?.roots ?? [])) {
        if (kind === 'test' && isFailure(status)) failed.push({ path, line: location?.line ?? null, runner });
        if (failed.length === MAX_FAILED_TESTS) return failed;
        yield;
        if (epoch !== this.#epoch) return [];
      }
    }
    return failed;
  }

  /** One project node, or none. The same list until something changes. */
  *treeSteps(): Steps<readonly TestTreeNode[]> {
    const [root, epoch, version, runs] = [this.#root, this.#epoch, this.#version, this.#recentRuns];
    if (root === null) return [];
    if (this.#projection) return this.#projection;
    const children: TestTreeNode[] = [];
    for (const file of this.paths()) {
      let node = this.#projections.get(file);
      if (!node) {
        const flaky = yield* flakyTestIndexSteps(runs.filter(({ scope }) => scope.path === file.path));
        node = yield* projectTestFile(file, flaky);
        // Right even if the file has changed during the walk, since its new entry is another key.
        this.#projections.set(file, node);
      }
      children.push(node);
      yield;
      if (epoch !== this.#epoch) return [];
    }
    const has = (wanted: string): boolean => children.some(({ state }) => state === wanted);
    const project: TestTreeNode = {
      id: root,
      kind: 'project',
      name: baseName(root) || root,
      path: null,
      line: null,
      runner: null,
      state: has('running') ? 'running' : has('failed') ? 'failed' : 'not-run',
      durationMs: null,
      children,
    };
    // Kept only if nothing was announced since the walk began; otherwise the next call builds anew
    // from the nodes at hand. Two walks that end at the same version share the first one's list.
    return version === this.#version ? (this.#projection ??= [project]) : [project];
  }

  dispose(): void {
    this.#listeners.clear();
    // The listeners are gone by now and hear nothing of this. The mark must come after it, because
    // setProject does nothing once it is set.
    this.setProject(null, []);
    this.#isDisposed = true;
  }

  #change(path: string, changes: Partial<TestFile>): void {
    const file = this.#files.get(path);
    if (!file) return;
    // Setting a known key keeps its place in the map, so no row moves.
    this.#files.set(path, { ...file, ...changes });
    this.#announce();
  }

  #announce(): void {
    this.#version += 1;
    this.#projection = null;
    // Runs within the change itself, after the old list was dropped. The copy lets a listener
    // subscribe or unsubscribe meanwhile.
    for (const listener of Array.from(this.#listeners)) listener();
  }
}

/** In a large project, the files that somebody works with keep their place. */
function worthOf({ running, continuous, result }: TestFile): number {
  if (running || continuous) return 3;
  // 2 for a failure, 1 for any other result, 0 without one: files that have not run yield their
  // places first.
  return stateOfResult(result) === 'failed' ? 2 : Number(result !== null);
}

function freshEntry({ path, runner }: DiscoveredTestFile): TestFile {
  return {
    path,
    runner,
    candidates: [],
    result: null,
    edited: false,
    running: false,
    continuous: false,
    coveragePercent: null,
  };
}
