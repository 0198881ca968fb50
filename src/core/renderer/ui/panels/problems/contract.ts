/** One finding about a file, as language servers and tasks report it. */
export interface Problem {
  readonly message: string;
  /** 1 error, 2 warning, 3 info, 4 hint; anything else counts as an error. */
  readonly severity?: number | undefined;
  readonly code?: string | number | undefined;
  readonly source?: string | undefined;
  /** Lines and characters count from 0. */
  readonly range: { readonly start: { readonly line: number; readonly character: number } };
}

export interface ProblemFile {
  readonly filePath: string;
  readonly diagnostics: readonly Problem[];
}

export interface ProblemCounts {
  readonly errors: number;
  readonly warnings: number;
  readonly infos?: number;
  readonly hints?: number;
}

export interface ProblemSnapshot {
  /** The revision of the store that it shows. */
  readonly version: number;
  /** Ordered by path, and the findings of a file by position. */
  readonly files: readonly ProblemFile[];
  readonly counts: ProblemCounts;
}

/** Where the window keeps the problems it knows of. */
export interface ProblemStore {
  /** Changes when the whole store is emptied for another project. */
  readonly scopeVersion: number;
  readonly version: number;
  counts(): ProblemCounts;
  onChange(listener: () => void): () => void;
  onScopeChange(listener: () => void): () => void;
  /** Undefined when the scope changed on the way. The snapshot stays the same object until the store changes. */
  snapshotSteps(): Generator<unknown, ProblemSnapshot | undefined, void>;
}

export interface ProblemsPorts {
  /** A path as a person knows it. */
  displayPath(filePath: string): string;
  /** Shows the place of a problem in an editor. */
  open(filePath: string, problem: Problem): void;
  /** Explains a problem, or fixes it. */
  readonly diagnosticAssistant?: ((filePath: string, problem: Problem, fix: boolean) => void) | undefined;
  readonly diagnosticAssistantAvailable?: ((fix: boolean) => boolean) | undefined;
}

const NO_COUNTS: ProblemCounts = { errors: 0, warnings: 0, infos: 0, hints: 0 };
const EMPTY_SNAPSHOT: ProblemSnapshot = { version: 0, files: [], counts: NO_COUNTS };
const ignore = (): void => undefined;

/** The store of a window in which nothing finds problems. */
export const NO_PROBLEMS: ProblemStore = {
  scopeVersion: 0,
  version: 0,
  counts: () => NO_COUNTS,
  onChange: () => ignore,
  onScopeChange: () => ignore,
  *snapshotSteps() {
    yield;
    return EMPTY_SNAPSHOT;
  },
};
