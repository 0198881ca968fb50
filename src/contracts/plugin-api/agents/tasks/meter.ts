/** Counts what an attempt uses against its frozen budget. Time comes from the caller. */
import type {
  AgentTaskBudget,
  AgentTaskBudgetCallKind,
  AgentTaskDebit,
  AgentTaskReserve,
  AgentTaskSettle,
} from './budgets.ts';

export type AgentTaskBudgetRefusalCode =
  | 'agent_budget_deadline_exceeded'
  | 'agent_budget_calls_exceeded'
  | 'agent_budget_input_exceeded'
  | 'agent_budget_output_exceeded'
  | 'agent_budget_events_exceeded'
  | 'agent_budget_tokens_exceeded'
  | 'agent_budget_cost_exceeded'
  | 'agent_budget_cost_required'
  | 'agent_budget_reservation_unknown';

export class AgentTaskBudgetRefusedError extends Error {
  override readonly name = 'AgentTaskBudgetRefusedError';
  readonly code: AgentTaskBudgetRefusalCode;

  constructor(code: AgentTaskBudgetRefusalCode) {
    super(code);
    this.code = code;
  }
}

export interface AgentTaskBudgetRemaining {
  readonly modelCalls: number;
  readonly contributionCalls: number;
  readonly effectCalls: number;
  readonly queuedEvents: number;
  readonly inputBytes: number;
  readonly outputBytes: number;
  readonly tokens: number;
  /** Null without a ceiling on money. */
  readonly minorUnits: number | null;
}

interface Reservation {
  readonly maxOutputBytes: number;
  outputBytes: number;
}

/**
 * A call is paid for before it is made: what it may use is reserved, what comes back is debited, and the rest is free
 * again once it has settled. A refused reservation leaves the attempt as it was. Use beyond the budget stops the meter
 * for good, since it can't be taken back.
 */
export class AgentTaskBudgetMeter {
  readonly deadlineAt: number;
  readonly #budget: AgentTaskBudget;
  readonly #open = new Map<string, Reservation>();
  readonly #calls: Record<AgentTaskBudgetCallKind, number> = { model: 0, contribution: 0, effect: 0 };
  #made = 0;
  #inputBytes = 0;
  /** Received, and still reserved. */
  #outputBytes = 0;
  #events = 0;
  #tokens = 0;
  #minorUnits = 0;
  #stopped: AgentTaskBudgetRefusalCode | null = null;

  constructor(budget: AgentTaskBudget, startedAt: number) {
    this.#budget = budget;
    this.deadlineAt = startedAt + budget.maxDurationMs;
  }

  /** Null while it runs. */
  get stopped(): AgentTaskBudgetRefusalCode | null {
    return this.#stopped;
  }

  /** The id by which the call debits and settles. */
  reserve({ call, inputBytes, maxOutputBytes, maxMinorUnits }: AgentTaskReserve, now: number): string {
    this.#assertRunning(now);
    const left = this.remaining();
    if (left[`${call}Calls`] < 1) throw new AgentTaskBudgetRefusedError('agent_budget_calls_exceeded');
    if (left.tokens < 1) throw new AgentTaskBudgetRefusedError('agent_budget_tokens_exceeded');
    if (left.inputBytes < inputBytes) throw new AgentTaskBudgetRefusedError('agent_budget_input_exceeded');
    if (left.outputBytes < maxOutputBytes) throw new AgentTaskBudgetRefusedError('agent_budget_output_exceeded');
    if (left.minorUnits !== null && call === 'model' && maxMinorUnits === undefined) {
      throw new AgentTaskBudgetRefusedError('agent_budget_cost_required');
    }
    if (left.minorUnits !== null && left.minorUnits < (maxMinorUnits ?? 0)) {
      throw new AgentTaskBudgetRefusedError('agent_budget_cost_exceeded');
    }
    this.#calls[call] += 1;
    this.#inputBytes += inputBytes;
    this.#outputBytes += maxOutputBytes;
    // Nobody tells what the call really cost, so the most that it may cost stays spent.
    this.#minorUnits += maxMinorUnits ?? 0;
    this.#made += 1;
    const id = `reservation-${this.#made}`;
    this.#open.set(id, { maxOutputBytes, outputBytes: 0 });
    return id;
  }

  debit({ reservation: id, outputBytes, events }: AgentTaskDebit, now: number): void {
    this.#assertRunning(now);
    const reservation = this.#reservation(id);
    reservation.outputBytes += outputBytes;
    this.#events += events;
    if (reservation.outputBytes > reservation.maxOutputBytes) this.#stop('agent_budget_output_exceeded');
    if (this.#events > this.#budget.maxQueuedEvents) this.#stop('agent_budget_events_exceeded');
  }

  settle({ reservation: id, providerTokens = 0 }: AgentTaskSettle): void {
    if (this.#stopped) throw new AgentTaskBudgetRefusedError(this.#stopped);
    const { maxOutputBytes, outputBytes } = this.#reservation(id);
    this.#open.delete(id);
    this.#outputBytes -= maxOutputBytes - outputBytes;
    this.#tokens += providerTokens;
    if (this.#tokens > this.#budget.maxTokens) this.#stop('agent_budget_tokens_exceeded');
  }

  /** What can still be reserved. */
  remaining(): AgentTaskBudgetRemaining {
    const budget = this.#budget;
    return {
      modelCalls: budget.maxModelCalls - this.#calls.model,
      contributionCalls: budget.maxContributionCalls - this.#calls.contribution,
      effectCalls: budget.maxEffectCalls - this.#calls.effect,
      queuedEvents: Math.max(0, budget.maxQueuedEvents - this.#events),
      inputBytes: budget.maxInputBytes - this.#inputBytes,
      outputBytes: budget.maxOutputBytes - this.#outputBytes,
      tokens: Math.max(0, budget.maxTokens - this.#tokens),
      minorUnits: budget.monetary && budget.monetary.maxMinorUnits - this.#minorUnits,
    };
  }

  /** The attempt's time is up. */
  expire(): void {
    this.#stopped ??= 'agent_budget_deadline_exceeded';
  }

  #assertRunning(now: number): void {
    if (now >= this.deadlineAt) this.expire();
    if (this.#stopped) throw new AgentTaskBudgetRefusedError(this.#stopped);
  }

  #reservation(id: string): Reservation {
    const reservation = this.#open.get(id);
    if (!reservation) throw new AgentTaskBudgetRefusedError('agent_budget_reservation_unknown');
    return reservation;
  }

  #stop(code: AgentTaskBudgetRefusalCode): never {
    this.#stopped = code;
    throw new AgentTaskBudgetRefusedError(code);
  }
}
