/** What every window passes through on its way to a restored session, in this order. */
const ORDER = ['settings', 'workbench', 'session'] as const;

export type StartupStage = (typeof ORDER)[number];

export interface StartupMetricsOptions {
  /** Milliseconds that never go back. */
  readonly clock?: () => number;
  /** Leaves a named mark on the page's timeline. */
  readonly mark?: (name: string) => void;
  readonly report?: (line: string) => void;
}

/** Tells once per page how long each stage of the window's start took. */
export class StartupMetrics {
  readonly #clock: () => number;
  readonly #mark: (name: string) => void;
  readonly #report: (line: string) => void;
  readonly #start: number;
  readonly #stages = new Map<StartupStage, number>();
  #reported = false;

  constructor(options: StartupMetricsOptions = {}) {
    this.#clock = options.clock ?? (() => performance.now());
    this.#mark = options.mark ?? ((name) => void performance.mark(name));
    this.#report = options.report ?? ((line) => console.info(line));
    this.#start = this.#clock();
    this.#leaveMark('bootstrap');
  }

  /** The first time counts: a retried session restore does not move its stage. */
  reach(stage: StartupStage): void {
    if (this.#stages.has(stage)) return;
    this.#stages.set(stage, Math.round(this.#clock() - this.#start));
    this.#leaveMark(stage);
    if (ORDER.every((expected) => this.#stages.has(expected))) this.report();
  }

  /** Prints what was reached so far; for a start in which some stage can't happen. */
  report(): void {
    if (this.#reported) return;
    this.#reported = true;
    const parts = ORDER.filter((stage) => this.#stages.has(stage)).map(
      (stage) => `${stage} ${this.#stages.get(stage)}ms`,
    );
    if (parts.length > 0) this.#report(`[startup] ${parts.join(' · ')}`);
  }

  snapshot(): Record<string, number> {
    return Object.fromEntries(this.#stages);
  }

  #leaveMark(stage: string): void {
    try {
      this.#mark(`vorn:${stage}`);
    } catch {
      // The timeline is a convenience; the start goes on without its mark.
    }
  }
}
