/*
 * Turns an attempt that the ingress has admitted into the answer for the plugin, and attaches the
 * action rights that come with it: a lease for automated work, a short launch for a start. Both
 * are remembered by admission, so that release, revocation and disposal can undo them through the
 * same private step. With a gateway port, the answer waits for the binding there. Release also
 * gives the attempt back to the ingress, while revocation and disposal drop only what is held here
 * and in the gateway binding.
 */
import { isAgentAutomationEffect } from '#contracts/plugin-api/agents/automation-leases.ts';
import type { AgentTaskRef } from '#contracts/plugin-api/agents/refs.ts';
import {
  agentTaskAttemptCatalogGeneration,
  agentTaskAttemptProfileId,
  type AgentTaskAttemptRequest,
} from '#contracts/plugin-api/agents/tasks/budgets.ts';
import type { PluginActionContexts } from '../../api/action-contexts.ts';
import { AgentGatewayAttemptBinding, type AgentGatewayAttemptPort } from '../gateway/attempt-binding.ts';
import type { AgentTaskAttemptAdmission } from './attempts.ts';
import type { AgentTaskIngress } from './ingress.ts';
import { AGENT_TASK_START_LIMITS } from './limits.ts';

export interface WorkerTaskAttemptsOptions {
  readonly ingress: AgentTaskIngress;
  readonly pluginId: string;
  readonly actions?: PluginActionContexts | undefined;
  /** Binds each attempt to the host's gateway. Only the plugin that runs agents has attempts there. */
  readonly gatewayAttempt?: AgentGatewayAttemptPort | undefined;
}

/** What a plugin is told of an attempt that it may begin. */
export interface AgentTaskAttemptAnswer {
  readonly schemaVersion: 1;
  readonly admission: string;
  readonly automated: boolean;
  /**
   * A number in the answer of an automated attempt, since a lease without an end is refused.
   */
  readonly expiresAt: number | null;
  readonly deadlineAt: number;
  readonly task?: AgentTaskRef;
}

/** One plugin's attempts, with what each of them may do while nobody is at the keyboard. */
export class WorkerTaskAttempts {
  readonly #options: WorkerTaskAttemptsOptions;
  readonly #gatewayFence: AgentGatewayAttemptBinding | undefined;
  /** The task's handle, by admission. */
  readonly #leaseAdmissions = new Map<string, string>();
  /**
   * Kept apart from the leases, because one attempt can have both and each is released by its own
   * call.
   */
  readonly #startAdmissions = new Map<string, string>();
  #isDisposed = false;

  constructor(options: WorkerTaskAttemptsOptions) {
    const { ingress, pluginId, gatewayAttempt } = options;
    this.#options = options;
    this.#gatewayFence = gatewayAttempt && new AgentGatewayAttemptBinding(gatewayAttempt, ingress, pluginId);
  }

  /** With a gateway, the plugin hears of its attempt only once the host has bound it there. */
  admit(
    { admission: attempt, task }: ReturnType<AgentTaskIngress['admitAttempt']>,
    request: AgentTaskAttemptRequest,
  ): AgentTaskAttemptAnswer | Promise<AgentTaskAttemptAnswer> {
    const { handle: admission, automated, expiresAt, deadlineAt } = attempt;
    try {
      if (automated) this.#attachLease(attempt, request, task);
      if (request.start && task) this.#attachStart(attempt, request.start.target, task);
    } catch (error) {
      // The ingress has admitted the attempt by now, so it has to be released there too. A lease
      // that was attached before the start failed goes with it.
      this.#giveBack(admission);
      throw error;
    }
    const answer: AgentTaskAttemptAnswer = {
      schemaVersion: 1,
      admission,
      automated,
      expiresAt,
      deadlineAt,
      ...(request.start && task && { task }),
    };
    // The plugin may be disposed while the binding is pending, so the binding gets a function that
    // reads the flag afresh.
    const bound = this.#gatewayFence?.bind(answer, () => this.#isDisposed);
    // Without a gateway `bound` is undefined and the plain answer goes back at once, so a caller
    // has to expect both forms.
    return (
      bound?.catch((error: unknown) => {
        this.#releaseLease(admission);
        throw error;
      }) ?? answer
    );
  }

