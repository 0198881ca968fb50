/*
 * Drives an `IsolatedNativePty` twice: against a helper played by an event emitter, then against
 * the real helper script in a forked process. In the played part `say` delivers a message, `sent`
 * records the answers, and `die` takes a process out of the set that the liveness check reads, so
 * messages, deaths and time move only when the test moves them. The real part runs shell programs
 * and needs `/bin/sh`.
 */
import { fork } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { fileURLToPath } from 'node:url';
import { describe, expect, it, vi } from 'vitest';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { failOnHostLeaks } from '#core/shared/lifecycle/testing/host.ts';
import { type PtyHelperLaunch, PTY_HELPER_PROTOCOL, readPtyHelperReply } from './helper-protocol.ts';
import { IsolatedNativePty, type PtyHelperProcess } from './isolated-native-pty.ts';

failOnHostLeaks();

const launch = (file: string, ...args: string[]): PtyHelperLaunch => ({
  file,
  args,
  options: {
    name: 'xterm-256color',
    cols: 80,
    rows: 24,
    cwd: '/',
    env: { PATH: process.env['PATH'] ?? '' },
    useConptyDll: true,
    conptyInheritCursor: true,
  },
});

/** A helper that the test plays; processes 1 and 2 are the helper's and the program's. */
function setUp({ listening = true, startBy = Infinity } = {}) {
  const clock = createTestClock();
  const alive = new Set([1, 2]);
  const sent: string[] = [];
  const helper = Object.assign(new EventEmitter(), {
    pid: 1,
    kill: vi.fn<() => void>(),
    // A message becomes one text of its type and values: an `ack` with sequence 1 reads `ack 1`,
    // and the launch in `start` reads `[object Object]`.
    send: ({ type, ...rest }: { type: string }) => void sent.push([type, ...Object.values(rest).map(String)].join(' ')),
  });
  // Ending a tree is only recorded and kills nothing here; the test has to call `die` itself.
  const ended: (number | undefined)[] = [];
  const pty = new IsolatedNativePty(launch('cmd.exe'), {
    fork: () => helper as unknown as PtyHelperProcess,
    isAlive: (pid) => alive.has(pid),
    endTree: async ({ pid }) => void ended.push(pid),
    clock,
    startBy: clock.monotonic() + startBy,
  });
  const exits: number[] = [];
  const shown: string[] = [];
  pty.onExit((code) => void exits.push(code));
  if (listening) pty.onData((text) => void shown.push(text));
  const say = (type: string, fields: object = {}): void =>
    void helper.emit('message', { protocol: PTY_HELPER_PROTOCOL, type, ...fields });
  const die = (pid: number): void => {
    alive.delete(pid);
    // Only the helper's exit is announced by an event; the program's death shows in the liveness
    // check alone.
    if (pid === 1) helper.emit('exit');
  };
  return { clock, sent, helper, ended, pty, exits, shown, say, die };
}

const EXIT = { code: 5, pid: 2, noChild: false, reason: 'process-exit' };

