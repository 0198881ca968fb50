/*
 * Runs several ingresses side by side over one ledger, or over one page storage, and checks that
 * they end up with the same tasks. With the ledger, writes and the news of them travel through
 * promises, so the tests act first, wait for quiet, and only then compare what the windows hold.
 * The last test uses a storage that answers at once and needs no such wait. The cases cover racing
 * changes, a full list, a refused write, a change of project and damaged text.
 */
import { expect, test } from 'vitest';
import { AGENT_TASK_LIMITS } from '#contracts/plugin-api/agents/tasks/requests.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { runRandomSteps } from '#core/shared/testing/random-steps.ts';
import { HostAgentTaskStore } from './host-store.ts';
import { AgentTaskIngress } from './ingress.ts';
import { testConsumer, testLedger } from './testing.ts';
import { createBrowserAgentTaskDurableStore } from './window-store.ts';

const decision = { requirementId: 'agents', canonicalId: 'a/do', ownerGeneration: 1, dependencies: [] };
/**
 * Matches a thrown error by its code alone. The cast is there because toThrow is typed for errors
 * and not for matchers.
 */
const code = (expected: string) => expect.objectContaining({ code: expected }) as Error;

/** Until no promise of the stores is left. */
async function settled(): Promise<void> {
  // Each setImmediate lets the pending promise callbacks run first. One turn may start work that
  // needs another, hence 20 of them in a row.
  for (let turn = 0; turn < 20; turn += 1) await new Promise((resolve) => setImmediate(resolve));
}

/**
 * One more window on the given ledger. Windows opened with the same ledger share its text, while
 * each has its own store, ingress and clock.
 */
async function openWindow(ledger: ReturnType<typeof testLedger>) {
  const store = new HostAgentTaskStore(ledger.ports());
  const ingress = new AgentTaskIngress(store, createTestClock(1000));
  const crew = testConsumer('crew');
  ingress.registerConsumer(crew);
  ingress.watch('crew');
  store.open();
  await ingress.ready;
  const create = (idempotencyKey: string) => ingress.create('crew', { kind: 'review' }, { idempotencyKey }, decision);
  const list = () => ingress.list('crew').tasks;
  return { store, ingress, crew, create, list };
}

test('windows agree on their tasks, whoever creates, moves or deletes them, and in whatever order that is stored', async () => {
  await runRandomSteps({
    stepsPerRun: 60,
    start: async () => {
      const ledger = testLedger();
      const windows = [await openWindow(ledger), await openWindow(ledger), await openWindow(ledger)];
      // The model to compare with: the idempotency key of each living task and the revision it
      // should have. A new task starts at 0.
      return { ledger, windows, revisions: new Map<string, number>(), sequence: { next: 0 } };
    },
    steps: {
      // Doesn't wait first, so creations in different windows can overlap before any of them has
      // heard of the others.
      create({ windows, revisions, sequence }, random) {
        const key = `key-${++sequence.next}`;
        random.pick(windows).create(key);
        revisions.set(key, 0);
      },
      async 'delete what all know'({ windows, revisions }, random) {
        // The chosen window may not be the one that created the task. Without this wait it might
        // not know the key, or hold an older revision than the expected one.
        await settled();
        const window = random.pick(windows);
        if (revisions.size === 0) return;
        const key = random.pick([...revisions.keys()]);
        const task = window.ingress.getCreated('crew', key);
        window.ingress.command('crew', task, { type: 'delete', expectedRevision: revisions.get(key)! });
        revisions.delete(key);
      },
      async 'start what all know'({ windows, revisions }, random) {
        await settled();
        const window = random.pick(windows);
        if (revisions.size === 0) return;
        const key = random.pick([...revisions.keys()]);
        const expectedRevision = revisions.get(key)!;
        const task = window.ingress.getCreated('crew', key);
        revisions.set(key, window.ingress.command('crew', task, { type: 'start', expectedRevision }).revision);
      },
      settle: settled,
    },
    // Between steps the windows may rightly differ, so they are compared only at the end.
    check: () => undefined,
    async end({ ledger, windows, revisions }) {
      await settled();
      const expected = [...revisions.values()].toSorted((first, second) => first - second);
      for (const { list } of windows)
        expect(
          list()
            .map(({ revision }) => revision)
            .toSorted((first, second) => first - second),
        ).toEqual(expected);
      // Windows that agree must also fall silent. If each answered the other's text with a write
      // of its own, the count would go on rising here.
      const { writes } = ledger;
      await settled();
      expect(ledger.writes).toBe(writes);
    },
  });
});