  release(admission: string): void | Promise<void> {
    // An admission that the gateway does not hold is given back directly. Otherwise the gateway
    // goes first, and `finally` gives it back even if that fails, while the caller still gets the
    // failure.
    if (!this.#gatewayFence?.has(admission)) return this.#giveBack(admission);
    return this.#gatewayFence.release(admission).finally(() => this.#giveBack(admission));
  }

  /** The workbench has taken it back. */
  revoked(admission: string): void {
    this.#gatewayFence?.revoked(admission);
    this.#releaseLease(admission);
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#gatewayFence?.dispose();
    // Collected before the loop, since each release deletes from both maps. The set names an
    // admission with a lease and a start once.
    const admissions = new Set([...this.#leaseAdmissions.keys(), ...this.#startAdmissions.keys()]);
    for (const admission of admissions) this.#releaseLease(admission);
  }

  #attachLease(
    { handle: admission, expiresAt, consentGeneration }: AgentTaskAttemptAdmission,
    request: AgentTaskAttemptRequest,
    task: AgentTaskRef | null,
  ): void {
    const { actions } = this.#options;
    const { target, effect } = request.automation ?? {};
    // An automated attempt that lacks its task, end or target is refused altogether; it does not
    // go on without a lease.
    const isPermitted = actions && task && expiresAt !== null && target !== undefined;
    if (!isPermitted || !isAgentAutomationEffect(effect)) throw new Error('automation_not_permitted');
    // The same attempt may be admitted again with the same handle. It keeps the lease it has and
    // gets no second one.
    if (this.#leaseAdmissions.has(admission)) return;
    try {
      actions.attachAutomationLease({
        taskHandle: task.handle,
        catalogGeneration: agentTaskAttemptCatalogGeneration(request),
        profileId: agentTaskAttemptProfileId(request),
        target,
        effect,
        expiresAt,
        maxCalls: request.costCeiling.maxCalls,
        consentGeneration,
      });
    } catch (error) {
      throw new Error('automation_not_permitted', { cause: error });
    }
    // Noted only after attaching has succeeded, so a failure leaves no entry to release.
    this.#leaseAdmissions.set(admission, task.handle);
  }

  #attachStart(
    { handle: admission, issuedAt, deadlineAt }: AgentTaskAttemptAdmission,
    target: string,
    task: AgentTaskRef,
  ): void {
    const { actions } = this.#options;
    if (!actions) throw new Error('agent_start_grant_invalid');
    if (this.#startAdmissions.has(admission)) return;
    // The launch cannot outlast the attempt. Issued at 1000 with a launch time of 5000, it ends at
    // 6000, or at 4000 if that is the deadline.
    const expiresAt = Math.min(issuedAt + AGENT_TASK_START_LIMITS.launchTtlMs, deadlineAt);
    actions.attachStartLaunch(task.handle, target, expiresAt);
    this.#startAdmissions.set(admission, task.handle);
  }

  #giveBack(admission: string): void {
    const { ingress, pluginId } = this.#options;
    ingress.releaseAttempt(pluginId, admission);
    this.#releaseLease(admission);
  }

  #releaseLease(admission: string): void {
    const { actions } = this.#options;
    // An admission without entries passes through with no effect, so a release may follow a
    // revocation.
    const started = this.#startAdmissions.get(admission);
    if (started !== undefined) actions?.releaseStartLaunch(started);
    this.#startAdmissions.delete(admission);
    const leased = this.#leaseAdmissions.get(admission);
    if (leased !== undefined) actions?.releaseAutomationLease(leased);
    this.#leaseAdmissions.delete(admission);
  }
}
