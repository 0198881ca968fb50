/*
 * Starts agent tasks for the assistants' commands through whichever plugin provides tasks, follows
 * them to their report, and gates what is done with the result. A launch admits an action,
 * remembers its origin and handle under the task's id, and follows a watch that reads the task
 * anew after each change. Requests to the provider's execution pass through `call`, which turns
 * each kind of refusal into an error whose message is a code. Later questions about edits, plans
 * and proofs go back to the two maps, so they work only for tasks launched here and still
 * remembered. Availability and verification are left to helpers that reach the provider through
 * callbacks into this class.
 */
import { RESERVED_AGENT_CONTRIBUTION_OWNER as CALLER } from '#contracts/plugin-api/agents/host-contributions.ts';
import {
  ideAssistantRevision,
  IDE_ASSISTANT_REPORT_CHARS,
  IDE_ASSISTANT_SUBJECT,
  IDE_ASSISTANT_VERIFIERS,
  type IdeAssistantCommand,
  type IdeAssistantRequest,
  type IdeAssistantSubjectData,
} from '#contracts/plugin-api/agents/ide-assistants.ts';
import {
  AGENT_TASK_EXECUTION_WAIT_MS,
  type AgentTaskExecutionOperation,
} from '#contracts/plugin-api/agents/tasks/execution.ts';
import type { IdeRuntimeOrigin } from '#contracts/plugin-api/evidence/runtime-source.ts';
import type { AgentActionInvocation } from '#contracts/shared/ai-tasks/actions.ts';
import {
  validateIdeBenchmarkVerification,
  type IdeBenchmarkVerification,
} from '#contracts/shared/ai-tasks/ide/benchmark.ts';
import {
  isIdeDebugRegressionReceipt,
  type IdeDebugRegressionReceipt,
} from '#contracts/shared/ai-tasks/ide/debug-regression.ts';
import { splitIdeReviewFindings } from '#contracts/shared/ai-tasks/ide/review-findings.ts';
import type { IdeRefactoringResult } from '#contracts/shared/ai-tasks/refactoring/result.ts';
import { sha256Hex } from '#contracts/shared/json/sha256.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import type { AssistantRequest, AssistantTask } from '../../../model/assistants/contract.ts';
import { enrichDebugRegressionReport, sameDebugRegressionProof } from '../../../model/assistants/debug-regression.ts';
import type { IdeDebugReport } from '../../../model/developer/debug/stop/stop-context.ts';
import type { Verification } from '../../../workbench/editor/refactoring/contract.ts';
import { CoreIdeActionAvailability } from './availability.ts';
import {
  fail,
  isVerified,
  type ActionHandle,
  type CoreIdeActionPorts,
  type JsonRecord,
  type ReviewableEdit,
  type StartGrantIssuer,
  type TaskSnapshot,
} from './contract.ts';
import { MAX_KNOWN_TASKS } from './limits.ts';
import { computeRefactoringPlan } from './refactoring-plan.ts';
import { reviewableEdit } from './reviewable-edit.ts';
import { coreIdeActionContribution, subjectDisplay } from './subject.ts';
import { CoreIdeActionVerification } from './verification.ts';

/**
 * Typed as unknown so that `includes` takes a state straight from the provider's answer, which is
 * not checked before. The state also becomes the code: `cancelled` gives `ide_action_cancelled`.
 */
const FAILED: readonly unknown[] = ['failed', 'cancelled', 'abandoned', 'interrupted', 'recoverable'];
/**
 * In these a report may be read. Only `completed` rules out that one is still to come; in the
 * other two a missing report means going on waiting.
 */
const REPORTED: readonly unknown[] = ['completed', 'review_required', 'ready_to_apply'];

/**
 * Compares JSON texts, so the order of members counts: `{a:1,b:2}` and `{b:2,a:1}` differ. That
 * errs on the side of calling something changed.
 */
const isSame = (left: unknown, right: unknown): boolean => JSON.stringify(left) === JSON.stringify(right);

