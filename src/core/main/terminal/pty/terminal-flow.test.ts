/*
 * Checks the flow of input and output, the life of a window's terminals, launches and the choice
 * of shells, without starting real programs. Fake ptys record what is asked of them and end when a
 * test says so, and a test clock moves time by hand, so that delays and deadlines can be checked
 * to the millisecond. The tests begin with the single queues and go on to the manager and the
 * application's lifetime, which build on them.
 */
import { describe, expect, it, vi } from 'vitest';
import { PTY_HIGH_WATER_CHARS } from '#contracts/shared/channels/terminal.ts';
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { PtyBackendLifetime } from './backend-lifetime.ts';
import type { ProcessJoin, PtyLaunch } from './contract.ts';
import { defaultShellCandidates } from './default-shells.ts';
import { PtyInputQueue, splitPtyInput } from './input-queue.ts';
import { admitPtyLaunch } from './launch-admission.ts';
import { OutputPacer } from './output-pacer.ts';
import { PtyManager } from './pty-manager.ts';
import { createFakePty, createTerminalPage, type FakePty } from './testing.ts';

const LAUNCH: PtyLaunch = { cwd: '/', cols: 80, rows: 24 };

describe('input', () => {
  // The limit counts UTF-8 bytes, but no character is cut: in "ab😀c" the emoji would bring the
  // first piece to 6 bytes, so it opens the next one, which is then exactly 5. A character larger
  // than the limit still goes whole, and half a surrogate pair passes as it is.
  it.each([
    ['', 512, []],
    ['abcdefgh', 6, ['abcdef', 'gh']],
    ['ab😀c', 5, ['ab', '😀c']],
    ['😀😀', 1, ['😀', '😀']],
    ['\uD83D', 4, ['\uD83D']],
  ])('%j in pieces of %i bytes', (text, bytes, pieces) => {
    expect(splitPtyInput(text, bytes)).toEqual(pieces);
  });

  it('goes at once when it is typed, and in steps when it is pasted', async () => {
    const clock = createTestClock();
    const written: string[] = [];
    const write = ({ length }: string | Uint8Array): void => void written.push(`${clock.monotonic()}: ${length}`);
    const queue = new PtyInputQueue({ write, onFailed: vi.fn<() => void>(), clock });
    queue.write('k');
    await clock.advance(1);
    queue.write('e');
    queue.write('x'.repeat(600));
    await clock.advance(100);
    // The first key goes at 0 ms. The second, typed at 1 ms, waits until 5 ms have passed since
    // the last write, and the 600 characters follow as 512 and 88 at the same distance.
    expect(written).toEqual(['0: 1', '5: 1', '10: 512', '15: 88']);
    expect(queue.idle).toBe(true);
  });

  // The first piece is out before the interrupt comes, and the rest is dropped. In the marked
  // paste the opening mark takes 6 of the 512 bytes, leaving 506, and the closing mark is still
  // sent so that the program does not stay in paste mode. In the last case the mark would reach
  // from byte 510 to 516, across the border, and must still arrive whole.
  it.each([
    ['a plain paste', 'x'.repeat(5000), 'x'.repeat(512)],
    ['a marked paste', `\u001B[200~${'x'.repeat(5000)}\u001B[201~`, `\u001B[200~${'x'.repeat(506)}\u001B[201~`],
    ['the end of a marked paste', `${'x'.repeat(510)}\u001B[201~`, `${'x'.repeat(510)}\u001B[201~`],
  ])('lets an interrupt cut %s', async (_what, pasted, received) => {
    const clock = createTestClock();
    let written = '';
    const queue = new PtyInputQueue({ write: (text) => (written += text), onFailed: vi.fn<() => void>(), clock });
    queue.write(pasted);
    queue.write('\u0003');
    await clock.advance(100);
    expect(written).toBe(`${received}\u0003`);
  });

  it('never goes on after a piece was lost', async () => {
    const clock = createTestClock();
    const onFailed = vi.fn<() => void>();
    // The second of three pieces fails. Neither the third nor anything typed later may follow,
    // since a command with its middle missing could do something quite different.
    const write = vi.fn<(input: string | Uint8Array) => void>((input) => {
      if (input === 'bbbb') throw new Error('EIO');
    });
    const queue = new PtyInputQueue({ write, onFailed, clock, chunkBytes: 4 });
    queue.write('aaaabbbbcccc');
    await clock.advance(100);
    queue.write('rm -rf');
    await clock.advance(100);
    expect(write.mock.calls.flat()).toEqual(['aaaa', 'bbbb']);
    expect(onFailed).toHaveBeenCalledOnce();
  });
});

