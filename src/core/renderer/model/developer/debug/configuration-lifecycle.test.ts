/*
 * Checks the tasks around a launch and the stopping of compounds through a lifecycle whose ports
 * write what they do into one list. The order of that list is part of what is tested: siblings
 * stop before the post task of the ended session runs. Ports given by a test replace the noting
 * ones, so their calls leave no entry.
 */
import { expect, test, vi } from 'vitest';
import type { TaskPort } from '../task-port.ts';
import { DebugConfigurationLifecycle } from './configuration-lifecycle.ts';

function setUp(changes: Partial<TaskPort> = {}) {
  const happened: string[] = [];
  const note = async (event: string) => void happened.push(event);
  const lifecycle = new DebugConfigurationLifecycle({
    stop: (id) => note(`stop session ${id}`),
    // Only revision 1 counts as current, so a session presented with another one ends without its
    // task.
    current: (_root, revision) => revision === 1,
    failed: (error) => void note(String(error)),
  });
  lifecycle.connect({
    runTask: (_root, label) => note(`run ${label}`).then(() => ({ id: label })),
    waitForReady: async () => true,
    stopTask: (id) => note(`stop ${id}`),
    hasErrors: () => false,
    chooseAfterErrors: () => note('ask').then(() => 'run'),
    ...changes,
  });
  const before = (preLaunchTask: unknown) => lifecycle.before('/p', { preLaunchTask }, null, () => true);
  return { lifecycle, happened, before };
}

test.each<[unknown, Partial<TaskPort>, boolean, string[]]>([
  [null, {}, true, []],
  [3, {}, false, []],
  ['build', {}, true, ['run build']],
  ['build', { hasErrors: () => true }, true, ['run build', 'ask']],
  ['build', { runTask: () => Promise.reject(new Error('task_unknown')) }, true, ['ask']],
  ['build', { waitForReady: async () => false, chooseAfterErrors: async () => 'show-errors' }, false, ['run build']],
])('the task %s before a launch with %o', async (label, port, goesOn, expected) => {
  const { before, happened } = setUp(port);
  expect([await before(label), happened]).toEqual([goesOn, expected]);
});

test('a cancelled launch stops its task; an overtaken one only a task that came too late', async () => {
  const ready = Promise.withResolvers<boolean>();
  const waitForReady = vi.fn(() => ready.promise);
  const { lifecycle, before, happened } = setUp({ waitForReady });
  // Both begin before either task has started, so the second claim replaces the first while late
  // is still starting. Its task is stopped as soon as its id is known, and waitForReady is called
  // only for waiting.
  const [late, waiting] = [before('late'), before('waiting')];
  await expect.poll(() => waitForReady.mock.calls.length).toBe(1);
  const cancelled = before('cancelled');
  // The task must have its id before the cancel, since cancelPre can stop only a run it knows.
  await expect.poll(() => waitForReady.mock.calls.length).toBe(2);
  await lifecycle.cancelPre();
  // Settles while ready is still open, because the cancellation wins the race.
  expect(await cancelled).toBe(false);
  ready.resolve(true);
  expect([await late, await waiting]).toEqual([false, false]);
  expect(happened.filter((event) => !event.startsWith('run'))).toEqual(['stop late', 'stop cancelled']);
});

test('the first end in a compound stops the others once, and each current member runs its task', async () => {
  const { lifecycle, happened } = setUp();
  const group = lifecycle.compounds.begin(true);
  const present = (id: string, revision = 1) =>
    lifecycle.present(id, '/p', revision, null, { postDebugTask: `after ${id}` }, group);
  expect([present('a'), present('b'), present('c', 0)]).toEqual([true, true, true]);
  await lifecycle.ended('a');
  // The group is stopping, so d is refused and leaves no record. Its end below therefore runs no
  // task, and neither does that of c, whose revision is out of date.
  expect(present('d')).toBe(false);
  for (const id of ['b', 'c', 'd']) await lifecycle.ended(id);
  expect(happened).toEqual(['stop session b', 'stop session c', 'run after a', 'run after b']);
});

test('failed compounds do not use up the room for groups', () => {
  const { compounds } = setUp().lifecycle;
  for (let round = 0; round < 100; round++) {
    const group = compounds.begin(false);
    compounds.add(group, 'member');
    // A failed group is sealed but keeps its members until they end, and the last end frees its
    // place.
    for (const id of compounds.fail(group)) compounds.ended(id);
  }
  // Shows that 100 open groups are too many, so the rounds above pass only because their groups
  // went away.
  expect(() => Array.from({ length: 100 }, () => compounds.begin(false))).toThrow('compound_capacity');
});
