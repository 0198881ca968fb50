/*
 * Drives the service against a fake host and fake terminals, with the test playing the part of the
 * programs by writing output and exiting. `setUp` builds a fresh service for each test and keeps
 * one log, `happened`, of questions, prepares, discards and failures, so that their order can be
 * checked. Launched terminals and published problem counts are kept apart, by label and by source.
 */
import { expect, onTestFinished, test } from 'vitest';
import type { TaskEntry } from '#contracts/shared/developer/tasks.ts';
import { readTask } from '#core/shared/developer/tasks/task-document.ts';
import { inputOf } from '#core/shared/developer/tasks/task-inputs.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { type FakeRunHandle, fakeRunHandle } from '../testing.ts';
import { TaskService } from './task-service.ts';

/**
 * `hostAnswers` holds back the answer to a prepare, so a test can act while one is pending.
 */
function setUp(tasks: Record<string, object>, hostAnswers: Promise<unknown> = Promise.resolve()) {
  const entries = Object.entries(tasks).map(([label, written]): TaskEntry => {
    // The written fields come last, so `command: undefined` removes the default command and leaves
    // a task that only has dependencies.
    const task = readTask({ label, command: 'x', ...written }, 'linux')!;
    return { label, digest: label, source: 'vorn', sourceFile: '', task };
  });
  const inputs = ['one', 'two'].map((id) => inputOf({ id, type: 'promptString' })!);
  const terminals = new Map<string, FakeRunHandle>();
  const happened: string[] = [];
  const problems = new Map<string, number>();
  const service = new TaskService({
    host: {
      devTasksCatalog: async (root) => ({ root, entries, inputs, warnings: [] }),
      async devTasksPrepare({ label, inputs: values }) {
        happened.push(['prepare', label, ...Object.values(values)].join(' '));
        await hostAnswers;
        // The label doubles as the token, so "discard base" in the log tells whose token came
        // back.
        return { ok: true, label, commandPreview: '', args: [], runToken: label, cwd: '/p' };
      },
      devTasksDiscard: async (token) => void happened.push(`discard ${token}`),
    },
    clock: systemClock,
    questions: {
      // `push` returns the new length of the log, so an answer carries its place in it: "two#1"
      // was the first thing to happen.
      ask: async ({ id }) => `${id}#${happened.push(`ask ${id}`)}`,
      unsupported: (id) => happened.push(`no ${id}`),
    },
    // `set` returns the map, which lets the new terminal be read back in the same expression.
    launch: ({ label }) => terminals.set(label, fakeRunHandle()).get(label)!.handle,
    publishProblems: (source, findings) => problems.set(source, findings.length),
    failed: ({ label, failureCode }) => happened.push(`${label} ${failureCode}`),
    matcherWarning: () => undefined,
  });
  onTestFinished(() => service.dispose());
  const terminal = async (label: string) => {
    // A launch follows several asynchronous steps, so the terminal is polled for.
    await expect.poll(() => terminals.has(label), { interval: 1 }).toBe(true);
    return terminals.get(label)!;
  };
  const run = async (label: string) => (await service.runTask('/p', label))!.id;
  const states = () => service.runs().map(({ label, state }) => `${label} ${state}`);
  return { service, terminals, terminal, happened, problems, run, states };
}

test('a shared dependency runs once and first, and each input is asked for once', async () => {
  const { service, terminal, happened, run } = setUp({
    all: { command: undefined, dependsOn: ['left', 'right'] },
    left: { dependsOn: 'base', args: ['${input:two}', '${input:one}'] },
    right: { dependsOn: 'base' },
    base: { args: ['${input:one}'], problemMatcher: '$go' },
  });
  const id = await run('all');
  const base = await terminal('base');
  // Both questions come before the first prepare, though `base` needs only one of the answers.
  // They follow the arguments of `left`, which name "two" first.
  expect(happened).toEqual(['ask two', 'ask one', 'prepare base one#2']);
  // This problem is the only error in the test, and `base` still exits with 0. That is why `all`
  // can end both ready and with errors.
  base.write('a.go:1:1: bad');
  base.exit(0);
  for (const { exit } of [await terminal('left'), await terminal('right')]) exit(0);
  expect([await service.waitForReady(id), service.hasErrors(id)]).toEqual([true, true]);
  expect(happened).toContain('prepare left two#1 one#2');
});

test('only the task that a person named was asked for, and not what runs before it', async () => {
  const { service, terminal } = setUp({ all: { dependsOn: 'base' }, base: {} });
  await service.runTask('/p', 'all', { isAsked: true });
  (await terminal('base')).exit(0);
  await terminal('all');
  // The first `base` has exited by now, so this is a run of its own, and without `isAsked` it
  // doesn't count as asked for.
  await service.runTask('/p', 'base');
  expect(service.runs().map(({ label, isAsked }) => `${label} ${isAsked}`)).toEqual([
    'all true',
    'base false',
    'base false',
  ]);
});

