/**
 * The sample as the one that runs the tasks of the workbench and of other plugins: the contribution "tasks". Tasks live
 * in its ledger, and the changes that they prepare in copies of the project.
 */
import {
  IDE_ASSISTANT_REPORT,
  type IdeAssistantRequest,
  type IdeAssistantSubjectData,
} from '#contracts/plugin-api/agents/ide-assistants.ts';
import { createAgentActionLedgerState } from '#contracts/shared/ai-tasks/reports.ts';
import { verificationEffectDigest } from '#contracts/shared/ai-tasks/ledger/verification-currency.ts';
import { canonicalJson2 } from '#contracts/shared/json/canonical.ts';
import { sha256Hex } from '#contracts/shared/json/sha256.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { Client } from '../client.ts';
import { change, newRecord, read, type Attempt } from './ledger.ts';
import { filledIn, scriptedWork } from './script.ts';

// oxlint-disable-next-line typescript/no-explicit-any
type Loose = any;

const FINAL = ['completed', 'failed', 'cancelled', 'abandoned'];
const digestOf = (value: unknown): string => `sha256:${sha256Hex(canonicalJson2(value))}`;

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
  readonly root: Loose;
  readonly stopped: AbortController;
  lease?: Loose;
  artifactDigest?: string;
}

export function provideTasks({ call, agentContribution }: Client, changed: () => unknown): void {
  const running = new Map<string, Running>();
  const admitted = new Map<string, Promise<Attempt>>();
  const watches = new Map<string, Loose>();
  let news = Promise.withResolvers<void>();
  let sequence = 0;

  function announce(): void {
    sequence += 1;
    news.resolve();
    news = Promise.withResolvers();
    void changed();
  }

  async function recordOf(taskId: string): Promise<Loose> {
    const { document } = await read(call);
    const record = document.records.find(({ task }: Loose) => task.id === taskId);
    if (!record) throw new Refusal('task_not_found');
    return record;
  }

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
      if (FINAL.includes(record.task.state)) return;
      record.task.state = state;
      const attempt = record.attempts.at(-1);
      attempt.endedAt ??= now;
      attempt.outcome = state === 'cancelled' || state === 'failed' ? state : 'completed';
      attempt.reasonCode = reasonCode;
    });
  }

  async function rootOf(workspaceId: string): Promise<Loose> {
    for (const root of await call('workspace.roots')) {
      const input = { rootRef: root, path: 'any' };
      const { value } = await call('hostservice.call', 'agent-sessions', 'fileSessions', input);
      if (value?.workspaceId === workspaceId) return root;
    }
    throw new Refusal('task_workspace_unknown');
  }

  const valueOf = (answer: Loose): Loose => {
    if (!answer.ok) throw new Error(answer.code);
    return answer.value;
  };

  async function openCopy({ attempt, root }: Running): Promise<Loose> {
    const { stdout } = await call('git.run', ['rev-parse', 'HEAD'], null);
    const { taskId, attemptId } = attempt;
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
    const { attempt, root, stopped } = task;
    const { revision } = invocation.subject;
    const script = await scriptedWork(call, root, request.command);
    if (script.delayMs) await new Promise((resolve) => setTimeout(resolve, script.delayMs));
    if (stopped.signal.aborted) return;
    let files: string[] = [];
    if (invocation.requestedMode === 'diagnose-and-prepare' && script.files) {
      task.lease = await openCopy(task);
      for (const [path, content] of Object.entries(script.files)) {
        valueOf(await call('agents.workspace.writeFile', task.lease, { path, content }));
      }
      const { review, rejected } = valueOf(await call('agents.workspace.scan', task.lease));
      if (!review) throw new Error(rejected?.code ?? 'nothing was changed');
      task.artifactDigest = review.changeSetDigest;
      files = review.entries.map(({ path }: Loose) => path);
    }
    if (stopped.signal.aborted) return;
    const reportJson = JSON.stringify(filledIn(script.report, request, revision));
    await edit(attempt.taskId, (record, now) => {
      if (FINAL.includes(record.task.state)) return;
      record.task.state = files.length > 0 ? 'review_required' : 'completed';
      record.attempts.at(-1).endedAt = now;
      addReport(record, { reportJson, files, artifactDigest: task.artifactDigest });
      if (files.length > 0) addVerification(record, now);
    });
  }

  async function admit({ invocation, title, workspace }: Loose): Promise<Attempt> {
    const now = new Date().toISOString();
    const taskId = `task-${crypto.randomUUID()}`;
    const attempt = { taskId, attemptId: `attempt-${crypto.randomUUID()}`, generation: 1 };
    const root = await rootOf(workspace.workspaceId);
    const [ownerPlugin] = invocation.actionId.split('/');
    const { subject } = invocation;
    const association = { namespace: ownerPlugin, kind: subject.kind, id: subject.id, revision: subject.revision };
    const { data, ...identity } = subject;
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
    record.actionState = createAgentActionLedgerState(record.task);
    await change(call, ({ records }) => records.push(record));
    const task: Running = { attempt, root, stopped: new AbortController() };
    running.set(taskId, task);
    announce();
    const request: IdeAssistantRequest = JSON.parse((data as IdeAssistantSubjectData).requestJson);
    void work(task, request, invocation).catch((error: Error) => end(taskId, 'failed', error.message.slice(0, 128)));
    return attempt;
  }

  const operations: Record<string, (request: Loose, caller: string) => Promise<Loose>> = {
    actionAvailability: async ({ actionIds }) => ({ available: actionIds }),
    async admitAction({ request }) {
      const { idempotencyKey } = request.invocation;
      const known = admitted.get(idempotencyKey) ?? admit(request);
      admitted.set(idempotencyKey, known);
      return { ...(await known) };
    },
    async getAction({ handle }) {
      const { task, actionReports } = await recordOf(handle.taskId);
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
      if (cursor >= sequence) await Promise.race([news.promise, new Promise((next) => setTimeout(next, waitMs))]);
      return { cursor: sequence };
    },
    async 'watch.close'({ watchId }) {
      watches.delete(watchId);
      return {};
    },
    async preparedEdit({ taskId }) {
      const { lease, artifactDigest } = running.get(taskId) ?? {};
      if (!lease) throw new Refusal('task_prepared_edit_unavailable');
      return valueOf(await call('agents.workspace.preparedEdit', lease, artifactDigest));
    },
    async cancel({ taskId }) {
      const task = running.get(taskId);
      task?.stopped.abort();
      await end(taskId, 'cancelled');
      if (task?.lease) await call('agents.workspace.discard', task.lease);
      return {};
    },
  };

  agentContribution('tasks', async ({ message }) => {
    const { operation, request, caller } = message.input.execution;
    const serve = operations[operation];
    if (!serve) return { ok: false, error: { code: 'task_operation_unsupported' } };
    try {
      return { ok: true, value: await serve(request, caller) };
    } catch (error) {
      return { ok: false, error: { code: (error as Loose).code ?? (error as Error).message } };
    }
  });
}

