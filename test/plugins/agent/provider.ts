/**
 * The sample as the one that runs the tasks of the workbench and of other plugins: the contribution "tasks". Tasks live
 * in its ledger, and the changes that they prepare in copies of the project.
 */
import { IDE_GENERATED_TEST_VERIFIER, IDE_PROJECT_CHECKS_VERIFIER } from '#contracts/plugin-api/agents/ide-tools.ts';
import {
  IDE_ASSISTANT_VERIFIERS,
  type IdeAssistantRequest,
  type IdeAssistantSubjectData,
} from '#contracts/plugin-api/agents/ide-assistants.ts';
import { createAgentActionLedgerState, IDE_ASSISTANT_REPORT } from '#contracts/shared/ai-tasks/reports.ts';
import { IDE_TOOL_CATALOGUE, type IdeToolName, ideToolWireName } from '#contracts/shared/ai-tasks/ide/tools.ts';
import { verificationEffectDigest } from '#contracts/shared/ai-tasks/ledger/verification-currency.ts';
import { canonicalJson2 } from '#contracts/shared/json/canonical.ts';
import { sha256Hex } from '#contracts/shared/json/sha256.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { Client } from '../client.ts';
import type { Automations } from './automations.ts';
import { change, newRecord, read, type Attempt } from './ledger.ts';
import { filledIn, scriptedWork } from './script.ts';

// oxlint-disable-next-line typescript/no-explicit-any
type Loose = any;

/** The longest that a command keeps its caller waiting, who then asks for the rest of it. */
const COMMAND_WAIT_MS = 20_000;
/**
 * A task in one of these states isn't moved to another by end or by work, so a report that comes
 * after a cancellation changes neither the state nor the reports. `ready_to_apply` and
 * `review_required` aren't among them: such a task can still be cancelled.
 */
const FINAL = ['completed', 'failed', 'cancelled', 'abandoned'];
/**
 * Hashes the canonical JSON, not the text of a plain `JSON.stringify`, and adds the prefix that
 * digests carry in the ledger.
 */
const digestOf = (value: unknown): string => `sha256:${sha256Hex(canonicalJson2(value))}`;

/**
 * An answer of "no" with a code for the caller. The contribution at the end sends `code` if an
 * error has one, or else its message.
 */
class Refusal extends Error {
  readonly code: string;

  constructor(code: string) {
    super(code);
    this.code = code;
  }
}

/** What a task holds while the plugin runs. */
interface Running {
  readonly attempt: Attempt;
  /**
   * The root in which the workspace was found. The script is read with it, and copies are opened
   * from it.
   */
  readonly root: Loose;
  readonly workspaceId: string;
  /** Of what the task is about. */
  readonly revision: string;
  /**
   * Aborted by cancel. Work looks at it between its steps, so a call that is under way is finished
   * first.
   */
  readonly stopped: AbortController;
  /** By which the window and its gateway know the attempt. */
  admission?: string;
  /**
   * The copy of the project, once there is one. Without it there is no prepared edit to hand out
   * and nothing for cancel to discard.
   */
  lease?: Loose;
  /**
   * Of the change set that the scan of the copy found. It ties the verification, the report and
   * the prepared edit to the same changes.
   */
  artifactDigest?: string;
}

/**
 * A call of the workbench's tools by an outside agent: for the attempt to which the person has let it in, or else for a
 * task that the plugin keeps for all others. Answers the whole result.
 */
export type RoutedCall = (admission: string | undefined, wireName: string, args: object) => Promise<Loose>;

