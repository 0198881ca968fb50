/*
 * Checks how sessions, measurements, reviews, workstreams and commit attributions are changed in a
 * stored task ledger. Most tests publish a small document, change it through a bridge and read it
 * back. Changes name the revision they were based on and give false when it has moved on, so many
 * tests try a wrong revision beside the right one. Others fill the ledger to its limits and look
 * at what had to go. The last two tests need no ledger: they look at which image of a file counts
 * as accepted.
 */
import { expect, test } from 'vitest';
import { TASK_LEDGER_LIMITS } from '#contracts/shared/ai-tasks/ledger/limits.ts';
import type { TaskLedgerRecord } from '#contracts/shared/ai-tasks/ledger/records.ts';
import {
  ledgerAttempt,
  ledgerContent,
  ledgerRecord,
  ledgerReview,
  ledgerSegment,
  ledgerSession,
  LEDGER_OWNER,
  LEDGER_PROJECT,
  LEDGER_TIME,
} from '#contracts/shared/ai-tasks/ledger/testing.ts';
import type { AgentReviewGroup } from '#contracts/shared/ai-tasks/ledger/reviews.ts';
import type { AgentWorkstream } from '#contracts/shared/ai-tasks/ledger/workstreams.ts';
import type { ExecutionMeasurement } from '#contracts/shared/ai-tasks/metrics.ts';
import { LEDGER_REVIEW_LIMITS } from '../limits.ts';
import { ledgerText, testLedgers } from '../testing.ts';
import { AgentSessionLedgerBridge } from './bridge.ts';
import { acceptedCommitImage, lateCommitImages } from './commit-images.ts';
import type { CommitImageSource } from './contract.ts';

/**
 * OWNER names a project in the ledger, and IDENTITY one attempt of a task in it.
 */
const OWNER = { ownerId: LEDGER_OWNER, projectKey: LEDGER_PROJECT };
const IDENTITY = { ...OWNER, taskId: 'task', attemptId: 'task-attempt', generation: 1 };
/**
 * The commit entries below carry the same digest and size, so they match this image unless a test
 * changes them.
 */
const IMAGE = { digest: 'a'.repeat(64), size: 5, executable: false };

/**
 * Hands out the ledger's folder and store too, so that a test can put a second writer beside the
 * bridge.
 */
async function testBridge(records: readonly TaskLedgerRecord[], images?: CommitImageSource) {
  const ledgers = testLedgers();
  await ledgers.store.publish(LEDGER_OWNER, null, ledgerText([], { records }));
  return { ...ledgers, bridge: new AgentSessionLedgerBridge(ledgers.store, images) };
}

/**
 * Names the same task, attempt and generation as IDENTITY. Its one component makes up the whole
 * value of 5.
 */
const tokens: ExecutionMeasurement = {
  schemaVersion: 1,
  id: 'measurement',
  taskId: 'task',
  attemptId: 'task-attempt',
  generation: 1,
  kind: 'tokens',
  scope: { kind: 'task', id: 'task' },
  unit: 'tokens',
  status: 'available',
  value: 5,
  provenance: 'provider-reported',
  reasonCode: null,
  sourceId: 'claude',
  sourceRevision: null,
  observedAt: LEDGER_TIME,
  accounting: null,
  components: [{ name: 'input', value: 5 }],
};

test('a session is replaced over the revision that was read, with the content that it names', async () => {
  const { bridge } = await testBridge([
    ledgerRecord('task', { content: [ledgerContent('9', { slot: 'attachment' })] }),
  ]);
  expect(bridge.sessions.read(IDENTITY)).toBeNull();
  const first = ledgerSession('task', { attachments: [ledgerContent('8', { slot: 'attachment' })] });
  // An expected revision of null means that there must be no session yet.
  expect(await bridge.sessions.compareAndSwap(IDENTITY, null, first)).toBe(true);
  const next = { ...first, revision: 1, lastSeq: 2, transcript: [ledgerSegment(ledgerContent('1'))] };
  // Both start from revision 0. The first makes it 1, so the second finds its base gone and
  // changes nothing.
  const both = await Promise.all([
    bridge.sessions.compareAndSwap(IDENTITY, 0, next),
    bridge.sessions.compareAndSwap(IDENTITY, 0, next),
  ]);
  expect(both).toEqual([true, false]);
  const { session, content } = bridge.entry(IDENTITY);
  expect(session?.revision).toBe(1);
  // The first attachment was in the record before, the second came with the first session, and the
  // transcript with its successor. Replacing a session does not drop content of the record.
  expect(content.map(({ slot }) => slot)).toEqual(['attachment', 'attachment', 'transcript']);
  // Readers share the document: two reads without a change between them give the same object, so
  // nobody may write to it.
  expect(Object.isFrozen(bridge.read(OWNER))).toBe(true);
  expect(bridge.readOptional(OWNER)).toBe(bridge.readOptional(OWNER));
});

