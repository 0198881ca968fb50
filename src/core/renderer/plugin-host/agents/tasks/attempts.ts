/*
 * Holds the running attempts in memory, each under a minted handle with its own budget meter and
 * deadline timer. Admission freezes the budget, arms the timer and returns a frozen record; after
 * that the plugin charges its work through the handle. An attempt leaves by `release`, which
 * cancels the timer and drops the entry, and a revocation goes the same way but also posts an
 * event to the plugin. Admission and metering take the time from their caller, while the deadline
 * timer runs on the injected clock.
 */
import {
  freezeAgentTaskBudget,
  type AgentTaskAttemptRequest,
  type AgentTaskBudget,
  type AgentTaskMeterOperation,
} from '#contracts/plugin-api/agents/tasks/budgets.ts';
import {
  AgentTaskBudgetMeter,
  AgentTaskBudgetRefusedError,
  type AgentTaskBudgetRemaining,
} from '#contracts/plugin-api/agents/tasks/meter.ts';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import { refuseTaskIngress, type AgentTaskEvent } from './contract.ts';
import { AGENT_TASK_ATTEMPT_LIMITS as LIMITS } from './limits.ts';

export interface AgentTaskAttemptInput {
  readonly now: number;
  /** The plugin that makes the attempt. */
  readonly consumer: string;
  readonly taskKey: string;
  readonly attempt: string;
  readonly request: AgentTaskAttemptRequest;
  /** Null for work on a task that this window doesn't hold. */
  readonly taskId: string | null;
  readonly automated: boolean;
  /**
   * The directory revokes an automated attempt when the plugin's consent no longer has this
   * generation.
   */
  readonly consentGeneration: number;
}

export interface AgentTaskAttemptAdmission extends Omit<AgentTaskAttemptInput, 'now'> {
  /** What the plugin holds of it. */
  readonly handle: string;
  readonly issuedAt: number;
  /** Of an automated attempt: when the person's permission ends. */
  readonly expiresAt: number | null;
  readonly budget: AgentTaskBudget;
  readonly deadlineAt: number;
}

export interface AgentTaskMeterAnswer {
  readonly schemaVersion: 1;
  /**
   * Set only in the answer to a `reserve`; a later `debit` names it.
   */
  readonly reservation: string | null;
  readonly remaining: AgentTaskBudgetRemaining;
}

interface Live {
  readonly record: AgentTaskAttemptAdmission;
  readonly meter: AgentTaskBudgetMeter;
  readonly cancelDeadline: CancelTimer;
}

/** The attempts under way in a window, each with the budget that it was admitted with. */
export class AgentTaskAttemptAdmissions {
  readonly #clock: Clock;
  readonly #post: (consumer: string, event: AgentTaskEvent) => void;
  /**
   * Keyed by handle. A consumer has at most one entry for each task key, because `admit` revokes
   * the older one before it adds another.
   */
  readonly #live = new Map<string, Live>();

  constructor(clock: Clock, post: (consumer: string, event: AgentTaskEvent) => void) {
    this.#clock = clock;
    this.#post = post;
  }