export function provideTasks(
  { call, agentContribution }: Client,
  changed: () => unknown,
  automations: Pick<Automations, 'accept' | 'cancel'>,
): RoutedCall {
  // Tasks opened since the plugin started, by task id. They stay here after their end, so that a
  // prepared edit can still be fetched.
  const running = new Map<string, Running>();
  // By idempotency key. It holds promises, not results, so a repeated request finds an admission
  // that is still going on.
  const admitted = new Map<string, Promise<Attempt>>();
  const watches = new Map<string, Loose>();
  // Computations that may outlast one request, by operation id, until their result has been handed
  // out.
  const commands = new Map<string, Promise<Loose>>();
  // Resolved by the next announcement and then replaced, so each promise stands for one piece of
  // news.
  let news = Promise.withResolvers<void>();
  // Counts the announcements; it is the cursor that watchers get and send back.
  let sequence = 0;

  function announce(): void {
    // Raised before the waiting ones are woken, so that they answer with the new number.
    sequence += 1;
    news.resolve();
    news = Promise.withResolvers();
    void changed();
  }

  async function recordOf(taskId: string): Promise<Loose> {
    // Read from the ledger, not from `running`, so tasks from before the plugin's start are found
    // as well.
    const { document } = await read(call);
    const record = document.records.find(({ task }: Loose) => task.id === taskId);
    if (!record) throw new Refusal('task_not_found');
    return record;
  }

  // The way to change a task that exists: it raises the revision, stamps the time, and announces
  // once the ledger is published. The callback sees the revision already raised, and may run again
  // if the host was faster, so it should do nothing beyond the record.
  async function edit(taskId: string, change_: (record: Loose, now: string) => void): Promise<void> {
    const now = new Date().toISOString();
    await change(call, ({ records }) => {
      const record = records.find(({ task }: Loose) => task.id === taskId);
      record.task.revision += 1;
      record.task.updatedAt = now;
      change_(record, now);
    });
    announce();
  }

  function end(taskId: string, state: string, reasonCode: string | null = null): Promise<void> {
    return edit(taskId, (record, now) => {
      // The first end counts. The edit is published all the same, with a new revision and time but
      // the old state.
      if (FINAL.includes(record.task.state)) return;
      record.task.state = state;
      const attempt = record.attempts.at(-1);
      attempt.endedAt ??= now;
      // The attempt's outcome knows fewer words than the task's state: whatever isn't `cancelled`
      // or `failed` counts as `completed`.
      attempt.outcome = state === 'cancelled' || state === 'failed' ? state : 'completed';
      attempt.reasonCode = reasonCode;
    });
  }

  // There is no direct way here from a workspace id to its root, so each root is asked for its id
  // until one fits. A root without an answer is passed over.
  async function rootOf(workspaceId: string): Promise<Loose> {
    for (const root of await call('workspace.roots')) {
      const input = { rootRef: root, path: 'any' };
      const { value } = await call('hostservice.call', 'agent-sessions', 'fileSessions', input);
      if (value?.workspaceId === workspaceId) return root;
    }
    throw new Refusal('task_workspace_unknown');
  }

  // For the host's answers of the form `ok` with a value or a code; a code becomes an error.
  const valueOf = (answer: Loose): Loose => {
    if (!answer.ok) throw new Error(answer.code);
    return answer.value;
  };

  async function openCopy({ attempt, root }: Running): Promise<Loose> {
    // The copy starts from the commit that is checked out. The output ends with a line break,
    // which `trim` removes before it becomes part of the revision.
    const { stdout } = await call('git.run', ['rev-parse', 'HEAD'], null);
    const { taskId, attemptId } = attempt;
    // One rule for all paths: files may be created, deleted, renamed and replaced, and their
    // executable bit may change.
    const rule = { id: 'all', include: ['**'], exclude: [], content: 'opaque-bytes', executable: 'allow-toggle' };
    const operations = ['create', 'delete', 'rename', 'replace'];
    const opened = await call('agents.workspace.open', root, {
      taskId,
      attemptId,
      mode: 'isolated',
      automation: false,
      baseRevision: `git:${stdout.trim()}`,
      writePolicy: { format: 'agent-change-policy@1', rules: [{ ...rule, operations }] },
    });
    return valueOf(opened).lease;
  }

  /** The agent's own work, from the request to the report. */
  async function work(task: Running, request: IdeAssistantRequest, invocation: Loose): Promise<void> {
    const { attempt, root, revision, stopped } = task;
    // The script for the command stands in for a model: it says how long to wait, which tools to
    // call, what to write and what to report.
    const script = await scriptedWork(call, root, request.command);
    if (script.delayMs) await new Promise((resolve) => setTimeout(resolve, script.delayMs));
    // The task may have been cancelled during the delay; then no tool is called and no copy
    // opened.
    if (stopped.signal.aborted) return;
    const answers: Loose[] = [];
    // One after another, in the script's order, because the report is filled in from the list of
    // answers.
    for (const [tool, args] of script.tools ?? []) answers.push(await useTool(task, tool, args));
    const report = filledIn(script.report, request, revision, answers);
    let files: string[] = [];
    // Both are needed, the mode that allows a change and a script that makes one. Otherwise
    // `files` stays empty, nothing is verified, and the task ends as `completed`.
    if (invocation.requestedMode === 'diagnose-and-prepare' && (script.files || script.refactor)) {
      // Put on the task at once, before the first write, so a cancellation in the middle can
      // discard the copy.
      task.lease = await openCopy(task);
      for (const [path, content] of Object.entries(script.files ?? {})) {
        valueOf(await call('agents.workspace.writeFile', task.lease, { path, content }));
      }
      if (script.refactor) {
        // Goes through the recorded tool call, with the plan that the report was filled in with,
        // so the steps applied belong to the plan reported.
        await useTool(task, 'ide.applyRefactoring', { plan: report.plan, selectedSteps: script.refactor });
      }
      const { review, rejected } = valueOf(await call('agents.workspace.scan', task.lease));
      // A scan without a review is a failure. The error leaves work, and admit ends the task as
      // `failed` with this text.
      if (!review) throw new Error(rejected?.code ?? 'nothing was changed');
      task.artifactDigest = review.changeSetDigest;
      files = review.entries.map(({ path }: Loose) => path);
    }
    if (stopped.signal.aborted) return;
    const found = files.length > 0 ? await verified(task, request.command, invocation.actionId, report) : null;
    // Looked at again because the verification takes time, during which cancel may have ended the
    // task.
    if (stopped.signal.aborted) return;
    await edit(attempt.taskId, (record, now) => {
      if (FINAL.includes(record.task.state)) return;
      const isPassed = found?.outcome === 'passed';
      // Passed gives `ready_to_apply`, any other outcome of a check `review_required`, and no
      // check at all `completed`. Set before addVerification, which copies the state as its
      // decision.
      record.task.state = found ? (isPassed ? 'ready_to_apply' : 'review_required') : 'completed';
      record.attempts.at(-1).endedAt = now;
      addReport(record, { reportJson: JSON.stringify(report), files, artifactDigest: task.artifactDigest });
      if (found) addVerification(record, now, found);
    });
    // After the report is in the ledger. A cancelled task doesn't get here; cancel releases its
    // attempt.
    if (task.admission) await call('agents.tasks.releaseAttempt', task.admission);
  }

  /** One call of the workbench's tools, recorded before it is made. */
  async function callTool(task: Running, tool: Loose, args: object): Promise<Loose> {
    // The effect is in the ledger as `executing` before the host is asked, and is settled as
    // `succeeded` or `failed` afterwards. If the plugin stops in between, the row still tells that
    // a call was begun.
    const { attempt, workspaceId, revision } = task;
    const { taskId, attemptId, generation } = attempt;
    const effect = {
      id: `effect-${crypto.randomUUID()}`,
      taskId,
      attemptId,
      kind: 'tool-call',
      idempotencyKey: `gateway:${crypto.randomUUID()}`,
      facts: {
        operation: ideToolWireName(tool),
        argsDigest: `sha256:${sha256Hex(JSON.stringify(args))}`,
        taskGeneration: generation,
        workspaceId,
      },
      recordedAt: new Date().toISOString(),
    };
    await edit(taskId, ({ effects }) => void effects.push({ ...effect, status: 'executing' }));
    const request = { ...attempt, tool, args, projectId: workspaceId, revision };
    // An error is kept as a value for now, so that the row is settled before it is thrown on.
    const answer = await call('agents.ide.invoke', effect.id, request).catch((error: Error) => error);
    // A call that came through but whose outcome isn't `ok` also counts as failed in the ledger.
    const isDone = !(answer instanceof Error) && answer.outcome.ok;
    await edit(taskId, ({ effects }, settledAt) => {
      const row = effects.find(({ id }: Loose) => id === effect.id);
      Object.assign(row, { status: isDone ? 'succeeded' : 'failed', settledAt });
    });
    if (answer instanceof Error) throw answer;
    // The whole answer, even with a bad outcome: an outside agent gets it as it is, while useTool
    // turns it into an error.
    return answer;
  }

  async function useTool(task: Running, tool: Loose, args: object): Promise<Loose> {
    const { outcome } = await callTool(task, tool, args);
    if (!outcome.ok) throw new Error(outcome.code);
    return outcome.data;
  }

  /** The host's own check of what the agent has prepared. One that could not be made never counts as passed. */
  async function verified(task: Running, command: string, actionId: string, report: Loose): Promise<Loose> {
    // Set whenever this is called, since work verifies only if the scan has found files, and
    // stores the digest along with them.
    const artifactDigest = digestText(task.artifactDigest!);
    // Functions, so that just the chosen one looks into the report: `candidateJSON`, for instance,
    // is parsed for `cover-tests` alone.
    const checks: Record<string, () => object> = {
      refactoring: () => ({
        verifier: IDE_ASSISTANT_VERIFIERS.refactoring,
        plan: report.plan,
        selectedSteps: report.selectedSteps,
        artifactDigest,
      }),
      'performance.optimize': () => ({ verifier: IDE_ASSISTANT_VERIFIERS.performance, artifactDigest }),
      'debug.investigate': () => ({
        verifier: IDE_ASSISTANT_VERIFIERS.debugRegression,
        artifactDigest,
        ...report.regression,
      }),
      'cover-tests': () => ({ verifier: IDE_GENERATED_TEST_VERIFIER, test: JSON.parse(report.candidateJSON) }),
    };
    // Commands without a check of their own are verified by the project's checks.
    const check = checks[command] ?? (() => ({ verifier: IDE_PROJECT_CHECKS_VERIFIER, actionId, artifactDigest }));
    try {
      // `check()` is called inside the `try`, so a report that can't be parsed ends as
      // `unavailable` like a failed call.
      return await call('agents.ide.verify', crypto.randomUUID(), { ...task.attempt, ...check() });
    } catch (error) {
      // Not `passed`, so the task goes to `review_required`. The message is cut to 128 characters.
      return { outcome: 'unavailable', reasonCode: (error as Error).message.slice(0, 128) };
    }
  }

  /** Answers the value of a command, or that it goes on. */
  async function answerOf(operationId: string): Promise<Loose> {
    const running_ = commands.get(operationId);
    if (!running_) throw new Refusal('task_operation_unknown');
    // Null means that the time ran out. The computations don't resolve to null, so the two can't
    // be confused.
    const later = new Promise<null>((resolve) => setTimeout(resolve, COMMAND_WAIT_MS, null));
    const answer = await Promise.race([running_, later]);
    // The command stays in the map, and the caller comes back for it with `operation.next`.
    if (answer === null) return { pending: true, operationId };
    // Handed out once: asking again for the same operation gives `task_operation_unknown`.
    commands.delete(operationId);
    return answer;
  }

  async function admit(request: Loose, start: unknown): Promise<Attempt> {
    // A grant that comes with the request is redeemed before anything is opened, so a bad one
    // leaves no task behind. A request without a grant goes on without this check.
    if (start !== undefined && !(await call('agents.tasks.redeemStart', start))) {
      throw new Refusal('agent_start_grant_invalid');
    }
    const { invocation } = request;
    const task = await open(request);
    const { taskId } = task.attempt;
    const asked: IdeAssistantRequest = JSON.parse((invocation.subject.data as IdeAssistantSubjectData).requestJson);
    // Not awaited: the caller gets the attempt at once and learns the rest from the ledger or a
    // watch. An error of the work ends the task here, with at most 128 characters of its message
    // as the reason.
    void work(task, asked, invocation).catch((error: Error) => end(taskId, 'failed', error.message.slice(0, 128)));
    return task.attempt;
  }

  /** A task in the ledger, with an attempt that may begin. */
  async function open({ invocation, title, workspace }: Loose): Promise<Running> {
    const now = new Date().toISOString();
    const taskId = `task-${crypto.randomUUID()}`;
    const attempt = { taskId, attemptId: `attempt-${crypto.randomUUID()}`, generation: 1 };
    // Looked up before the ledger is touched, so an unknown workspace refuses the request without
    // leaving a record.
    const root = await rootOf(workspace.workspaceId);
    // The part before the slash is the plugin that owns the task: `sample.agents/outside` gives
    // `sample.agents`.
    const [ownerPlugin] = invocation.actionId.split('/');
    const { subject } = invocation;
    const association = { namespace: ownerPlugin, kind: subject.kind, id: subject.id, revision: subject.revision };
    // The action names its subject without the data. Of the data, the record keeps the digest and
    // size in the context.
    const { data: _, ...identity } = subject;
    // Decides the route below: a preparing action needs its own copy, the right to change files
    // and a verification, any other just reads.
    const prepares = invocation.requestedMode === 'diagnose-and-prepare';
    const action = {
      actionId: invocation.actionId,
      actionVersion: 1,
      descriptorRevision: invocation.descriptorRevision,
      subject: identity,
      requestedMode: invocation.requestedMode,
      idempotencyKey: invocation.idempotencyKey,
      requirements: {
        route: {
          schemaVersion: 1,
          capabilities: prepares
            ? ['structured-result', 'workspace-read', 'workspace-isolated', 'verification']
            : ['structured-result', 'workspace-read'],
          workspace: prepares ? 'isolated' : 'read-only',
          permissions: prepares ? ['read', 'mutate'] : ['read'],
          verification: prepares,
          delivery: false,
        },
        result: { ...IDE_ASSISTANT_REPORT },
      },
      association,
    };
    const record = newRecord(attempt, null, now, {
      ownerPlugin,
      kind: 'plugin-action',
      workspaceId: workspace.workspaceId,
      goalRef: { kind: 'agent-action', id: invocation.actionId },
      presentation: { title, source: 'user', updatedAt: now },
      origin: { kind: 'plugin', principalId: ownerPlugin, entrypoint: 'action' },
      associations: [association],
      action,
    });
    record.contexts.push(contextOf(attempt, subject, now));
    // Derived from the task, so the record must already have its action.
    record.actionState = createAgentActionLedgerState(record.task);
    // The task is in the ledger before the host is asked to admit its attempt. The record was
    // built outside the callback, so a repeated edit adds the same one.
    await change(call, ({ records }) => records.push(record));
    const { workspaceId } = workspace;
    const task: Running = { attempt, root, workspaceId, revision: subject.revision, stopped: new AbortController() };
    running.set(taskId, task);
    const admission = await call('agents.tasks.admitAttempt', {
      schemaVersion: 1,
      task: taskId,
      attempt: attempt.attemptId,
      generation: attempt.generation,
      provider: { canonicalId: 'sample.agents/tasks', catalogGeneration: '1' },
      runtime: { profileId: 'script' },
      costCeiling: { tier: 'free', maxCalls: 100 },
    });
    // With this, the function returned at the end finds the task that an outside agent is let in
    // to.
    task.admission = admission.admission;
    // Needed here because the record was added by `change` directly, not by edit, which would
    // announce it.
    announce();
    return task;
  }

  // The promise is kept, so outside agents that call at the same time share one task instead of
  // opening one each.
  let outside: Promise<Running> | undefined;
  const OUTSIDE = { kind: 'gateway', schemaId: 'sample.gateway', schemaVersion: 1, id: 'gateway', revision: '1' };

  // Uses the first root, and calls open without admit: the task gets a record and an attempt, but
  // no script runs in it. As a `diagnose` task it has a route that reads.
  async function openForOutsiders(): Promise<Running> {
    const [rootRef] = await call('workspace.roots');
    const { value } = await call('hostservice.call', 'agent-sessions', 'fileSessions', { rootRef, path: 'any' });
    const invocation = {
      actionId: 'sample.agents/outside',
      descriptorRevision: digestOf('outside'),
      subject: { ...OUTSIDE, data: {} },
      requestedMode: 'diagnose',
      idempotencyKey: crypto.randomUUID(),
    };
    return open({ invocation, title: 'Outside agents', workspace: value });
  }

  const operations: Record<string, (request: Loose, start?: unknown) => Promise<Loose>> = {
    actionAvailability: async ({ actionIds }) => ({ available: actionIds }),
    async admitAction({ request }, start) {
      const { idempotencyKey } = request.invocation;
      // Nothing is awaited between looking up and storing, so two requests with the same key can't
      // both start an admission.
      const known = admitted.get(idempotencyKey) ?? admit(request, start);
      admitted.set(idempotencyKey, known);
      return { ...(await known) };
    },
    async getAction({ handle }) {
      const { task, actionReports } = await recordOf(handle.taskId);
      // The last report is the current one; null means that the task hasn't reported yet.
      return { task, report: actionReports.at(-1) ?? null };
    },
    async get({ taskId }) {
      const { task, attempts, verifications, effects } = await recordOf(taskId);
      return { task, attempts, verifications, effects };
    },
    async list() {
      const { document } = await read(call);
      return { tasks: document.records.map(({ task }: Loose) => task) };
    },
    async 'watch.open'(request) {
      const watchId = crypto.randomUUID();
      watches.set(watchId, request);
      return { watchId, cursor: sequence };
    },
    async 'watch.next'({ watchId, cursor, waitMs }) {
      if (!watches.has(watchId)) throw new Refusal('watch_unknown');
      // Waits only if the caller is up to date. With the sequence at 6, cursor 4 is answered at
      // once with 6, while cursor 6 waits for news or for `waitMs`, after which it may get the
      // same 6 back.
      if (cursor >= sequence) await Promise.race([news.promise, new Promise((next) => setTimeout(next, waitMs))]);
      return { cursor: sequence };
    },
    async 'watch.close'({ watchId }) {
      watches.delete(watchId);
      return {};
    },
    async preparedEdit({ taskId }) {
      // Both come from memory. A task without a copy, or one this run of the plugin hasn't opened,
      // is refused.
      const { lease, artifactDigest } = running.get(taskId) ?? {};
      if (!lease) throw new Refusal('task_prepared_edit_unavailable');
      return valueOf(await call('agents.workspace.preparedEdit', lease, artifactDigest));
    },
    async cancel({ taskId }) {
      const task = running.get(taskId);
      // The signal comes first, so work stops at its next look while the ledger is still being
      // written. A task that isn't in memory is ended in the ledger alone.
      task?.stopped.abort();
      await end(taskId, 'cancelled');
      // The copy goes after the task has ended, and the attempt is released last.
      if (task?.lease) await call('agents.workspace.discard', task.lease);
      if (task?.admission) await call('agents.tasks.releaseAttempt', task.admission);
      return {};
    },
  };
  /** These answer themselves whether they have ended. */
  const polled: Record<string, (request: Loose) => Promise<Loose>> = {
    async refactoringPlan({ taskId, plan, selectedSteps }) {
      const task = running.get(taskId);
      if (!task) throw new Refusal('task_not_found');
      const request = { verifier: IDE_ASSISTANT_VERIFIERS.refactoring, plan, selectedSteps, artifactDigest: null };
      // Also the id under which the host knows the verification, which is how `operation.cancel`
      // can reach it.
      const operationId = crypto.randomUUID();
      // Both handlers answer with an object, so a failure waits in the map as a result like any
      // other until somebody asks.
      const computed = call('agents.ide.verify', operationId, { ...task.attempt, ...request }).then(
        ({ refactoring: value, reasonCode }) =>
          value ? { ok: true, value } : { ok: false, error: { code: reasonCode ?? 'ide_refactoring_result_invalid' } },
        (error: Error) => ({ ok: false, error: { code: error.message } }),
      );
      // Stored first, because answerOf looks it up there.
      commands.set(operationId, computed);
      return answerOf(operationId);
    },
    'operation.next': ({ operationId }) => answerOf(operationId),
    async 'operation.cancel'({ operationId }) {
      await call('agents.ide.cancel', operationId);
      return { ok: true, value: {} };
    },
  };

  agentContribution('tasks', async ({ message }) => {
    // One contribution takes several kinds of message: automations, requests to open a task's tab,
    // and operations. The first that is present decides.
    const { automation, automationCancel, execution, open, openAssociated } = message.input;
    if (automation) return automations.accept(automation);
    if (automationCancel) return automations.cancel(automationCancel.id);
    if (open || openAssociated) {
      return { schemaVersion: 1, view: 'task', params: { taskId: (open ?? openAssociated).taskId ?? null } };
    }
    const { operation, request, start } = execution;
    try {
      // Passed on as they are, since these say `ok` or `pending` themselves; the others are
      // wrapped below.
      if (polled[operation]) return JSON.stringify(await polled[operation](request));
      const serve = operations[operation];
      if (!serve) throw new Refusal('task_operation_unsupported');
      return JSON.stringify({ ok: true, value: await serve(request, start) });
    } catch (error) {
      return { ok: false, error: { code: (error as Loose).code ?? (error as Error).message } };
    }
  });

  return async (admission, wireName, args) => {
    // An admission leads to its own task, and an unknown one is refused below, not sent to the
    // shared task. Without an admission the call belongs to the task for all others.
    const task = admission
      ? [...running.values()].find((each) => each.admission === admission)
      : await (outside ??= openForOutsiders());
    // Agents use the wire name, so the tool is found by translating each catalogue name and
    // comparing.
    const tool = Object.keys(IDE_TOOL_CATALOGUE).find((name) => ideToolWireName(name as IdeToolName) === wireName);
    if (!task || !tool) throw new Refusal('task_not_found');
    // This tool changes files, so the task gets a copy before its first use and keeps it for later
    // ones.
    if (tool === 'ide.applyRefactoring') task.lease ??= await openCopy(task);
    return callTool(task, tool, args);
  };
}

