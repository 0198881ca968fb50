/*
 * Runs the ingress through its public methods on a test clock, with `crew` as the one plugin that
 * is registered and watching at the start of each test. What the ingress posts to a plugin is read
 * back from `crew.events`, and refusals are compared by their code alone. A filing is a promise,
 * so the tests start it, let the plugin or the clock act, and only then await the outcome. The
 * later tests add a second plugin, change consent or fill the task limit, and depend on the exact
 * order of their calls.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { AGENT_TASK_LIMITS } from '#contracts/plugin-api/agents/tasks/requests.ts';
import { createTestClock, type TestClock } from '#core/shared/lifecycle/testing.ts';
import { AgentTaskIngress } from './ingress.ts';
import { ALL_ALLOWED, attemptRequest, testConsumer, type TestConsumer } from './testing.ts';

let clock: TestClock;
let ingress: AgentTaskIngress;
let crew: TestConsumer;

beforeEach(() => {
  clock = createTestClock(1000);
  ingress = new AgentTaskIngress(null, clock);
  crew = testConsumer('crew');
  ingress.registerConsumer(crew);
  // Registering is not enough: only a watching plugin is eligible, so without this every filing
  // would end as `task_ingress_unavailable`.
  ingress.watch('crew');
});

const code = (expected: string) => expect.objectContaining({ code: expected }) as Error;
const decision = { requirementId: 'agents', canonicalId: 'a/do', ownerGeneration: 1, dependencies: [] };
/**
 * The decision and title stay the same, so two calls with one key ask for the same thing unless
 * `kind` differs. The slashes in the title show that it is cleaned: it is listed as `A path`.
 */
const create = (idempotencyKey: string, kind = 'review') =>
  ingress.create('crew', { kind, title: 'A /path/' }, { idempotencyKey }, decision);
/**
 * Goes through `resolve`, so it throws for a ref that no longer holds. The sharing test uses it
 * for just that.
 */
const revisionOf = (task: unknown): number => ingress.resolve('crew', task, 'get').authority.record.revision;

/**
 * Takes the latest ingress event, since `changed` events may lie around it.
 */
function filed() {
  const event = crew.events.findLast((each) => each.type === 'ingress');
  if (!event) throw new Error('nothing was filed');
  return event.event;
}

test('what is filed waits for its one taker, once', async () => {
  // Not awaited yet, because it settles only when the plugin answers. Without `approve`, `file`
  // runs up to the post before its first await, so the event can be read on the next line.
  const outcome = ingress.file('editor-selection', { text: 'x' });
  const { ingress: id, task, revision, trust } = filed();
  expect([id, trust]).toEqual(['editor-selection-1', 'untrusted']);
  const payload = { schemaVersion: 1, ingress: id, staged: 2, idempotencyKey: 'claim' } as const;
  // The stale revision is refused before anything changes, so the filing is still open for the
  // next call.
  expect(() => ingress.attachContext('crew', task, revision + 1, payload)).toThrow(code('task_revision_stale'));
  expect(ingress.attachContext('crew', task, revision, payload)).toEqual({ committedRevision: 1 });
  expect(await outcome).toEqual({ ok: true, staged: 2 });
  ingress.command('crew', task, { type: 'start', expectedRevision: 1 });
  // The answer was lost, and the plugin asks again.
  expect(ingress.attachContext('crew', task, revision, payload)).toEqual({ committedRevision: 1 });
  // Still revision 1, the one that the claim made, although the start has moved the task on since.
  expect(ingress.getContextMutation('crew', task, 'claim')).toEqual({
    found: true,
    committedRevision: 1,
    journalSeq: 3,
  });
  // Taking the filing also stops its timer; one left over would later run the expiry of a filing
  // that has ended.
  expect(clock.pendingTimers).toBe(0);
});

// The endings are functions because the table is built before `beforeEach` has set `clock`,
// `ingress` and `crew`.
test.each<[string, () => unknown]>([
  ['task_ingress_unclaimed', () => clock.advance(30_000)],
  ['task_ingress_declined', () => ingress.command('crew', filed().task, { type: 'cancel', expectedRevision: 0 })],
  ['task_ingress_declined', () => ingress.command('crew', filed().task, { type: 'delete', expectedRevision: 0 })],
  ['task_ingress_unclaimed', () => ingress.evict(crew)],
])('an event that nobody takes ends as %s', async (expected, end) => {
  const outcome = ingress.file('editor-selection', {});
  await end();
  expect(await outcome).toEqual({ ok: false, code: expected });
  expect(clock.pendingTimers).toBe(0);
});

