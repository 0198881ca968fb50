/*
 * Takes an event from outside through a fixed order of steps: check it and its plan, mark it as
 * pending, win the election, inspect the targets, apply the plan, commit what came of it. Consent
 * is read before the inspection and again before the apply, and budget and lease are settled just
 * ahead of the write. The owners' stores are shared with other processes, so calls on their locks
 * are retried for a while. Outcomes are recorded under the election's lock, together with clearing
 * the mark; where that fails, the run answers `standby`.
 */
import type { PluginConfigTargetInspection } from '#contracts/plugin-api/configuration/inspection.ts';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import type { AutomationApplyAnswer } from '../../services/authority/config-authority.ts';
import type { ConfigAutomationAuditEntry } from './audit.ts';
import type { ConfigAutomationRunOutcome } from './consent.ts';
import type { ConfigAutomationLeader } from './election.ts';
import type { ConfigAutomationPendingToken } from './pending.ts';
import {
  admitConfigAutomationEvent,
  type ConfigAutomationEvent,
  type ConfigAutomationRunOwners,
  type ConfigAutomationRunPlan,
  inspectReason,
  planScope,
  validInspection,
  validPlan,
} from './plan.ts';

/**
 * The key joins installation, automation and the reason, or the outcome where there is no reason:
 * `i/connect/applied`, but `i/connect/existing` for an unchanged run.
 */
export interface ConfigAutomationNotice {
  /** Two notices with the same say the same. */
  readonly key: string;
  readonly automationId: string;
  readonly outcome: ConfigAutomationRunOutcome;
  readonly reason?: string;
}

/** What a plugin may do with its targets, for an automation that nobody watches. */
export interface ConfigAutomationSemanticPort {
  inspect(localIds: readonly string[]): Promise<PluginConfigTargetInspection>;
  apply(plan: ConfigAutomationRunPlan, idempotencyKey: string): Promise<AutomationApplyAnswer>;
}

export interface ConfigAutomationAuditPort {
  /** Whether the entry was recorded. */
  commit(entry: ConfigAutomationAuditEntry): boolean;
}

export interface ConfigAutomationNoticePort {
  show(notice: ConfigAutomationNotice): void;
}

export interface PluginConfigAutomationRunnerPorts {
  readonly resolveCurrent: (event: ConfigAutomationEvent) => ConfigAutomationRunPlan | null;
  readonly semantic: ConfigAutomationSemanticPort;
  readonly audit: ConfigAutomationAuditPort;
  readonly notify: ConfigAutomationNoticePort;
  readonly clock?: (() => number) | undefined;
  /** Waits before it asks another process's lock again. */
  readonly pause: (milliseconds: number) => Promise<void>;
}

/**
 * `standby` says that the lease was not won or that the outcome could not be committed, so entries
 * may have been written by then. `coalesced` leaves a newer mark behind for the event.
 */
export type ConfigAutomationRunResult =
  | { readonly state: 'unavailable' | 'coalesced' | 'standby' }
  | { readonly state: 'ignored'; readonly consent: string }
  | { readonly state: 'blocked'; readonly reason: string }
  | { readonly state: 'completed'; readonly outcome: 'applied' | 'unchanged' };

interface Run {
  readonly leader: ConfigAutomationLeader;
  readonly pending: ConfigAutomationPendingToken;
  readonly plan: ConfigAutomationRunPlan;
  readonly event: ConfigAutomationEvent;
}

const UNAVAILABLE = Object.freeze({ state: 'unavailable' } as const);
const COALESCED = Object.freeze({ state: 'coalesced' } as const);
const STANDBY = Object.freeze({ state: 'standby' } as const);

/** A run of another process takes about a second, and holds the lock itself for milliseconds. */
const ATTEMPTS = 20;
/**
 * Twenty attempts have 19 pauses between them, so a caller waits about 1.9 seconds before it gives
 * up.
 */
const RETRY_MS = 100;

/**
 * Carries out one automation at a time for each of its scopes: it adds the plugin's entry where there is none. What
 * came of it is recorded only while this process holds the lease.
 */