describe('output', () => {
  function setUp() {
    const clock = createTestClock();
    const sent: string[] = [];
    const source = { pause: vi.fn<() => void>(), resume: vi.fn<() => void>() };
    const onSilentWindow = vi.fn<() => void>();
    const pacer = new OutputPacer({ send: (text) => void sent.push(text), source, onSilentWindow, clock });
    return { clock, sent, source, onSilentWindow, pacer };
  }

  it('waits for the window, then for what it can take, and loses nothing', async () => {
    const { clock, sent, source, pacer } = setUp();
    const whole = `😀${'0123456789'.repeat(100_000)}`;
    // Without a window nothing is sent, however long it takes, and the source is paused once
    // rather than for every piece queued after the limit.
    for (let at = 0; at < whole.length; at += 4095) pacer.queueVisible(whole.slice(at, at + 4095));
    await clock.advance(60_000);
    expect(sent).toEqual([]);
    expect(source.pause).toHaveBeenCalledOnce();
    pacer.attach();
    // Attaching does not release the whole backlog: what goes out before the first acknowledgement
    // stays bounded, and the source remains paused.
    expect(sent.join('').length).toBeLessThan(2 * PTY_HIGH_WATER_CHARS);
    expect(source.resume).not.toHaveBeenCalled();
    // `sent` grows while the loop runs, as each acknowledgement makes room for more; the loop ends
    // when nothing new comes. The 6 ms let text that is being gathered go out.
    for (let next = 0; next < sent.length; next += 1) {
      expect(sent[next]!.length).toBeLessThanOrEqual(65_536);
      pacer.acknowledge(sent[next]!.length);
      await clock.advance(6);
    }
    expect(source.resume).toHaveBeenCalledOnce();
    expect(sent.join('')).toBe(whole);
  });

  it('shows a single key at once and gathers what follows closely', async () => {
    const { clock, sent, pacer } = setUp();
    pacer.attach();
    // Nothing was sent shortly before, so "a" goes at once; "b" and "c" come within the gathering
    // time and leave as one message.
    pacer.queueVisible('a');
    pacer.queueVisible('b');
    pacer.queueVisible('c');
    expect(sent).toEqual(['a']);
    await clock.advance(6);
    expect(sent).toEqual(['a', 'bc']);
  });

  it('does not hang for a window that lost count', async () => {
    const { clock, sent, source, onSilentWindow, pacer } = setUp();
    pacer.attach();
    // Nothing is acknowledged here. The pacer holds back for at least 9 seconds, then goes on by
    // itself, warns once however many rounds it needs, and leaves no timer behind.
    pacer.queueVisible('x'.repeat(3.5 * PTY_HIGH_WATER_CHARS));
    await clock.advance(9000);
    expect(source.resume).not.toHaveBeenCalled();
    await clock.advance(30_000);
    expect(source.resume).toHaveBeenCalledOnce();
    expect(onSilentWindow).toHaveBeenCalledOnce();
    expect(sent.join('').length).toBe(3.5 * PTY_HIGH_WATER_CHARS);
    expect(clock.pendingTimers).toBe(0);
  });

  it('that nobody wants any more lets its program run on', async () => {
    const { clock, sent, source, pacer } = setUp();
    pacer.queueVisible('x'.repeat(600_000));
    // `finish` waits for output that no window will take, so dropping that output has to settle
    // it. The source is resumed as well, or the program would stay blocked on a full terminal, and
    // text that comes later is dropped.
    const finished = pacer.finish();
    pacer.discardPending();
    await finished;
    pacer.queueVisible('more');
    pacer.attach();
    expect(sent).toEqual([]);
    expect(source.resume).toHaveBeenCalledOnce();
    expect(clock.pendingTimers).toBe(0);
  });
});