function contextOf({ attemptId }: Attempt, subject: Loose, createdAt: string): Loose {
  // The size is that of the JSON text in UTF-8. Tokens are estimated at four bytes each and
  // rounded up: 10 bytes count as 3 tokens.
  const bytes = utf8Length(JSON.stringify(subject.data));
  const item = {
    source: { kind: subject.kind, reference: subject.id },
    revision: subject.revision,
    digest: digestOf(subject.data),
    bytes,
    tokens: Math.ceil(bytes / 4),
  };
  const { tokens } = item;
  // The budget is exactly what the single item uses.
  const budget = { maxItems: 1, maxBytes: bytes, maxTokens: tokens, usedBytes: bytes, usedTokens: tokens };
  const manifest = { schemaVersion: 1, attemptId, createdAt, items: [item], budget };
  // Taken over the manifest before the digest is added. The report later names the context by it.
  return { ...manifest, digest: digestOf(manifest) };
}

function addReport(record: Loose, { reportJson, files, artifactDigest }: Loose): void {
  const { task, attempts, contexts, actionReports, actionState } = record;
  const { action } = task;
  const attempt = attempts.at(-1);
  // The files decide: without any, the report proposes no change and carries no digest.
  const isPrepared = files.length > 0;
  const report = {
    schemaVersion: 1,
    actionId: action.actionId,
    descriptorRevision: action.descriptorRevision,
    taskId: task.id,
    taskGeneration: task.generation,
    attemptId: attempt.id,
    contextRevision: contexts.at(-1).digest,
    subjectId: action.subject.id,
    subjectRevision: action.subject.revision,
    reportRevision: actionReports.length + 1,
    state: 'complete',
    completeness: { state: 'complete' },
    conclusion: { summary: 'As the script says', limitations: [], evidence: [] },
    result: { schemaId: IDE_ASSISTANT_REPORT.id, schemaVersion: IDE_ASSISTANT_REPORT.version, data: { reportJson } },
    proposedChange: {
      state: isPrepared ? 'prepared' : 'none',
      artifactDigest: isPrepared ? digestText(artifactDigest) : null,
      files,
    },
    verification: { state: 'not-requested', reportId: null },
    delivery: { state: 'not-requested', recordIds: [] },
  };
  // Taken before it becomes part of the row. The action's state below repeats it with the
  // revision, so both point to this report; the first has revision 1.
  const digest = digestOf(report);
  actionReports.push({ ...report, digest });
  const { schemaId, schemaVersion } = report.result;
  actionState.report = { schemaId, schemaVersion, reportRevision: report.reportRevision, digest };
}

function digestText(digest: string): string {
  // Takes a digest with or without the prefix: `abc` and `sha256:abc` both give `sha256:abc`.
  return `sha256:${digest.replace(/^sha256:/, '')}`;
}

function addVerification({ task, attempts, effects, verifications }: Loose, observedAt: string, found: Loose): void {
  // An `unavailable` result has just an outcome and a reason, so the verifier and the three kinds
  // of evidence are added where present.
  const { verifier, outcome, reasonCode, refactoring, benchmark, debugRegression } = found;
  // Edit has already raised the revision when this runs, hence the 1 taken off below: if the task
  // was checked at 5, edit makes it 6 and the row says 5.
  const attemptId = attempts.at(-1).id;
  verifications.push({
    schemaVersion: 2,
    id: `verification-${crypto.randomUUID()}`,
    taskId: task.id,
    attemptId,
    taskGeneration: task.generation,
    taskRevision: task.revision - 1,
    ...(verifier && { verifier }),
    summary: { decision: task.state, outcome, reasonCode },
    effectDigest: verificationEffectDigest(effects, task.id, attemptId),
    observedAt,
    ...(refactoring && { refactoring }),
    ...(benchmark && { benchmark }),
    ...(debugRegression && { debugRegression }),
  });
}