test('an attempt that came too late takes no later session’s place', async () => {
  const attempts = [ledgerAttempt('task'), ledgerAttempt('task', { id: 'second', generation: 2 })];
  const session = ledgerSession('task', { attemptId: 'second', generation: 2 });
  const task = { ...ledgerRecord().task, generation: 2 };
  const { bridge } = await testBridge([ledgerRecord('task', { task, attempts, session })]);
  const late = ledgerSession('task', { revision: 1, state: 'exited' });
  // The revision fits, as the stored session also stands at 0. What refuses the change is that the
  // session now belongs to the second attempt.
  expect(await bridge.sessions.compareAndSwap(IDENTITY, 0, late)).toBe(false);
  // An entry is given only for the task's present generation, unless the second argument lets an
  // older attempt read it. A foreign owner is refused even then.
  expect(() => bridge.entry(IDENTITY)).toThrow('agent_session_stale');
  expect(bridge.entry(IDENTITY, true).task.id).toBe('task');
  expect(() => bridge.entry({ ...IDENTITY, ownerId: 'acme.other' }, true)).toThrow('agent_session_stale');
});

test('sessions of dead programs are interrupted, and a living one’s goes on', async () => {
  const session = (id: string, instanceId: string) =>
    ledgerRecord(id, {
      session: ledgerSession(id, {
        instanceId,
        state: 'running',
        permissions: [{ requestId: 'one', status: 'pending' }],
      }),
    });
  const { bridge } = await testBridge([session('a', 'dead'), session('b', 'alive'), ledgerRecord('c')]);
  // The callback tells for an instance whether its program still lives.
  const interrupt = () => bridge.interruptAbandoned(OWNER, (instance) => instance === 'alive');
  // The array is filled in order, so the second run starts after the first and finds nothing left
  // to interrupt.
  expect([await interrupt(), await interrupt()]).toEqual([1, 0]);
  expect(bridge.read(OWNER).records.map((entry) => entry.session?.state)).toEqual([
    'interrupted',
    'running',
    undefined,
  ]);
  // The interruption counts as a change of the session, from revision 0 to 1. The pending request
  // is cancelled with it, since the program that asked is gone.
  expect(bridge.read(OWNER).records[0]?.session).toMatchObject({ revision: 1, permissions: [{ status: 'cancelled' }] });
  // A project that the ledger does not have is no error here. For mutate it is one.
  expect(await bridge.interruptAbandoned({ ...OWNER, projectKey: 'none' }, () => false)).toBe(0);
});

test('a change wins over other writers, however fast they are', async () => {
  const { bridge, folder, store } = await testBridge([ledgerRecord()]);
  // A second bridge over the same folder, as another process would have it.
  const other = new AgentSessionLedgerBridge(testLedgers(folder).store);
  const touch = () => other.mutate(OWNER, (document) => ({ ...document, workstreams: [] }));
  const late: Promise<boolean>[] = [];
  // A store in which another writer always gets in first: the publication finds its base already
  // replaced.
  const racing = new AgentSessionLedgerBridge({
    readProject: (...place) => store.readProject(...place),
    async publishProject(...publication) {
      await touch();
      const published = await store.publishProject(...publication);
      // These two are started and not awaited, so they compete with the second try of the change.
      late.push(touch(), touch());
      return published;
    },
    changeProject: (...change) => store.changeProject(...change),
  });
  expect(await racing.mutate(OWNER, (document) => ({ ...document, records: [] }))).toBe(true);
  expect(await Promise.all(late)).toEqual([true, true]);
  // The five revisions are the document published at the start, the three touches and the change
  // itself. A second failed publication would have brought three more touches.
  expect(bridge.read(OWNER)).toMatchObject({ ledgerRevision: 5, records: [] });
});