function contextOf({ attemptId }: Attempt, subject: Loose, createdAt: string): Loose {
  const bytes = utf8Length(JSON.stringify(subject.data));
  const item = {
    source: { kind: subject.kind, reference: subject.id },
    revision: subject.revision,
    digest: digestOf(subject.data),
    bytes,
    tokens: Math.ceil(bytes / 4),
  };
  const { tokens } = item;
  const budget = { maxItems: 1, maxBytes: bytes, maxTokens: tokens, usedBytes: bytes, usedTokens: tokens };
  const manifest = { schemaVersion: 1, attemptId, createdAt, items: [item], budget };
  return { ...manifest, digest: digestOf(manifest) };
}

function addReport(record: Loose, { reportJson, files, artifactDigest }: Loose): void {
  const { task, attempts, contexts, actionReports, actionState } = record;
  const { action } = task;
  const attempt = attempts.at(-1);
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
      artifactDigest: isPrepared ? `sha256:${artifactDigest.replace(/^sha256:/, '')}` : null,
      files,
    },
    verification: { state: 'not-requested', reportId: null },
    delivery: { state: 'not-requested', recordIds: [] },
  };
  const digest = digestOf(report);
  actionReports.push({ ...report, digest });
  const { schemaId, schemaVersion } = report.result;
  actionState.report = { schemaId, schemaVersion, reportRevision: report.reportRevision, digest };
}

/** Nothing has checked the change, and the report says so. */
function addVerification({ task, attempts, effects, verifications }: Loose, observedAt: string): void {
  const attemptId = attempts.at(-1).id;
  verifications.push({
    schemaVersion: 2,
    id: `verification-${crypto.randomUUID()}`,
    taskId: task.id,
    attemptId,
    taskGeneration: task.generation,
    taskRevision: task.revision - 1,
    summary: { decision: task.state, outcome: 'unavailable', reasonCode: 'verification_not_run' },
    effectDigest: verificationEffectDigest(effects, task.id, attemptId),
    observedAt,
  });
}
