/*
 * Drives the helper through one program's life against a played pseudo-terminal and a test clock,
 * so that no process starts and no real time passes. Each test sends requests through the helper
 * and plays the program's id, output and end through the fake. Replies gather in one list as short
 * strings and calls on the terminal in another, so that a test compares whole sequences and their
 * order.
 */
import { expect, it, vi } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import type { PtyHelperLaunch, PtyHelperReply } from './helper-protocol.ts';
import { PTY_HELPER_FRAME_CHARS } from './limits.ts';
import { type HelperTerminal, PtyHelper } from './pty-helper.ts';

const launch = { file: 'cmd.exe' } as PtyHelperLaunch;

/** A helper whose pseudo-terminal the test plays. */
function setUp({ pid = 7, spawnError = '' } = {}) {
  const clock = createTestClock();
  const told: string[] = [];
  const did: string[] = [];
  // Both are replaced when the helper registers its listeners during a start; until then they do
  // nothing.
  let show = (_text: string): void => {};
  let exit = (_exitCode: number): void => {};
  const terminal = {
    pid,
    write: (data: string) => void did.push(`write ${data}`),
    resize: vi.fn<HelperTerminal['resize']>(),
    kill: () => void did.push('kill'),
    pause: () => void did.push('pause'),
    resume: () => void did.push('resume'),
    onData: (listener: (text: string) => void) => void (show = listener),
    onExit: (listener: (end: { exitCode: number }) => void) => void (exit = (exitCode) => listener({ exitCode })),
  };
  // Joins a reply's values in the order of its fields, with a data frame's text replaced by its
  // length: "abc" in the first frame reads "data 3 1".
  const tell = (reply: PtyHelperReply): void =>
    void told.push(
      Object.values({ ...reply, ...(reply.type === 'data' && { data: reply.data.length }) })
        .map(String)
        .join(' '),
    );
  const helper = new PtyHelper({
    spawn() {
      if (spawnError !== '') throw new Error(spawnError);
      return terminal;
    },
    reply: tell,
    clock,
  });
  // Wrapped, because a start replaces both variables after this object was made.
  return { clock, told, did, terminal, helper, show: (text: string) => show(text), exit: (code: number) => exit(code) };
}

it('tells of the program once the system has given its id, and of its end once', async () => {
  const { clock, told, terminal, helper, show, exit } = setUp({ pid: 0 });
  helper.receive({ type: 'start', launch });
  await clock.advance(100);
  expect(told).toEqual(['hello']);
  terminal.pid = 7;
  // Output proves that the program runs, so "ready" precedes the first frame without waiting for
  // the next probe.
  show('abc');
  terminal.resize.mockImplementation(() => {
    throw new Error('Cannot resize a pty that has already exited');
  });
  helper.receive({ type: 'resize', cols: 1, rows: 1 });
  exit(3);
  exit(3);
  expect(told.slice(1)).toEqual(['ready 7', 'data 3 1', 'exit 3 7 false process-exit']);
  // A probe or deadline left behind could still report a failure after the end.
  expect(clock.pendingTimers).toBe(0);
});

it.each([
  ['Failed to load conpty.dll', 'conpty-unavailable'],
  ['Cannot create process, error code: 2', 'spawn-failed'],
])('says why no program came of "%s"', (spawnError, reason) => {
  const { told, helper } = setUp({ spawnError });
  helper.receive({ type: 'start', launch });
  expect(told.at(-1)).toBe(`exit -1 null true ${reason}`);
});

it.each([
  [-1, 'connection-failed'],
  [2, 'spawn-failed'],
])('says why a pseudo-terminal ended with %i before its program ran', (code, reason) => {
  // The id is still 0 at the exit, so the code only selects the reason, and the reply carries -1
  // and no id.
  const { told, helper, exit } = setUp({ pid: 0 });
  helper.receive({ type: 'start', launch });
  exit(code);
  expect(told.at(-1)).toBe(`exit -1 null true ${reason}`);
});

it('starts nothing after a stop', () => {
  const { told, did, helper } = setUp();
  helper.receive({ type: 'write', data: '\u0003' });
  helper.receive({ type: 'stop' });
  helper.receive({ type: 'start', launch });
  expect([told, did]).toEqual([['hello', 'exit -1 null true cancelled-before-start'], []]);
});

it('complains of a program that neither starts nor ends in time', async () => {
  const starting = setUp({ pid: 0 });
  starting.helper.receive({ type: 'start', launch });
  await starting.clock.advance(5000);
  expect(starting.told.at(-1)).toBe('failure pty_helper_startup_unconfirmed');

  const stopping = setUp();
  stopping.helper.receive({ type: 'start', launch });
  // Twice the startup deadline passes without a failure, since "ready" cancelled it.
  await stopping.clock.advance(10_000);
  stopping.helper.receive({ type: 'stop' });
  await stopping.clock.advance(2000);
  expect(stopping.did).toEqual(['kill']);
  expect(stopping.told.at(-1)).toBe('failure pty_helper_stop_unconfirmed');

  const stoppedEarly = setUp({ pid: 0 });
  stoppedEarly.helper.receive({ type: 'start', launch });
  stoppedEarly.helper.receive({ type: 'stop' });
  // The next probe finds the id and tells "ready", but leaves the stop's deadline running.
  stoppedEarly.terminal.pid = 7;
  await stoppedEarly.clock.advance(2000);
  expect(stoppedEarly.told.slice(1)).toEqual(['ready 7', 'failure pty_helper_stop_unconfirmed']);
});

it('holds back a program that the host does not keep up with, and gives up one that goes on', () => {
  const { told, did, helper, show } = setUp();
  helper.receive({ type: 'start', launch });
  const frame = 'x'.repeat(PTY_HELPER_FRAME_CHARS);
  // Four frames reach the limit of 262,144 units exactly, so only the last one pauses.
  for (let sent = 0; sent < 4; sent += 1) show(frame);
  expect(did).toEqual(['pause']);
  helper.receive({ type: 'ack', sequence: 1 });
  expect(did).toEqual(['pause', 'resume']);
  for (let sent = 0; sent < 100; sent += 1) show(frame);
  expect(told.filter((reply) => reply.startsWith('failure'))).toEqual(['failure pty_helper_output_budget']);
  // Three frames are outstanding after the acknowledgement, and 61 more reach the budget of 64.
  // That makes 65 data frames, after "hello" and "ready" and before one failure; the other 39 are
  // dropped.
  expect(told).toHaveLength(2 + 65 + 1);
});

it.each([
  ['a second start', { type: 'start', launch }],
  ['a frame that was never sent', { type: 'ack', sequence: 9 }],
] as const)('refuses %s', (_what, request) => {
  const { told, helper } = setUp();
  helper.receive({ type: 'start', launch });
  helper.receive(request);
  expect(told.at(-1)).toBe('failure pty_helper_protocol');
});
