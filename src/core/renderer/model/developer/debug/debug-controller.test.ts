/*
 * Plays the life of debug sessions through a scripted host and checks what the controller then
 * shows. The helper from testing.ts hands out the controller, the mocked host, a changeable world
 * of files, folders and variables, and functions that emit host events. Tests put early, late or
 * failing answers into the host mocks, wait for unawaited work with settled(), and read sessions,
 * console text and inline values back. Promises that a test resolves by hand fix the order of
 * events where two things race. Hover evaluation and the check of an assistant's report are also
 * tried on their own.
 */
import { describe, expect, test, vi } from 'vitest';
import { type DebugStackFrame, type DebugStartAnswer, TEST_TOKEN_FIELD } from '#contracts/shared/debug/records.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { DebugHoverEvaluateWorkflow } from './stop/hover-evaluation.ts';
import { validateIdeDebugReport } from './stop/stop-context.ts';
import { MAIN, openTestDebugger, ROOT, settled, variable } from './testing.ts';

/**
 * Tasks that succeed at once, unless a test replaces a mock. The label serves as the task's id, so
 * a later stopTask call can be checked by label.
 */
function taskPort() {
  return {
    runTask: vi.fn(async (_root: string, label: string) => ({ id: label })),
    waitForReady: vi.fn(async () => true),
    stopTask: vi.fn(async () => undefined),
    hasErrors: () => false,
    chooseAfterErrors: async () => 'cancel' as const,
  };
}

