/*
 * Runs the workflow against a fake host, fake tasks and fake terminals. `world` holds what the
 * ports answer, and tests change it midway to move the folder on or to hold a step open.
 * `happened` logs the calls and notices in order, so one comparison checks both what was done and
 * in which sequence.
 */
import { expect, test } from 'vitest';
import type { RunConfigurationSummary } from '#contracts/shared/developer/run-configurations.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { type FakeRunHandle, fakeRunHandle } from '../../model/developer/testing.ts';
import { AppRunWorkflow } from './run-workflow.ts';

setLanguage('en');

const request = { workspaceRoot: '/p', workspaceGeneration: 1, digest: 'd' };

function setUp(members = ['a', 'b'], stopAll = false) {
  const compound = { name: 'all', configurations: members, stopAll };
  const summaries = [
    { name: 'a' },
    { name: 'b' },
    { name: 'broken' },
    { name: 'built', preLaunchTask: 'pre', postDebugTask: 'post' },
  ];
  const world = { generation: 1, hasRoot: true, hostAnswers: Promise.resolve(), taskReady: Promise.resolve(true) };
  const happened: string[] = [];
  const terminals: FakeRunHandle[] = [];
  const workflow = new AppRunWorkflow({
    host: {
      devRunConfigurations: async () => ({
        kind: 'ok',
        digest: 'd',
        summaries: summaries as RunConfigurationSummary[],
        compounds: [compound],
      }),
      async devRunPrepare(asked) {
        const label = asked.kind === 'configuration' ? asked.name : '';
        // Logged before the wait, so that a test can see that the host was asked while its answer
        // is still held back.
        happened.push(`prepare ${label}`);
        await world.hostAnswers;
        if (label === 'broken') return { ok: false, failureCode: 'run_command_missing' };
        return { ok: true, label, commandPreview: '', args: [], runToken: label };
      },
      devRunDiscard: async (token) => void happened.push(`discard ${token}`),
    },
    hasRoot: () => world.hasRoot,
    workspaceGeneration: () => world.generation,
    activeFile: () => null,
    // `push` returns the new length, so for the first launch it gives 1 and the handle is taken
    // from index 0.
    launch: () => terminals[terminals.push(fakeRunHandle()) - 1]!.handle,
    notify: (message, isError) => happened.push(`${isError ? 'error' : 'notice'}: ${message}`),
    statusChanged: () => undefined,
    runBackground: () => undefined,
  });
  workflow.connectTasks({
    runTask: async (_root, label) => ({ id: String(happened.push(`task ${label}`)) }),
    waitForReady: () => world.taskReady,
    stopTask: async () => void happened.push('stop task'),
    hasErrors: () => false,
    chooseAfterErrors: async () => 'cancel',
  });
  return {
    workflow,
    world,
    happened,
    terminals,
    run: (name: string, digest = 'd') => workflow.runRequest({ ...request, kind: 'configuration', name, digest }),
    runCompound: () => workflow.runCompound(request, compound),
    status: () => workflow.statusSections()[0]?.text,
    states: () => terminals.map(({ handle }) => handle.snapshot().state),
  };
}

test('a configuration runs between its tasks, and tells once of a bad end', async () => {
  const { run, terminals, happened, status, world } = setUp();
  await run('built');
  expect(status()).toBe('Running built');
  terminals[0]?.exit(3);
  expect(status()).toBe('Run ended with code 3');
  // The order matters: the task after the run is started before the notice of the failure is
  // given.
  expect(happened).toEqual(['task pre', 'prepare built', 'task post', 'error: The program ended with code 3.']);
  // A newer generation makes the ended run belong to an earlier state of the window, so its status
  // section goes away.
  world.generation += 1;
  expect(status()).toBeUndefined();
});

test('a changed catalogue or a declined task prepares nothing', async () => {
  const { run, happened, world } = setUp();
  // The catalogue has the digest "d", so a request made with "other" is refused as stale. That
  // leaves one entry in the log, which `slice(1)` skips below.
  expect(await run('built', 'other')).toMatchObject({ status: 'failed', failureCode: 'run_configuration_stale' });
  world.taskReady = Promise.resolve(false);
  expect(await run('built')).toMatchObject({ status: 'exited', failureCode: 'run_cancelled' });
  expect(happened.slice(1)).toEqual(['task pre', 'notice: The run was cancelled.']);
});

test.each(['a stop', 'another folder', 'the end of the window'])(
  'a token that comes after %s is given back',
  async (cause) => {
    const { workflow, run, happened, world, terminals } = setUp();
    // Holds the host's answer back, so that the cause strikes after the token was asked for and
    // before it arrives.
    const answers = Promise.withResolvers<void>();
    world.hostAnswers = answers.promise;
    const running = run('a');
    await expect.poll(() => happened).toEqual(['prepare a']);
    // Only the newer generation makes `#preparedIfCurrent` itself give the token back. After a
    // stop or a dispose the folder still counts as current there, so the token passes on and has
    // to be discarded later.
    if (cause === 'another folder') world.generation += 1;
    else void (cause === 'a stop' ? workflow.stop() : workflow.dispose());
    answers.resolve();
    await running;
    expect([terminals.length, happened.at(-1)]).toEqual([0, 'discard a']);
  },
);

test('a stop ends the task that a run waits for', async () => {
  const { workflow, run, happened, world } = setUp();
  // This promise never settles, so the run can end only through the stop.
  world.taskReady = new Promise(() => undefined);
  void run('built');
  await expect.poll(() => happened).toEqual(['task pre']);
  expect(await workflow.stop()).toMatchObject({ status: 'exited', failureCode: 'run_cancelled' });
  expect(happened).toContain('stop task');
});

test('a rerun ends the program first, a stop is no failure, and a closed folder has no rerun', async () => {
  const { workflow, run, happened, states, status, world } = setUp();
  await run('a');
  await workflow.rerun();
  // The first token is discarded before the second is asked for, and the first program has exited
  // by the time the new one runs.
  expect([states(), happened]).toEqual([
    ['exited', 'running'],
    ['prepare a', 'discard a', 'prepare a'],
  ]);
  await workflow.stop();
  expect([status(), happened.at(-1)]).toEqual(['Run cancelled', 'notice: The run was cancelled.']);
  world.hasRoot = false;
  expect(await workflow.rerun()).toBeUndefined();
});

// Member "b" ends in both rows. With stopAll "a" ends too, and the status tells of the last
// member, "b", with code 0. Without it "a" is still under way and is preferred, so the status
// reads "Running a".
test.each([
  [true, 'exited', 'Run ended with code 0'],
  [false, 'running', 'Running a'],
])('with stopAll %s the end of a member leaves the other %s', async (stopAll, other, text) => {
  const { workflow, runCompound, terminals, states, status } = setUp(['a', 'b'], stopAll);
  await runCompound();
  terminals[1]?.exit(0);
  await expect.poll(() => [states(), status()]).toEqual([[other, 'exited'], text]);
  // The rerun starts both members anew, which makes four terminals, and first ends "a" where it
  // was still running.
  await workflow.rerun();
  expect(states()).toEqual(['exited', 'exited', 'running', 'running']);
});

test('a member that cannot start stops those before it, and starts none after it', async () => {
  // Only "a" ever gets a terminal, so the list of states has a single entry. The status comes from
  // "broken", the last member that was tried.
  const { runCompound, states, status } = setUp(['a', 'broken', 'b']);
  await runCompound();
  expect([states(), status()]).toEqual([['exited'], 'Run failed']);
});
