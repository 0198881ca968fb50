/** Sessions as their owner plugin sees them: it starts them, and reads what they have said. */
import type { TaskLedgerDocument, TaskLedgerRecord } from '#contracts/shared/ai-tasks/ledger/records.ts';
import type { AgentSessionRecord } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import { isAgentTaskId, isAgentToken } from '#contracts/shared/ai-tasks/values.ts';
import { isWholeNumber } from '#contracts/shared/records/members.ts';
import type { LedgerOwner } from '../../ledger/bridge/contract.ts';
import type { ContentCurrency } from '../../content/currency.ts';
import { taskContentNamespace } from '../../content/namespace.ts';
import type { TaskContentReader, TaskContentSnapshot } from '../../content/reader.ts';
import type { AgentSessionHost } from '../host/agent-session-host.ts';
import type { AdmittedSession, SessionIdentity } from '../host/contract.ts';
import { agentSessionFailureCode } from '../host/failure-code.ts';
import { sameSessionAttempt, sessionKey } from '../host/live-session.ts';
import { projectSessionRecent, projectSessionWire, type SessionRecent } from '../reads/projection.ts';
import type { CapturedSessionCaller, SessionLedgerReads, SessionReply, SessionRequest } from './contract.ts';

export interface RuntimeServicePorts {
  readonly ledger: SessionLedgerReads;
  readonly host: AgentSessionHost;
  readonly content: Pick<TaskContentReader, 'snapshot'>;
  /** Finds the tool and the place. Whatever the start needs later, it keeps. */
  readonly admit: (request: SessionRequest, resume: boolean, caller: CapturedSessionCaller) => Promise<AdmittedSession>;
  /**
   * Its result is ignored, so it has to throw or reject to stop a resume.
   */
  readonly resumeGuard?: (request: SessionRequest, caller: CapturedSessionCaller) => unknown;
}

/** Reads fail with these when the transcript has moved on beneath them. */
const MOVED: readonly string[] = ['task_content_not_found', 'task_content_stale'];
/**
 * Counted from zero, so a read runs up to four times before the queue is tried.
 */
const READ_TRIES = 3;
const TASK_FACTS = ['id', 'ownerPlugin', 'createdAt', 'generation', 'workspaceId', 'kind'] as const;
const SESSION_FACTS = ['ownerId', 'projectKey', 'taskId', 'attemptId', 'generation', 'windowId'] as const;

const stale = (): Error => new Error('agent_session_stale');

/**
 * A function that throws once the caller is no longer current, with the caller's signal attached,
 * so that content reads can both ask and be aborted.
 */
export function currencyOfCaller(caller: CapturedSessionCaller): ContentCurrency {
  return Object.assign(() => caller.assertCurrent(), { signal: caller.signal });
}

/** Throws when the task or its session became another one while it was read. */
export function assertSessionReadIdentity(captured: TaskLedgerRecord, current: TaskLedgerRecord | undefined): void {
  // A task that has gone counts as changed.
  if (!current || TASK_FACTS.some((name) => captured.task[name] !== current.task[name])) throw stale();
  const [before, now] = [captured.session, current.session];
  if (!before && !now) return;
  // A session that appeared or vanished during the read fails as well. An id may go from null to
  // "s1", but not from "s1" to "s2" or back to null.
  const isSame =
    before !== null &&
    now !== null &&
    SESSION_FACTS.every((name) => before[name] === now[name]) &&
    // It may have learnt its id meanwhile.
    (before.sessionId === null || before.sessionId === now.sessionId);
  if (!isSame) throw stale();
}

function changeCountOf({ reviews }: TaskLedgerRecord): number {
  // Counts different paths over all reviews, whatever their status: `a.ts` in two reviews and
  // `b.ts` in one make 2.
  return new Set(reviews.flatMap(({ files }) => files.map(({ path }) => path))).size;
}

export function pendingReviews({ reviews }: TaskLedgerRecord): number {
  return reviews.filter(({ status }) => status === 'pending').length;
}

/**
 * A project without a ledger reads as revision "0".
 */
const revisionOf = (document: TaskLedgerDocument | null): string => String(document?.ledgerRevision ?? 0);

export class AgentSessionRuntimeService {
  readonly #ports: RuntimeServicePorts;

  constructor(ports: RuntimeServicePorts) {
    this.#ports = ports;
  }

  /**
   * Owner and project come from the caller and not from the request, so a request can't name the
   * task of another plugin or project.
   */
  identity({ taskId, attemptId, generation }: SessionRequest, caller: LedgerOwner): SessionIdentity {
    if (!isAgentTaskId(taskId) || !isAgentToken(attemptId) || !isWholeNumber(generation, 1)) {
      throw new Error('agent_session_identity_invalid');
    }
    const { ownerId, projectKey } = caller;
    return { ownerId, projectKey, taskId, attemptId, generation };
  }

  async start(
    operation: 'start' | 'resume',
    request: SessionRequest,
    caller: CapturedSessionCaller,
  ): Promise<SessionReply> {
    const { ledger, host, resumeGuard, admit } = this.#ports;
    // Asked again after each wait below, because the window may close or the grant may change
    // meanwhile, and no session should start for a caller that has gone.
    caller.assertCurrent();
    const identity = this.identity(request, caller);
    const entry = ledger.entry(identity);
    if (operation === 'resume') await resumeGuard?.(request, caller);
    caller.assertCurrent();
    const admitted = await admit(request, operation === 'resume', caller);
    caller.assertCurrent();
    // What `admit` returns is held against the task, the attempt and the window asked for, so that
    // a mix-up there can't start a session under another identity.
    const isAsked =
      admitted.taskId === entry.task.id &&
      admitted.ownerId === caller.ownerId &&
      admitted.projectKey === caller.projectKey &&
      admitted.windowId === caller.windowId &&
      sameSessionAttempt(admitted, identity);
    if (!isAsked) throw new Error('agent_session_admission_invalid');
    // The host gets the caller's signal, which aborts with the window's page.
    const record = await host.start(admitted, caller.signal);
    return { value: { session: projectSessionWire(record) }, sourceRevision: String(record.revision) };
  }

