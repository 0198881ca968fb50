/*
 * Checks which ledger entries, action reports, sessions, prompt queues, reviews, workstreams and
 * events the validators accept. Most tests start from a valid value and spread a small change over
 * it, so that a refusal can be traced to that change. The valid values are shared constants or
 * small builders, and the tests copy them instead of changing them. The entry tests come first,
 * then those of an action's reports, and then the parts of a ledger on their own.
 */
import { expect, test } from 'vitest';
import { analysisAction, invocationOf } from '../testing.ts';
import {
  createAgentActionLedgerState,
  IDE_ASSISTANT_REPORT,
  validateAgentActionReport,
  type AgentActionReport,
} from '../reports.ts';
import { validateAgentTaskEvent } from './events.ts';
import { isTaskLedgerRecord, type TaskLedgerRecord } from './records.ts';
import { isAgentElementReview } from './reviews.ts';
import { validateAgentPromptQueue, validateAgentSessionRecord } from './sessions.ts';
import {
  LEDGER_OWNER,
  LEDGER_PROJECT,
  LEDGER_TIME,
  ledgerContent,
  ledgerRecord,
  ledgerReview,
  ledgerSegment,
  ledgerSession,
} from './testing.ts';
import { validateAgentWorkstreams } from './workstreams.ts';

const transcript = ledgerContent('a');
const changes = ledgerContent('b', { mediaType: 'application/json', slot: 'changes' });
/**
 * Ties the parts together: the session's transcript and the first review each name a row of
 * content, while the second review has no changes and so needs no row. The second id keeps the
 * reviews distinct.
 */
const full = ledgerRecord('task', {
  content: [transcript, changes],
  session: ledgerSession('task', { transcript: [ledgerSegment(transcript)], lastSeq: 2 }),
  reviews: [ledgerReview(changes), ledgerReview(null, { id: 'review-2' })],
});

test('an entry agrees with itself', () => {
  expect(isTaskLedgerRecord(ledgerRecord())).toBe(true);
  // A ledger is kept as text, so an entry must still pass after a round trip through JSON, which
  // drops undefined members.
  expect(isTaskLedgerRecord(JSON.parse(JSON.stringify(full)))).toBe(true);
});

// Each case replaces one top-level member of the full entry and leaves the others as they were.
// The second keeps the blobId but swaps the digest, which shows that a reference must match a
// content row in both.
test.each<[string, Partial<TaskLedgerRecord>]>([
  ['a segment that the task does not keep', { content: [changes] }],
  ['changes under another digest', { content: [transcript, { ...changes, digest: transcript.digest }] }],
  ["another task's review", { reviews: [ledgerReview(changes, { taskId: 'other' })] }],
  ["a later generation's review", { reviews: [ledgerReview(changes, { generation: 2 })] }],
  ['a session of an unknown attempt', { session: ledgerSession('task', { attemptId: 'other' }) }],
  ['two attempts of one id', { attempts: [...full.attempts, ...full.attempts] }],
  ['a state of an action that it is not', { actionState: {} as never }],
  ['an unknown member', { extra: 1 } as object],
])('%s is refused', (_name, changed) => {
  expect(isTaskLedgerRecord({ ...full, ...changed })).toBe(false);
});

test('only a session that is over outlives its generation', () => {
  // Only the task moves on to generation 2; its session and reviews stay at 1. Reviews of an
  // earlier generation remain valid, so the session's state alone decides the result.
  const next = { ...full.task, generation: 2 };
  const withState = (state: 'running' | 'interrupted'): boolean =>
    isTaskLedgerRecord({ ...full, task: next, session: { ...full.session!, state } });
  expect([withState('running'), withState('interrupted')]).toEqual([false, true]);
});

const definition = analysisAction();
const { subject, ...invocation } = invocationOf(definition);
/**
 * Takes its id and revision from the action's subject. The task then carries this same association
 * twice, in its list and in its action.
 */
const association = { namespace: 'acme.review', kind: 'document', id: subject.id, revision: subject.revision };
const task = {
  ...full.task,
  ownerPlugin: 'acme.review',
  kind: 'plugin-action',
  goalRef: { kind: 'agent-action', id: definition.id },
  origin: { kind: 'plugin', principalId: 'acme.review', entrypoint: 'menu' },
  associations: [association],
  action: { ...invocation, subject, actionVersion: 1, requirements: definition.requirements, association },
};
/**
 * Expects a single character: "c" gives 64 of them, but "10" would give 128. Report revisions in
 * these tests therefore stay below 10.
 */
