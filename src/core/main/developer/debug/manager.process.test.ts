/*
 * Runs a window's debug manager against an adapter that follows a script, and checks what the
 * adapter heard, which events came out and which processes are left. A script maps a command to
 * the steps taken when it arrives: an answer, a refusal, an event, a request of the adapter's own
 * or a sudden exit. An empty list leaves the command unanswered. The order of steps matters,
 * because many cases turn on an event that comes just before or after an answer. The last test
 * starts no adapter and covers admissions alone.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { t } from '#contracts/shared/i18n/translation.ts';
import { startLocalService } from '#test/driver/local-service.ts';
import { program } from '#test/program.ts';
import { processesWith } from '#test/driver/processes.ts';
import { MAX_PENDING_DEBUG_START_ADMISSIONS } from './limits.ts';
import { PATIENCE } from './testing/patience.ts';
import type { AdapterScript } from './testing/scripted-adapter.ts';
import { startScriptedManager } from './testing/scripted-manager.ts';

/**
 * Mixes usable capabilities with ones that must be dropped: 'yes' is not a boolean, the label of
 * 257 characters is one over the limit of 256, and the last key is not a known capability.
 */
const CAPABLE = {
  supportsConfigurationDoneRequest: true,
  supportsRestartFrame: true,
  supportsSetExpression: 'yes',
  exceptionBreakpointFilters: [
    { filter: 'all', label: 'All' },
    { filter: 'uncaught', label: 'Uncaught', default: true },
    { filter: 'long', label: 'x'.repeat(257), default: true },
  ],
  unknown: true,
};
const stopped = (body: object) => ({ event: 'stopped', body });

