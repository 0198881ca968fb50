import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import type { AgentTaskRecord } from './contract.ts';

/** How something that the workbench handed over has ended. `staged`: how much of it the plugin took. */
export type AgentTaskFilingOutcome =
  | { readonly ok: true; readonly staged: number }
  | { readonly ok: false; readonly code: string };

interface Filing {
  readonly id: string;
  readonly taskId: string;
  readonly consumer: string;
  readonly settle: (outcome: AgentTaskFilingOutcome) => void;
  readonly stopTimer: CancelTimer;
}

/** What the workbench has handed to a plugin, and the plugin has not taken yet. Each ends once. */
export class AgentTaskFilings {
  readonly #clock: Clock;
  readonly #pending = new Map<string, Filing>();
  #sequence = 0;

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  get size(): number {
    return this.#pending.size;
  }

  /** `expired` runs when nobody has taken it in time, and has to settle it. */
  open(rowId: string, task: AgentTaskRecord, ttlMs: number, expired: () => void) {
    const { promise, resolve } = Promise.withResolvers<AgentTaskFilingOutcome>();
    const id = `${rowId}-${++this.#sequence}`;
    const stopTimer = this.#clock.after(ttlMs, expired);
    this.#pending.set(id, { id, taskId: task.id, consumer: task.consumer, settle: resolve, stopTimer });
    return { id, outcome: promise };
  }

  isFor(id: string, consumer: string, taskId: string): boolean {
    const filing = this.#pending.get(id);
    return filing?.consumer === consumer && filing.taskId === taskId;
  }

  hasTask(taskId: string): boolean {
    return this.#pending.values().some((filing) => filing.taskId === taskId);
  }

  settle(id: string, outcome: AgentTaskFilingOutcome): void {
    const filing = this.#pending.get(id);
    if (!filing) return;
    this.#pending.delete(id);
    filing.stopTimer();
    filing.settle(outcome);
  }

  settleTask(taskId: string, code: string): void {
    for (const filing of this.#pending.values())
      if (filing.taskId === taskId) this.settle(filing.id, { ok: false, code });
  }
}