  /** All sessions of the caller's project, each with what it did last. */
  async list(caller: CapturedSessionCaller): Promise<SessionReply> {
    const { ledger, content } = this.#ports;
    const document = ledger.readOptional(caller);
    const entries = (document?.records ?? []).filter(
      ({ task }) => task.ownerPlugin === caller.ownerId && task.kind === 'structured-session',
    );
    const current = currencyOfCaller(caller);
    // One snapshot serves all sessions that have a transcript. If there are none, the content
    // store isn't touched.
    const spoken = entries.filter(({ session }) => (session?.transcript.length ?? 0) > 0);
    const snapshot =
      spoken.length > 0
        ? await content.snapshot(
            spoken.map(({ task }) => taskContentNamespace(caller.ownerId, task.id, caller.projectKey)),
            current,
          )
        : undefined;
    const rows = [];
    for (const entry of entries) {
      // Each row may wait for content, so the caller is asked again before the next one.
      current();
      const { task, session } = entry;
      rows.push({
        task,
        session: session && projectSessionWire(session, false),
        readSeq: session?.readSeq ?? null,
        reviewCount: pendingReviews(entry),
        recent: await this.#recent(entry, caller, snapshot),
      });
    }
    current();
    // The rows were built over several waits. If any task or session has become another one since,
    // the whole list fails instead of mixing old and new.
    const now = new Map(ledger.readOptional(caller)?.records.map((entry) => [entry.task.id, entry]));
    for (const entry of entries) assertSessionReadIdentity(entry, now.get(entry.task.id));
    // The revision of the ledger as first read, from which the rows were made, and not of the
    // second reading.
    return { value: { rows }, sourceRevision: revisionOf(document) };
  }

  async recent(request: SessionRequest, caller: CapturedSessionCaller): Promise<SessionReply> {
    const entry = this.#ports.ledger.entry(this.identity(request, caller));
    return { value: await this.#recent(entry, caller), sourceRevision: String(entry.session?.revision ?? 0) };
  }

  /** One page of a session's events. With `previous` also of a session that is not the task's current one. */
  async read(request: SessionRequest, caller: CapturedSessionCaller, previous: boolean): Promise<SessionReply> {
    const { host, ledger } = this.#ports;
    const identity = this.identity(request, caller);
    const { session } = ledger.entry(identity, previous);
    // The entry's session may belong to another attempt than the one asked for, and that is
    // accepted only with `previous`.
    if (!session || !(previous || sameSessionAttempt(session, identity))) throw stale();
    const current = currencyOfCaller(caller);
    const namespace = taskContentNamespace(caller.ownerId, identity.taskId, caller.projectKey);
    const page = await this.#whileItMoves(session, (record) =>
      host.transcript.projectRead(namespace, record, request['cursor'], current),
    );
    current();
    // Taken from the page and not from the session above, since a repeated read may have used a
    // newer record.
    return { value: page, sourceRevision: String(page.session.revision) };
  }

  async #recent(
    entry: TaskLedgerRecord,
    caller: CapturedSessionCaller,
    snapshot?: TaskContentSnapshot,
  ): Promise<SessionRecent> {
    const { session, task } = entry;
    const changeCount = changeCountOf(entry);
    // Nothing was said yet, so the change count goes out without any reading of content.
    if (!session || session.transcript.length === 0) return projectSessionRecent(null, [], changeCount);
    const namespace = taskContentNamespace(caller.ownerId, task.id, caller.projectKey);
    return await this.#whileItMoves(session, (record) =>
      this.#ports.host.transcript.recent(
        namespace,
        record,
        changeCount,
        currencyOfCaller(caller),
        record === session ? snapshot : undefined,
      ),
    );
  }

  /** A running session replaces parts of its transcript. A read that met this begins again, at last in the queue. */
  async #whileItMoves<Value>(
    session: AgentSessionRecord,
    read: (record: AgentSessionRecord) => Promise<Value>,
  ): Promise<Value> {
    const { ledger, host } = this.#ports;
    // Looks the session up by its task, and throws as stale if the task or its session is gone.
    const latest = (): AgentSessionRecord => {
      const entry = ledger.readOptional(session)?.records.find(({ task }) => task.id === session.taskId);
      if (!entry?.session) throw stale();
      return entry.session;
    };
    let record = session;
    // With reads that keep failing, tries 0, 1 and 2 each fetch a newer record; after try 3 the
    // read goes into the live session's queue, or fails if the session isn't live.
    for (let tries = 0; ; tries += 1) {
      try {
        return await read(record);
      } catch (error) {
        // Other failures have nothing to do with a moving transcript and go straight to whoever
        // called.
        if (!MOVED.includes(agentSessionFailureCode(error))) throw error;
        const live = host.live.get(sessionKey(session));
        // `latest` is called inside the queued function, so the record is fetched when its turn
        // comes and not when it was put there.
        if (tries >= READ_TRIES && live) return await host.enqueue(live, () => read(latest()));
        if (tries >= READ_TRIES) throw error;
        record = latest();
      }
    }
  }
}
