import {
  agentTaskAttemptCatalogGeneration,
  agentTaskAttemptProfileId,
  type AgentTaskAttemptRequest,
  type AgentTaskMeterOperation,
} from '#contracts/plugin-api/agents/task-budgets.ts';
import type { AgentTaskAccessReview, AgentTaskConsent } from '#contracts/plugin-api/agents/task-consent.ts';
import { nativeEntityLabel } from '#contracts/plugin-api/agents/native-entity-names.ts';
import { isAgentAutomationEffect } from '#contracts/plugin-api/agents/automation-leases.ts';
import type { AgentTaskAssociationRequest, AgentTaskRef } from '#contracts/plugin-api/agents/refs.ts';
import type { AgentTaskContextPayload, AgentTaskListFilter } from '#contracts/plugin-api/agents/task-requests.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import type { PlatformId } from '#core/shared/platform/workspace-path.ts';
import type { PluginActionContexts } from '../../api/action-contexts.ts';
import type { PluginWorkerRecord } from '../../feature.ts';
import type { PluginBridgePort } from '../../workers/request.ts';
import type { AgentActionAdmissionHandle } from '../contributions/admissions.ts';
import { AgentGatewayAttemptBinding, type AgentGatewayAttemptPort } from '../gateway/attempt-binding.ts';
import type { AgentTaskExecutionDelegate } from '../providers/execution-delegate.ts';
import type { AgentTaskViewAnswer, AgentTaskViews } from '../providers/task-views.ts';
import { AgentRequirementRefusedError } from '../requirements/contract.ts';
import type { AgentRequirementHost } from '../requirements/host.ts';
import type { AgentTaskConsentPort } from './consent-port.ts';
import { AgentTaskRefusedError, type AgentTaskConsumer, type AgentTaskEvent } from './contract.ts';
import { executeTaskCompatibility, withExecutionWorkspace } from './execution.ts';
import type { AgentTaskCreateOptions, AgentTaskIngress, AgentTaskIntent } from './ingress.ts';
import { AGENT_TASK_START_LIMITS } from './limits.ts';

type Post = PluginWorkerRecord['post'];

export interface WorkerAgentTaskBridgeOptions extends Omit<AgentTaskConsumer, 'post'> {
  readonly ingress: AgentTaskIngress;
  readonly consentPort?: AgentTaskConsentPort | undefined;
  readonly requirementHost?: Pick<AgentRequirementHost, 'decision' | 'consume'> | undefined;
  readonly views?: AgentTaskViews | undefined;
  readonly actions?: PluginActionContexts | undefined;
  /** Binds each attempt to the host's gateway. Only the plugin that runs agents has attempts there. */
  readonly gatewayAttempt?: AgentGatewayAttemptPort | undefined;
  readonly execution?: AgentTaskExecutionDelegate | undefined;
  /** The folder behind one of the plugin's roots. */
  readonly locateRoot?: ((root: unknown) => Promise<string>) | undefined;
  readonly platform?: PlatformId | undefined;
  post: Post;
}

/** What a plugin is told of an attempt that it may begin. */
export interface AgentTaskAttemptAnswer {
  readonly schemaVersion: 1;
  readonly admission: string;
  readonly automated: boolean;
  readonly expiresAt: number | null;
  readonly deadlineAt: number;
  readonly task?: AgentTaskRef;
}

const OPENED = Object.freeze({ schemaVersion: 1, opened: true });

function refuse(code: string, cause?: unknown): never {
  throw new Error(code, cause === undefined ? undefined : { cause });
}

/** A refusal reaches the plugin as its code, and nothing more. */
function bounded<Value>(step: () => Value): Value {
  try {
    return step();
  } catch (error) {
    if (error instanceof AgentTaskRefusedError || error instanceof AgentRequirementRefusedError) {
      refuse(error.code, error);
    }
    throw error;
  }
}