describe.skipIf(process.platform !== 'linux')('a window’s debug manager', { timeout: 60_000 }, () => {
  test('the handshake goes in order, and a refused file or a terminal that can’t be had is only noted', async () => {
    const debug = startScriptedManager({
      initialize: [{ answer: CAPABLE }],
      setBreakpoints: [{ refuse: {} }],
      configurationDone: [
        { refuse: {} },
        { event: 'output', body: { category: 'telemetry', output: 'x' } },
        { ask: 'runInTerminal' },
      ],
    });
    // Set before any session exists, so the manager only stores it and the handshake sends it
    // later. The empty list for the second file stores nothing, which is why no request for that
    // file is expected below.
    await debug.manager.setBreakpoints('/w/a.x', [{ line: 3, condition: '', logMessage: 'here' }]);
    await debug.manager.setBreakpoints('/w/empty.x', []);
    const state = await debug.start({ console: 'integratedTerminal', __vorn: {} }, { admissionId: 'ticket' });

    // The answer to runInTerminal may arrive after the start has resolved, so it is waited for. It
    // is the last message heard, and slice(1, -1) below cuts it off together with the first
    // request.
    await vi.waitFor(() => expect(debug.heard().at(-1)).toMatchObject({ type: 'response', success: false }), PATIENCE);
    expect(
      debug
        .heard()
        .slice(1, -1)
        .map((request) => [request.command, request.arguments]),
    ).toEqual([
      ['launch', { name: 'Test', type: 'scripted', request: 'launch', console: 'internalConsole' }],
      [
        'setBreakpoints',
        {
          source: { path: '/w/a.x', name: 'a.x' },
          breakpoints: [{ line: 3, logMessage: 'here' }],
          sourceModified: false,
        },
      ],
      ['setExceptionBreakpoints', { filters: ['uncaught'] }],
      ['configurationDone', {}],
    ]);
    expect(state.status).toBe('running');
    // The filter options entry is listed although the adapter didn't send it, while setExpression
    // and the unknown key are gone.
    expect(Object.keys(state.capabilities)).toEqual([
      'supportsConfigurationDoneRequest',
      'supportsRestartFrame',
      'supportsExceptionFilterOptions',
      'exceptionBreakpointFilters',
    ]);
    expect(debug.outputs('console')).toEqual([
      t('debug.consoleTerminalDowngraded'),
      expect.stringMatching(/: a\.x\n$/),
    ]);
    expect(debug.outputs('telemetry')).toEqual([]);
    expect(debug.events.every(({ admissionId }) => admissionId === 'ticket')).toBe(true);
  });

  test('an adapter that never says "initialized" still gets its breakpoints', async () => {
    // The launch is answered but no "initialized" follows, so the handshake goes on after 20 ms.
    // Without the configurationDone capability, setBreakpoints is the last request.
    const debug = startScriptedManager({ launch: [{ answer: {} }] }, { timeouts: { initializedMs: 20 } });
    await debug.manager.setBreakpoints('/w/a.x', [{ line: 1 }]);
    await debug.start();
    expect(debug.heard().at(-1)?.command).toBe('setBreakpoints');
  });

  // Each row holds the adapter's failure, its script, the manager's options and a part of the
  // expected message. In the rubbish row the length of 9 matches KEY=value exactly, so the frame
  // is well formed and only its body can't be read. In the refusal row the formatted error, "No
  // a.x", wins over the plain message "x".
  test.each<[string, AdapterScript, Parameters<typeof startScriptedManager>[1], string]>([
    ['is missing', {}, { adapter: { command: 'no-such-adapter' } }, 'no-such-adapter'],
    ['ends before it listens', {}, { adapter: { transport: 'tcp', args: ['-e', ''] } }, t('debug.adapterEnded')],
    ['never listens', {}, { adapter: { transport: 'tcp' }, timeouts: { connectMs: 100 } }, 'connection timed out'],
    ['dies', { launch: ['exit'] }, {}, t('debug.adapterEnded')],
    ['sends rubbish', { launch: [{ raw: 'Content-Length: 9\r\n\r\nKEY=value' }] }, {}, t('debug.adapterUnreadable')],
    ['hangs', { initialize: [] }, { timeouts: { requestMs: 100 } }, 'request timed out: initialize'],
    ['ends without running anything', { launch: [{ event: 'terminated' }] }, {}, 'session'],
    [
      'refuses',
      { launch: [{ refuse: { message: 'x', body: { error: { format: 'No {f}', variables: { f: 'a.x' } } } } }] },
      {},
      'No a.x',
    ],
    [
      'refuses its own filters',
      { initialize: [{ answer: CAPABLE }], setExceptionBreakpoints: [{ refuse: {} }] },
      {},
      'setExceptionBreakpoints failed',
    ],
  ])('the start fails clearly and leaves nothing when the adapter %s', async (_name, script, options, message) => {
    const debug = startScriptedManager(script, options);
    await expect(debug.start()).rejects.toThrow(message);
    await debug.ended();
    expect(debug.manager.sessions()).toEqual([]);
    await expect.poll(() => processesWith(debug.root)).toEqual([]);
    // What an unreadable adapter sent may hold secrets such as environment values, so it must not
    // reach the window in an event.
    expect(JSON.stringify(debug.events)).not.toContain('KEY');
  });

  test('a program that ends before its launch is answered has started all the same', async () => {
    const debug = startScriptedManager({
      initialize: [{ answer: CAPABLE }],
      launch: [{ event: 'initialized' }],
      configurationDone: [
        { event: 'terminated' },
        { event: 'exited', body: { exitCode: 4 } },
        { event: 'output', body: { output: 'last' } },
      ],
    });
    // Throws on every event, which must neither fail the start nor keep the event from the window.
    const observeEvent = (): never => expect.unreachable();
    expect(await debug.start({}, { observeEvent })).toMatchObject({ status: 'terminated' });
    // The exit code comes after "terminated" and still belongs to the end of the session, as does
    // the output sent after that.
    expect(await debug.ended()).toEqual({ kind: 'ended', sessionId: expect.any(String), exitCode: 4 });
    expect([debug.outputs('console'), debug.manager.sessions()]).toEqual([['last'], []]);
  });

  test('a cancelled start ends an adapter that is deaf and ignores signals, and its program', async () => {
    program('bash');
    const debug = startScriptedManager(
      (root) => ({ launch: ['ignore-signals', { launch: `program-of-${root}` }], disconnect: [] }),
      { timeouts: { farewellMs: 50 } },
    );
    const admission = debug.manager.consumeStart(debug.manager.claimStart());
    // The expectation is attached before the cancellation, so the rejection never goes unhandled.
    const start = expect(debug.start({}, admission)).rejects.toMatchObject({ code: 'VORN_DEBUG_START_CANCELLED' });
    // Cancelling earlier could end the adapter before it had a program to leave behind.
    await vi.waitFor(() => expect(processesWith(`program-of-${debug.root} 600`)).toHaveLength(1), PATIENCE);
    debug.manager.cancelStart(admission.admissionId);
    await start;
    await vi.waitFor(() => expect(processesWith(debug.root)).toEqual([]), PATIENCE);
  });

  test('a Stop while the inspector’s port is looked at leaves the program to attach to alone', async () => {
    const debug = startScriptedManager({}, { adapter: { id: 'js-debug' } });
    const openInspector = vi.spyOn(process as unknown as { _debugProcess(id: number): void }, '_debugProcess');
    openInspector.mockReturnValue();
    onTestFinished(() => openInspector.mockRestore());
    // Plays the port to attach to. The stop happens while its request is still open, so the answer
    // reaches a start that is already given up.
    const { origin, requests } = await startLocalService(async (_path, response) => {
      await debug.manager.stop(debug.manager.sessions()[0]!.id);
      response.end('[]');
    });
    // The process id is above the highest that Linux gives out, so no real process can be hit.
    const attach = debug.start({ type: 'js-debug', request: 'attach', port: new URL(origin).port, processId: 2 ** 30 });
    await expect(attach).rejects.toThrow();
    expect(requests).toHaveLength(1);
    expect(openInspector).not.toHaveBeenCalled();
  });

  test('a stop that comes before or with the answer to a step stands; only a plain answer means running', async () => {
    const debug = startScriptedManager({
      initialize: [{ answer: CAPABLE }],
      pause: [stopped({}), { answer: {} }],
      next: [stopped({ reason: 'step', threadId: 0 }), { answer: {} }],
      stepIn: [{ answer: {} }, stopped({ reason: 'step', threadId: 7 })],
    });
    const session = debug.manager.session((await debug.start()).sessionId)!;
    // Reads the state as soon as the step resolves, without waiting, so a stop sent right after
    // the answer must already count. The first value is the thread that was asked for.
    const after = async (step: Promise<unknown>) => {
      await step;
      const { status, stoppedReason, stoppedThreadId } = session.snapshot;
      return [debug.heard().at(-1)?.arguments.threadId, status, stoppedReason, stoppedThreadId, session.stopRevision];
    };
    // A stop without a reason takes "pause" from the request, and its missing thread stays
    // undefined.
    expect(await after(session.resume('pause'))).toEqual([1, 'stopped', 'pause', undefined, 1]);
    expect(await after(session.resume('next'))).toEqual([1, 'stopped', 'step', 0, 2]);
    // Thread 0 from the previous stop is sent on as it is and not mistaken for a missing one. The
    // revision has gone up by one with each stop.
    expect(await after(session.resume('stepIn'))).toEqual([0, 'stopped', 'step', 7, 3]);
    await expect(session.feature({ method: 'setExpression', args: {} })).rejects.toThrow('does not support');
    // No stop follows this answer, so the session runs, the old reason and thread are cleared and
    // the revision stays at 3.
    expect(await after(session.feature({ method: 'restartFrame', args: {} }))).toEqual([
      undefined,
      'running',
      undefined,
      undefined,
      3,
    ]);
  });

  test('overlays lie under the person’s breakpoints, and a verdict that follows its answer at once is applied', async () => {
    const debug = startScriptedManager({
      setBreakpoints: [
        { answer: { breakpoints: [{ id: 1, verified: false, message: 'Unbound' }] } },
        { event: 'breakpoint', body: { reason: 'changed', breakpoint: { id: 1, verified: true, line: 4 } } },
      ],
    });
    const { manager } = debug;
    const sent = () => debug.heard().at(-1)?.arguments.breakpoints;
    await manager.setTemporaryBreakpoints('first', '/w/a.x', [
      { line: 7, condition: 'first' },
      { line: 9, condition: 'first' },
    ]);
    await debug.start();
    await manager.setTemporaryBreakpoints('second', '/w/a.x', [{ line: 9, condition: 'second' }]);
    await expect(manager.setTemporaryBreakpoints('first', '/w/a.x', [{ line: 0 }])).rejects.toThrow(
      'Invalid temporary',
    );
    await manager.setBreakpoints('/w/a.x', [{ line: 3 }, { line: 7 }]);
    expect(sent()).toEqual([{ line: 3 }, { line: 7 }, { line: 9, condition: 'first' }]);
    expect(debug.events.findLast(({ kind }) => kind === 'breakpoints')).toHaveProperty('breakpoints', [
      { filePath: '/w/a.x', line: 3, verifiedLine: 4, verified: true, enabled: true },
    ]);
    await manager.clearTemporaryBreakpoints('first');
    expect(sent()).toEqual([{ line: 3 }, { line: 7 }, { line: 9, condition: 'second' }]);
  });

  test('a stop and a disposal that overlap say goodbye once, and an attached program is not ended', async () => {
    const debug = startScriptedManager({
      initialize: [{ answer: { supportsTerminateRequest: true } }],
      attach: [{ event: 'initialized' }, { answer: {} }],
      disconnect: ['exit'],
    });
    const { sessionId } = await debug.start({ request: 'attach' });
    await Promise.all([debug.manager.stop(sessionId), debug.manager.dispose()]);
    // The first two requests are the handshake. No "terminate" is sent although the adapter
    // supports it, since that would end a program the session only attached to.
    expect(debug.heard().slice(2)).toMatchObject([{ command: 'disconnect', arguments: { terminateDebuggee: false } }]);
    expect(await debug.ended()).not.toHaveProperty('error');
    await expect(debug.start()).rejects.toThrow('The debug manager is disposed');
  });

  test('an admission admits one start, and counts until it is released', () => {
    const { manager } = startScriptedManager({});
    // Uses up all 16 places at once.
    const [first] = Array.from({ length: MAX_PENDING_DEBUG_START_ADMISSIONS }, () => manager.claimStart());
    const { signal, release } = manager.consumeStart(first!);
    expect(() => manager.consumeStart(first!)).toThrow('missing or already used');
    manager.cancelStart(first!);
    expect(signal.aborted).toBe(true);
    // Neither consuming nor cancelling frees a place, so a cancelled start counts until its
    // clean-up releases it.
    expect(() => manager.claimStart()).toThrow('Too many pending debug starts');
    release();
    expect(manager.claimStart()).toHaveLength(36);
  });
});
