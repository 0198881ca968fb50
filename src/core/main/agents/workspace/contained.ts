/** Leases whose work is done in a sandbox: they take over the states of an attempt that has a copy of its own. */
import { hash } from 'node:crypto';
import { rm } from 'node:fs/promises';
import type {
  LeaseAnswer,
  LeaseFailure,
  LeaseRecoveryAction,
  LeaseState,
  LeaseView,
} from '#contracts/shared/ai-tasks/leases.ts';
import { askVisibleReview, containedReviewOf, type VisibleReviewPrompt } from '../containment/review/change-review.ts';
import type {
  ContainedAgentView,
  ContainedAnswer,
  ContainedAttemptState,
  ContainedRoute,
  ContainedRunOptions,
  ContainedRunOutput,
  ContainedRuntime,
} from '../containment/route/contract.ts';
import { INVALID_LEASE, leaseFailure, leaseSuccess, wrongState } from './answers.ts';
import type { LeaseRecord } from './contract.ts';
import type { LeaseCore } from './core.ts';
import { transitionPath } from './states.ts';

/**
 * A state without an entry closes the lease, as `syncFromView` falls back to "closed"; "applied"
 * is such a state. A new attempt state that should keep its lease open therefore needs an entry
 * here.
 */
const LEASE_STATES: Partial<Record<ContainedAttemptState, LeaseState>> = {
  admitted: 'ready',
  running: 'running',
  'awaiting-review': 'awaiting-review',
  verifying: 'awaiting-review',
  'scan-refused': 'awaiting-review',
  applying: 'applying',
  'recovery-required': 'recovery-required',
};

const UNAVAILABLE = 'agent_native_containment_unavailable';
const NO_MACHINE_ROUTE = leaseFailure(UNAVAILABLE, 'no contained route on this machine');
/**
 * Answers for a record whose attempt can't be reached, be it for want of a route or of an attempt
 * id.
 */
const NO_ROUTE = leaseFailure(UNAVAILABLE, 'no route');

export type ContainedRunAnswer =
  | { readonly ok: true; readonly value: LeaseView; readonly output?: ContainedRunOutput }
  | LeaseFailure;

export interface ContainedLeasePorts {
  /** Null on a machine that runs nothing in a sandbox. */
  readonly route: () => Promise<ContainedRoute | null>;
  /**
   * Called before a program starts, before an apply changes the project and before any recovery
   * action.
   */
  readonly onDispatchedEffect: (pluginId: string) => unknown;
}

/**
 * Derived from the lease id alone, so a repeated admission names the same attempt. The result has
 * 27 characters: "ws-" and 24 hex digits.
 */
export function containedAttemptIdOf(leaseId: string): string {
  return `ws-${hash('sha256', leaseId, 'hex').slice(0, 24)}`;
}

/** What takes a record runs in its lease's order, and expects the backend "contained". */
export class ContainedLeases {
  readonly #core: LeaseCore;
  readonly #ports: ContainedLeasePorts;

  constructor(core: LeaseCore, ports: ContainedLeasePorts) {
    this.#core = core;
    this.#ports = ports;
  }

  /** Gives a fresh lease over to a sandbox, for good. For host code that has proven whose lease it is. */
  async admit(leaseId: string, runtime: ContainedRuntime): Promise<LeaseAnswer<LeaseView>> {
    await this.#core.load();
    return await this.#core.serial(leaseId, async (record) => {
      const { mode, backend, state, writes, taskId, originRoot, baseCommit, readScope, changePolicy } = record;
      if (mode === 'direct') {
        return leaseFailure('workspace_mode_not_enforceable', 'a headless native run never binds the live root');
      }
      // Only an untouched lease can move. The sandbox gets the origin and the base commit but not
      // the lease's copy, so earlier writes would be lost when that copy is released.
      if (backend !== 'host' || state !== 'ready' || writes > 0) return wrongState(state);
      const route = await this.#ports.route();
      if (!route) return NO_MACHINE_ROUTE;
      const attemptId = containedAttemptIdOf(leaseId);
      const work = { attemptId, taskId, mode, originRoot, baseCommit, readScope, changePolicy, runtime };
      const answer = await route.admit(work);
      if (!answer.ok) return leaseFailure(answer.code, answer.detail);
      // The record lets go of the copy before the copy is removed. Cut short in between, this
      // leaves a spare copy on disk and not a record that points to a missing one. The release
      // below needs the old record, which still has its generation id.
      const bound = { backend: 'contained', containedAttemptId: attemptId, generationId: null } as const;
      const contained = await this.#core.write(record, bound);
      // Nobody needs the lease's own copy now. The next start finds what can't be removed.
      await this.#core.snapshots.release(record);
      await rm(this.#core.records.fileOf(leaseId, '.snapshot'), { force: true });
      return leaseSuccess(await this.#core.view(contained));
    });
  }