function workerMessage(event: AgentTaskEvent): Parameters<Post>[0] {
  if (event.type === 'ingress') return { ...event.event, type: 'agent-task-ingress' };
  if (event.type === 'changed') return { type: 'agent-task-changed', summary: event.summary };
  return { type: 'agent-attempt-revoked', admission: event.admission, reason: event.reason };
}

/** One running plugin's door to agents' tasks, for as long as its worker lives. */
export class WorkerAgentTaskBridge implements PluginBridgePort {
  readonly #options: WorkerAgentTaskBridgeOptions;
  readonly #ingress: AgentTaskIngress;
  readonly #registration: Subscription;
  readonly #consentWatch: Subscription | undefined;
  readonly #gatewayFence: AgentGatewayAttemptBinding | undefined;
  /** Spent by the creation of tasks, which keep what they were admitted with. */
  readonly #createdAttempts = new Set<AgentActionAdmissionHandle>();
  /** The task's handle, by admission. */
  readonly #leaseAdmissions = new Map<string, string>();
  readonly #startAdmissions = new Map<string, string>();
  #consentReads = 0;
  #isDisposed = false;

  constructor(options: WorkerAgentTaskBridgeOptions) {
    const { ingress, pluginId, installationId, access, refs, consent, consentPort, gatewayAttempt } = options;
    this.#options = options;
    this.#ingress = ingress;
    this.#gatewayFence = gatewayAttempt && new AgentGatewayAttemptBinding(gatewayAttempt, ingress, pluginId);
    const post = (event: AgentTaskEvent): void => this.#tell(event);
    this.#registration = bounded(() =>
      ingress.registerConsumer({ pluginId, installationId, access, refs, consent, post }),
    );
    this.#consentWatch = consentPort?.onChanged(() => void this.#rereadConsent(consentPort));
  }

  /** Its tasks are refs, which are counted as such. */
  capacityHolds(): readonly string[] {
    const { pluginId } = this.#options;
    const hasAttempt = this.#ingress.attempts.values().some(({ consumer }) => consumer === pluginId);
    return [...(this.#ingress.isWatching(pluginId) ? ['subscription'] : []), ...(hasAttempt ? ['handle'] : [])];
  }

  async reviewAccess(): Promise<AgentTaskAccessReview> {
    const { consentPort, access } = this.#options;
    if (this.#isDisposed || access.scope !== 'shared-profile' || !consentPort) refuse('agent_task_review_unavailable');
    const review = await consentPort.review().catch((error) => refuse('agent_task_operation_failed', error));
    // The plugin's next call is judged by the answer that it is about to get.
    await this.#rereadConsent(consentPort);
    return { ...review };
  }

  /** `pay` spends the person's click, once nothing but the admission itself can refuse. */
  create(admission: unknown, intent: AgentTaskIntent, options: AgentTaskCreateOptions, pay?: () => void): AgentTaskRef {
    const { requirementHost, pluginId } = this.#options;
    if (!requirementHost) refuse('agent_admission_required');
    return bounded(() => {
      const decision = requirementHost.decision(pluginId, admission);
      const isReplay = this.#ingress.createPreflight(pluginId, intent, options, decision) === 'replay';
      if (isReplay) return this.#ingress.create(pluginId, intent, options, decision);
      pay?.();
      const attempt = requirementHost.consume(pluginId, admission);
      try {
        const task = this.#ingress.create(pluginId, intent, options, decision);
        this.#createdAttempts.add(attempt);
        return task;
      } catch (error) {
        attempt.dispose();
        throw error;
      }
    });
  }

  getCreated(idempotencyKey: string) {
    return bounded(() => this.#ingress.getCreated(this.#options.pluginId, idempotencyKey));
  }

  getContextMutation(ref: unknown, idempotencyKey: string) {
    return bounded(() => this.#ingress.getContextMutation(this.#options.pluginId, ref, idempotencyKey));
  }

  list(filter?: AgentTaskListFilter) {
    return bounded(() => this.#ingress.list(this.#options.pluginId, filter));
  }

  watch(isWanted: boolean): void {
    const { pluginId } = this.#options;
    bounded(() => (isWanted ? this.#ingress.watch(pluginId) : this.#ingress.unwatch(pluginId)));
  }

  attachContext(ref: unknown, expectedRevision: number, payload: AgentTaskContextPayload) {
    return bounded(() => this.#ingress.attachContext(this.#options.pluginId, ref, expectedRevision, payload));
  }

  command(ref: unknown, request: Parameters<AgentTaskIngress['command']>[2]) {
    this.#options.actions?.authorizeTaskCommand(ref, request);
    return bounded(() => this.#ingress.command(this.#options.pluginId, ref, request));
  }

  meter(admission: string, operation: AgentTaskMeterOperation) {
    return bounded(() => this.#ingress.meter(this.#options.pluginId, admission, operation));
  }

  /** The plugin never learns which view it was. */
  async open(ref: unknown) {
    const { pluginId, taskId } = bounded(() => this.#ingress.target(this.#options.pluginId, ref));
    return this.#opened((views, takesFocus) => views.open({ taskId, ownerPlugin: pluginId }, takesFocus));
  }

  /** Of the plugin's own entities alone. */
  async openAssociation({ kind, id, taskId }: AgentTaskAssociationRequest) {
    const { pluginId: namespace } = this.#options;
    bounded(() => this.#ingress.authorizeOperation(namespace, 'open'));
    const association = { namespace, kind, id, ...(taskId !== undefined && { taskId }) };
    return this.#opened((views, takesFocus) => views.openAssociation(association, takesFocus));
  }

  /** With a gateway, the plugin hears of its attempt only once the host has bound it there. */
  admitAttempt(request: AgentTaskAttemptRequest): AgentTaskAttemptAnswer | Promise<AgentTaskAttemptAnswer> {
    const { pluginId } = this.#options;
    const { admission: attempt, task } = bounded(() => this.#ingress.admitAttempt(pluginId, request));
    const { handle: admission, automated, expiresAt, deadlineAt } = attempt;
    try {
      if (automated && request.automation) this.#attachLease(attempt, request, task);
      if (request.start && task) this.#attachStart(attempt, request.start.target, task);
    } catch (error) {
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
    return (
      this.#gatewayFence
        ?.bind(answer, () => this.#isDisposed)
        .catch((error: unknown) => {
          this.#releaseLease(admission);
          throw error;
        }) ?? answer
    );
  }

  redeemStart(grant: string): boolean {
    return this.#ingress.starts.redeem(this.#options.pluginId, grant);
  }

  releaseAttempt(admission: string): void | Promise<void> {
    if (!this.#gatewayFence?.has(admission)) return this.#giveBack(admission);
    return this.#gatewayFence.release(admission).finally(() => this.#giveBack(admission));
  }

  /** The person chooses who may see the task. The plugin chose none of the words, and gets none of the say. */
  async share(idempotencyKey: string, intent: AgentTaskIntent) {
    const { consentPort, pluginId } = this.#options;
    if (this.#isDisposed || !consentPort) refuse('agent_task_share_unavailable');
    const { shared, title } = bounded(() => this.#ingress.sharing(pluginId, idempotencyKey));
    const caption = title ?? (intent.title === undefined ? '' : nativeEntityLabel(intent.title));
    const answer = await consentPort
      .reviewShare({ title: caption || 'AI task', current: shared })
      .catch((error) => refuse('agent_task_operation_failed', error));
    if (this.#isDisposed) refuse('agent_task_share_unavailable');
    if (answer === 'cancel') return { schemaVersion: 1, shared: shared !== null, role: shared, changed: false };
    const role = answer === 'unshare' ? null : answer;
    const changed = bounded(() => this.#ingress.share(pluginId, idempotencyKey, role));
    return { schemaVersion: 1, shared: role !== null, role, changed };
  }

  async execute(operation: string, request: unknown): Promise<string> {
    const { pluginId, execution, locateRoot, platform } = this.#options;
    const locate = async (root: unknown): Promise<string> => (await locateRoot?.(root)) ?? '';
    const placed = await withExecutionWorkspace(operation, request, locate, platform);
    const closed = (): boolean => this.#isDisposed;
    return executeTaskCompatibility(
      { pluginId, closed, bounded, ingress: this.#ingress, execution },
      operation,
      placed,
    );
  }

  dispose(): void {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    this.#consentWatch?.dispose();
    this.#gatewayFence?.dispose();
    for (const admission of [...this.#leaseAdmissions.keys(), ...this.#startAdmissions.keys()]) {
      this.#releaseLease(admission);
    }
    for (const attempt of this.#createdAttempts) attempt.dispose();
    this.#createdAttempts.clear();
    this.#registration.dispose();
  }

  #tell(event: AgentTaskEvent): void {
    if (this.#isDisposed) return;
    if (event.type === 'attempt-revoked') {
      this.#gatewayFence?.revoked(event.admission);
      this.#releaseLease(event.admission);
    }
    this.#options.post(workerMessage(event));
  }

  /** Until the host has answered, the plugin may do nothing: the old consent may be what the person took back. */
  async #rereadConsent(port: AgentTaskConsentPort): Promise<void> {
    const { pluginId } = this.#options;
    const read = (this.#consentReads += 1);
    this.#ingress.setConsent(pluginId, null, true);
    const consent: AgentTaskConsent | null = await Promise.try(() => port.read()).catch(() => null);
    if (!this.#isDisposed && read === this.#consentReads) this.#ingress.setConsent(pluginId, consent);
  }

  async #opened(open: (views: AgentTaskViews, takesFocus: boolean) => Promise<AgentTaskViewAnswer>) {
    const { views, actions } = this.#options;
    if (!views) refuse('task_view_unavailable');
    const answer = await open(views, actions?.foreground ?? false);
    return answer.ok ? OPENED : refuse(answer.reasonCode);
  }

  #attachLease(
    attempt: ReturnType<AgentTaskIngress['admitAttempt']>['admission'],
    request: AgentTaskAttemptRequest,
    task: AgentTaskRef | null,
  ): void {
    const { actions } = this.#options;
    const { handle: admission, expiresAt, consentGeneration } = attempt;
    const { automation, costCeiling } = request;
    const effect = automation?.effect;
    if (!actions || !task || expiresAt === null || !automation || !isAgentAutomationEffect(effect)) {
      refuse('automation_not_permitted');
    }
    if (this.#leaseAdmissions.has(admission)) return;
    try {
      actions.attachAutomationLease({
        taskHandle: task.handle,
        catalogGeneration: agentTaskAttemptCatalogGeneration(request),
        profileId: agentTaskAttemptProfileId(request),
        target: automation.target,
        effect,
        expiresAt,
        maxCalls: costCeiling.maxCalls,
        consentGeneration,
      });
    } catch (error) {
      refuse('automation_not_permitted', error);
    }
    this.#leaseAdmissions.set(admission, task.handle);
  }

  #attachStart(
    { handle: admission, issuedAt, deadlineAt }: ReturnType<AgentTaskIngress['admitAttempt']>['admission'],
    target: string,
    task: AgentTaskRef,
  ): void {
    const { actions } = this.#options;
    if (!actions) refuse('agent_start_grant_invalid');
    if (this.#startAdmissions.has(admission)) return;
    const expiresAt = Math.min(issuedAt + AGENT_TASK_START_LIMITS.launchTtlMs, deadlineAt);
    actions.attachStartLaunch(task.handle, target, expiresAt);
    this.#startAdmissions.set(admission, task.handle);
  }

  #giveBack(admission: string): void {
    this.#ingress.releaseAttempt(this.#options.pluginId, admission);
    this.#releaseLease(admission);
  }

  #releaseLease(admission: string): void {
    const { actions } = this.#options;
    const started = this.#startAdmissions.get(admission);
    if (started !== undefined) actions?.releaseStartLaunch(started);
    this.#startAdmissions.delete(admission);
    const leased = this.#leaseAdmissions.get(admission);
    if (leased !== undefined) actions?.releaseAutomationLease(leased);
    this.#leaseAdmissions.delete(admission);
  }
}
