/*
 * Drives the stream registry through its public calls, together with a real room and budget, and
 * checks what producers, appending packages and readers get back. The limits are a few bytes, so
 * little text is enough to cause a pause, a drop or a failure. Cases in which appends wait for the
 * budget or get cancelled end by taking all 64 bytes of it again: bytes that had not come back
 * would leave that call waiting.
 */
import { expect, it } from 'vitest';
import { PLUGIN_TEXT_STREAM_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import { PluginTransferBufferBudget } from '../buffer-budget.ts';
import { refusalOf } from '../testing.ts';
import { waitForHeldTextStreams } from './readiness.ts';
import { PluginTextStreamRegistry } from './registry.ts';
import { PluginTextStreamRoom } from './room.ts';

/**
 * With 16 bytes allowed to be pending, one append of 20 is taken whole and pauses the stream,
 * which is how cases below keep the next append waiting.
 */
const LIMITS = { ...PLUGIN_TEXT_STREAM_LIMITS, chunkBytes: 8, logRingBytes: 32, dataPendingBytes: 16 };
const bytes = (text: string): Buffer => Buffer.from(text);

function start(limits: typeof LIMITS | undefined = LIMITS) {
  const room = new PluginTextStreamRoom();
  const budget = new PluginTransferBufferBudget({ bytes: 64, waiting: 16 });
  return { room, budget, streams: new PluginTextStreamRegistry(room, limits, budget) };
}

it('carries a character across writes, keeps a byte-order mark, and fails on one that stays cut', () => {
  const { streams } = start();
  const log = streams.open('w', 'a', { mode: 'log' });
  const encoded = bytes('\uFEFFa😀😀😀');
  // The mark takes 3 bytes, "a" 1 and each emoji 4, so 16 in all. The first part stops two bytes
  // into an emoji and the second completes it. The third repeats those two bytes with nothing to
  // follow, so the end fails, yet the 16 decoded bytes stay readable.
  for (const part of [encoded.subarray(0, 6), encoded.subarray(6), encoded.subarray(4, 6)]) log.write(part);
  expect(log.end()).toBe('failed');
  expect(streams.read('w', 'a', log.ref, 0)).toMatchObject({
    text: '\uFEFFa😀😀😀',
    cursor: 16,
    failure: 'output_decode_failed',
  });
});

it('a log drops its oldest text and tells each reader how much it missed', async () => {
  const { streams } = start();
  const log = streams.open('w', 'a', { mode: 'log' });
  // 3000 lines of 8 bytes make 24,000, of which the ring keeps the last 32, from 23,968 on. The
  // reader at 8 has therefore missed 23,960, while droppedBytes counts from the stream's start.
  for (let line = 0; line < 3000; line += 1) expect(log.write(bytes(`${line}`.padStart(8)))).toBe('accepted');
  const page = streams.read('w', 'a', log.ref, 8);
  expect(page).toMatchObject({
    text: '    2996    2997    2998    2999',
    cursor: 24_000,
    dropped: 23_960,
    droppedBytes: 23_968,
  });
  for (const cursor of [23_999, 24_001, -1])
    expect(await refusalOf(() => streams.read('w', 'a', log.ref, cursor))).toBe('text_stream_unknown');
  expect(await refusalOf(() => streams.read('w', 'b', log.ref, 0))).toBe('text_stream_unknown');
});

it('a data stream pauses its producer until half is read, and refuses the retry of a read that was answered', async () => {
  const { streams } = start({ ...LIMITS, chunkBytes: 65_536, dataPendingBytes: 600_000 });
  const data = streams.open('w', 'a', { mode: 'data' });
  let drains = 0;
  expect(data.write(Buffer.alloc(700_000, 'x'))).toBe('paused');
  data.onDrain(() => (drains += 1));
  const { cursor } = streams.read('w', 'a', data.ref, 0);
  // One read leaves too much unread to wake the producer. The next, from the cursor that the first
  // answered, wakes it once, although the listener was added after the pause.
  expect(drains).toBe(0);
  expect(await refusalOf(() => streams.read('w', 'a', data.ref, 0))).toBe('text_stream_unknown');
  streams.read('w', 'a', data.ref, cursor);
  expect(drains).toBe(1);
});

it('a data stream takes its cap exactly; past it nothing is left to read but the failure', () => {
  const { streams } = start();
  const data = streams.open('w', 'a', { mode: 'data', capBytes: 1024 });
  // "paused" still means taken: all 1024 bytes count, though only 16 may be pending. One byte more
  // fails the stream and discards the unread text, so the cursor jumps to 1024 with no text.
  expect([data.write(Buffer.alloc(1024, 'x')), data.write(bytes('x'))]).toEqual(['paused', 'refused']);
  expect(streams.read('w', 'a', data.ref, 0)).toMatchObject({
    text: '',
    cursor: 1024,
    state: 'failed',
    failure: 'output_limit',
  });
});

it('an endless one has no cap, and still waits for its reader', () => {
  const { streams } = start({ ...LIMITS, maxCapBytes: 1024 });
  const data = streams.open('w', 'a', { mode: 'data' }, { isEndless: true });
  // Eight rounds reach eight times the maximum cap. A total of exactly 8192 also shows that each
  // read took all that was written before it.
  for (let cursor = 0; cursor < 8192;) {
    expect(data.write(Buffer.alloc(1024, 'x'))).toBe('paused');
    ({ cursor } = streams.read('w', 'a', data.ref, cursor));
  }
  expect(streams.snapshot('w', 'a', data.ref)).toMatchObject({ state: 'open', totalBytes: 8192 });
});

it('an end lands after an append that waits for the budget, and after one that waits for the reader', async () => {
  const { streams, budget } = start();
  const ref = streams.create('w', 'a', { mode: 'data' });
  const release = await budget.acquire('a', 64);
  const first = streams.append('w', 'a', ref, 'x'.repeat(20));
  const second = streams.append('w', 'a', ref, 'last');
  const ended = streams.endOwned('w', 'a', ref);
  await new Promise(setImmediate);
  release();
  expect(await first).toMatchObject({ totalBytes: 20 });
  // The first 20 bytes exceed the 16 that may be pending, so the second append waits until this
  // read makes room, and the end waits behind it.
  expect(streams.read('w', 'a', ref, 0)).toMatchObject({ cursor: 20, state: 'open' });
  expect([await second, await ended]).toEqual([{ state: 'open', failure: null, totalBytes: 24 }, 'ended']);
  expect(streams.read('w', 'a', ref, 20)).toMatchObject({ text: 'last', state: 'ended' });
  await budget.acquire('a', 64);
});

it('a close wakes a waiting append, and a cancelled one gives its bytes back', async () => {
  const { streams, budget, room } = start();
  const ref = streams.create('w', 'a', { mode: 'data' });
  await streams.append('w', 'a', ref, 'x'.repeat(20));
  const waiting = streams.append('w', 'a', ref, 'never');
  const cancel = new AbortController();
  const cancelled = refusalOf(() =>
    streams.append('w', 'a', ref, 'nor', { signal: cancel.signal, assertCurrent() {} }),
  );
  cancel.abort(new Error('cancelled'));
  expect(await cancelled).toBe('cancelled');
  streams.forgetPlugin('w', 'a');
  // The woken append does not throw: it answers the closed state and the old total of 20, without
  // its own text.
  expect([await waiting, room.usage()]).toEqual([{ state: 'closed', failure: null, totalBytes: 20 }, 0]);
  await budget.acquire('a', 64);
});

it('refuses a bad declaration, a write to the host’s stream, and the thirty-third stream of one window', async () => {
  const { streams, room } = start();
  expect(await refusalOf(() => streams.create('w', 'a', { mode: 'log', capBytes: 1024 }))).toBe(
    'text_stream_declaration_invalid',
  );
  // All 32 fit right after a refused create, so a bad declaration takes no slot.
  const [first] = Array.from({ length: 32 }, () => streams.open('w', 'a', { mode: 'log' }));
  expect(await refusalOf(() => streams.append('w', 'a', first!.ref, 'x'))).toBe('text_stream_not_owner');
  expect(await refusalOf(() => streams.create('w', 'a', { mode: 'log' }))).toBe('text_stream_installation_quota');
  streams.create('other', 'a', { mode: 'log' });
  streams.forget('w');
  // The one slot in use is the other window's, and a producer that outlives its stream hears
  // "refused" instead of an exception.
  expect([room.usage(), first!.write(bytes('x'))]).toEqual([1, 'refused']);
});

it('a wait for several streams names those that moved', async () => {
  const { streams } = start();
  const producers = [1, 2, 3].map(() => streams.open('w', 'a', { mode: 'data' }));
  const actor = {
    ownerId: 'w',
    installationId: 'a',
    pluginId: 'p',
    signal: new AbortController().signal,
    assertCurrent() {},
  };
  const wait = (timeoutMs: number) =>
    waitForHeldTextStreams(
      streams,
      actor,
      producers.map(({ ref }) => ref),
      [0, 0, 0],
      timeoutMs,
    );
  expect([await wait(0), await wait(1)]).toEqual([[], []]);
  const waiting = wait(30_000);
  producers[1]!.end();
  expect(await waiting).toEqual([1]);
  producers[2]!.write(bytes('x'));
  // A stream that has ended stays ready, so index 1 is named again beside the new text of index 2.
  expect(await wait(0)).toEqual([1, 2]);
});