const digest = (digit: string) => `sha256:${digit.repeat(64)}`;
/**
 * Its contextRevision is the digest of the context below, and its attemptId is the one that
 * context names.
 */
const report = (reportRevision: number): AgentActionReport => ({
  schemaVersion: 1,
  actionId: definition.id,
  descriptorRevision: definition.descriptorRevision,
  taskId: 'task',
  taskGeneration: 1,
  attemptId: 'task-attempt',
  contextRevision: digest('c'),
  subjectId: subject.id,
  subjectRevision: subject.revision,
  reportRevision,
  digest: digest(String(reportRevision)),
  state: 'complete',
  completeness: { state: 'complete' },
  conclusion: { summary: 'if a < b', limitations: [], evidence: [] },
  result: { schemaId: 'acme.answer', schemaVersion: 1, data: { answer: 'yes' } },
  proposedChange: { state: 'none', artifactDigest: null, files: [] },
  verification: { state: 'not-requested', reportId: null },
  delivery: { state: 'not-requested', recordIds: [] },
});
const budget = { maxItems: 1, maxBytes: 1, maxTokens: 1, usedBytes: 0, usedTokens: 0 };
const context = {
  schemaVersion: 1,
  attemptId: 'task-attempt',
  digest: digest('c'),
  createdAt: LEDGER_TIME,
  items: [],
  budget,
};

/**
 * Builds an entry with one report for each revision. The state names the last of them unless the
 * caller passes another; with no revisions, latest is undefined and the state's report becomes
 * null.
 */
function actionEntry(revisions: readonly number[], latest = revisions.at(-1)): unknown {
  const state = createAgentActionLedgerState(task)!;
  const reference = latest && {
    schemaId: 'acme.answer',
    schemaVersion: 1,
    reportRevision: latest,
    digest: digest(String(latest)),
  };
  return {
    ...ledgerRecord(),
    task,
    contexts: [context],
    actionState: { ...state, report: reference ?? null },
    actionReports: revisions.map(report),
  };
}

test("an action's reports follow one another, and its state names the last", () => {
  // The run 4, 5 passes as well, so the first report kept need not be revision 1.
  expect([[], [1], [1, 2], [4, 5]].map((revisions) => isTaskLedgerRecord(actionEntry(revisions)))).toEqual([
    true,
    true,
    true,
    true,
  ]);
  // Revision 2 is missing between the two, and in the next case the state names report 1 although
  // 2 is the last.
  expect(isTaskLedgerRecord(actionEntry([1, 3]))).toBe(false);
  expect(isTaskLedgerRecord(actionEntry([1, 2], 1))).toBe(false);
  expect(() => createAgentActionLedgerState({ ...task, action: {} })).toThrow(
    'Cannot derive action ledger state from an invalid task facet',
  );
});

test('only the JSON text of an assistant may hold tags', () => {
  const withData = (schemaId: string, data: Readonly<Record<string, unknown>>): boolean =>
    validateAgentActionReport({ ...report(1), result: { schemaId, schemaVersion: 1, data } });
  const reportJson = JSON.stringify({ replacement: '<li>Tea</li>' });
  // Tags pass only in the reportJson string of the assistant's own schema. The refusals below put
  // a tag in another member, make reportJson a list, and use another schema.
  expect(withData(IDE_ASSISTANT_REPORT.id, { reportJson })).toBe(true);
  expect(withData(IDE_ASSISTANT_REPORT.id, { reportJson, title: '<b>Tea</b>' })).toBe(false);
  expect(withData(IDE_ASSISTANT_REPORT.id, { reportJson: ['<b>'] })).toBe(false);
  expect(withData('acme.answer', { reportJson })).toBe(false);
});

test('a session record bounds its marks and names its last prompt choices', () => {
  // The read mark may reach the last event but not pass it: 7 of 7 is accepted, 8 of 7 is not.
  expect(validateAgentSessionRecord(ledgerSession('task', { lastSeq: 7, readSeq: 7 }))).toBe(true);
  expect(validateAgentSessionRecord(ledgerSession('task', { lastSeq: 7, readSeq: 8 }))).toBe(false);
});

/**
 * The index is padded to 32 digits and is the only source of the id, so the same index twice gives
 * a duplicate.
 */
const prompt = (index: number, changed: object = {}) => ({
  id: `prompt-${String(index).padStart(32, '0')}`,
  text: 'Go on',
  selection: { model: 'default', effort: '' },
  attachments: [],
  status: 'queued',
  ...changed,
});

