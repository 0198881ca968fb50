/*
 * Keeps one record for each document: the lines where tests may start, and the statuses from the
 * run last accepted for it. `setDiscovery` and `acceptResult` replace the record whole, and
 * `forDocument` merges its two parts into one sorted list. Listeners are told which document
 * changed and read the snapshot themselves, so a record is changed before it is announced.
 */
import type { TestRunResult, TestStatus } from '#contracts/shared/developer/test/results.ts';
import type { TestRunRef } from '#contracts/shared/developer/test/runs.ts';
import { finishSteps } from '#core/shared/lifecycle/steps.ts';
import { MAX_GUTTER_CANDIDATES } from '../../../model/developer/test/limits.ts';
import { depthFirst, validResultSteps } from '../../../model/developer/test/result-walk.ts';
import type { TestGutterLine } from './test-gutter.ts';

export interface TestGutterDocument {
  readonly workspaceRoot: string;
  readonly path: string;
  readonly revision: string;
}

export interface TestGutterSnapshot extends TestGutterDocument {
  /** Of the run; 0 before any. */
  readonly generation: number;
  readonly lines: readonly TestGutterLine[];
}

interface GutterRecord extends TestGutterDocument {
  readonly generation: number;
  readonly candidates: readonly number[];
  readonly statuses: ReadonlyMap<number, TestStatus>;
}

/** Of several tests on one line, such as the rows of a table, the worst shows. */
const STATUS_PRIORITY: Readonly<Record<TestStatus, number>> = { skipped: 0, passed: 1, failed: 2, errored: 3 };

/** For each document, the lines on which tests start, and how they fared. */
export class TestGutterStore {
  readonly #comparablePath: (path: string) => string;
  readonly #records = new Map<string, GutterRecord>();
  readonly #listeners = new Set<(document: TestGutterDocument) => void>();

  constructor(comparablePath: (path: string) => string) {
    this.#comparablePath = comparablePath;
  }

  onChange(listener: (document: TestGutterDocument) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** Earlier statuses of the document go. */
  setDiscovery(document: TestGutterDocument, candidates: readonly { readonly line: number }[]): boolean {
    const lines = candidates.map(({ line }) => line);
    // One bad line, or too many, refuses the whole list; the earlier record then stays and nobody
    // is told.
    if (lines.length > MAX_GUTTER_CANDIDATES || !lines.every((line) => Number.isSafeInteger(line) && line >= 1))
      return false;
    this.#store({ ...document, generation: 0, candidates: lines, statuses: new Map() });
    return true;
  }

  acceptResult(current: TestGutterDocument & { readonly generation: number }, result: TestRunResult): boolean {
    if (!finishSteps(validResultSteps(result))) return false;
    // A refused result likewise leaves the record as it was.
    if (isStaleTestRun(current, result.ref) || result.scope.path !== current.path) return false;
    const previous = this.#records.get(this.#keyOf(current.workspaceRoot, current.path));
    // Candidates found in another revision may have moved, so they are dropped, and only lines
    // with a status from this result show.
    const candidates = previous?.revision === current.revision ? previous.candidates : [];
    this.#store({ ...current, candidates, statuses: collectStatuses(result, current.path) });
    return true;
  }

  forDocument(workspaceRoot: string, path: string): TestGutterSnapshot | null {
    const record = this.#records.get(this.#keyOf(workspaceRoot, path));
    if (!record) return null;
    const { candidates, statuses, ...document } = record;
    const lines = [...new Set([...candidates, ...statuses.keys()])]
      .toSorted((left, right) => left - right)
      .map((line) => Object.freeze({ line, status: statuses.get(line) ?? ('ready' as const) }));
    return Object.freeze({ ...document, lines: Object.freeze(lines) });
  }

  documentChanged(workspaceRoot: string, path: string): void {
    const key = this.#keyOf(workspaceRoot, path);
    const record = this.#records.get(key);
    // Deleted before the announcement, so that a listener asking `forDocument` gets null. A
    // document without a record is not announced.
    this.#records.delete(key);
    if (record) this.#announce(record);
  }

  clearWorkspace(): void {
    // Walks a copy, since each call deletes from the map and its listeners may store records anew.
    for (const { workspaceRoot, path } of Array.from(this.#records.values())) this.documentChanged(workspaceRoot, path);
  }

  #store(record: GutterRecord): void {
    this.#records.set(this.#keyOf(record.workspaceRoot, record.path), record);
    this.#announce(record);
  }

  #keyOf(workspaceRoot: string, path: string): string {
    // A path can't contain a NUL character, so the two parts can't run into each other.
    return `${this.#comparablePath(workspaceRoot)}\0${this.#comparablePath(`${workspaceRoot}/${path}`)}`;
  }

  #announce(document: TestGutterDocument): void {
    // The copy lets a listener unsubscribe during the round, and the `catch` lets the others hear
    // of the change when one throws.
    for (const listener of Array.from(this.#listeners)) {
      try {
        listener(document);
      } catch (error) {
        console.error('[testing] a listener of the marks failed:', error);
      }
    }
  }
}

function isStaleTestRun(current: Pick<TestRunRef, 'generation' | 'revision'>, ref: TestRunRef): boolean {
  // With generation 5 current, a run of 4 is stale while 5 and 6 pass, provided the revision is
  // the same.
  return ref.generation < current.generation || ref.revision !== current.revision;
}

function collectStatuses({ roots }: TestRunResult, path: string): ReadonlyMap<number, TestStatus> {
  const byLine = new Map<number, TestStatus>();
  for (const { kind, location, status } of depthFirst(roots)) {
    if (kind !== 'test' || location?.path !== path || location.line === null) continue;
    const known = byLine.get(location.line);
    // Passed, then failed, then skipped on one line leaves failed: a status gives way only to one
    // of higher priority.
    if (!known || STATUS_PRIORITY[status] > STATUS_PRIORITY[known]) byLine.set(location.line, status);
  }
  return byLine;
}