describe('a start', () => {
  // The whole life of the session passes inside debugStart, before a slot for it exists. The
  // events therefore have to be held under their admission id and replayed once the answer is
  // there.
  test('of a program that has ended before the answer leaves its output, no slot, and runs the task after it', async () => {
    const { controller, host, emit, stateOf, start, consoleText } = openTestDebugger();
    const tasks = taskPort();
    controller.configurationLifecycle.connect(tasks);
    host.debugStart.mockImplementation(async (_configuration, { admissionId }) => {
      emit({ kind: 'output', sessionId: 'a', admissionId, category: 'stdout', text: 'done\n' });
      // Same session but another admission id. Its text is missing from the expected console, so
      // the id of the session alone doesn't let an early event in.
      emit({ kind: 'output', sessionId: 'a', admissionId: 'foreign', category: 'stdout', text: 'foreign\n' });
      emit({ kind: 'state', admissionId, state: stateOf('a', { status: 'terminated' }) });
      emit({ kind: 'ended', sessionId: 'a', admissionId });
      return { ok: true, state: stateOf('a') };
    });
    await start('a', { postDebugTask: 'clean' });
    await settled();
    // The answer came after the end and still carries a state. It must not bring back a session
    // that is already over.
    expect(controller.sessions).toEqual([]);
    // With no slot left, the session getter falls back to the state that the closed session left
    // behind.
    expect(controller.session?.status).toBe('terminated');
    expect(consoleText()).toBe('done\na has ended\n');
    expect(tasks.runTask).toHaveBeenCalledExactlyOnceWith(ROOT, 'clean', { file: MAIN });
  });

  test('beside another session keeps its early output and its early stop', async () => {
    const { controller, host, emit, stateOf, start, world, consoleText } = openTestDebugger();
    await start('a');
    // One session is active and several are not yet allowed, so this start is refused with
    // undefined instead of an error.
    expect(await start('b')).toBeUndefined();
    world.multiSession = true;
    host.debugStart.mockImplementation(async (_configuration, { admissionId }) => {
      const state = stateOf('b', { status: 'stopped' });
      emit({ kind: 'output', sessionId: 'b', admissionId, category: 'stdout', text: 'early' });
      // The same stop is told twice, by this event and by the answer below. The stack may still be
      // asked for only once.
      emit({ kind: 'state', admissionId, state });
      return { ok: true, state };
    });
    await start('b');
    await settled();
    expect(consoleText()).toBe('early');
    expect(host.debugStackTrace).toHaveBeenCalledExactlyOnceWith('b', 0);
    await controller.selectSession('a');
    // Lines belong to their session: what b printed is not shown for a, and a has not stopped, so
    // it marks no line.
    expect([consoleText(), controller.activeLineIn(MAIN)]).toEqual(['', 0]);
  });

  // Only the first debugStart fails, so the restart further down gets the helper's usual answer.
  test('that fails keeps what the adapter said until the next one, which works', async () => {
    const { controller, host, world, emit, start, progress, consoleText } = openTestDebugger();
    host.debugStart.mockImplementationOnce(async (_configuration, { admissionId }) => {
      // Four reports make two console lines, one for the installation and one for its success. A
      // repeated state adds nothing.
      for (const state of ['checking', 'checking', 'installing', 'ready'] as const)
        progress({ serverId: 'debug-adapter', packageId: 'devtool-delve', state });
      emit({ kind: 'output', sessionId: 'a', admissionId, category: 'stderr', text: 'no go.mod\n' });
      return { ok: false, error: 'Build failed' };
    });
    await start();
    expect(controller.session).toMatchObject({ status: 'failed', error: 'Build failed' });
    // Installation lines are written as they come, while the adapter's output is held back during
    // the start. The failure releases that output first and then adds its own line, so the cause
    // stands above "Build failed".
    expect(consoleText()).toMatch(/^Installing.*delve…\n.*delve is ready\nno go.mod\nBuild failed\n$/);
    expect(world.notices).toContain('Debugging failed: Build failed');
    // No session is presented after the failure, so the restart takes the remembered launch entry.
    await controller.restartSession();
    expect([controller.isActive, consoleText()]).toEqual([true, '']);
    // The new start takes the old failure notice back through the function that notify answered.
    expect(world.notices).not.toContain('Debugging failed: Build failed');
  });

  test('tells in words why its adapter could not be installed', async () => {
    const { start, progress, consoleText } = openTestDebugger();
    await start();
    const report = { serverId: 'debug-adapter', packageId: 'devtool-debugpy', state: 'error' } as const;
    // The first detail is a known reason and gets a sentence of its own; the second is not, and
    // appears as it came.
    for (const detail of ['no-python-selected', 'EACCES']) progress({ ...report, detail });
    expect(consoleText()).toMatch(/\(no Python is selected\)\n.*\(EACCES\)\n$/);
  });

  test('whose toolchain nobody chooses is given up, and frees the way', async () => {
    const { controller, host, ui, start } = openTestDebugger();
    const chooseToolchain = vi.fn(async () => false);
    // Added after the debugger was opened, which works because the port is looked up when a start
    // needs it.
    Object.assign(ui, { chooseToolchain });
    expect(await start()).toBeUndefined();
    // Nothing reached the host, and canStart is true again. A claim left behind would block the
    // next start.
    expect([host.debugStart.mock.calls, controller.canStart]).toEqual([[], true]);
    chooseToolchain.mockResolvedValue(true);
    expect(await start()).toBe('a');
  });

  test('that is given up frees the way at once, and its late session is ended', async () => {
    const { controller, host, stateOf, start } = openTestDebugger();
    const answer = Promise.withResolvers<DebugStartAnswer>();
    // Holds the first start open until the test resolves it, well after the next one has finished.
    host.debugStart.mockReturnValueOnce(answer.promise);
    const first = start('late');
    // The very same promise is expected, not an equal one: a second request during a start joins
    // the first and does not queue.
    expect(start('twice')).toBe(first);
    await settled();
    // Without an id this gives up the pending start, as no session exists yet.
    await controller.stopSession();
    expect(host.debugCancelStart).toHaveBeenCalledWith('admission-1');
    await start('next');
    // The host did start the program after all. Nobody waits for it now, so it must be stopped by
    // id and must not take a slot beside "next".
    answer.resolve({ ok: true, state: stateOf('late') });
    expect(await first).toBeUndefined();
    expect(host.debugStop.mock.calls).toEqual([['late']]);
    expect(controller.sessions.map(({ id }) => id)).toEqual(['next']);
  });

  test('whose task has no label starts nothing, and says why', async () => {
    const { controller, host, start } = openTestDebugger();
    controller.configurationLifecycle.connect(taskPort());
    // An npm task given as an object without a label can't be looked up. The start ends there, and
    // the error names the field at fault.
    expect(await start('a', { preLaunchTask: { type: 'npm', script: 'build' } })).toBeUndefined();
    expect(controller.session?.error).toContain('preLaunchTask');
    expect(host.debugStart).not.toHaveBeenCalled();
  });

  test('that is given up during its task stops the task and starts nothing', async () => {
    const { controller, host, start } = openTestDebugger();
    const tasks = taskPort();
    // Never becomes ready, so the awaited start below can only finish because it was given up.
    tasks.waitForReady.mockReturnValue(new Promise(() => undefined));
    controller.configurationLifecycle.connect(tasks);
    const pending = start('a', { preLaunchTask: 'build' });
    await settled();
    await controller.stopSession();
    await pending;
    // The id is the label here, see taskPort.
    expect(tasks.stopTask).toHaveBeenCalledWith('build');
    expect(host.debugStart).not.toHaveBeenCalled();
  });
});