export class PluginConfigAutomationRunner {
  readonly #owners: ConfigAutomationRunOwners;
  readonly #ports: PluginConfigAutomationRunnerPorts;
  readonly #flights = new Map<string, Promise<ConfigAutomationRunResult>>();

  constructor(owners: ConfigAutomationRunOwners, ports: PluginConfigAutomationRunnerPorts) {
    this.#owners = owners;
    this.#ports = ports;
  }

  async handle(value: unknown): Promise<ConfigAutomationRunResult> {
    const event = admitConfigAutomationEvent(value);
    const plan = event && this.#resolve(event);
    if (!event || !validPlan(plan, event)) return UNAVAILABLE;
    const { installationId, automationId } = plan.subject;
    // The mark comes before the check for a running flight. A coalesced event thereby leaves a
    // newer mark, which the flight's older token doesn't clear, and so isn't lost.
    const mark = await this.#retry(() => {
      const marked = this.#owners.pending.mark(installationId, automationId);
      return marked.state === 'pending' ? marked.token : null;
    });
    if (!mark) return UNAVAILABLE;
    const scope = planScope(plan);
    if (this.#flights.has(scope)) return COALESCED;
    // No await may come between the check above and `set`, or two events of one scope could both
    // start a run.
    const flight = this.#run(event, plan, mark);
    this.#flights.set(scope, flight);
    try {
      return await flight;
    } finally {
      if (this.#flights.get(scope) === flight) this.#flights.delete(scope);
    }
  }

  #resolve(event: ConfigAutomationEvent): ConfigAutomationRunPlan | null {
    try {
      return this.#ports.resolveCurrent(event);
    } catch {
      return null;
    }
  }

  async #run(
    event: ConfigAutomationEvent,
    plan: ConfigAutomationRunPlan,
    pending: ConfigAutomationPendingToken,
  ): Promise<ConfigAutomationRunResult> {
    const { election } = this.#owners;
    const leader = await this.#retry(() => election.acquire());
    if (!leader) return STANDBY;
    try {
      return await this.#carryOut({ leader, pending, plan, event });
    } finally {
      // The next process has another project to look after.
      await this.#retry(() => {
        // A failed release alone doesn't tell a busy lock from a lost lease. The empty commit
        // does: `not-leader` means there is nothing left to release, while other refusals are
        // worth another attempt.
        const held = election.commitIfOwned(leader, () => true);
        return election.release(leader) || (!held.ok && held.reason === 'not-leader');
      });
    }
  }

  async #carryOut(run: Run): Promise<ConfigAutomationRunResult> {
    const { plan, leader } = run;
    const { budget, consent, election } = this.#owners;
    const { semantic, clock = Date.now } = this.#ports;
    const { subject, requests } = plan;
    const { state } = consent.inspect(subject);
    if (state !== 'on') return this.#ignore(run, state);
    const localIds = requests.map(({ localId }) => localId);
    const inspection = await semantic.inspect(localIds).catch(() => null);
    if (!inspection || !validInspection(plan, inspection)) return this.#block(run, 'unavailable');
    const reason = inspectReason(inspection);
    // Entries that are there already count as success, and the run ends before it draws on the
    // budget.
    if (reason === 'existing') return this.#finish(run, 'unchanged', reason);
    if (reason) return this.#block(run, reason);
    // The person may have decided otherwise while the files were read.
    const now = consent.inspect(subject).state;
    if (now !== 'on') return this.#ignore(run, now);
    // The size is compared first, so a plan with too many targets takes nothing from the budget.
    const isWithinBudget =
      requests.length <= budget.policy.targetsPerRun &&
      budget.take(subject.installationId, subject.automationId, clock());
    if (!isWithinBudget) return this.#block(run, 'budget');
    // Reading the files may have outlasted the lease, so it is renewed right before the write;
    // without it another process could be writing at the same time.
    if (!(await this.#retry(() => election.renew(leader)))) return STANDBY;
    // The key is minted once per run, and a rejected call becomes the code `unavailable`, so that
    // it is recorded as a failure rather than escaping.
    const answer = await semantic
      .apply(plan, mintPluginRefHandle())
      .catch(() => ({ ok: false, code: 'unavailable' }) as const);
    if (!answer.ok) return this.#block(run, answer.code);
    const { outcome, targets } = answer.result;
    if (outcome === 'partial') return this.#finish(run, 'partial');
    // The answer's own outcome may say `applied` where no target was changed, so the targets
    // decide: `unchanged` twice gives `unchanged`, `unchanged` and `applied` give `applied`.
    return this.#finish(run, targets.every((target) => target.state === 'unchanged') ? 'unchanged' : 'applied');
  }

  async #ignore({ leader, pending }: Run, consent: string): Promise<ConfigAutomationRunResult> {
    // Ignoring leaves no audit entry or notice; it just clears the mark. A token that a newer mark
    // has overtaken still counts as cleared, as only `unavailable` is a failure.
    const isCleared = await this.#committed(leader, () => this.#owners.pending.acknowledge(pending) !== 'unavailable');
    return isCleared ? Object.freeze({ state: 'ignored', consent }) : STANDBY;
  }

  async #block(run: Run, reason: string): Promise<ConfigAutomationRunResult> {
    return (await this.#commit(run, 'failed', reason)) ? Object.freeze({ state: 'blocked', reason }) : STANDBY;
  }

  async #finish(
    run: Run,
    outcome: Exclude<ConfigAutomationRunOutcome, 'failed'>,
    reason?: string,
  ): Promise<ConfigAutomationRunResult> {
    if (!(await this.#commit(run, outcome, reason))) return STANDBY;
    if (outcome === 'partial') return Object.freeze({ state: 'blocked', reason: 'partial' });
    return Object.freeze({ state: 'completed', outcome });
  }

  #commit(run: Run, outcome: ConfigAutomationRunOutcome, reason?: string): Promise<boolean> {
    const { leader, pending, plan, event } = run;
    const { installationId, automationId } = plan.subject;
    const { audit, notify } = this.#ports;
    const why = reason === undefined ? {} : { reason };
    return this.#committed(leader, () => {
      let isAudited = false;
      let isAcknowledged = false;
      try {
        // The audit entry is written only once the consent store has taken the outcome, and it
        // carries the lease's epoch, which tells apart runs of successive leaders.
        isAudited =
          this.#owners.consent.recordOutcome(plan.subject, outcome) &&
          audit.commit({
            installationId,
            automationId,
            sourceGeneration: event.sourceGeneration,
            fencingEpoch: leader.fencingEpoch,
            outcome,
            ...why,
          });
        isAcknowledged = this.#owners.pending.acknowledge(pending) !== 'unavailable';
      } catch {
        // What was reached stands; the mark stays for a later run.
      }
      if (isAudited) {
        try {
          notify.show(
            Object.freeze({
              key: `${installationId}/${automationId}/${reason ?? outcome}`,
              automationId,
              outcome,
              ...why,
            }),
          );
        } catch {
          // The outcome is recorded all the same.
        }
      }
      return isAudited && isAcknowledged;
    });
  }

  /** Under the election's lock, which another process may hold for a moment. */
  async #committed(leader: ConfigAutomationLeader, step: () => boolean): Promise<boolean> {
    // The step records and notifies, so it must not run twice. Once it has run, or the lease is
    // lost, the answer is final; other refusals are tried again.
    let hasRun = false;
    const answer = await this.#retry(() => {
      const commit = this.#owners.election.commitIfOwned(leader, () => {
        hasRun = true;
        return step();
      });
      return commit.ok || hasRun || commit.reason === 'not-leader' ? commit : null;
    });
    return answer?.ok === true && answer.value;
  }

  async #retry<Answer>(attempt: () => Answer): Promise<Answer> {
    for (let left = ATTEMPTS; ; left -= 1) {
      const answer = attempt();
      // Any falsy answer is tried again, and the last one is handed back, so callers must treat
      // null and false as given up.
      if (answer || left <= 1) return answer;
      await this.#ports.pause(RETRY_MS);
    }
  }
}
