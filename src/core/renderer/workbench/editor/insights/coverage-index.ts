import type { CoverageReport } from '#contracts/shared/developer/test/coverage-report.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';

export interface CoveredLine {
  readonly line: number;
  readonly status: 'covered' | 'uncovered';
}

const indexes = new WeakMap<readonly CoveredLine[], CoverageLineIndex>();

/** The lines of one file, strictly ascending. Finds a line without copying any. */
export class CoverageLineIndex {
  readonly lines: readonly CoveredLine[];
  #clipped: readonly CoveredLine[] | undefined;

  constructor(lines: readonly CoveredLine[]) {
    this.lines = Object.freeze(lines);
    indexes.set(lines, this);
  }

  countThrough(line: number): number {
    let [low, high] = [0, this.lines.length];
    while (low < high) {
      const middle = (low + high) >>> 1;
      if (this.lines[middle]!.line <= line) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  at(line: number): CoveredLine | undefined {
    const found = this.lines[this.countThrough(line) - 1];
    return found?.line === line ? found : undefined;
  }

  prefix(count: number): readonly CoveredLine[] {
    if (count === this.lines.length) return this.lines;
    if (this.#clipped?.length !== count) this.#clipped = Object.freeze(this.lines.slice(0, count));
    return this.#clipped;
  }
}

/** The index that a list of lines belongs to. */
export function retainedCoverageIndex(lines: readonly CoveredLine[]): CoverageLineIndex | undefined {
  return indexes.get(lines);
}

/** The key under which a report's file and a document meet. */
export function normalizedPath(path: string): string {
  return path.replaceAll('\\', '/');
}

/** Of two files with one key the first counts. */
export function* prepareCoverageIndexes(report: CoverageReport): Steps<ReadonlyMap<string, CoverageLineIndex>> {
  const files = new Map<string, CoverageLineIndex>();
  for (const file of report.files) {
    const lines: CoveredLine[] = [];
    for (const { line, hits } of file.lines) {
      lines.push(Object.freeze({ line, status: hits > 0 ? 'covered' : 'uncovered' }));
      yield;
    }
    const key = normalizedPath(file.path);
    if (!files.has(key)) files.set(key, new CoverageLineIndex(lines));
    yield;
  }
  return files;
}