describe('a compound', () => {
  // Opens a debugger whose launch file holds the configurations a and b and one compound of both.
  // In ids() the star marks the presented session, so one comparison covers the order, the members
  // and the presentation.
  function openCompound(stopAll: boolean) {
    const opened = openTestDebugger();
    opened.world.files['/project/launch.json'] = JSON.stringify({
      configurations: ['a', 'b'].map((name) => ({ name, type: 'node', request: 'launch' })),
      compounds: [{ name: 'both', configurations: ['a', 'b'], stopAll }],
    });
    return { ...opened, ids: () => opened.controller.sessions.map(({ id, active }) => (active ? `*${id}` : id)) };
  }

  test('that stops together also restarts together', async () => {
    const { controller, host, ids } = openCompound(true);
    await controller.startOrContinue();
    await controller.restartSession();
    // Two starts for the first launch and two for the restart make four. Restarting one member
    // alone would have made three.
    expect([host.debugStart.mock.calls.length, ids()]).toEqual([4, ['a', '*b']]);
    await controller.stopSession();
    // stopSession awaits only the session it was asked for. The other member is ended by work that
    // nobody awaits, hence the wait.
    await settled();
    expect(ids()).toEqual([]);
  });

  test('shows the member that stops, and keeps showing it while another restarts', async () => {
    const { controller, stop, ids } = openCompound(false);
    await controller.startOrContinue();
    await stop('a');
    await controller.restartSessionById('b');
    expect([ids(), controller.activeLineIn(MAIN)]).toEqual([['*a', 'b'], 3]);
  });

  test('whose second member fails leaves nothing running and no group open', async () => {
    const { controller, host, stateOf, ids } = openCompound(false);
    host.debugStart.mockImplementation(async ({ name }) =>
      name === 'a' ? { ok: true, state: stateOf(name) } : { ok: false, error: 'no adapter' },
    );
    // Many rounds on one controller, so that a session or group left over from one would disturb
    // the next. In each, a starts, b fails, and a has to be stopped again.
    for (let round = 0; round < 20; round++) await controller.startOrContinue();
    // Stopping a comes after the failure of b and must not replace its error with a plain end.
    expect([ids(), controller.session?.error]).toEqual([[], 'no adapter']);
  });
});

