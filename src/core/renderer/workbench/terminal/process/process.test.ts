/*
 * Runs the process controller against a fake host and checks what reaches either side: input,
 * sizes and kills at the host, output and end at the terminal. Output counts as drawn only when a
 * test calls `parseAll`, so a test can stop between the exit of a process and the drawing of its
 * last output. The cutting of long input is checked on its own, without a host.
 */
import { describe, expect, it, vi } from 'vitest';
import { MAX_PTY_WRITE_CHARS } from '#contracts/shared/channels/terminal.ts';
import { FakePtyHost } from '../testing.ts';
import { inputPieces } from './input-pieces.ts';
import { TerminalProcessController } from './process-controller.ts';

const size = { cols: 80, rows: 24 };

/** A process whose emulator parses only when the test says so. */
function openProcess() {
  const pty = new FakePtyHost();
  const parse: (() => void)[] = [];
  const events: unknown[][] = [];
  const process = new TerminalProcessController({
    host: pty.host,
    render(data, done) {
      events.push(['output', data]);
      parse.push(done);
    },
    created: ({ id }) => events.push(['created', id]),
    exitDrained: (code) => events.push(['exited', code]),
    startFailed: (error) => events.push(['failed', (error as Error).message]),
    inputFailed: () => events.push(['input failed']),
  });
  // `splice(0)` empties the list before the callbacks run, so each is called once, and a render
  // they cause waits for the next `parseAll`.
  return { pty, process, events, parseAll: () => parse.splice(0).forEach((done) => done()) };
}

describe('a terminal process', () => {
  it('shows its output, acknowledges what is parsed, and ends after the last of it', async () => {
    const { pty, process, events, parseAll } = openProcess();
    await process.start(size);
    expect(pty.attached).toEqual(['pty-1']);
    pty.data('of another terminal', 'pty-9');
    pty.data('one');
    pty.exit(0, 'pty-9');
    pty.data('last');
    pty.exit(3);
    // The id is gone at the exit, yet the two pieces are still undrawn, so `exited` has to wait
    // for them.
    expect(process.ptyId).toBeUndefined();
    expect(pty.acknowledged).toBe(0);
    parseAll();
    // 3 units of "one" and 4 of "last"; the 19 from `pty-9` were dropped by id.
    expect(pty.acknowledged).toBe(7);
    expect(events).toEqual([
      ['created', 'pty-1'],
      ['output', 'one'],
      ['output', 'last'],
      ['exited', 3],
    ]);
    expect(process.hasEnded).toBe(true);
    expect(pty.subscriptions).toBe(0);
  });

  it('gets once and in order what was typed before it ran, and nothing after a stop', async () => {
    const first = openProcess();
    const started = first.process.start(size);
    first.process.send('c');
    first.process.send('d\r');
    first.process.run('make');
    await started;
    first.process.send('!');
    expect(first.pty.written).toEqual(['c', 'd\r', 'make\r', '!']);

    const second = openProcess();
    const ready = second.process.start(size);
    second.process.run('make');
    const stopped = second.process.stop();
    await ready;
    // The first stop came before there was an id, so the kill followed the creation. This one
    // finds the same id already killed and sends nothing.
    void second.process.stop();
    expect(second.pty.written).toEqual([]);
    expect(second.pty.killed).toEqual(['pty-1']);
    second.pty.exit(-1);
    await stopped;
  });

  it('gets the size that its terminal took meanwhile', async () => {
    const { pty, process } = openProcess();
    const started = process.start(size);
    process.resize(90, 30);
    process.resize(100, 40);
    await started;
    // Only the latest early size is kept; 90 by 30 never reaches the host.
    expect(pty.sizes).toEqual([[100, 40]]);
  });

  it('is killed as soon as it is known when its terminal is gone', async () => {
    const { pty, process, events } = openProcess();
    const creation = Promise.withResolvers<object>();
    pty.create = () => creation.promise;
    const started = process.start(size);
    const disposal = process.dispose();
    expect(process.dispose()).toBe(disposal);
    // Disposal during the start does not wait for the creation, which is still open here; waiting
    // for it would hang the test.
    await disposal;
    creation.resolve({});
    await started;
    expect(pty.killed).toEqual(['pty-1']);
    expect(events).toEqual([]);
    expect(pty.subscriptions).toBe(0);
  });

  it('tells why it could not start, and can then be left', async () => {
    const { pty, process, events } = openProcess();
    pty.create = () => Promise.reject(new Error('no such folder'));
    await process.start(size);
    // `start` resolves even so: the error goes to `startFailed` and is not thrown.
    expect(events).toEqual([['failed', 'no such folder']]);
    expect(process.hasEnded).toBe(true);
    await process.dispose();
    expect(pty.subscriptions).toBe(0);
  });

  it('has ended for its owner only when the host says so', async () => {
    const { pty, process } = openProcess();
    await process.start(size);
    const ended = vi.fn();
    const disposal = process.dispose().then(ended);
    await Promise.resolve();
    expect(pty.killed).toEqual(['pty-1']);
    expect(ended).not.toHaveBeenCalled();
    // The controller still listens after `dispose`, since this event is what settles it.
    pty.exit(-1);
    await disposal;
  });
});

describe('long input', () => {
  it.each([
    ['just fits', 'a'.repeat(MAX_PTY_WRITE_CHARS), [MAX_PTY_WRITE_CHARS]],
    ['is one longer', 'a'.repeat(MAX_PTY_WRITE_CHARS + 1), [MAX_PTY_WRITE_CHARS, 1]],
    ['has a wide character at the cut', `${'a'.repeat(MAX_PTY_WRITE_CHARS - 1)}😀b`, [MAX_PTY_WRITE_CHARS - 1, 3]],
    ['ends with a wide character', `${'a'.repeat(MAX_PTY_WRITE_CHARS - 2)}😀`, [MAX_PTY_WRITE_CHARS]],
    ['is empty', '', []],
  ])('that %s', (_name, text, lengths) => {
    const pieces = [...inputPieces(text)];
    // For the wide character at the cut, the first piece stops one unit early, and the 3 left are
    // its two halves and "b". At the very end of the text it fits whole.
    expect(pieces.map(({ length }) => length)).toEqual(lengths);
    expect(pieces.join('') === text).toBe(true);
  });
});
