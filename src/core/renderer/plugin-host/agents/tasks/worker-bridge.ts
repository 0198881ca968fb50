/*
 * Carries a plugin worker's calls to the shared ingress under the plugin's own id, and carries the
 * ingress's events back as worker messages. Creation also spends an admission from the requirement
 * host, and attempts get their action rights from `WorkerTaskAttempts`. A change of consent closes
 * the plugin's access until the host has been read again, and only the newest read counts.
 * Disposal silences events first, then gives back attempts, admissions and the registration; the
 * bridge cannot be used again afterwards.
 */
import type { AgentTaskAttemptRequest, AgentTaskMeterOperation } from '#contracts/plugin-api/agents/tasks/budgets.ts';
import type { AgentTaskAccessReview, AgentTaskConsent } from '#contracts/plugin-api/agents/tasks/consent.ts';
import { nativeEntityLabel } from '#contracts/plugin-api/agents/native-entity-names.ts';
import type { AgentTaskAssociationRequest, AgentTaskRef } from '#contracts/plugin-api/agents/refs.ts';
import type { AgentTaskContextPayload, AgentTaskListFilter } from '#contracts/plugin-api/agents/tasks/requests.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import type { PlatformId } from '#core/shared/platform/workspace-path.ts';
import type { PluginWorkerRecord } from '../../feature.ts';
import type { PluginBridgePort } from '../../workers/request.ts';
import type { AgentActionAdmissionHandle } from '../contributions/admissions.ts';
import type { AgentTaskExecutionDelegate } from '../providers/execution-delegate.ts';
import type { AgentTaskViewAnswer, AgentTaskViews } from '../providers/task-views.ts';
import { bounded } from '../refusals.ts';
import type { AgentRequirementHost } from '../requirements/host.ts';
import type { AgentTaskConsentPort } from './consent-port.ts';
import type { AgentTaskConsumer, AgentTaskEvent } from './contract.ts';
import { executeTaskCompatibility, withExecutionWorkspace } from './execution.ts';
import type { AgentTaskCreateOptions, AgentTaskIngress, AgentTaskIntent } from './ingress.ts';
import { WorkerTaskAttempts, type AgentTaskAttemptAnswer, type WorkerTaskAttemptsOptions } from './worker-attempts.ts';

type Post = PluginWorkerRecord['post'];

/**
 * `post` is left out of the consumer's part because it takes task events there, while here it
 * takes finished worker messages.
 */
export interface WorkerAgentTaskBridgeOptions extends Omit<AgentTaskConsumer, 'post'>, WorkerTaskAttemptsOptions {
  readonly consentPort?: AgentTaskConsentPort | undefined;
  readonly requirementHost?: Pick<AgentRequirementHost, 'decision' | 'consume'> | undefined;
  readonly views?: AgentTaskViews | undefined;
  readonly execution?: AgentTaskExecutionDelegate | undefined;
  /** The folder behind one of the plugin's roots. */
  readonly locateRoot?: ((root: unknown) => Promise<string>) | undefined;
  readonly platform?: PlatformId | undefined;
  post: Post;
}

/**
 * One object serves all successful openings, so it is frozen.
 */
const OPENED = Object.freeze({ schemaVersion: 1, opened: true });

/**
 * Returning `never` lets the compiler treat an optional port as present after the check that
 * refuses.
 */
function refuse(code: string, cause?: unknown): never {
  throw new Error(code, cause === undefined ? undefined : { cause });
}