describe('a stop', () => {
  test('is read once for all who ask, marks what changed, and shows the innermost of two namesakes', async () => {
    const { controller, host, ui, world, start, stop, run } = openTestDebugger();
    // The second scope. Its total of 99 is hidden by the inner one, and a text of 121 characters
    // or one with a line break is not fit to stand beside code. None of the three may show up
    // inline.
    world.variables[2] = [variable('total', '99'), variable('long', 'x'.repeat(121)), variable('lines', 'a\nb')];
    await start();
    await controller.addWatch('total + 1');
    await stop();
    await controller.scopes(0);
    await controller.variables(1);
    // The reads asked for here are answered from those made at the stop: one request for the
    // scopes and one for each of two variable containers.
    expect([host.debugScopes.mock.calls.length, host.debugVariables.mock.calls.length]).toEqual([1, 2]);
    expect(ui.revealFrame).toHaveBeenCalledExactlyOnceWith(MAIN, 2);
    expect(controller.watchValue('total + 1')).toBe('=total + 1');
    expect(controller.debugPresentation(MAIN)?.values).toEqual([{ name: 'total', value: '1', changed: false }]);
    expect(controller.debugPresentation('/project/other.js')).toBeUndefined();
    // Values belong to a stop and go as soon as the program runs.
    run();
    expect(controller.debugPresentation(MAIN)).toBeUndefined();
    world.variables[1] = [variable('total', '2')];
    await stop();
    // Compared with the last stop in this frame, where total was 1, the 2 counts as changed.
    expect(controller.features.inlineValues).toEqual([{ name: 'total', value: '2', changed: true }]);
    world.variables[1] = [variable('total', '7')];
    // What is typed in the console may assign, so the values are read again without a new stop:
    // total goes from 2 to 7.
    await controller.runInConsole('total = 7');
    expect(controller.features.inlineValues[0]?.value).toBe('7');
  });

  test('keeps the values of its watches when the program goes on before all are read', async () => {
    const { controller, host, start, stop, run } = openTestDebugger();
    await start();
    await stop();
    await controller.addWatch('total');
    const answer = Promise.withResolvers<never>();
    // Keeps the watch of the second stop unanswered until the program already runs. The rejection
    // then belongs to a stop that is over, and must not replace the value read at the first.
    host.debugEvaluate.mockReturnValueOnce(answer.promise);
    await stop();
    run();
    answer.reject(new Error('The program runs'));
    await settled();
    expect(controller.watchValue('total')).toBe('=total');
  });

  test('drops a stack that comes after the person chose another thread', async () => {
    const { controller, host, start, stop } = openTestDebugger();
    const late = Promise.withResolvers<readonly DebugStackFrame[]>();
    // The stack of the first stop stays open while the person moves to thread 5.
    host.debugStackTrace.mockReturnValueOnce(late.promise);
    await start();
    await stop();
    await controller.selectThread(5);
    late.resolve([{ id: 77, name: 'late', line: 1, column: 1 }]);
    await settled();
    // Frame 77 of the late stack would be the active one if the answer had been taken.
    expect([controller.activeThreadId, controller.activeFrameId]).toEqual([5, 0]);
  });

  test('in a frame without source is stepped by instruction, and a refused step keeps its values', async () => {
    const { controller, host, start, stop } = openTestDebugger({ supportsSteppingGranularity: true });
    await start();
    await stop();
    // The first step is refused, so the program has not moved and its values still hold. Clearing
    // them for good when the step is sent would leave the editors bare at a valid stop.
    host.debugStepOver.mockRejectedValueOnce(new Error('busy'));
    await controller.stepOver();
    await settled();
    expect(controller.features.inlineValues).toHaveLength(1);
    // The frame without source. From here a step goes out as a "next" request by instruction, not
    // through debugStepOver.
    await controller.selectFrame(1);
    await controller.stepOver();
    expect(host.debugFeatureRequest).toHaveBeenCalledWith('a', {
      method: 'next',
      args: { threadId: 0, granularity: 'instruction' },
    });
  });

  test('is captured for an assistant within bounds, and never across two stops', async () => {
    const { controller, world, start, stop, run } = openTestDebugger();
    // There are 201 variables, more than the 128 a capture may hold. The password stands first, so
    // the cut can't be what keeps its value out.
    world.variables[1] = [
      variable('password', 'hunter2'),
      ...Array.from({ length: 200 }, (_, n) => variable(`v${n}`, '1')),
    ];
    await start();
    await expect(controller.captureStopContext(ROOT, '1')).rejects.toThrow('No selected stopped debug frame');
    await stop();
    const { data, origin } = await controller.captureStopContext(ROOT, '1');
    expect((data as { variables: unknown[] }).variables).toHaveLength(128);
    expect(JSON.stringify(data)).not.toContain('hunter2');
    expect(origin.documents).toEqual([{ uri: MAIN, revision: '1' }]);
    // Not awaited on purpose: the program runs on while the capture still reads, and a mix of two
    // stops has to be refused.
    const capture = controller.captureStopContext(ROOT, '1');
    run();
    await expect(capture).rejects.toThrow('The selected debug stop changed');
  });

  test('answers a hover only while it is the latest, in the same frame, and in time', async () => {
    const { controller, start, stop } = openTestDebugger({ supportsEvaluateForHovers: true });
    const clock = createTestClock();
    const hover = new DebugHoverEvaluateWorkflow({
      clock,
      current: () => controller.hoverContext(),
      // Echoes the expression as its result, so an answer tells which request it belongs to. Only
      // "slow" never settles.
      evaluate: async (_session, result) => (result === 'slow' ? new Promise(() => undefined) : { result }),
    });
    await start();
    // The session runs, so there is no frame to evaluate in.
    expect(await hover.request({ expression: 'a' })).toBeUndefined();
    await stop();
    const answers = await Promise.all(['a', 'b'].map((expression) => hover.request({ expression })));
    // Both requests are sent in one go; the second replaces the first, which answers undefined
    // instead of failing.
    expect(answers.map((answer) => answer?.value)).toEqual([undefined, 'b']);
    const moved = hover.request({ expression: 'a' });
    // The frame changes while the answer is under way. A value from the earlier frame would be
    // wrong at the new one.
    void controller.selectFrame(1);
    expect(await moved).toBeUndefined();
    const slow = hover.request({ expression: 'slow', timeoutMs: 10 });
    // Moves the test clock to the limit of 10 ms, so no real time passes.
    await clock.advance(10);
    expect(await slow).toBeUndefined();
  });
});