test('measurements go to the attempt that was measured', async () => {
  const session = ledgerSession();
  const { bridge } = await testBridge([ledgerRecord('task', { session })]);
  await bridge.record(IDENTITY, [tokens]);
  expect(bridge.entry(IDENTITY)).toMatchObject({ metricRevision: 1, measurements: [{ id: 'measurement' }] });
  // The attempt of generation 1 is there, but a measurement for generation 2 finds no attempt to
  // go to.
  await expect(bridge.record({ ...IDENTITY, generation: 2 }, [tokens])).rejects.toThrow('agent_session_metric_stale');
  expect(await bridge.recordNativeMetrics(IDENTITY, [tokens])).toBe(false);
  const missing = { ...OWNER, projectKey: 'none' };
  await expect(bridge.mutate(missing, (document) => document)).rejects.toThrow('agent_session_task_missing');
});

test('reviews are replaced together or not at all, and their old changes leave the content', async () => {
  const [one, two] = [ledgerContent('1'), ledgerContent('2')];
  const { bridge } = await testBridge([ledgerRecord()]);
  const { reviews } = bridge;
  const group = ledgerReview(one);
  expect(await reviews.compareAndSwap(IDENTITY, null, group)).toBe(true);
  const next = { ...ledgerReview(two), revision: 2 };
  // Names the groups to be replaced, each with the revision at which it was read.
  const expected = [{ id: group.id, revision: 1 }];
  // Three refusals: a wrong revision, a new group that is not among the expected ones, and a group
  // of another project. The list after the good change shows that none of them left a trace.
  expect(await reviews.compareAndSwapMany(IDENTITY, [{ id: group.id, revision: 7 }], [next])).toBe(false);
  expect(await reviews.compareAndSwapMany(IDENTITY, expected, [{ ...next, id: 'another' }])).toBe(false);
  expect(await reviews.compareAndSwapMany(IDENTITY, expected, [{ ...next, projectKey: 'another' }])).toBe(false);
  expect(await reviews.compareAndSwapMany(IDENTITY, expected, [next])).toBe(true);
  expect(reviews.list(LEDGER_OWNER, LEDGER_PROJECT)).toEqual([next]);
  // The record keeps only content that is still named. The blob of the first review went with it.
  expect(bridge.entry(IDENTITY).content.map(({ blobId }) => blobId)).toEqual([two.blobId]);
});

/**
 * Holds the one task of the default record, and starts at revision 1 as a new workstream.
 */
const STREAM: AgentWorkstream = {
  schemaVersion: 1,
  id: 'stream',
  ...OWNER,
  revision: 1,
  leaseRef: { handle: 'lease', revision: '1' },
  state: 'active',
  taskIds: ['task'],
  trackerRef: null,
  createdAt: LEDGER_TIME,
  updatedAt: LEDGER_TIME,
};

test('the oldest turns make room for new ones: of the same task, or of all when the ledger is full', async () => {
  // Each turn has a blob and a time of its own. Turn 10 has a blob id that ends in "a" after 31
  // zeros, and was observed 10 milliseconds after LEDGER_TIME, so a lower index is an older turn.
  const turn = (index: number, changed: Partial<AgentReviewGroup> = {}) => {
    const content = { ...ledgerContent('a'), blobId: `blob-${index.toString(16).padStart(32, '0')}` };
    const observedAt = new Date(Date.parse(LEDGER_TIME) + index).toISOString();
    return ledgerReview(content, { id: `turn-${index}`, turnId: `turn-${index}`, observedAt, ...changed });
  };
  const { turnsPerTask, chars } = LEDGER_REVIEW_LIMITS;
  // Fills the task exactly to its limit. Turn 5 is restored, which makes it the first to go
  // although five others are older.
  const turns = Array.from({ length: turnsPerTask }, (_, index) =>
    turn(index, index === 5 ? { status: 'restored' } : {}),
  );
  const other = { taskId: 'other', attemptId: 'other-attempt' };
  const { bridge } = await testBridge([ledgerRecord('task'), ledgerRecord('other')]);
  const { reviews } = bridge;
  // All are new, so null is expected for each.
  const fresh = turns.map(({ id }) => ({ id, revision: null }));
  expect(await reviews.compareAndSwapMany(IDENTITY, fresh, turns)).toBe(true);
  // The turns that have been dropped, in the order in which they were made and not in that of
  // their going.
  const gone = (): string[] => {
    const left = new Set(reviews.list(LEDGER_OWNER, LEDGER_PROJECT).map(({ id }) => id));
    return turns.map(({ id }) => id).filter((id) => !left.has(id));
  };
  expect(await reviews.compareAndSwap(IDENTITY, null, turn(1000))).toBe(true);
  expect(gone()).toEqual(['turn-5']);
  // No restored turn is left now, so the oldest goes. The list names turn-0 first only because of
  // its index.
  expect(await reviews.compareAndSwap(IDENTITY, null, turn(1001))).toBe(true);
  expect(gone()).toEqual(['turn-0', 'turn-5']);
  const { content } = bridge.read(OWNER).records.find(({ task }) => task.id === 'task')!;
  // Two turns came and two went with their content, so there is one piece for each turn that is
  // left.
  expect(content).toHaveLength(turnsPerTask);

  // Long names fill the ledger with few files. Counting 36 characters beside each name, the files
  // together stay at least 35,000 below the limit.
  const name = 'x'.repeat(4000);
  // Some of the small ones fit beside it.
  const count = Math.floor((chars - 35_000) / (name.length + 36));
  const files = Array.from({ length: count }, (_, index) => ({ path: `${index}${name}`, hunks: [] }));
  // Belongs to the other task, so the limit of turns per task plays no part: what presses is the
  // size of the whole ledger. It is as old as turn-1, and must still not be dropped to make room
  // for itself.
  const large = turn(1, { ...other, id: 'large', files });
  expect(await reviews.compareAndSwap({ ...IDENTITY, ...other }, null, large)).toBe(true);
  expect(gone()).toContain('turn-1');
  // The newest of the small turns still fits, so not more is dropped than needed.
  expect(gone()).not.toContain(`turn-${turnsPerTask - 1}`);
  expect(reviews.list(LEDGER_OWNER, LEDGER_PROJECT)).toContainEqual(large);
});