describe('a terminal in its helper process', () => {
  it('runs, acknowledges its output, and ends when both processes are gone', async () => {
    const { clock, sent, pty, exits, shown, say, die } = setUp();
    say('hello');
    say('ready', { pid: 2 });
    await pty.whenReady();
    say('data', { data: 'a', sequence: 1 });
    pty.pause();
    say('data', { data: 'b', sequence: 2 });
    // While paused, `b` is shown but its acknowledgement is owed until `resume`.
    expect(sent).toEqual(['start [object Object]', 'ack 1']);
    pty.resume();
    expect(sent.at(-1)).toBe('ack 2');
    say('exit', EXIT);
    expect(sent.at(-1)).toBe('retire');
    die(2);
    await clock.advance(100);
    // The exit message has come, but the helper still lives, so the end is not told yet.
    expect(exits).toEqual([]);
    die(1);
    await clock.advance(100);
    expect(exits).toEqual([5]);
    expect(shown).toEqual(['a', 'b']);
    expect(clock.pendingTimers).toBe(0);
  });

  it('keeps output that came before anyone listened', () => {
    const { pty, shown, say } = setUp({ listening: false });
    say('hello');
    say('ready', { pid: 2 });
    say('data', { data: 'prompt', sequence: 1 });
    pty.onData((text) => void shown.push(text));
    expect(shown).toEqual(['prompt']);
  });

  it.each([
    ['a second greeting', [['hello'], ['hello']]],
    ['output out of order', [['hello'], ['ready', { pid: 2 }], ['data', { data: '', sequence: 2 }]]],
    ['the end of another process', [['hello'], ['ready', { pid: 2 }], ['exit', { ...EXIT, pid: 3 }]]],
    ['a message with more in it', [['hello', { extra: 1 }]]],
    ['its own complaint', [['failure', { code: 'pty_helper_output_budget' }]]],
  ] as const)('is killed after %s', async (_what, messages) => {
    const { clock, sent, ended, exits, say, die } = setUp();
    for (const [type, fields] of messages) say(type, fields);
    expect(sent.at(-1)).toBe('stop');
    await clock.advance(5000);
    // Where a program had started, its pid 2 was recorded first; the helper follows when the stop
    // deadline passes.
    expect(ended.at(-1)).toBe(1);
    die(2);
    die(1);
    await clock.advance(100);
    // No exit message was accepted, so there is no code to pass on and -1 is told.
    expect(exits).toEqual([-1]);
  });

  it('fails its start when no program comes to life', async () => {
    const silent = setUp();
    await silent.clock.advance(5000);
    await expect(silent.pty.whenReady()).rejects.toThrow('pty_backend_birth_unconfirmed');

    const refused = setUp();
    refused.say('hello');
    refused.say('exit', { code: -1, pid: null, noChild: true, reason: 'conpty-unavailable' });
    // The refusal is known already, but the start fails only once the helper is gone as well.
    refused.die(1);
    await expect(refused.pty.whenReady()).rejects.toMatchObject({
      name: 'NeverStartedError',
      message: 'pty_backend_conpty_unavailable',
    });
  });

  it('starts within what is left of the time for all attempts', async () => {
    const { clock, pty } = setUp({ startBy: 300 });
    await clock.advance(301);
    await expect(pty.whenReady()).rejects.toThrow('pty_backend_birth_unconfirmed');
  });

  it('is killed when nobody can take its output', () => {
    const { sent, pty, say } = setUp({ listening: false });
    const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
    pty.onData(() => {
      throw new Error('full');
    });
    say('hello');
    say('ready', { pid: 2 });
    say('data', { data: 'a', sequence: 1 });
    // The throwing listener leads to `kill` while the message is still being handled; the handling
    // then goes on and acknowledges it, hence `ack 1` after `stop`.
    expect(sent.slice(-2)).toEqual(['stop', 'ack 1']);
    expect(logged).toHaveBeenCalledOnce();
    logged.mockRestore();
  });

  it('never starts when it was ended before the helper spoke', () => {
    const { sent, pty, say } = setUp();
    // No `hello` has come yet, so the later greeting is answered with `retire` instead of `start`.
    pty.kill();
    say('hello');
    expect(sent.at(-1)).toBe('retire');
  });

  // `noChild` demands a null pid, so pid 2 contradicts it. `constructor` would be found on the
  // prototype if the reply table were not asked for its own keys only.
  it.each([
    [{ protocol: 0, type: 'hello' }],
    [{ protocol: PTY_HELPER_PROTOCOL, type: 'ready', pid: -1 }],
    [{ protocol: PTY_HELPER_PROTOCOL, type: 'data', data: 'x'.repeat(65_537), sequence: 1 }],
    [{ protocol: PTY_HELPER_PROTOCOL, type: 'exit', ...EXIT, noChild: true }],
    [{ protocol: PTY_HELPER_PROTOCOL, type: 'constructor' }],
    [null],
  ])('takes no message like %j', (message) => {
    expect(readPtyHelperReply(message)).toBeNull();
  });
});

describe('the helper script', () => {
  const script = fileURLToPath(new URL('pty-helper.worker.ts', import.meta.url));
  const start = (file: string, ...args: string[]): IsolatedNativePty =>
    new IsolatedNativePty(launch(file, ...args), {
      // An empty `execArgv` keeps the test runner's Node flags out of the helper.
      fork: () => fork(script, [], { env: {}, execArgv: [], stdio: ['ignore', 'ignore', 'ignore', 'ipc'] }),
      // A busy machine may take longer to start it than a person would wait.
      clock: { ...systemClock, after: (delayMs, run, options) => systemClock.after(delayMs * 10, run, options) },
    });

  it('runs a real program, gives it its input and size, and holds it back', async () => {
    // `read` holds the shell until input comes, so `stty` reports the size that was set before the
    // input was sent.
    const pty = start('/bin/sh', '-c', 'read size; stty size; seq 200000; exit 4');
    const exit = new Promise<number>((resolve) => pty.onExit(resolve));
    let shown = '';
    pty.onData((text) => (shown += text));
    await pty.whenReady();
    pty.resize(100, 30);
    pty.pause();
    pty.write('go\r');
    await new Promise((resolve) => setTimeout(resolve, 500));
    // `seq` makes 1,488,895 characters in full: 1,088,895 digits and a CR LF for each of 200,000
    // lines. Staying below 600,000 shows that missing acknowledgements hold the program back.
    expect(shown.length).toBeLessThan(600_000);
    pty.resume();
    expect(await exit).toBe(4);
    // `stty size` prints rows before columns, so 100 by 30 reads `30 100`; the leading `go` is the
    // terminal's echo.
    expect(shown.startsWith('go\r\n30 100\r\n1\r\n')).toBe(true);
    expect(shown.endsWith('\r\n200000\r\n')).toBe(true);
  });

  it('ends a program that will not go', async () => {
    // The shell ignores the signals of a polite stop, and `sleep` inherits that, so it takes a
    // forced kill to end them.
    const pty = start('/bin/sh', '-c', 'trap "" HUP INT TERM; while :; do sleep 1; done');
    await pty.whenReady();
    pty.kill();
    await pty.waitForExit(50_000);
  });
});