test('the workbench files with one plugin or none, and takes back what was made for one that changed', async () => {
  const file = (row = 'web-preview', content: unknown = {}) => ingress.file(row, content);
  expect(await file('mail')).toEqual({ ok: false, code: 'task_ingress_unknown' });
  // 300 KiB is 307,200 bytes, over the 262,144 that the `web-preview` row allows. The size is
  // checked before a plugin is chosen.
  expect(await file('web-preview', 'x'.repeat(300 * 1024))).toMatchObject({ code: 'task_ingress_payload_too_large' });
  const dispose = vi.fn();
  // `crew` is chosen before `prepare` runs. By the time the content is ready two plugins are
  // eligible, so it goes to neither, and `dispose` gets it back once.
  const outcome = ingress.filePrepared('web-preview', async () => {
    const other = testConsumer('other');
    ingress.registerConsumer(other);
    ingress.watch('other');
    return { content: {}, dispose };
  });
  expect(await outcome).toEqual({ ok: false, code: 'task_ingress_consumer_changed' });
  expect(dispose).toHaveBeenCalledTimes(1);
  // Both plugins are watching now, and the workbench does not pick one.
  expect(await file()).toEqual({ ok: false, code: 'task_ingress_ambiguous' });
  ingress.unwatch('crew');
  ingress.unwatch('other');
  expect(await file()).toEqual({ ok: false, code: 'task_ingress_unavailable' });
});

test('the person is asked once there is a plugin to take it, and nothing is filed when they refuse', async () => {
  const approve = vi.fn(async () => false);
  expect(await ingress.file('test-failures', {}, approve)).toEqual({ ok: false, code: 'task_ingress_not_shared' });
  expect(crew.events).toEqual([]);
  // The person agrees, but the taker has gone meanwhile. The second look finds no plugin at all,
  // so the code is `unavailable` and not `consumer_changed`.
  approve.mockImplementation(async () => (ingress.unwatch('crew'), true));
  expect(await ingress.file('test-failures', {}, approve)).toEqual({ ok: false, code: 'task_ingress_unavailable' });
  expect(await ingress.file('test-failures', {}, approve)).toEqual({ ok: false, code: 'task_ingress_unavailable' });
  // The third filing found no plugin before the question, so the person was not asked again.
  expect(approve).toHaveBeenCalledTimes(2);
});

test('a request that is repeated makes no second task, and stands for no other request', () => {
  const task = create('key');
  expect(create('key')).toBe(task);
  // The same key with another `kind` has another digest, which is a conflict and not a repeat.
  expect(() => create('key', 'other')).toThrow(code('task_create_key_conflict'));
  expect(
    ingress.createPreflight('crew', { kind: 'review', title: 'A /path/' }, { idempotencyKey: 'key' }, decision),
  ).toBe('replay');
  expect(ingress.getCreated('crew', 'key')).toBe(task);
  expect(() => ingress.getCreated('crew', 'none')).toThrow(code('task_not_found'));
  expect(ingress.list('crew').tasks).toMatchObject([{ title: 'A path', state: 'created' }]);
});

test('a list is read as it was at its first page', async () => {
  const size = AGENT_TASK_LIMITS.listPageSize;
  // One more than two full pages, so that after one task is deleted exactly two pages' worth is
  // left, spread over three reads.
  const refs = Array.from({ length: size * 2 + 1 }, (_, index) => create(`key-${index}`));
  const first = ingress.list('crew');
  // The last in the order of ids, which parts tasks of one moment.
  ingress.command('crew', refs[98], { type: 'delete', expectedRevision: 0 });
  // Created after the first page had fixed the ids, so it must not turn up on the later ones.
  create('late');
  const cursor = first.cursor!;
  const second = ingress.list('crew', { cursor });
  const last = ingress.list('crew', { cursor });
  expect(second.cursor).toBe(cursor);
  expect(last.cursor).toBeNull();
  expect(first.tasks.length + second.tasks.length + last.tasks.length).toBe(size * 2);
  // The cursor ends with the last page and can't be read from again.
  expect(() => ingress.list('crew', { cursor })).toThrow(code('task_list_snapshot_stale'));
});

test('while the host is asked again, a plugin reaches nothing; then its watch goes on with what it has missed', () => {
  const task = create('key');
  const { refs } = crew;
  ingress.setConsent('crew', null, true);
  expect(ingress.eligible('web-preview')).toEqual([]);
  expect(() => ingress.list('crew')).toThrow(code('consent_missing'));
  crew.events.length = 0;
  // Committed straight to the task store, as a change that comes while the plugin has no access.
  // The `announce` after it must post nothing to `crew`.
  ingress.tasks.commit(ingress.tasks.values()[0]!, { expectedRevision: 0, at: 2000, actor: 'host', state: 'running' });
  ingress.announce(ingress.tasks.values()[0]!);
  expect(crew.events).toEqual([]);
  ingress.setConsent('crew', ALL_ALLOWED);
  // The missed change arrives once consent is back, without a new call to `watch`.
  expect(crew.events).toMatchObject([{ type: 'changed', summary: { task, state: 'running' } }]);
  expect(ingress.eligible('web-preview')).toEqual([crew]);
  ingress.setConsent('crew', null, true);
  // This consent lacks `attach-context`, which the row requires, so the plugin can't be given
  // filings though it may still read tasks.
  ingress.setConsent('crew', { ...ALL_ALLOWED, operations: ['get'] });
  expect(ingress.eligible('web-preview')).toEqual([]);
  expect(refs.disposed).toBe(false);
});