describe('the terminals of a window', () => {
  function setUp(pty: FakePty = createFakePty()) {
    const clock = createTestClock();
    const failures: FailureInput[] = [];
    // Every launch gets the same fake, so an empty list of calls speaks for all terminals of the
    // test.
    const start = vi.fn<() => Promise<{ pty: FakePty; fallback: boolean; shell: string }>>(async () => ({
      pty,
      fallback: false,
      shell: 'sh',
    }));
    const manager = new PtyManager({ start, reportFailure: (failure) => void failures.push(failure), clock });
    return { clock, failures, manager, page: createTerminalPage(), pty, start };
  }

  it('obey no other window', async () => {
    const { manager, page, pty } = setUp();
    const { id } = await manager.create(page, LAUNCH);
    const other = createTerminalPage();
    await manager.create(other, LAUNCH);
    manager.kill(other, id);
    manager.attach(other, id);
    expect(manager.session(other, id)).toBeUndefined();
    expect(pty.calls).toEqual([]);
  });

  it('tell their end also when it came before the window listened', async () => {
    const { manager, page, pty } = setUp();
    const { id } = await manager.create(page, LAUNCH);
    manager.kill(page, id);
    pty.exit(1);
    // Lets the handling of the exit run to its end before the window attaches.
    await new Promise(setImmediate);
    expect(page.events).toEqual([]);
    manager.attach(page, id);
    // Attaching again must not tell the end a second time.
    manager.attach(page, id);
    expect(page.events).toEqual([{ channel: 'pty:exit', payload: { id, exitCode: 1 } }]);
  });

  it('are given up when their program does not end, and the window learns it', async () => {
    // This message marks an end that was merely not confirmed in time, which is what lets the
    // session accept a late one.
    const pty = createFakePty({ waitForExit: () => Promise.reject(new Error('pty_backend_exit_unconfirmed')) });
    const { clock, failures, manager, page } = setUp(pty);
    const disposed = vi.fn<(error?: unknown) => void>();
    const { id } = await manager.create(page, LAUNCH, { processJoin: { disposed } });
    manager.attach(page, id);
    manager.kill(page, id);
    manager.kill(page, id);
    await clock.advance(5000);
    expect(pty.calls).toEqual(['kill', 'kill']);
    // With no real exit code to give, the window gets -1.
    expect(page.events).toEqual([{ channel: 'pty:exit', payload: { id, exitCode: -1 } }]);
    expect(failures.map(({ code }) => code)).toEqual(['pty_session_unresponsive', 'pty_session_cleanup_failed']);
    // The program ends after all. The owner hears `disposed` again, this time without an error,
    // while the window, which has already been told, gets no second event.
    pty.exit(0);
    await clock.advance(0);
    expect(disposed.mock.calls).toEqual([[expect.any(AggregateError)], []]);
    expect(page.events).toHaveLength(1);
  });

  it('never start for a window that went away meanwhile', async () => {
    const { manager, page, pty, start } = setUp();
    const starting = Promise.withResolvers<void>();
    // Holds the start open, so that the window can be disposed of while its program is still being
    // started.
    start.mockImplementation(async () => {
      await starting.promise;
      return { pty, fallback: false, shell: 'sh' };
    });
    pty.onExit(() => {});
    const created = manager.create(page, LAUNCH);
    await new Promise(setImmediate);
    const released = manager.disposeWindow(page);
    starting.resolve();
    await new Promise(setImmediate);
    // The program arrived after its window had gone, so it is told to end at once instead of
    // becoming a session.
    expect(pty.calls).toEqual(['kill']);
    pty.exit(0);
    await expect(created).rejects.toThrow('pty_backend_admission_retired');
    await released;
    expect(page.events).toEqual([]);
  });
});