  /**
   * The program's output is handed out past the serial section, because the answer of that section
   * carries only the view.
   */
  async run(leaseId: string, options: ContainedRunOptions = {}): Promise<ContainedRunAnswer> {
    await this.#core.load();
    let output: ContainedRunOutput | undefined;
    const mapped = await this.#core.serial(leaseId, async (record) => {
      const { backend, containedAttemptId, state, owner } = record;
      if (backend !== 'contained' || containedAttemptId === undefined) {
        return leaseFailure(INVALID_LEASE, 'no contained lease');
      }
      const route = await this.#ports.route();
      if (!route) return NO_MACHINE_ROUTE;
      // Written before the launch, so a host that stops during the run finds the lease as running.
      // In any other state the record stays as it is and the route decides.
      const running = state === 'ready' ? await this.#core.write(record, { state: 'running' }) : record;
      const answer = await route.run(containedAttemptId, {
        ...options,
        // Stands after the spread because it replaces the caller's own hook, which it then calls
        // itself. The effect is reported first; if either throws, the rejection reaches the route
        // before the spawn.
        beforeSpawn: async () => {
          await this.#ports.onDispatchedEffect(owner.pluginId);
          await options.beforeSpawn?.();
        },
      });
      if (answer.ok) output = answer.output;
      return await this.#containedAnswer(running, answer);
    });
    return mapped.ok && output ? Object.freeze({ ...mapped, output }) : mapped;
  }

  /**
   * Null when the record has no attempt or the machine has no route. Callers treat that as nothing
   * to inspect or discard, or answer `NO_ROUTE`.
   */
  async #attempt({ containedAttemptId }: LeaseRecord): Promise<{ route: ContainedRoute; attemptId: string } | null> {
    const route = containedAttemptId === undefined ? null : await this.#ports.route();
    return route && { route, attemptId: containedAttemptId! };
  }

  async review(record: LeaseRecord): Promise<LeaseView['review']> {
    const attempt = await this.#attempt(record);
    const view = await attempt?.route.inspect(attempt.attemptId);
    return view?.review ? containedReviewOf(view.review) : null;
  }

  /** Takes over the state of the attempt. */
  async sync(record: LeaseRecord): Promise<LeaseRecord> {
    const attempt = await this.#attempt(record);
    const view = await attempt?.route.inspect(attempt.attemptId);
    // Without a route or a known attempt the record stays as it was, so a missing sandbox doesn't
    // close the lease.
    return view ? await this.syncFromView(record, view) : record;
  }

  async syncFromView(record: LeaseRecord, view: ContainedAgentView): Promise<LeaseRecord> {
    let current = record;
    // The lease may not be able to jump straight to the attempt's state, so each state on the path
    // is written in turn.
    for (const state of transitionPath(record.state, LEASE_STATES[view.state] ?? 'closed')) {
      current = await this.#core.write(current, { state });
    }
    const { code, rejected, recovery } = view;
    const detail = view.detail ?? '';
    // `apply` is marked as applied only once the attempt says so. `LeaseApplies.apply` relies on
    // that mark to answer a repeated key without applying twice.
    const patch = {
      outcome: code === null ? null : { code, detail },
      apply:
        current.apply && view.state === 'applied' ? { ...current.apply, outcome: 'applied' as const } : current.apply,
      rejected: rejected && { code: rejected.code, detail, items: rejected.items, count: rejected.count },
      recovery: recovery && { statuses: [], allowed: recovery },
    };
    const { outcome, apply, rejected: known, recovery: offered } = current;
    // Saves a write when nothing is new. Both sides are compared as JSON text, so their fields
    // must be listed in the same order; with another order each sync would write again.
    const isKnown = JSON.stringify(patch) === JSON.stringify({ outcome, apply, rejected: known, recovery: offered });
    return isKnown ? current : await this.#core.write(current, patch);
  }

  async #containedAnswer(record: LeaseRecord, answer: ContainedAnswer): Promise<LeaseAnswer<LeaseView>> {
    // The attempt's state is taken over even when the answer is a failure, so that the lease shows
    // what the failure left behind.
    const current = answer.view ? await this.syncFromView(record, answer.view) : record;
    return answer.ok ? leaseSuccess(await this.#core.view(current)) : leaseFailure(answer.code, answer.detail);
  }

  /**
   * Compares the digest, asks the person, records the key and only then lets the route change the
   * project. A refusal before the write leaves the record alone.
   */
  async applyContained(
    record: LeaseRecord,
    key: string,
    reviewedDigest: unknown,
    prompt: VisibleReviewPrompt | null,
  ): Promise<LeaseAnswer<LeaseView>> {
    const attempt = await this.#attempt(record);
    if (!attempt) return NO_ROUTE;
    if (typeof reviewedDigest !== 'string') return leaseFailure('workspace_review_stale', 'no reviewed digest');
    const { route, attemptId } = attempt;
    // The lease's own view is cut after so many changes, and any of them may need a look.
    const review = (await route.inspect(attemptId))?.review;
    if (review && review.changeSetDigest !== reviewedDigest) {
      return leaseFailure('workspace_review_stale', 'the lease is not at the reviewed change set');
    }
    const refusal = await askVisibleReview(record, review?.entries ?? [], reviewedDigest, prompt);
    if (refusal) return leaseFailure(refusal.code, refusal.detail);
    // The key has to be on record first, since `syncFromView` can only mark an apply that is
    // there. The state isn't set here; it follows from the attempt's answer.
    const applying = await this.#core.write(record, {
      apply: { key, reviewedDigest, revision: record.revision, outcome: null },
      intent: { operation: 'apply', key },
    });
    const beforeMutation = (): unknown => this.#ports.onDispatchedEffect(record.owner.pluginId);
    const apply = () => route.apply(attemptId, { key, reviewedDigest, beforeMutation });
    const answer = await this.#core.changeProject(apply);
    // The entries were read before the apply, and they are told only if it succeeded.
    if (answer.ok) this.#core.tellMoves(record.originRoot, review?.entries);
    return await this.#containedAnswer(applying, answer);
  }

  /** Gives up the attempt, not yet the lease. Null when that may follow. */
  async discard(record: LeaseRecord): Promise<LeaseFailure | null> {
    const attempt = await this.#attempt(record);
    const answer = await attempt?.route.discard(attempt.attemptId);
    // With no attempt to reach there is nothing to give up, so the lease may end. A refusal is
    // passed on after the attempt's state has been taken over.
    if (!answer || answer.ok) return null;
    const mapped = await this.#containedAnswer(record, answer);
    return mapped.ok ? null : mapped;
  }

  async resolveRecovery(record: LeaseRecord, action: LeaseRecoveryAction): Promise<LeaseAnswer<LeaseView>> {
    const attempt = await this.#attempt(record);
    if (!attempt) return NO_ROUTE;
    await this.#ports.onDispatchedEffect(record.owner.pluginId);
    const { route, attemptId } = attempt;
    // Read before the action, as the entries are needed once the attempt has moved on.
    const review = (await route.inspect(attemptId))?.review;
    const answer = await route.resolveRecovery(attemptId, action);
    // Only a recovery that ends with the change in the project has moves to tell; a rollback or a
    // discard has none.
    if (answer.ok && answer.view.state === 'applied') this.#core.tellMoves(record.originRoot, review?.entries);
    return await this.#containedAnswer(record, answer);
  }
}