test('a TypeScript task is also found with its project file in the name', async () => {
  const { service, run } = setUp({ 'tsc: build': {} });
  // The run goes by the label of the task it found, without the project file.
  await run('tsc: build - tsconfig.json');
  expect(service.runs()).toMatchObject([{ label: 'tsc: build' }]);
});

test('nothing runs after a dependency that failed, in a circle, or with an input that cannot be asked for', async () => {
  const { service, terminal, terminals, happened, run } = setUp({
    top: { dependsOn: ['first', 'second'], dependsOrder: 'sequence' },
    first: {},
    second: {},
    circle: { dependsOn: ['first', 'circle'] },
    asking: { args: ['${input:gone}'] },
  });
  // A circle and an unknown name reject the call itself, while an input that can't be asked for
  // gives null.
  await expect(run('circle')).rejects.toThrow('task_dependency_cycle');
  await expect(run('nobody')).rejects.toThrow('task_unknown');
  expect(await service.runTask('/p', 'asking')).toBeNull();
  const id = await run('top');
  (await terminal('first')).exit(1);
  // `top` runs its dependencies in sequence, so the failure of `first` keeps `second` from getting
  // a terminal.
  expect([await service.waitForReady(id), [...terminals.keys()]]).toEqual([false, ['first']]);
  expect(happened).toEqual(expect.arrayContaining(['no gone', 'top task_dependency_failed']));
});

test('a watching task is ready between its rounds, is not started twice, and each round replaces its problems', async () => {
  const { service, terminal, problems, run } = setUp({ watch: { isBackground: true, problemMatcher: '$tsc-watch' } });
  const id = await run('watch');
  const { write } = await terminal('watch');
  // In order: whether the run is ready, whether it has errors, and how many problems were last
  // published.
  const standing = () => [service.runs()[0]?.ready, service.hasErrors(id), ...problems.values()];
  write('Starting compilation in watch mode...\na.ts(1,1): error TS1: x\n');
  // The error counts at once, but the published number is still 0 because publishing waits for its
  // delay.
  expect(standing()).toEqual([false, true, 0]);
  write('Found 1 error. Watching for file changes.\n');
  // The end of the round publishes without the delay, and running the task again returns the run
  // that is under way.
  expect([standing(), await run('watch')]).toEqual([[true, true, 1], id]);
  write('File change detected. Starting incremental compilation...\n');
  // Asked for in the middle of a round, so it has to wait for the line that ends it.
  const ready = service.waitForReady(id);
  write('Found 0 errors. Watching for file changes.\n');
  expect([await ready, standing()]).toEqual([true, [true, false, 0]]);
  await service.stopTask(id);
  // The run was ready before the stop, but a stopped run no longer is.
  expect(await service.waitForReady(id)).toBe(false);
});

test('a stop before the terminal ends the run and its dependencies at once, and gives the token back', async () => {
  const answers = Promise.withResolvers<void>();
  const { service, terminals, happened, run, states } = setUp(
    { top: { dependsOn: 'base' }, base: {} },
    answers.promise,
  );
  const id = await run('top');
  await expect.poll(() => happened).toContain('prepare base');
  await service.stopTask(id);
  // Both runs have ended although the host hasn't answered the prepare yet.
  expect(states()).toEqual(['top stopped', 'base stopped']);
  answers.resolve();
  // The whole log is compared, which also shows that `top` was not prepared. The late answer only
  // leads to its token being discarded.
  await expect.poll(() => happened).toEqual(['prepare base', 'discard base']);
  expect(terminals.size).toBe(0);
});

test('captured output is current until more comes, and nothing outlasts the service', async () => {
  const { service, terminal, run } = setUp({ serve: { isBackground: true }, long: {} });
  const [serve, long] = [await run('serve'), await run('long')];
  // A background task without a matcher has no rounds to wait for, so it is ready once it runs.
  expect(await service.waitForReady(serve)).toBe(true);
  const { write, handle } = await terminal('serve');
  write(`${'a b '.repeat(1024)}\n`);
  const { origin, data } = service.captureOutput(serve)!;
  // The line is 4 times 1024, so 4096 characters long, and its line break comes as a second piece.
  expect(data).toMatchObject({ label: 'serve', output: ['a b '.repeat(1024), '\n'] });
  expect(service.currentOutputOrigin(origin)).toEqual(origin);
  write('more\n');
  // The origin stands for the output as it was captured, so a single further line outdates it.
  expect(service.currentOutputOrigin(origin)).toBeNull();
  const waiting = service.waitForReady(long);
  // Disposal must settle the wait for `long`, which is still running; otherwise the test would
  // hang on `waiting`.
  await service.dispose();
  expect([await waiting, handle.snapshot().reason, await service.runTask('/p', 'long')]).toEqual([
    false,
    'stopped',
    null,
  ]);
});