test('a workstream holds only tasks of its owner', async () => {
  const foreign = ledgerRecord('foreign');
  // The same project, but the task belongs to another plugin.
  const records = [ledgerRecord(), { ...foreign, task: { ...foreign.task, ownerPlugin: 'acme.other' } }];
  const { bridge } = await testBridge(records);
  const identity = { ...OWNER, id: 'stream' };
  const { workstreams } = bridge;
  expect(await workstreams.compareAndSwap(identity, null, { ...STREAM, taskIds: ['foreign'] })).toBe(false);
  // Expects revision 1 of a workstream that does not exist yet. A new one needs null.
  expect(await workstreams.compareAndSwap(identity, 1, STREAM)).toBe(false);
  expect(await workstreams.compareAndSwap(identity, null, STREAM)).toBe(true);
  // One unknown task refuses the whole change, and the workstream stays at revision 1.
  expect(await workstreams.compareAndSwap(identity, 1, { ...STREAM, revision: 2, taskIds: ['none'] })).toBe(false);
  expect(workstreams.read(identity)).toEqual(STREAM);
  expect(workstreams.list(LEDGER_OWNER, LEDGER_PROJECT)).toEqual([STREAM]);

  // A full ledger has room for another one as long as some have ended.
  const ended = Array.from({ length: TASK_LEDGER_LIMITS.tasks - 1 }, (_, index) => ({
    ...STREAM,
    id: `ended-${index}`,
    state: 'discarded' as const,
    updatedAt: new Date(index * 1000).toISOString(),
  }));
  // Together with STREAM this is the full number that the ledger holds. The ended ones are stored
  // newest first, so taking the first or last by position alone would not do: the time has to
  // decide.
  await bridge.mutate(OWNER, (document) => ({ ...document, workstreams: [STREAM, ...ended.toReversed()] }));
  const next = { ...identity, id: 'next' };
  expect(await workstreams.compareAndSwap(next, null, { ...STREAM, id: 'next' })).toBe(true);
  const ids = workstreams.list(LEDGER_OWNER, LEDGER_PROJECT).map(({ id }) => id);
  // The active one stays, the new one is in, and of the ended ones only the one that was changed
  // longest ago has gone.
  expect(['stream', 'next', 'ended-0', 'ended-1'].map((id) => ids.includes(id))).toEqual([true, true, false, true]);
});