function workerMessage(event: AgentTaskEvent): Parameters<Post>[0] {
  // `type` is written after the spread, so a field of that name in the inner event cannot replace
  // the message's type.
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
  readonly #attempts: WorkerTaskAttempts;
  /** Spent by the creation of tasks, which keep what they were admitted with. */
  readonly #createdAttempts = new Set<AgentActionAdmissionHandle>();
  /**
   * Numbers the consent reads, so an answer can tell whether a newer read has begun since.
   */
  #consentReads = 0;
  #isDisposed = false;

  constructor(options: WorkerAgentTaskBridgeOptions) {
    const { ingress, pluginId, installationId, access, refs, consent, consentPort } = options;
    this.#options = options;
    this.#ingress = ingress;
    // Built before the registration, because an event from the ingress may need it in `#tell`.
    this.#attempts = new WorkerTaskAttempts(options);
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
    // Only a plugin that declared the shared profile may have the person asked, and the check
    // comes before the port is called.
    if (this.#isDisposed || access.scope !== 'shared-profile' || !consentPort) refuse('agent_task_review_unavailable');
    const review = await consentPort.review().catch((error) => refuse('agent_task_operation_failed', error));
    // The plugin's next call is judged by the answer that it is about to get.
    await this.#rereadConsent(consentPort);
    // Reports what the person decided. If the read after it failed, this still resolves, but the
    // plugin has no consent.
    return { ...review };
  }

  /** `pay` spends the person's click, once nothing but the admission itself can refuse. */
  create(admission: unknown, intent: AgentTaskIntent, options: AgentTaskCreateOptions, pay?: () => void): AgentTaskRef {
    const { requirementHost, pluginId } = this.#options;
    if (!requirementHost) refuse('agent_admission_required');
    return bounded(() => {
      const decision = requirementHost.decision(pluginId, admission);
      const isReplay = this.#ingress.createPreflight(pluginId, intent, options, decision) === 'replay';
      // A repeated key returns here, before the click and the admission, so asking again costs
      // nothing.
      if (isReplay) return this.#ingress.create(pluginId, intent, options, decision);
      pay?.();
      // Consumed only after the preflight has passed, so a conflicting key does not use up the
      // admission.
      const attempt = requirementHost.consume(pluginId, admission);
      try {
        const task = this.#ingress.create(pluginId, intent, options, decision);
        this.#createdAttempts.add(attempt);
        return task;
      } catch (error) {
        // No task holds the admission now, and it is not in `#createdAttempts`, so disposal would
        // not reach it later.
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
    // Comes before the ingress, so a command that is not authorized leaves the task as it was.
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
    // An association brings no task ref whose lookup could refuse, so the right to open is checked
    // on its own before a view is reached.
    bounded(() => this.#ingress.authorizeOperation(namespace, 'open'));
    const association = { namespace, kind, id, ...(taskId !== undefined && { taskId }) };
    return this.#opened((views, takesFocus) => views.openAssociation(association, takesFocus));
  }

  /** The answer of an attempt that the host binds to its gateway comes later. */
  admitAttempt(request: AgentTaskAttemptRequest): AgentTaskAttemptAnswer | Promise<AgentTaskAttemptAnswer> {
    // The ingress decides at once, and its refusal is thrown directly. Only the binding to a
    // gateway makes the answer a promise.
    const admitted = bounded(() => this.#ingress.admitAttempt(this.#options.pluginId, request));
    return this.#attempts.admit(admitted, request);
  }

  redeemStart(grant: string): boolean {
    return this.#ingress.starts.redeem(this.#options.pluginId, grant);
  }

  releaseAttempt(admission: string): void | Promise<void> {
    return this.#attempts.release(admission);
  }

  /** The person chooses who may see the task. The plugin chose none of the words, and gets none of the say. */
  async share(idempotencyKey: string, intent: AgentTaskIntent) {
    const { consentPort, pluginId } = this.#options;
    if (this.#isDisposed || !consentPort) refuse('agent_task_share_unavailable');
    const { shared, title } = bounded(() => this.#ingress.sharing(pluginId, idempotencyKey));
    // The stored title goes before the one in the intent. An empty stored title is still taken by
    // `??`, and then shown as 'AI task'.
    const caption = title ?? (intent.title === undefined ? '' : nativeEntityLabel(intent.title));
    const answer = await consentPort
      .reviewShare({ title: caption || 'AI task', current: shared })
      .catch((error) => refuse('agent_task_operation_failed', error));
    // Checked again, because the plugin may have been disposed while the person was choosing.
    if (this.#isDisposed) refuse('agent_task_share_unavailable');
    // The role that stands is reported: with viewer before, a cancel answers shared true, role
    // viewer, changed false.
    if (answer === 'cancel') return { schemaVersion: 1, shared: shared !== null, role: shared, changed: false };
    const role = answer === 'unshare' ? null : answer;
    const changed = bounded(() => this.#ingress.share(pluginId, idempotencyKey, role));
    return { schemaVersion: 1, shared: role !== null, role, changed };
  }

  async execute(operation: string, request: unknown): Promise<string> {
    const { pluginId, execution, locateRoot, platform } = this.#options;
    // A missing locator and an unknown root both become an empty path, which the workspace step
    // has to refuse.
    const locate = async (root: unknown): Promise<string> => (await locateRoot?.(root)) ?? '';
    const placed = await withExecutionWorkspace(operation, request, locate, platform);
    // A function and not a value, since the bridge may be disposed while the delegate is still
    // working.
    const closed = (): boolean => this.#isDisposed;
    return executeTaskCompatibility(
      { pluginId, closed, bounded, ingress: this.#ingress, execution },
      operation,
      placed,
    );
  }

  dispose(): void {
    if (this.#isDisposed) return;
    // Set before the releases below, so events that they cause are not posted and a consent read
    // that is still open is ignored.
    this.#isDisposed = true;
    this.#consentWatch?.dispose();
    this.#attempts.dispose();
    for (const attempt of this.#createdAttempts) attempt.dispose();
    this.#createdAttempts.clear();
    this.#registration.dispose();
  }

  #tell(event: AgentTaskEvent): void {
    if (this.#isDisposed) return;
    // The rights go before the message, so a plugin that reacts to it at once finds the lease and
    // the launch already gone.
    if (event.type === 'attempt-revoked') this.#attempts.revoked(event.admission);
    this.#options.post(workerMessage(event));
  }

  /** Until the host has answered, the plugin may do nothing: the old consent may be what the person took back. */
  async #rereadConsent(port: AgentTaskConsentPort): Promise<void> {
    const { pluginId } = this.#options;
    const read = (this.#consentReads += 1);
    // Runs before the first await, so no call can slip in under the old consent. With `true` an
    // open watch is kept for the time of the read.
    this.#ingress.setConsent(pluginId, null, true);
    // `Promise.try` also catches a port that throws directly. Either failure becomes null, which
    // allows nothing.
    const consent: AgentTaskConsent | null = await Promise.try(() => port.read()).catch(() => null);
    // With reads 1 and 2 under way, the counter is 2. If read 1 answers last, it does not match
    // and is dropped.
    if (!this.#isDisposed && read === this.#consentReads) this.#ingress.setConsent(pluginId, consent);
  }

  async #opened(open: (views: AgentTaskViews, takesFocus: boolean) => Promise<AgentTaskViewAnswer>) {
    const { views, actions } = this.#options;
    if (!views) refuse('task_view_unavailable');
    // Without action contexts there is no click to rely on, so the view is asked to open without
    // taking the focus.
    const answer = await open(views, actions?.foreground ?? false);
    return answer.ok ? OPENED : refuse(answer.reasonCode);
  }
}
