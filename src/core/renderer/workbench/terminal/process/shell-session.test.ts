/*
 * Runs a ShellSessionController behind a TerminalProcessController on a fake host, and checks
 * which modes and marks come out and in what order. The session's calls and the parsed output land
 * in one shared list. Output waits until a test has it parsed, so the list shows whether a mark
 * kept its place in the stream.
 */
import { expect, it } from 'vitest';
import type { TerminalControlEvent, TerminalControlStatus } from '#contracts/shared/terminal/control-messages.ts';
import type { TerminalRun } from '#contracts/shared/terminal/runs.ts';
import { FakePtyHost } from '../testing.ts';
import { TerminalProcessController } from './process-controller.ts';
import { ShellSessionController } from './shell-session.ts';

const location = { handle: 'h', generation: 2, scheme: 'file', displayAuthority: '', displayPath: '/p' };

/** A process whose emulator parses only when the test says so. */
async function setUp() {
  const pty = new FakePtyHost();
  pty.create = async () => ({ controlGeneration: 'g' });
  const seen: unknown[] = [];
  const unparsed: (() => void)[] = [];
  const session = new ShellSessionController({
    controlMode: (mode) => seen.push(mode),
    applyTerminalMark: (mark) => seen.push(mark),
  });
  await new TerminalProcessController({
    host: pty.host,
    // push answers the new length, at least 1 here, so done() runs right after the data is noted.
    render: (data, done) => unparsed.push(() => seen.push(data) && done()),
    created: (created) => session.attach(created),
    control: (message) => session.observe(message),
    exitDrained() {},
    startFailed: (error) => expect.unreachable(String(error)),
    inputFailed() {},
  }).start({ cols: 80, rows: 24 });
  const address = { id: pty.id, generation: 'g' };
  return {
    pty,
    seen,
    session,
    parse: () => unparsed.splice(0).forEach((step) => step()),
    tell: (event: TerminalControlEvent, to = {}) => pty.control({ type: 'event', ...address, ...event, ...to }),
    status: (status: TerminalControlStatus) => pty.control({ type: 'status', ...address, ...status }),
  };
}

it('sets each mark when the emulator has come to its place', async () => {
  const { pty, seen, session, parse, tell } = await setUp();
  tell({ kind: 'command.started' });
  pty.data('output');
  // A command ended by a signal has no exit code, so its mark carries null. The input.snapshot
  // after it sets no mark at all.
  tell({ kind: 'command.finished', exit: { kind: 'signal', signal: 'SIGINT' }, journal: { id: 'run' } as TerminalRun });
  tell({ kind: 'input.snapshot' });
  tell({ kind: 'location.changed', location });
  pty.data('prompt');
  parse();
  expect(seen).toEqual([
    { mode: 'connecting' },
    { kind: 'output-start' },
    'output',
    { kind: 'command-end', runId: 'run', exitCode: null },
    { kind: 'cwd', cwd: '/p', location },
    'prompt',
  ]);
  expect(session.location).toBe(location);
});

it('sets none for another terminal or generation, or after a failure', async () => {
  const { seen, tell, status } = await setUp();
  // The session compares generations and not ids, so a message for another terminal has to be
  // dropped before it gets there.
  tell({ kind: 'prompt.ready' }, { id: 'other' });
  tell({ kind: 'prompt.ready' }, { generation: 'old' });
  status({ state: 'failed', reason: 'barrier_timeout' });
  // The failure cleared the session's generation, so neither this nor the closing status matches
  // any more, and no 'plain' follows.
  tell({ kind: 'prompt.ready' });
  status({ state: 'closed' });
  expect(seen).toEqual([{ mode: 'connecting' }, { mode: 'failed', reason: 'barrier_timeout' }]);
});
