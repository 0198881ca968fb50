export type RunningWorkState = 'starting' | 'running' | 'paused' | 'stopping' | 'exited' | 'failed';

/** One program or job that runs for the person, or ran a while ago. */
export interface RunningWorkRow {
  /** Unique among the rows of its source. */
  readonly id: string;
  readonly label: string;
  /** What sort of work it is: "run", "task", "debug", "test", "profile". */
  readonly kind: string;
  readonly state: RunningWorkState;
  /** Milliseconds since the epoch. */
  readonly startedAt?: number | null | undefined;
  readonly endedAt?: number | null | undefined;
  readonly exitCode?: number | null | undefined;
  /** The addresses that it serves. */
  readonly urls: readonly string[];
  readonly canRestart: boolean;
  readonly canReveal: boolean;
  readonly stop?: (() => unknown) | undefined;
}

/** A feature's rows. Each action may answer a promise; its failure is told to the person. */
export interface RunningWorkSource {
  rows(): readonly RunningWorkRow[];
  restart?(id: string): unknown;
  /** Shows where the work writes, such as its terminal. */
  reveal?(id: string): unknown;
}

export interface RunningWorkEntry {
  /** Unique in the window. */
  readonly key: string;
  readonly row: RunningWorkRow;
  readonly source: RunningWorkSource;
}

export function hasEnded({ state }: RunningWorkRow): boolean {
  return state === 'exited' || state === 'failed';
}

/** The sources of the window's list of running work. It keeps no rows: it asks. */
export class RunningWork {
  readonly #sources = new Map<RunningWorkSource, number>();
  readonly #listeners = new Set<() => void>();
  #sequence = 0;

  /** Answers what removes the source again. */
  register(source: RunningWorkSource): () => void {
    this.#sources.set(source, ++this.#sequence);
    this.changed();
    return () => {
      if (this.#sources.delete(source)) this.changed();
    };
  }

  /** A source has other rows now. */
  changed(): void {
    for (const listener of this.#listeners) listener();
  }

  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** A source that fails costs its own rows only. */
  entries(): readonly RunningWorkEntry[] {
    return [...this.#sources].flatMap(([source, number]) => {
      try {
        return source.rows().map((row) => ({ key: `${number}:${row.id}`, row, source }));
      } catch (error) {
        console.error('[running] a source could not list its work:', error);
        return [];
      }
    });
  }
}