test('a commit is attributed to the one turn whose image it contains', async () => {
  const files = (...paths: string[]) => paths.map((path) => ({ path, hunks: [] }));
  // The first two turns both touch shared, and the third was rejected. Each path stands for one
  // reason to attribute it or not.
  const [first, second, rejected] = [
    ledgerReview(ledgerContent('1'), { id: 'first', files: files('own', 'shared', 'changed') }),
    ledgerReview(ledgerContent('2'), { id: 'second', turnId: 'turn-2', files: files('shared') }),
    ledgerReview(ledgerContent('3'), { id: 'rejected', turnId: 'turn-3', status: 'rejected', files: files('refused') }),
  ];
  const content = ['1', '2', '3'].map((digit) => ledgerContent(digit));
  const record = ledgerRecord('task', { content, reviews: [first, second, rejected] });
  // Whatever is asked for, the turn's image of it is IMAGE.
  const { bridge } = await testBridge([record], async (_group, paths) => paths.map(() => IMAGE));
  await bridge.workstreams.compareAndSwap({ ...OWNER, id: 'stream' }, null, STREAM);
  // The commit writes its digest with the name of the algorithm before it, while the image has the
  // bare digits.
  const entry = (path: string, digest = IMAGE.digest) => ({ path, afterDigest: `sha256:${digest}`, size: 5 });
  const entries = [entry('own'), entry('shared'), entry('changed', 'b'.repeat(64)), entry('refused')];
  const identity = { ...OWNER, id: 'stream' };
  // A list of entries that was cut short attributes nothing.
  expect(await bridge.captureCommit(identity, { entries, truncated: true })).toEqual([]);
  const rows = await bridge.captureCommit(identity, { entries, truncated: false });
  // Only own is left: shared fits two turns, changed was committed with another digest, and
  // refused belongs to a rejected turn.
  expect(rows.map(({ changesetId, paths }) => [changesetId, paths.map(({ path }) => path)])).toEqual([
    ['first', ['own']],
  ]);
  const sha = 'c'.repeat(40);
  await bridge.recordCommit(OWNER, sha, rows);
  // The same rows for the same commit a second time add nothing.
  await bridge.recordCommit(OWNER, sha, rows);
  expect(bridge.read(OWNER).commitAttributions).toHaveLength(1);
  // The oldest make room.
  const recordedAt = (minute: number): string => new Date(Date.now() + minute * 60_000).toISOString();
  // With the row from before these are 202, and 200 are kept. Their times lie in the future, a
  // minute apart, so set-0 is the oldest of them and set-200 the newest.
  const many = Array.from({ length: 201 }, (_, index) => ({
    ...rows[0]!,
    changesetId: `set-${index}`,
    recordedAt: recordedAt(index + 1),
  }));
  await bridge.recordCommit(OWNER, sha, many);
  const kept = bridge.read(OWNER).commitAttributions!.map(({ changesetId }) => changesetId);
  expect([kept.length, kept.includes('set-0'), kept.includes('set-200')]).toEqual([200, false, true]);
});

test('only a file that was decided whole, and not refused, has an accepted image', () => {
  const elements = ['one', 'two'].map((id) => ({ id, kind: 'added' as const }));
  // Gives the decisions to the elements in order. With a single one, the second element stays
  // undecided.
  const reviewed = (...decisions: readonly ('accept' | 'reject')[]) =>
    ledgerReview(ledgerContent('1'), {
      files: [
        {
          path: 'a',
          hunks: [],
          elementReview: {
            schemaVersion: 1,
            elements,
            decisions: decisions.map((decision, index) => ({ id: elements[index]!.id, decision })),
            reviewedImage: IMAGE,
          },
        },
      ],
    });
  const images = [reviewed('accept', 'reject'), reviewed('reject', 'reject'), reviewed('accept')].map((group) =>
    acceptedCommitImage(group, 'a'),
  );
  // One accepted element is enough for the reviewed image, provided that all are decided. Two
  // refusals, or an element still open, give null.
  expect(images).toEqual([IMAGE, null, null]);
  // Stands for the stored change of a turn that has no review by elements. There the image after
  // the change counts.
  const document = () => ({ changeSet: { entries: [{ path: 'a.ts', after: IMAGE }] } });
  const unreadable = () => {
    throw new Error('gone');
  };
  const plain = ledgerReview(ledgerContent('1'));
  // The image can be read only in the first case. A reader that throws and a missing one both give
  // null instead of an error.
  const read = [document, unreadable, undefined].map((each) => acceptedCommitImage(plain, 'a.ts', each));
  expect(read).toEqual([IMAGE, null, null]);
});

test('the images of a commit load what knows them', async () => {
  // The loader uses a name that this same line declares. That works because it runs only when
  // images are first asked for; there it hands over the source through use.
  const { images, use } = lateCommitImages(async () => use(async (_group, paths) => paths.map(() => IMAGE)));
  expect(await images(ledgerReview(ledgerContent('a')), ['a', 'b'])).toEqual([IMAGE, IMAGE]);
});
