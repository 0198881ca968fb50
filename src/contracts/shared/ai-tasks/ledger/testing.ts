/** For tests: entries of a task ledger as a plugin would write them. */
import type { TaskContentRow } from '../content.ts';
import { createAgentActionLedgerState } from '../reports.ts';
import { invocationOf, preparingAction } from '../testing.ts';
import type { EffectRecord, RunAttempt } from './attempts.ts';
import type { TaskLedgerDocument, TaskLedgerRecord } from './records.ts';
import type { AgentReviewGroup } from './reviews.ts';
import type { AgentSessionRecord, AgentTranscriptSegment } from './sessions.ts';

/**
 * One fixed time for all entries, so that what the tests build does not depend on the clock.
 */
export const LEDGER_TIME = '2026-01-02T03:04:05.678Z';
export const LEDGER_OWNER = 'acme.agents';
export const LEDGER_PROJECT = 'project';

/**
 * The attempt's id is made from the task's: "task" gives "task-attempt". ledgerSession builds the
 * same id, so a session and a record of one task fit together without further arguments. Members
 * in `changed` come last and win.
 */
export function ledgerAttempt(taskId: string, changed: Partial<RunAttempt> = {}): RunAttempt {
  return {
    id: `${taskId}-attempt`,
    taskId,
    generation: 1,
    startedAt: LEDGER_TIME,
    endedAt: null,
    runtimeBinding: null,
    modelBinding: null,
    ...changed,
  };
}

/** A task with one running attempt, and nothing that came of it yet. */
export function ledgerRecord(id = 'task', changed: Partial<TaskLedgerRecord> = {}): TaskLedgerRecord {
  // The id also serves as the goal's id and as the root of the lineage, so the task is its own
  // root. `changed` is spread only at the top level: passing `task` replaces the whole task, not
  // single members of it.
  return {
    task: {
      id,
      ownerPlugin: LEDGER_OWNER,
      kind: 'structured-session',
      state: 'running',
      generation: 1,
      revision: 0,
      workspaceId: 'workspace',
      goalRef: { kind: 'prompt', id },
      lineage: { rootTaskId: id, parentTaskId: null },
      createdAt: LEDGER_TIME,
      updatedAt: LEDGER_TIME,
      presentation: { title: 'Mend the build', source: 'user', updatedAt: LEDGER_TIME },
      origin: null,
      associations: [],
    },
    events: [],
    attempts: [ledgerAttempt(id)],
    contexts: [],
    effects: [],
    verifications: [],
    deliveries: [],
    recovery: { status: 'none', reason: null, observedAt: null },
    measurements: [],
    metricSummary: null,
    metricRevision: 0,
    actionState: null,
    actionReports: [],
    content: [],
    session: null,
    reviews: [],
    ...changed,
  };
}

/**
 * An idle session at its beginning: no events, hence lastSeq and readSeq are both 0, which
 * satisfies the rule that readSeq may not exceed lastSeq. Its owner, attempt id and generation
 * agree with those of ledgerRecord for the same task id.
 */
export function ledgerSession(taskId = 'task', changed: Partial<AgentSessionRecord> = {}): AgentSessionRecord {
  return {
    ownerId: LEDGER_OWNER,
    projectKey: LEDGER_PROJECT,
    taskId,
    attemptId: `${taskId}-attempt`,
    generation: 1,
    windowId: 1,
    sessionId: null,
    providerId: 'claude',
    transportVersion: '2.1.358',
    workspace: { kind: 'project' },
    revision: 0,
    state: 'awaiting-input',
    selection: { model: 'default', effort: null },
    lastSeq: 0,
    readSeq: 0,
    permissions: [],
    questions: [],
    promptQueue: [],
    attachments: [],
    transcript: [],
    models: ['default'],
    efforts: [],
    ...changed,
  };
}

/**
 * Pass a single hex digit. It is repeated 32 times for the blob id and 64 times for the digest, so
 * "a" and "b" give two distinct rows, while a longer string would make both too long.
 */