describe("an adapter's features", () => {
  // Only "uncaught" is on by default, so that is the set each change starts from.
  test('exception filters change only once the adapter has taken them', async () => {
    const offered = (filter: string) => ({
      filter,
      label: filter,
      default: filter === 'uncaught',
      supportsCondition: true,
    });
    const { controller, host, start } = openTestDebugger({
      exceptionBreakpointFilters: [offered('all'), offered('uncaught')],
      supportsExceptionFilterOptions: true,
    });
    await start();
    host.debugFeatureRequest.mockRejectedValueOnce(new Error('refused'));
    await expect(controller.features.setExceptionFilter('uncaught', false)).rejects.toThrow('refused');
    // The request below still holds "uncaught", which shows that the refused removal was not kept.
    // The condition is sent trimmed, " x " as "x".
    await controller.features.setExceptionFilter('all', true, ' x ');
    expect(host.debugFeatureRequest.mock.lastCall?.[1].args).toEqual({
      filters: ['uncaught', 'all'],
      filterOptions: [{ filterId: 'uncaught' }, { filterId: 'all', condition: 'x' }],
    });
    // The adapter did not announce function breakpoints, so even an empty list is refused.
    await expect(controller.features.setFunctionBreakpoints([])).rejects.toThrow('does not support');
    // Two changes at once. If both began from the same set, the later would bring back what the
    // earlier removed; an empty set at the end proves that they build on each other.
    await Promise.all(['all', 'uncaught'].map((filter) => controller.features.setExceptionFilter(filter, false)));
    expect([...controller.features.configuration.filters]).toEqual([]);
  });

  test('a data breakpoint watches writes unless told otherwise, and is unverified without a verdict', async () => {
    const { controller, host, start, stop } = openTestDebugger({ supportsDataBreakpoints: true });
    await start();
    await stop();
    // A null dataId means that the adapter can't watch the variable, and its description becomes
    // the error.
    host.debugFeatureRequest.mockResolvedValueOnce({ dataId: null, description: 'in a register' });
    await expect(controller.features.addDataBreakpoint(1, { name: 'total' })).rejects.toThrow('in a register');
    // Only the id is scripted. The adapter says nothing definite about the breakpoint itself, so
    // verified stays false.
    host.debugFeatureRequest.mockResolvedValueOnce({ dataId: '0x1' });
    await controller.features.addDataBreakpoint(1, { name: 'total' });
    expect(controller.features.configuration.data).toEqual([
      { dataId: '0x1', name: 'total', accessType: 'write', verified: false },
    ]);
  });

  test('a target that was picked for one frame is not sent for another', async () => {
    const { controller, host, ui, start, stop } = openTestDebugger({ supportsGotoTargetsRequest: true });
    await start();
    await stop();
    host.debugFeatureRequest.mockResolvedValue({ targets: [{ id: 4, label: 'here' }] });
    await controller.features.jumpTo(MAIN, 9);
    expect(host.debugFeatureRequest).toHaveBeenLastCalledWith('a', {
      method: 'goto',
      args: { threadId: 0, targetId: 4 },
    });
    // The person's choice arrives after the selection has moved to frame 1. The targets were asked
    // for in the earlier frame, so "4" no longer means anything here.
    ui.pickConfiguration.mockImplementation(() => controller.selectFrame(1).then(() => '4'));
    await expect(controller.features.steer('goto')).rejects.toThrow('The selected debug frame changed');
  });
});