test('two windows that take the last place at once both keep their task, and an ended one goes', async () => {
  const ledger = testLedger();
  const [first, second] = [await openWindow(ledger), await openWindow(ledger)];
  // Starts at 1 and so leaves one place free, which both windows then see as theirs.
  for (let index = 1; index < AGENT_TASK_LIMITS.maxTasks; index += 1) first.create(`key-${index}`);
  const ended = first.ingress.getCreated('crew', 'key-9');
  first.ingress.command('crew', ended, { type: 'archive', expectedRevision: 0 });
  await settled();
  first.create('of the first');
  // No wait between the two: together they make one task more than the limit, and the archived
  // key-9 has to give way.
  second.create('of the second');
  await settled();
  for (const { ingress } of [first, second, await openWindow(ledger)]) {
    expect(ingress.tasks.size).toBe(AGENT_TASK_LIMITS.maxTasks);
    for (const key of ['of the first', 'of the second']) expect(ingress.getCreated('crew', key)).toBeDefined();
    expect(() => ingress.getCreated('crew', 'key-9')).toThrow(code('task_not_found'));
  }
});

test('a document that cannot be written refuses the next change, until it can be written again', async () => {
  const ledger = testLedger();
  const { create, list } = await openWindow(ledger);
  ledger.refusal = 'ledger_future_schema';
  // Still succeeds, because the refusal comes only once the write is tried. The next change is the
  // one that meets it.
  create('first');
  await settled();
  expect(() => create('second')).toThrow(code('task_store_unavailable'));
  expect(list()).toHaveLength(1);
  ledger.refusal = null;
  // Lifting the refusal isn't noticed at once. After the wait the same key goes through, so the
  // refused attempts have left nothing behind under it.
  expect(() => create('second')).toThrow(code('task_store_unavailable'));
  await settled();
  create('second');
  await settled();
  const other = await openWindow(ledger);
  // The first task counts too: its write was refused at the time, yet it reaches the ledger later.
  expect(other.list()).toHaveLength(2);
});

test("a project's tasks are written before the window leaves it, and don't follow it", async () => {
  const [first, second] = [testLedger(), testLedger()];
  let open = first;
  // Looks up the open ledger at each call, so that assigning it anew moves the same store to
  // another project.
  const ports = { ...first.ports(), read: () => open.ports().read() };
  const store = new HostAgentTaskStore({ ...ports, publish: (...given) => open.ports().publish(...given) });
  const ingress = new AgentTaskIngress(store, createTestClock());
  const crew = testConsumer('crew');
  const registration = ingress.registerConsumer(crew);
  store.open();
  ingress.create('crew', { kind: 'review' }, { idempotencyKey: 'key' }, decision);
  registration.dispose();
  // Nothing has waited since the task was created, so closing must bring its write out. Only then
  // may the records be cleared and the ledger switched.
  await store.close();
  ingress.replaceProject();
  open = second;
  store.open();
  await settled();
  ingress.registerConsumer(testConsumer('crew'));
  expect(ingress.list('crew').tasks).toEqual([]);
  // The kind stands in the first project's text, and the second has never been written to.
  expect([first.stored.text?.includes('review'), second.stored.text]).toEqual([true, null]);
});

test("the page's own storage keeps tasks too, and a deleted one stays deleted", () => {
  const items = new Map<string, string>();
  const storage = {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
  };
  const open = () => {
    const ingress = new AgentTaskIngress(createBrowserAgentTaskDurableStore(storage), createTestClock());
    ingress.registerConsumer(testConsumer('crew'));
    const create = (idempotencyKey: string) => ingress.create('crew', { kind: 'review' }, { idempotencyKey }, decision);
    return { ingress, create };
  };
  const first = open();
  const task = first.create('first');
  // Opened before the deletion, so it holds a copy of the first task. Its next save must not bring
  // that task back.
  const second = open();
  first.ingress.command('crew', task, { type: 'delete', expectedRevision: 0 });
  second.create('second');
  expect(open().ingress.list('crew').tasks).toHaveLength(1);
  // Valid JSON with an entry that lacks every field: opening must give an empty list and not
  // throw.
  items.set([...items.keys()][0]!, '{"schemaVersion":1,"entries":[{}]}');
  expect(open().ingress.list('crew').tasks).toEqual([]);
});
