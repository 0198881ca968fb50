/*
 * Stands in for the window's store in tests. set() and clear() replace the files, raise the
 * version and then tell listeners synchronously, so a view has reacted by the time they return.
 */
import type { Problem, ProblemCounts, ProblemFile, ProblemSnapshot, ProblemStore } from './contract.ts';

/** A store whose files a test replaces. */
export class TestProblemStore implements ProblemStore {
  version = 0;
  scopeVersion = 0;
  #files: readonly ProblemFile[] = [];
  #snapshot: ProblemSnapshot | undefined;
  readonly #listeners = new Set<() => void>();
  readonly #scopeListeners = new Set<() => void>();

  set(files: Readonly<Record<string, readonly Problem[]>>): void {
    this.#files = Object.entries(files).map(([filePath, diagnostics]) => ({ filePath, diagnostics }));
    this.version += 1;
    for (const listener of this.#listeners) listener();
  }

  clear(): void {
    this.#files = [];
    this.version += 1;
    // Only the scope listeners are told, so a view has to make its list anew from that call alone.
    this.scopeVersion += 1;
    for (const listener of this.#scopeListeners) listener();
  }

  counts(): ProblemCounts {
    const count = (wanted: number): number =>
      this.#files.flatMap(({ diagnostics }) => diagnostics).filter(({ severity = 1 }) => severity === wanted).length;
    return { errors: count(1), warnings: count(2), infos: count(3), hints: count(4) };
  }

  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  onScopeChange(listener: () => void): () => void {
    this.#scopeListeners.add(listener);
    return () => void this.#scopeListeners.delete(listener);
  }

  *snapshotSteps(): Generator<unknown, ProblemSnapshot | undefined, void> {
    // Pauses before reading the version, so a set() made in between is already in the snapshot.
    yield;
    const { version } = this;
    // One version gives the same snapshot object each time; the view reuses its projection by that
    // identity.
    if (this.#snapshot?.version !== version) this.#snapshot = { version, files: this.#files, counts: this.counts() };
    return this.#snapshot;
  }
}

/** A problem at a line, counted from 1. */
export function problemAt(line: number, message: string, more: Partial<Problem> = {}): Problem {
  return { message, range: { start: { line: line - 1, character: 0 } }, ...more };
}