test('another plugin reaches a task only as far as it is shared, and its refs end with the sharing', () => {
  const guest = testConsumer('guest', 'shared-profile');
  ingress.registerConsumer(guest);
  ingress.watch('guest');
  const before = create('key');
  expect(ingress.list('guest').tasks).toEqual([]);
  expect(ingress.share('crew', 'key', 'viewer')).toBe(true);
  // The role is the same as before, so nothing changes and the refs stay as they are.
  expect(ingress.share('crew', 'key', 'viewer')).toBe(false);
  expect(ingress.sharing('crew', 'key')).toEqual({ shared: 'viewer', title: 'A path' });
  // Sharing ends the creator's old ref as well. `crew` gets a new one, which the event checked
  // below carries.
  expect(() => revisionOf(before)).toThrow(code('task_acl_generation_stale'));
  const [seen] = ingress.list('guest').tasks;
  expect(guest.events).toMatchObject([{ type: 'changed', summary: { task: seen!.task } }]);
  expect(crew.events.at(-1)).toMatchObject({ summary: { task: ingress.getCreated('crew', 'key') } });
  const cancel = { type: 'cancel', expectedRevision: 0 } as const;
  expect(() => ingress.command('guest', seen!.task, cancel)).toThrow(code('task_role_insufficient'));
  ingress.share('crew', 'key', null);
  expect(() => ingress.resolve('guest', seen!.task, 'get')).toThrow(code('task_acl_generation_stale'));
  expect(ingress.list('guest').tasks).toEqual([]);
});

test('a clock that was set back does not close a task to every change', () => {
  const task = create('key');
  clock = createTestClock(0);
  const record = ingress.resolve('crew', task, 'get');
  // Puts the last update far ahead of the 1000 at which the ingress clock stands, so the next
  // change is earlier than the one before it.
  record.authority = {
    ...record.authority,
    record: { ...record.authority.record, updatedAt: 9_999_999 },
  };
  expect(ingress.command('crew', task, { type: 'start', expectedRevision: 0 })).toEqual({
    revision: 1,
    state: 'running',
  });
  ingress.command('crew', task, { type: 'cancel', expectedRevision: 1 });
  // The revision is the right one, so it is the ended state that refuses the start.
  expect(() => ingress.command('crew', task, { type: 'start', expectedRevision: 2 })).toThrow(
    code('task_state_terminal'),
  );
});

test('at the limit the task that ended first makes room, and none that goes on', async () => {
  const change = (task: unknown, type: 'start' | 'cancel' | 'archive') =>
    ingress.command('crew', task, { type, expectedRevision: revisionOf(task) });
  const tasks = Array.from({ length: AGENT_TASK_LIMITS.maxTasks }, (_, index) => create(`key-${index}`));
  // Waits out the 30 seconds of the row, so an accepted filing ends unclaimed and its task is
  // dropped, which leaves its place free.
  const file = async () => {
    const outcome = ingress.file('editor-selection', {});
    await clock.advance(30_000);
    return await outcome;
  };
  const refusal = code('task_capacity_exceeded');
  expect(() => create('more')).toThrow(refusal);
  expect(() => ingress.createPreflight('crew', { kind: 'review' }, { idempotencyKey: 'more' }, decision)).toThrow(
    refusal,
  );
  expect(await file()).toMatchObject({ code: 'task_ingress_capacity_exceeded' });
  // What was made already is answered all the same.
  expect(create('key-0')).toBe(tasks[0]);

  // Task 7 ends a second before task 3, so it has to be the first to make room. Task 5 ends last
  // and has an open attempt.
  change(tasks[7], 'cancel');
  await clock.advance(1000);
  change(tasks[3], 'archive');
  // An attempt may still be at work on a task that its plugin has put away.
  const { admission } = ingress.admitAttempt('crew', attemptRequest('key-5', 'one'));
  change(tasks[5], 'archive');
  create('more');
  expect(() => ingress.resolve('crew', tasks[7], 'get')).toThrow();
  // The filing pushes out task 3 and then expires, so one place is free for `another`.
  expect(await file()).toMatchObject({ code: 'task_ingress_unclaimed' });
  expect(() => ingress.resolve('crew', tasks[3], 'get')).toThrow();
  create('another');
  // Only task 5 has ended, and its attempt holds it. Releasing the attempt lets the next `create`
  // take its place.
  expect(() => create('one too many')).toThrow(refusal);
  ingress.releaseAttempt('crew', admission.handle);
  create('the last');
  expect(ingress.tasks.size).toBe(AGENT_TASK_LIMITS.maxTasks);
});