export function ledgerContent(digit: string, changed: Partial<TaskContentRow> = {}): TaskContentRow {
  return {
    blobId: `blob-${digit.repeat(32)}`,
    digest: `sha256:${digit.repeat(64)}`,
    bytes: 10,
    mediaType: 'application/x-ndjson',
    displayName: null,
    slot: 'transcript',
    trust: 'derived',
    ...changed,
  };
}

/**
 * Makes the transcript's segment for a stored content row. Only the id, digest and size are taken
 * over, so both name the same blob; slot and trust stay behind because a segment has no such
 * members. It covers the events 1 and 2.
 */
export function ledgerSegment({ blobId, digest, bytes }: TaskContentRow): AgentTranscriptSegment {
  const displayName = null;
  return {
    blobId,
    digest,
    bytes,
    mediaType: 'application/x-ndjson',
    displayName,
    firstSeq: 1,
    lastSeq: 2,
    compaction: 0,
  };
}

/**
 * With a content row the review is pending and has one file with one open hunk. With null it is
 * unavailable: no changes, no baseline, no files, and a reason code instead.
 */
export function ledgerReview(
  changes: TaskContentRow | null,
  changed: Partial<AgentReviewGroup> = {},
): AgentReviewGroup {
  // Task, attempt and generation match what ledgerRecord builds by default. The reason code is
  // spread in, so that a pending review lacks the member altogether instead of holding undefined.
  return {
    schemaVersion: 1,
    id: 'review-1',
    revision: 1,
    ownerId: LEDGER_OWNER,
    projectKey: LEDGER_PROJECT,
    taskId: 'task',
    attemptId: 'task-attempt',
    generation: 1,
    sessionId: 'session',
    turnId: 'turn-1',
    observedAt: LEDGER_TIME,
    status: changes ? 'pending' : 'unavailable',
    changes: changes && { blobId: changes.blobId, digest: changes.digest, bytes: changes.bytes },
    baseline: changes && { generationId: 'generation' },
    files: changes ? [{ path: 'a.ts', hunks: [{ id: 'a.ts:hunk:0', status: 'pending' }] }] : [],
    ...(changes ? {} : { reasonCode: 'workspace_change_limit' }),
    ...changed,
  };
}

export function ledgerDocument(records: readonly TaskLedgerRecord[]): TaskLedgerDocument {
  return { schemaVersion: 8, ledgerRevision: 1, records, workstreams: [] };
}

/** A task of an action that prepares a change in a copy. `mode` "diagnose" only looks. */
export function actionRecord(workspaceId: string, effects: readonly EffectRecord[] = []): TaskLedgerRecord {
  const definition = preparingAction();
  // The subject is taken out because the association needs its id and revision; it goes back into
  // the action as a member of its own.
  const { subject, ...invocation } = invocationOf(definition);
  // This one object is used twice below, in the task's associations and in its action.
  const association = { namespace: 'acme.review', kind: 'document', id: subject.id, revision: subject.revision };
  const record = ledgerRecord('task');
  // Starts from the default task, so id, state, generation and times stay those of ledgerRecord.
  const task = {
    ...record.task,
    ownerPlugin: 'acme.review',
    kind: 'plugin-action',
    workspaceId,
    goalRef: { kind: 'agent-action', id: definition.id },
    origin: { kind: 'plugin', principalId: 'acme.review', entrypoint: 'menu' },
    associations: [association],
    action: {
      ...invocation,
      requestedMode: 'diagnose-and-prepare' as const,
      subject,
      actionVersion: 1,
      requirements: definition.requirements,
      association,
    },
  };
  // No part of a ledger may stand in it twice.
  const whole = { ...record, task, effects, actionState: createAgentActionLedgerState(task)! };
  // Writing to JSON and reading it back gives every place its own copy, so the shared association
  // becomes two separate objects. Members that are undefined vanish on the way.
  return JSON.parse(JSON.stringify(whole)) as TaskLedgerRecord;
}