test('a prompt queue is bounded as a whole', () => {
  expect(validateAgentPromptQueue([prompt(1), prompt(2)])).toBe(true);
  for (const bad of [{ extra: 1 }, { status: 'sent' }, { selection: { model: 'm' } }, { text: ' ' }, { text: 'a\0' }]) {
    expect(validateAgentPromptQueue([prompt(1, bad)])).toBe(false);
  }
  expect(validateAgentPromptQueue([prompt(1), prompt(1)])).toBe(false);
  // One text of 60 KiB is below the 64 KiB for a single prompt. Two make 120 KiB, within the total
  // of 128 KiB; three make 180 KiB and exceed it, though each is still allowed alone.
  const long = { text: 'x'.repeat(60 * 1024) };
  expect(validateAgentPromptQueue([prompt(1, long), prompt(2, long)])).toBe(true);
  expect(validateAgentPromptQueue([prompt(1, long), prompt(2, long), prompt(3, long)])).toBe(false);
});

test('an element review decides about its own elements, each once', () => {
  const review = { schemaVersion: 1, elements: [{ id: 'a', kind: 'added' }], decisions: [], reviewedImage: null };
  const accept = { id: 'a', decision: 'accept' };
  const image = { digest: 'a'.repeat(64), size: 1, executable: false };
  // The element "a" has no decision here, and the review is valid all the same.
  expect(isAgentElementReview(review)).toBe(true);
  expect(isAgentElementReview({ ...review, decisions: [accept], reviewedImage: image })).toBe(true);
  // In order: no elements at all, one element decided twice, a decision about an unknown element,
  // and a digest in capital letters.
  for (const bad of [
    { elements: [] },
    { decisions: [accept, accept] },
    { decisions: [{ ...accept, id: 'b' }] },
    { reviewedImage: { ...image, digest: 'A'.repeat(64) } },
  ]) {
    expect(isAgentElementReview({ ...review, ...bad })).toBe(false);
  }
});

test('a workstream names its delivery by paths inside the project', () => {
  const streamOf = (changed: object = {}) => ({
    schemaVersion: 1,
    id: 'stream',
    ownerId: LEDGER_OWNER,
    projectKey: LEDGER_PROJECT,
    revision: 1,
    leaseRef: { handle: 'h', revision: 'r' },
    state: 'delivered',
    taskIds: ['task'],
    trackerRef: null,
    createdAt: LEDGER_TIME,
    updatedAt: LEDGER_TIME,
    ...changed,
  });
  const delivery = (paths: string[]) => ({ sha: 'a'.repeat(40), changeSetDigest: 'b'.repeat(64), paths });
  // Checks the streams as one list, because unique ids are a rule of the list. Two unchanged
  // streams share the id "stream" and are refused.
  const areValid = (...streams: object[]): boolean => validateAgentWorkstreams(streams.map(streamOf));
  expect(areValid({}, { id: 'b', deliveryCommit: delivery(['src/a.ts']) })).toBe(true);
  expect(areValid({}, {})).toBe(false);
  expect(areValid({ state: 'active', deliveryCommit: delivery([]) })).toBe(false);
  // Covers absolute paths, empty and dot segments, a step upwards, a drive letter, a backslash and
  // the empty path. The path is passed to expect as its message, so a failure shows which one got
  // through.
  for (const path of ['/a', 'a//b', './a', '..', 'C:a', 'a\\b', '']) {
    expect(areValid({ deliveryCommit: delivery([path]) }), path).toBe(false);
  }
  expect(areValid({ deliveryCommit: delivery(['a', 'a']) })).toBe(false);
});

test("an event's payload is of its task", () => {
  const event = (type: string, payload: object, attemptId: string | null = null) => ({
    schemaVersion: 1,
    eventId: 'e',
    taskId: 'task',
    attemptId,
    generation: 1,
    type,
    observedAt: LEDGER_TIME,
    correlationId: null,
    payload,
  });
  // Names no taskId, which is allowed, so the two title events below differ only in their attempt.
  const titled = { title: 'New', source: 'user' };
  expect(validateAgentTaskEvent(event('task.created', { id: 'task' }))).toBe(true);
  expect(validateAgentTaskEvent(event('task.title.updated', titled, 'attempt'))).toBe(true);
  expect(validateAgentTaskEvent(event('task.created', { id: 'other' }))).toBe(false);
  expect(validateAgentTaskEvent(event('task.title.updated', titled))).toBe(false);
  expect(validateAgentTaskEvent(event('runtime.event', { taskId: 'other' }, 'attempt'))).toBe(false);
});