  /**
   * Returns a fresh array, so callers can revoke entries while they walk it.
   */
  values(): AgentTaskAttemptAdmission[] {
    return [...this.#live.values()].map(({ record }) => record);
  }

  /**
   * Null also when the handle belongs to another plugin.
   */
  get(consumer: string, handle: string): AgentTaskAttemptAdmission | null {
    return this.#find(consumer, handle)?.record ?? null;
  }

  /** The same attempt again gets the same admission; another one for the task takes its place. */
  admit({ now, ...input }: AgentTaskAttemptInput): AgentTaskAttemptAdmission {
    const { consumer, taskKey, attempt, request, taskId } = input;
    const older = this.values().find((record) => record.consumer === consumer && record.taskKey === taskKey);
    if (older?.attempt === attempt) {
      // The requests are compared as JSON text, so the order of their fields counts too.
      const isSame = JSON.stringify(older.request) === JSON.stringify(request) && older.taskId === taskId;
      // A repeat keeps the first admission's deadline and consent generation; nothing is renewed.
      return isSame ? older : refuseTaskIngress('task_attempt_conflict');
    }
    // The attempt about to be replaced doesn't count against either limit. With a limit of 4 and 4
    // running, a replacement counts as 4 - 1 = 3 and passes, while an attempt for a new task
    // counts as 4 and is refused.
    const room = older ? 1 : 0;
    const own = this.values().filter((record) => record.consumer === consumer).length;
    if (own - room >= LIMITS.perConsumer || this.#live.size - room >= LIMITS.perWindow) {
      refuseTaskIngress('task_attempt_capacity_exceeded');
    }
    const { tier: costTier, maxCalls } = request.costCeiling;
    const frozen = freezeAgentTaskBudget(request.budget, { costTier, maxCalls });
    if (!frozen.ok) refuseTaskIngress(frozen.code);
    // Comes after the checks for capacity and budget, so a refused replacement leaves the older
    // attempt running.
    if (older) this.revoke(older, 'attempt_superseded');
    const { budget } = frozen;
    const meter = new AgentTaskBudgetMeter(budget, now);
    const record: AgentTaskAttemptAdmission = Object.freeze({
      ...input,
      handle: mintPluginRefHandle(),
      issuedAt: now,
      expiresAt: request.automation ? now + request.automation.ttlMs : null,
      budget,
      deadlineAt: meter.deadlineAt,
    });
    // Ends the attempt on time even if the plugin never meters again. The meter is expired first,
    // so it has stopped by the time the plugin is told.
    const cancelDeadline = this.#clock.after(budget.maxDurationMs, () => {
      meter.expire();
      this.revoke(record, 'deadline_exceeded');
    });
    this.#live.set(record.handle, { record, meter, cancelDeadline });
    return record;
  }

  /** An attempt that has spent its budget is over, and its plugin hears so before the refusal. */
  meter(consumer: string, handle: string, operation: AgentTaskMeterOperation, now: number): AgentTaskMeterAnswer {
    // A foreign handle gets the same code as one that doesn't exist, so the refusal doesn't reveal
    // other plugins' attempts.
    const { record, meter } = this.#find(consumer, handle) ?? refuseTaskIngress('agent_attempt_unknown');
    let reservation: string | null = null;
    try {
      if (operation.type === 'reserve') reservation = meter.reserve(operation, now);
      else if (operation.type === 'debit') meter.debit(operation, now);
      else meter.settle(operation);
    } catch (error) {
      // Any other error passes through unchanged and leaves the attempt live.
      if (!(error instanceof AgentTaskBudgetRefusedError)) throw error;
      // A refusal that hasn't stopped the meter costs only this operation, and the plugin can go
      // on with the same handle.
      if (meter.stopped !== null) {
        const isLate = meter.stopped === 'agent_budget_deadline_exceeded';
        this.revoke(record, isLate ? 'deadline_exceeded' : 'budget_exhausted');
      }
      refuseTaskIngress(error.code);
    }
    return { schemaVersion: 1, reservation, remaining: meter.remaining() };
  }

  /** Takes it back from the plugin, which is told. */
  revoke(record: AgentTaskAttemptAdmission, reason: string): void {
    // `release` answers true only for the call that removes the entry, so the plugin is told at
    // most once, even when a timer and a revocation both come for the same attempt.
    if (this.release(record)) {
      this.#post(record.consumer, { type: 'attempt-revoked', admission: record.handle, reason });
    }
  }

  revokeWhere(predicate: (record: AgentTaskAttemptAdmission) => boolean, reason: string): void {
    // The matches are collected before the first one is revoked, so removals don't disturb the
    // walk.
    for (const record of this.values().filter(predicate)) this.revoke(record, reason);
  }

  /** The plugin gives it back. */
  release({ handle }: AgentTaskAttemptAdmission): boolean {
    // Without the cancel, the timer would stay armed for an attempt that is gone. An unknown
    // handle cancels nothing and yields false.
    this.#live.get(handle)?.cancelDeadline();
    return this.#live.delete(handle);
  }

  /**
   * The check of ownership for both `get` and `meter`: a handle alone isn't enough, its consumer
   * must match too.
   */
  #find(consumer: string, handle: string): Live | undefined {
    const live = this.#live.get(handle);
    return live?.record.consumer === consumer ? live : undefined;
  }
}