/** The agent tasks of the window's assistants: started, followed, and held against what they were started from. */
export class CoreIdeActionTasks {
  /**
   * Its optional functions are called as members or with `call`, so that a port which is a class
   * instance keeps its `this`.
   */
  readonly #ports: CoreIdeActionPorts;
  /** Of the tasks that this window started. */
  readonly #origins = new Map<string, IdeRuntimeOrigin>();
  /**
   * Filled and emptied together with `#origins`. A Map keeps the order of insertion, by which
   * `launch` finds the oldest task.
   */
  readonly #handles = new Map<string, ActionHandle>();
  readonly #availability: CoreIdeActionAvailability;
  readonly #verification: CoreIdeActionVerification;
  #disposed = false;

  constructor(ports: CoreIdeActionPorts) {
    this.#ports = ports;
    // Each port is wrapped in a function that looks it up when called, and a missing optional one
    // gets an empty default.
    this.#availability = new CoreIdeActionAvailability({
      hosts: () => ports.hosts(),
      actions: () => ports.actions?.() ?? [],
      availabilityRevision: () => ports.availabilityRevision?.() ?? '',
      availabilityChanged: () => ports.availabilityChanged?.(),
      value: (operation, request) => this.value(operation, request),
    });
    this.#verification = new CoreIdeActionVerification({
      // Both maps must know the task, or the verification fails at once. `current` stays a
      // function, because the origin may change while a verification is being waited for.
      capture: (taskId) => {
        const handle = this.#handles.get(taskId);
        if (!handle || !this.#origins.has(taskId)) fail('ide_action_unknown');
        return { handle, current: () => this.#isCurrent(taskId) };
      },
      snapshot: (taskId, signal) => this.snapshot(taskId, signal),
      follow: (handle, signal, changed) => this.#follow(handle, signal, changed),
    });
  }

  /**
   * Null for a task of another window, and for one that newer launches have pushed out.
   */
  originOf(taskId: string): IdeRuntimeOrigin | null {
    return this.#origins.get(taskId) ?? null;
  }

  supported(commandId: string): boolean {
    return this.#availability.supported(commandId);
  }

  /**
   * Drops the last answer at once, so commands are unsupported until the provider has replied.
   */
  invalidateAvailability(): void {
    this.#availability.invalidate();
  }

  /**
   * Keeps the last answer if it was asked for under the same provider, actions and revision; then
   * nothing is sent.
   */
  refreshAvailability(): void {
    this.#availability.refresh();
  }

  /**
   * Ends availability and makes captured debug proofs answer false. Tasks that are being followed
   * run on until their own signal or end.
   */
  dispose(): void {
    this.#disposed = true;
    this.#availability.dispose();
  }

  /** Either `ok` with a `value`, or `pending` with an `operationId`. */
  async call(
    operation: AgentTaskExecutionOperation,
    request: JsonRecord,
    signal?: AbortSignal,
    start?: StartGrantIssuer,
  ): Promise<JsonRecord> {
    // Looked up for each call, as the provider may have come, gone or changed since the last one.
    const hosts = this.#ports.hosts() ?? fail('task_execution_unavailable');
    const answer = await hosts.execution.execute(CALLER, operation, request, signal, start);
    // The execution's own refusal comes with a reason code. A refusal by the operation itself sits
    // one level deeper, in the value, and is handled below.
    if (!answer.ok) fail(answer.reasonCode);
    const { value } = answer;
    if (!isRecord(value)) fail('ide_action_result_invalid');
    // Only an explicit false is a failure. A pending answer carries no `ok` and must get through
    // to the caller.
    if (value['ok'] === false) {
      const { error } = value;
      fail(isRecord(error) && typeof error['code'] === 'string' ? error['code'] : 'ide_action_failed');
    }
    return value;
  }

  /**
   * For operations that answer at once: a pending answer has no `ok: true` and fails here as
   * invalid. Those that may be pending, such as `cancel`, must use `call`.
   */
  async value(
    operation: AgentTaskExecutionOperation,
    request: JsonRecord,
    signal?: AbortSignal,
    start?: StartGrantIssuer,
  ): Promise<JsonRecord> {
    const { ok, value } = await this.call(operation, request, signal, start);
    return ok === true && isRecord(value) ? value : fail('ide_action_result_invalid');
  }

  projection(handle: ActionHandle, signal?: AbortSignal): Promise<JsonRecord> {
    return this.value('getAction', { handle }, signal);
  }

  async snapshot(taskId: string, signal?: AbortSignal): Promise<TaskSnapshot> {
    const found = await this.value('get', { taskId }, signal);
    const { task, attempts, verifications, effects } = found;
    // Checks the outer shape alone, the record of the task and the three lists; what the lists
    // hold is taken over by the cast unchecked.
    const isSound = isRecord(task) && [attempts, verifications, effects].every(Array.isArray);
    return isSound ? (found as unknown as TaskSnapshot) : fail('ide_action_result_invalid');
  }

  async launch(command: IdeAssistantCommand, request: AssistantRequest): Promise<AssistantTask> {
    // A refused admission rejects the launch before anything is remembered or followed.
    const handle = await this.#admit(command, request);
    const { taskId } = handle;
    this.#origins.set(taskId, request.origin);
    this.#handles.set(taskId, handle);
    // A launch adds at most one entry, so dropping one is enough to stay within the limit. For the
    // task dropped, `originOf` answers null and an edit is refused as stale, while its result is
    // still followed by the handle that the watch holds.
    const [oldest] = this.#handles.keys();
    if (oldest !== undefined && this.#handles.size > MAX_KNOWN_TASKS) {
      this.#origins.delete(oldest);
      this.#handles.delete(oldest);
    }
    // Aborted only by `cancel`; it ends the watch and thereby rejects `result`.
    const stopped = new AbortController();
    const result = this.awaitReport(handle, stopped.signal);
    // Whoever cancels may not wait for the result.
    result.catch(() => undefined);
    // Holds the first cancelling, so that asking again shares its promise instead of sending
    // another request.
    let cancelling: Promise<void> | undefined;
    return {
      taskId,
      result,
      // The abort comes once the provider has answered, and also when cancelling failed, so a
      // result still open ends either way with `ide_action_cancelled`.
      cancel: () =>
        (cancelling ??= this.#cancel(taskId).finally(() => stopped.abort(new Error('ide_action_cancelled')))),
    };
  }

  /** The agent's report, once it has made one. */
  awaitReport(handle: ActionHandle, signal: AbortSignal): Promise<unknown> {
    const { taskId } = handle;
    // Runs once before the first wait and again after each change. Answering undefined means that
    // there is nothing yet, so the report travels inside an object and may itself be any value.
    return this.#follow(handle, signal, async () => {
      const projection = await this.projection(handle, signal);
      this.#ports.progress?.(taskId, projection);
      const origin = this.originOf(taskId);
      // Skipped for a task whose origin is no longer remembered; `progress` above is told
      // regardless.
      if (origin) this.#ports.report?.(taskId, projection, origin);
      const { task, report } = projection;
      if (!isRecord(task)) fail('ide_action_projection_invalid');
      const { state } = task;
      // Failure is looked at before the report, so a failed task rejects even if a report came
      // with it.
      if (FAILED.includes(state)) fail(`ide_action_${String(state)}`);
      if (REPORTED.includes(state) && isRecord(report)) return { found: reportOf(report) };
      return state === 'completed' ? fail('ide_action_report_missing') : undefined;
    }).then(({ found }) => found);
  }

  /** Refuses once the task's origin is no longer what it was. */
  async preparedEdit(taskId: string): Promise<ReviewableEdit> {
    // Checked before asking and again after, because the documents may change while the provider
    // answers; an edit measured on old text must not get out.
    this.#assertCurrent(taskId);
    const prepared = await this.value('preparedEdit', { taskId });
    this.#assertCurrent(taskId);
    // The check just above has found the origin, and nothing is awaited in between, so it can't be
    // missing.
    const { projectId } = this.originOf(taskId)!;
    const { resolvePath } = this.#ports;
    // Paths are resolved within the project of the task's origin. Without a resolver
    // `reviewableEdit` gets undefined in its place.
    return reviewableEdit(prepared, resolvePath && ((path) => resolvePath.call(this.#ports, projectId, path)));
  }

  async verification(taskId: string): Promise<Verification> {
    const view = await this.#verification.current(taskId);
    if (!view.report) return { status: 'unverified', summary: view.reasonCode };
    // Passing takes both the outcome and the state `ready_to_apply`. A passed report on a task in
    // `review_required` gives the status `unverified`, while the summary still says
    // `verification_passed` unless the report has a reason of its own.
    const { outcome, reasonCode } = view.report.summary;
    return {
      status: isVerified(view) ? 'passed' : outcome === 'failed' ? 'failed' : 'unverified',
      summary: reasonCode ?? (outcome === 'passed' ? 'verification_passed' : 'verification_unverified'),
    };
  }

  refactoringPlan(
    taskId: string,
    plan: unknown,
    selectedSteps: readonly string[],
    signal?: AbortSignal,
  ): Promise<IdeRefactoringResult> {
    // Handed on so that the computation can ask between its steps whether to go on; it throws the
    // signal's reason or the code for a stale source.
    const check = (): void => {
      signal?.throwIfAborted();
      this.#assertCurrent(taskId);
    };
    const verified = (verifier: string) => this.#verification.wait(taskId, verifier, signal);
    // `call` and not `value`, since these operations may answer pending. It is bound because it
    // reads private fields, which would fail without its `this`.
    const ports = { check, verified, call: this.call.bind(this) };
    return computeRefactoringPlan(ports, taskId, plan, selectedSteps, signal);
  }

  async benchmarkVerification(taskId: string): Promise<IdeBenchmarkVerification> {
    // Waits for the report of this one verifier, whereas `verification` takes what is there now.
    const { report } = await this.#verification.wait(taskId, IDE_ASSISTANT_VERIFIERS.performance);
    const { benchmark } = report;
    return validateIdeBenchmarkVerification(benchmark) ? benchmark : fail('ide_benchmark_unavailable');
  }

  /** Null unless the host has seen the test fail without the fix and pass with it. */
  async debugRegressionReceipt(taskId: string): Promise<IdeDebugRegressionReceipt | null> {
    // Takes the verification as it stands, without waiting. A receipt counts only together with a
    // passed report on a task that is ready to apply.
    const view = await this.#verification.current(taskId);
    const receipt = view.report?.debugRegression;
    return isVerified(view) && isIdeDebugRegressionReceipt(receipt) ? receipt : null;
  }

  async verifyDebugRegressionProof(taskId: string, report: IdeDebugReport): Promise<boolean> {
    const receipt = await this.debugRegressionReceipt(taskId);
    // A missing receipt is answered with false, not with an error.
    return receipt !== null && sameDebugRegressionProof(report, receipt);
  }

  /** The proposed report with the host's proof in it. */
  async debugRegressionVerification(taskId: string, proposed: unknown): Promise<IdeDebugReport> {
    const view = await this.#verification.wait(taskId, IDE_ASSISTANT_VERIFIERS.debugRegression);
    const receipt: unknown = view.report.debugRegression;
    // The wait ends with a report, but that report may have failed or lack the receipt, so both
    // are tested here.
    if (!isVerified(view) || !isIdeDebugRegressionReceipt(receipt)) fail('ide_debug_regression_unverified');
    return enrichDebugRegressionReport(proposed, receipt) ?? fail('ide_debug_regression_report_mismatch');
  }

  /**
   * Answers a check of whether the task, its change, its effects and its provider are still the ones that this proof
   * is about. Sources may be read later by it; nothing may take the place of the rest.
   */
  async captureCompletedDebugProof(taskId: string, proposed: IdeDebugReport): Promise<() => Promise<boolean>> {
    // Read through a function because it is compared again at each later check.
    const identityOf = (): unknown => this.#ports.hosts()?.execution.identity();
    // Taken before the first await, so a change that happens while the verification is read shows
    // up against them later.
    const [origin, handle, identity] = [this.#origins.get(taskId), this.#handles.get(taskId), identityOf()];
    const view = await this.#verification.current(taskId);
    const { task, report } = view;
    const receipt = report?.debugRegression;
    const isProven =
      isVerified(view) && isIdeDebugRegressionReceipt(receipt) && sameDebugRegressionProof(proposed, receipt);
    // A missing identity is refused too: with none at capture, a provider that is still absent
    // later would compare as the same.
    if (this.#disposed || !origin || !handle || !identity || !isProven) fail('ide_debug_regression_unverified');
    // Compares origin and handle as objects, so an entry that was dropped or set anew counts as
    // another task even if its text is equal.
    const isSameTask = (): boolean =>
      !this.#disposed &&
      this.#origins.get(taskId) === origin &&
      this.#handles.get(taskId) === handle &&
      identityOf() === identity;
    // Limited to these four members, so anything else in the provider's answer may change without
    // breaking the proof.
    const textOf = (found: TaskSnapshot): string =>
      JSON.stringify([found.task, found.attempts, found.verifications, found.effects]);

    const snapshot = await this.snapshot(taskId);
    // The snapshot is a second read. The task and its last verification must equal those of the
    // view, or the captured state might be one that the proof was not checked against.
    const isOfView = isSame(snapshot.task, task) && isSame(snapshot.verifications.at(-1), report);
    // The only look at the sources in this method; the check that it answers leaves them out.
    if (!this.#isCurrent(taskId) || !isOfView) fail('ide_action_source_stale');
    const captured = textOf(snapshot);
    return async () => {
      // Spares the provider a request when the task or provider is already another.
      if (!isSameTask()) return false;
      try {
        const now = await this.snapshot(taskId);
        // Asked again after the await, since the provider or the entries may have changed while
        // the snapshot was on its way.
        return isSameTask() && textOf(now) === captured;
      } catch {
        // A snapshot that can't be read proves nothing, so the check answers false instead of
        // throwing.
        return false;
      }
    };
  }

  /** Shows the task in the plugin that runs it. */
  async open(taskId: string): Promise<void> {
    const views = this.#ports.hosts()?.views;
    // There must be exactly one plugin with a view: with none there is nothing to open, and with
    // two the owner would be a guess.
    const [provider, ...others] = views?.available() ?? [];
    if (!views || !provider || others.length > 0) fail('task_view_unavailable');
    const { ok, reasonCode = 'task_view_unavailable' } = await views.open({ taskId, ownerPlugin: provider.pluginId });
    if (!ok) fail(reasonCode);
  }

  async #admit(command: IdeAssistantCommand, request: AssistantRequest): Promise<ActionHandle> {
    const { starts, actions } = this.#ports;
    const row = coreIdeActionContribution(command, actions?.call(this.#ports) ?? []);
    if (!row?.actionDefinition) fail('ide_action_unavailable');
    // Stays undefined until the host calls `issue`, which tells the catch below whether there is
    // anything to take back.
    let grant: string | undefined;
    const issue = starts && ((owner: string): string => (grant = starts.issue(owner)));
    try {
      // An empty part is left out of the title together with its separator: `Review` with the
      // document `a.ts` becomes `Review · a.ts`, and without documents just `Review`.
      const admission = {
        invocation: invocationOf(row.actionDefinition, command, request),
        title: [resolveLocalizedText(row.title), subjectDisplay(request.origin)].filter(Boolean).join(' · '),
        workspace: {
          kind: 'workspace',
          workspaceId: this.#ports.workspaceId(request.origin.projectId),
          baseRevision: null,
        },
      };
      const handle = await this.value('admitAction', { request: admission }, undefined, issue);
      // Fails inside the try, so an answer without a task's id takes the grant back as well.
      return typeof handle['taskId'] === 'string' ? (handle as ActionHandle) : fail('ide_action_result_invalid');
    } catch (error) {
      // A start that was paid for but did not come about must not leave its grant open.
      if (grant !== undefined) starts?.revoke(grant);
      throw error;
    }
  }

  async #cancel(taskId: string): Promise<void> {
    let answer = await this.call('cancel', { taskId });
    // Each round waits at most the given time and may answer pending again, so this goes on until
    // the provider has settled it; an error ends it through `call`.
    while (answer['pending'] === true) {
      const { operationId } = answer;
      const next = { command: 'cancel', operationId, waitMs: AGENT_TASK_EXECUTION_WAIT_MS };
      answer = await this.call('operation.next', next);
    }
  }

  /** The watch is opened before the first look, so that no change falls between the two. */
  async #follow<Found>(
    handle: ActionHandle,
    signal: AbortSignal,
    changed: () => Promise<Found | undefined>,
  ): Promise<Found> {
    signal.throwIfAborted();
    // Asked for without the signal, so that the `watchId` arrives even if the caller gives up
    // meanwhile; the loop's first step then throws and the watch is closed.
    const { watchId } = await this.value('watch.open', { kind: 'action', filter: { handle, afterSeq: 0 } });
    try {
      for (let cursor: unknown = 0; ;) {
        signal.throwIfAborted();
        const found = await changed();
        if (found !== undefined) return found;
        const request = { watchId, cursor, waitMs: AGENT_TASK_EXECUTION_WAIT_MS };
        // Resolves on a change or when the wait is over. Either way the loop looks again, so a
        // wait without news costs one more read.
        ({ cursor } = await this.value('watch.next', request, signal));
        // A cursor that is no whole number, such as undefined, can't be sent back to ask for what
        // comes next.
        if (!Number.isSafeInteger(cursor)) fail('ide_action_watch_invalid');
      }
    } catch (error) {
      // A call that was cancelled says only that it failed.
      signal.throwIfAborted();
      throw error;
    } finally {
      // Awaited before the result or error gets out, and without the signal, which may be aborted
      // by now. A failed close is swallowed so that it doesn't replace either.
      await this.value('watch.close', { watchId }).catch(() => undefined);
    }
  }

  #isCurrent(taskId: string): boolean {
    const origin = this.#origins.get(taskId);
    const { current } = this.#ports;
    // Without a `current` port no task counts as current, so edits and plans are refused. An
    // origin that can't be told any more is null and differs from the one kept.
    return origin !== undefined && current !== undefined && isSame(current.call(this.#ports, origin), origin);
  }

  #assertCurrent(taskId: string): void {
    if (!this.#isCurrent(taskId)) fail('ide_action_source_stale');
  }
}

function reportOf(report: JsonRecord): unknown {
  const { result } = report;
  const data = isRecord(result) ? result['data'] : undefined;
  const text = isRecord(data) ? data['reportJson'] : undefined;
  // The length is checked before parsing, which bounds the work that an agent's text can cause.
  if (typeof text !== 'string' || text.length > IDE_ASSISTANT_REPORT_CHARS) fail('ide_action_report_invalid');
  const split = splitIdeReviewFindings(JSON.parse(text));
  // The findings are split off here, so the caller gets the report's remaining value alone.
  return (split ?? fail('ide_action_report_invalid')).value;
}

function invocationOf(
  { id, descriptorRevision, risk }: { readonly id: string; readonly descriptorRevision: string; readonly risk: string },
  command: IdeAssistantCommand,
  { origin, sources, instruction }: AssistantRequest,
): AgentActionInvocation {
  // Built anew from these four members, so anything else on the caller's request stays out of the
  // text that the provider gets.
  const request: IdeAssistantRequest = { command, origin, sources, instruction };
  const data: IdeAssistantSubjectData = {
    display: subjectDisplay(origin),
    requestJson: JSON.stringify(request),
  };
  // The subject's id hashes project and identity only, so it stays the same as a document is
  // edited, while `revision` follows the origin. A risk of `analysis` asks for `diagnose`, any
  // other also for a prepared change. The key is new for each call, so two launches of an equal
  // request carry different ones.
  return {
    actionId: id,
    descriptorRevision,
    subject: {
      ...IDE_ASSISTANT_SUBJECT,
      id: `sha256:${sha256Hex(JSON.stringify([origin.projectId, origin.identity]))}`,
      revision: ideAssistantRevision(origin),
      data,
    },
    requestedMode: risk === 'analysis' ? 'diagnose' : 'diagnose-and-prepare',
    idempotencyKey: crypto.randomUUID(),
  };
}