test('sessions end with their folder, and with the window', async () => {
  const { controller, host, world, start, emit } = openTestDebugger();
  world.multiSession = true;
  world.folders = [ROOT, '/other'];
  await start('a');
  await start('b', { cwd: '/other' });
  world.folders = [ROOT];
  await controller.workspaceChanged();
  controller.dispose();
  // A second call must do nothing: a is stopped once in the list below.
  controller.dispose();
  emit({ kind: 'output', sessionId: 'a', category: 'stdout', text: 'late' });
  // b goes when its folder leaves the window, a only with the window. The output emitted after
  // that finds nobody listening.
  expect(host.debugStop.mock.calls).toEqual([['b'], ['a']]);
});

test('a debugged test ends with its folder, though no other start is remembered', async () => {
  const { controller, host, world, start } = openTestDebugger();
  // A start with a test token isn't kept for a restart, so the session has to be found by the
  // folder of its own slot.
  await start('a', { [TEST_TOKEN_FIELD]: 'token' });
  world.folders = ['/other'];
  await controller.workspaceChanged();
  expect(host.debugStop).toHaveBeenCalledWith('a');
});

/**
 * Confirmed and backed by one piece of evidence unless told otherwise, so that a row below names
 * only what it changes.
 */
const hypothesis = (id: string, status = 'confirmed', evidence = [{ kind: 'test' }]) => ({ id, status, evidence });
/**
 * Ties hypothesis a to one test that failed in the first run and passed in a second, different
 * run.
 */
const proof = {
  hypothesisId: 'a',
  testPath: 't',
  beforeRunId: '1',
  afterRunId: '2',
  before: 'failed',
  after: 'passed',
  fixArtifactId: 'f',
};

// The first row is the valid one: a single confirmed hypothesis with evidence, and a proof that
// names it. A second hypothesis may still be under check. The other rows each break one condition,
// such as the same run serving as before and after, or a regression that points to a hypothesis
// that isn't listed.
test.each([
  ['one proved cause', { hypotheses: [hypothesis('a'), hypothesis('b', 'checking')], proof }, true],
  ['two confirmed causes', { hypotheses: [hypothesis('a'), hypothesis('b')], proof }, false],
  ['no proof', { hypotheses: [hypothesis('a')] }, false],
  ['no evidence', { hypotheses: [hypothesis('a', 'confirmed', [])], proof }, false],
  ['one run as both', { hypotheses: [hypothesis('a')], proof: { ...proof, afterRunId: '1' } }, false],
  ['a proof of nothing', { hypotheses: [hypothesis('a', 'checking')], proof }, false],
  ['a regression of nothing', { hypotheses: [], regression: { hypothesisId: 'a', testPath: 't' } }, false],
  ['too much text', { hypotheses: [], summary: 'x'.repeat(131_072) }, false],
])("an assistant's report with %s", (_name, report, isValid) => {
  // The same complete identity for each row, so the verdict turns on the report alone.
  const identity = { projectId: ROOT, sessionId: 'a', stopRevision: 1, frameId: 0, documentRevision: '1' };
  expect(validateIdeDebugReport({ identity, ...report })).toBe(isValid);
});
