/*
 * Checks how an agent's debug session is derived from the person's own and how long it lives. A
 * scripted adapter plays the debugger, so launches, stops and answers are fixed, and the requests
 * it heard can be inspected. The helper opens the person's session first, since an agent's start
 * borrows its launch, and then offers a shortcut that prepares, executes and disposes one tool
 * call. Cleanups are collected in a list, which lets a test end the attempt when it wants.
 */
import { mkdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { Page } from '#contracts/shared/shell/index.ts';
import { startScriptedManager } from '../../../developer/debug/testing/scripted-manager.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { createIdePreparedDebugExecution, type IdeExecutionContext } from './execution.ts';
import { debugConfigurationForIdeSnapshot } from './snapshot-launch.ts';

test('a launch moves into the copy, except for tools that the copy lacks', () => {
  const [origin, copy] = [temporaryFolder(), temporaryFolder()];
  const configuration = {
    name: 'App',
    type: 'python',
    request: 'launch',
    program: path.join(origin, 'app.py'),
    args: [path.join(origin, 'data'), '/etc/hosts', 'data'],
    cwd: path.join(origin, 'sub'),
    python: [path.join(origin, '.venv/bin/python')],
  } as const;
  // Paths below the project now point into the copy, while '/etc/hosts' and the relative 'data'
  // stay. The interpreter keeps its old path because the copy has no .venv.
  expect(debugConfigurationForIdeSnapshot(configuration, origin, copy)).toEqual({
    ...configuration,
    name: '✨ Agent · App',
    program: path.join(copy, 'app.py'),
    args: [path.join(copy, 'data'), '/etc/hosts', 'data'],
    cwd: path.join(copy, 'sub'),
    stopOnEntry: true,
  });
  // A working directory outside the project has no counterpart in the copy, so the copy's root
  // takes its place.
  const outside = debugConfigurationForIdeSnapshot({ ...configuration, cwd: '/tmp' }, origin, copy);
  expect(outside.cwd).toBe(copy);
});

const FRAME = { id: 7, name: 'main', line: 1, column: 1 };

async function startDebugging() {
  const stopped = { event: 'stopped', body: { reason: 'entry', threadId: 1 } };
  // The adapter stops on entry after a launch and again after each step, which gives the tests a
  // frame to evaluate in and a way to change the stop.
  const started = startScriptedManager({
    launch: [{ event: 'initialized' }, { answer: {} }, stopped],
    stackTrace: [{ answer: { stackFrames: [FRAME] } }],
    evaluate: [{ answer: { result: '42', variablesReference: 0 } }],
    next: [{ answer: {} }, stopped],
  });
  const { manager } = started;
  // Both folders are resolved first, so that a temporary folder behind a symbolic link does not
  // spoil the path comparisons.
  const root = realpathSync(started.root);
  const copy = realpathSync(temporaryFolder());
  for (const folder of [root, copy]) {
    mkdirSync(path.join(folder, 'src'));
    writeFileSync(path.join(folder, 'src/app.x'), 'one\ntwo\n');
  }
  // This is the person's session, the source for what agents start.
  await started.start({ program: path.join(root, 'src/app.x') });
  const debug = createIdePreparedDebugExecution({
    debugFor: async () => manager,
    prepareLaunch: async (_page, configuration) => configuration,
  });
  const controller = new AbortController();
  const context: IdeExecutionContext = {
    signal: controller.signal,
    projectId: 'project',
    taskId: 'task',
    attemptId: 'attempt',
    revision: '1',
    permissions: new Set(['execute']),
    isCurrent: () => true,
    rootPath: root,
    sharesProgram: true,
  };
  const cleanups: (() => Promise<void>)[] = [];
  const prepare = (tool: string, args: object, changed: Partial<IdeExecutionContext> = {}) =>
    debug.prepare({} as Page, { tool, args } as never, { ...context, ...changed }, copy, (end) => cleanups.push(end));
  // oxlint-disable-next-line typescript/no-explicit-any
  const run = async (...asked: Parameters<typeof prepare>): Promise<any> => {
    // Disposing after a successful start leaves the session running, so a later call can still use
    // its id.
    const prepared = await prepare(...asked);
    try {
      return await prepared.execute(controller.signal);
    } finally {
      await prepared.dispose();
    }
  };
  return { ...started, copy, debug, prepare, run, cleanups, context };
}

test('an agent debugs its copy until its attempt ends', async () => {
  const { manager, copy, run, prepare, cleanups, heard, context } = await startDebugging();
  const { sessionId, ...answer } = await run('ide.debug.start', { planId: 'active-debug' });
  expect(answer).toMatchObject({ configurationName: '✨ Agent · Test', agentOrigin: true, taskId: 'task' });
  const launches = heard().filter(({ command }) => command === 'launch');
  // The person's launch came earlier, so the last one heard is the agent's.
  expect(launches.at(-1)!.arguments).toMatchObject({ program: path.join(copy, 'src/app.x'), stopOnEntry: true });
  await expect.poll(() => manager.session(sessionId)?.snapshot.status).toBe('stopped');

  const look = { sessionId, expression: 'answer' };
  expect(await run('ide.debug.evaluate', look)).toMatchObject({ frameId: 7, result: '42', agentOrigin: true });
  // The script knows only frame 7, so 8 cannot belong to this stop.
  await expect(run('ide.debug.evaluate', { ...look, frameId: 8 })).rejects.toThrow('not part of the current stop');
  // Everything but the attempt is the same here, which shows that knowing a session's id does not
  // give access to it.
  const foreign = run('ide.debug.evaluate', look, { attemptId: 'other' });
  await expect(foreign).rejects.toThrow('another snapshot or attempt');

  const point = { sessionId, path: 'src/app.x', line: 2 };
  expect(await run('ide.debug.setBreakpoint', point)).toMatchObject({ line: 2, temporary: true });
  await run('ide.debug.setBreakpoint', { ...point, condition: 'x > 1' });
  const sent = heard().filter(({ command }) => command === 'setBreakpoints');
  expect(sent.at(-1)!.arguments['breakpoints']).toEqual([{ line: 2, condition: 'x > 1' }]);
  await expect(run('ide.debug.setBreakpoint', { ...point, path: '../app.x' })).rejects.toThrow('leaves the project');

  const once = await prepare('ide.debug.evaluate', look);
  await once.execute(context.signal);
  await expect(once.execute(context.signal)).rejects.toThrow('consumed');
  // Ends the attempt by hand. The agent's session goes, and the one that remains is the person's.
  await Promise.all(cleanups.map((end) => end()));
  expect(manager.session(sessionId)).toBeUndefined();
  expect(manager.sessions()).toHaveLength(1);
  await expect(run('ide.debug.evaluate', look)).rejects.toThrow('another snapshot or attempt');
});

test('a start is not made twice, nor of a program that the copy lacks', async () => {
  const { debug, prepare, manager, context, copy } = await startDebugging();
  const stale = await prepare('ide.debug.start', { planId: 'active-debug' });
  const [own] = manager.sessions();
  await expect.poll(() => own!.snapshot.status).toBe('stopped');
  // A step leads to a new stop and a higher revision, so the plan prepared before it no longer
  // fits.
  const { stopRevision } = own!;
  await own!.resume('next');
  await expect.poll(() => own!.stopRevision).toBeGreaterThan(stopRevision);
  await expect(stale.execute(context.signal)).rejects.toThrow('Source debug launch changed');
  await stale.dispose();
  // Preparing still succeeds without the program. Its absence shows only at execution, when the
  // launch is moved into the copy.
  rmSync(path.join(copy, 'src/app.x'));
  const gone = await prepare('ide.debug.start', { planId: 'active-debug' });
  await expect(gone.execute(context.signal)).rejects.toThrow('ENOENT');
  await gone.dispose();
  expect(manager.sessions()).toHaveLength(1);
  await debug.dispose();
});
