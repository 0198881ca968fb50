import { failuresIn } from '#core/shared/lifecycle/settle-all.ts';

/** Something that must finish before its window may go, such as a plugin that still writes. */
export interface CloseGuard {
  readonly name: string;
  /** Tells the person why the window is busy; null when it is not. */
  readonly busyReason: () => string | null;
  readonly prepare: () => Promise<void>;
}

export interface CloseGuardReport {
  readonly name: string;
  readonly outcome: 'ready' | 'failed';
  readonly ms: number;
}

/** The close guards of one window. */
export class CloseGuards {
  readonly #guards = new Set<CloseGuard>();
  #lastPreparation: readonly CloseGuardReport[] = [];

  register(guard: CloseGuard): () => void {
    this.#guards.add(guard);
    return () => void this.#guards.delete(guard);
  }

  busyReasons(): string[] {
    return [...this.#guards].map((guard) => guard.busyReason()).filter((reason) => reason !== null);
  }

  /** The reports of the latest preparation; those of guards that still work are missing. */
  get lastPreparation(): readonly CloseGuardReport[] {
    return this.#lastPreparation;
  }

  async prepareToClose(): Promise<void> {
    this.#lastPreparation = [];
    const start = performance.now();
    const prepare = async (guard: CloseGuard): Promise<void> => {
      let outcome: CloseGuardReport['outcome'] = 'ready';
      try {
        await guard.prepare();
      } catch (error) {
        outcome = 'failed';
        throw error;
      } finally {
        const ms = Math.round(performance.now() - start);
        this.#lastPreparation = [...this.#lastPreparation, { name: guard.name, outcome, ms }];
      }
    };
    const failures = failuresIn(await Promise.allSettled([...this.#guards].map(prepare)));
    if (failures.length === 1) throw failures[0];
    if (failures.length > 1) throw new AggregateError(failures, 'several close guards failed');
  }
}

/** "plugins ready in 12 ms, tests failed in 40 ms" */
export function describeGuardReports(reports: readonly CloseGuardReport[]): string {
  return reports.map(({ name, outcome, ms }) => `${name} ${outcome} in ${ms} ms`).join(', ');
}