describe('a launch', () => {
  it('that fails gives back all it held, and fails with its own reason', async () => {
    const told: string[] = [];
    const processJoin: ProcessJoin = {
      spawnFailed() {
        told.push('join');
        throw new Error('join');
      },
    };
    let checks = 0;
    const launch = admitPtyLaunch({
      processJoin,
      releasePrivateFiles: async () => void told.push('files'),
      releaseSlot: () => void told.push('slot'),
      assertCurrent() {
        checks += 1;
        // The first check comes before the program is created and the second after it, so by now
        // there is something to stop.
        if (checks === 2) throw new Error('the folder was closed');
      },
      create: async () => ({ id: 'a' }),
      stop: (id) => void told.push(`stop ${id}`),
      reportCleanupFailure: (error) => void told.push(String(error)),
    });
    await expect(launch).rejects.toThrow('the folder was closed');
    // The owner's own failure is reported but does not stop the cleanup: files and slot are still
    // given back, and the caller gets the reason of the check, not that of the owner.
    expect(told).toEqual(['stop a', 'join', 'Error: join', 'files', 'slot']);
  });

  it('gives back what it held when its process is gone', async () => {
    const releaseSlot = vi.fn<() => void>();
    let join: ProcessJoin | undefined;
    await admitPtyLaunch({
      releaseSlot,
      assertCurrent() {},
      create: async (given) => {
        join = given;
        return { id: 'a' };
      },
      stop() {},
      reportCleanupFailure() {},
    });
    expect(releaseSlot).not.toHaveBeenCalled();
    // A failed cleanup followed by a late end calls `disposed` twice, as a session does; the slot
    // must be given back only once, or another launch's place would be freed.
    await join?.disposed?.(new Error('late'));
    await join?.disposed?.();
    expect(releaseSlot).toHaveBeenCalledOnce();
  });
});

it('the application ends every program, and starts none after that', async () => {
  // One program ends as soon as it is killed, the other never does, so the disposal has to run
  // into its deadline.
  const quick = createFakePty({ kill: () => quick.exit(0) });
  const stuck = createFakePty();
  const programs = [quick, stuck];
  const clock = createTestClock();
  const { signal } = new AbortController();
  const lifetime = new PtyBackendLifetime(async (_launch, { accept }) => {
    const pty = programs.shift()!;
    accept(pty);
    return { pty, fallback: false, shell: 'sh' };
  }, clock);
  await lifetime.start(LAUNCH, signal);
  await lifetime.start(LAUNCH, signal);
  vi.useFakeTimers();
  // The expectation is attached before time moves, so the rejection already has a handler when it
  // comes.
  const disposal = expect(lifetime.dispose()).rejects.toThrow('PTY application retirement failed');
  await vi.advanceTimersByTimeAsync(5000);
  await disposal;
  vi.useRealTimers();
  expect(stuck.calls).toEqual(['kill']);
  await expect(lifetime.start(LAUNCH, signal)).rejects.toThrow('pty_backend_owner_closed');
});

// A shell named in the environment comes before an installed one: with SHELL set to fish, the
// installed bash is not even listed. The system's basic shell closes each list, and on Windows
// ComSpec takes the place of plain `cmd.exe`.
it.each([
  ['linux', {}, [], ['/bin/sh']],
  ['linux', {}, ['/bin/zsh'], ['/bin/zsh', '/bin/sh']],
  ['linux', { SHELL: '/bin/fish' }, ['/bin/bash'], ['/bin/fish', '/bin/sh']],
  ['darwin', {}, [], ['/bin/zsh', '/bin/sh']],
  ['win32', {}, [], ['cmd.exe']],
  ['win32', { ComSpec: 'C:\\cmd.exe' }, ['pwsh'], ['pwsh', 'C:\\cmd.exe']],
] as const)('the shells of %s with %j and %j', (platform, environment, installed, shells) => {
  const lookup = (command: string) => installed.find((name) => name === command) ?? null;
  expect(defaultShellCandidates(platform, lookup, environment)).toEqual(shells);
});
