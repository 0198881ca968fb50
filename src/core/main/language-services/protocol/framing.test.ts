/*
 * Tests the way from raw bytes to messages in three stages: cutting frames, decoding them in a
 * pool of threads, and receiving them in order. The pool tests use workers that never answer by
 * themselves and a test clock, so each reply, exit and timeout happens when the test says so. The
 * receiver tests run the real worker, because order matters only when small and large messages
 * take different times.
 */
import { EventEmitter } from 'node:events';
import { describe, expect, it, vi } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { encodeLspMessage, type ProtocolFrame } from './frames.ts';
import { ProtocolJsonPool } from './json-pool.ts';
import { ProtocolJsonReceiver } from './json-receiver.ts';
import { INLINE_DECODE_BYTES, MAX_HEADER_BYTES, PROTOCOL_FRAME_BYTES } from './limits.ts';
import { LspMessageParser, type LspMessage } from './message-parser.ts';

const WORKER = new URL('protocol-json.worker.ts', import.meta.url);
const frameOf = (text: string): ProtocolFrame => ({ chunks: [Buffer.from(text)], bytes: Buffer.byteLength(text) });
/**
 * The signal of a controller that nobody aborts, for jobs that stay wanted.
 */
const wanted = new AbortController().signal;

describe('frames', () => {
  // Pieces of one byte split the header's end as well as the characters of two and four bytes.
  it.each([1, 2, 7, 1000])('come out whole when the stream arrives in pieces of %i bytes', (size) => {
    const typed = 'content-length: 8\r\nContent-Type: application/json\r\n\r\n{"id":2}';
    const stream = Buffer.concat([encodeLspMessage({ params: { text: 'é😀' } }), Buffer.from(typed)]);
    const parser = new LspMessageParser();
    const messages: LspMessage[] = [];
    for (let at = 0; at < stream.length; at += size) messages.push(...parser.push(stream.subarray(at, at + size)));
    expect(messages).toEqual([{ params: { text: 'é😀' } }, { id: 2 }]);
    // Parameters answer with the size of their whole message: 19 bytes up to the text, 2 and 4 for
    // its characters, and 3 to close it make 28.
    expect(parser.messageBytes(messages[0]!['params'])).toBe(28);
    expect(parser.pendingBytes).toBe(0);
  });

  // The oversized length is refused from the header alone, before any content has come. The last
  // case is a valid frame, but its JSON is no object.
  it.each([
    ['Content-Type: x\r\n\r\n', 'LSP header must hold one valid Content-Length'],
    ['Content-Length: 2\r\nContent-Length: 2\r\n\r\n{}', 'one valid Content-Length'],
    ['Content-Length: -2\r\n\r\n', 'one valid Content-Length'],
    [`Content-Length: ${PROTOCOL_FRAME_BYTES + 1}\r\n\r\n`, 'LSP message is larger'],
    ['x'.repeat(MAX_HEADER_BYTES), 'LSP header is longer'],
    ['Content-Length: 2\r\n\r\n[]', 'Invalid LSP JSON-RPC message'],
  ])('refuse %.40j', (stream, message) => {
    expect(() => new LspMessageParser().push(stream)).toThrow(message);
  });
});

describe('the pool', () => {
  // Notes the ids of its jobs and leaves them open. Terminating it emits "exit" with code 1, as a
  // Node worker does.
  class HeldWorker extends EventEmitter {
    readonly jobs: number[] = [];
    isTerminated = false;
    postMessage(job: unknown): void {
      this.jobs.push((job as { id: number }).id);
    }
    async terminate(): Promise<void> {
      this.isTerminated = true;
      this.emit('exit', 1);
    }
  }

  function setUp() {
    const clock = createTestClock();
    const workers: HeldWorker[] = [];
    // `push` returns the new length, so one less is the index of the worker just added.
    const pool = new ProtocolJsonPool(() => workers[workers.push(new HeldWorker()) - 1]!, clock);
    const handle = pool.retain();
    // A failure becomes its message, so results and errors can be compared in one list. The pool
    // takes a point in time, not a duration.
    const decode = (timeoutMs = 1000, frame = frameOf('1'), signal = wanted) =>
      handle.decode(frame, signal, clock.now() + timeoutMs).catch((error: Error) => error.message);
    return { clock, workers, pool, handle, decode };
  }

  it('refuses what is too large or too many, and ends all jobs with its last consumer', async () => {
    const { workers, handle, decode } = setUp();
    // The stated size is enough for the refusal, and no thread is started for it.
    expect(await decode(1000, { chunks: [], bytes: PROTOCOL_FRAME_BYTES + 1 })).toMatch('exceeds its byte budget');
    expect(workers).toEqual([]);
    // Eight jobs are accepted and the ninth is refused. Two threads were started for them, so the
    // others were still waiting when the handle was released.
    const jobs = Array.from({ length: 8 }, () => decode());
    expect(await decode()).toMatch('exceeds its byte budget');
    await handle.release();
    expect(new Set(await Promise.all([...jobs, decode()]))).toEqual(new Set(['Protocol decoder is closed']));
    expect(workers.map(({ isTerminated }) => isTerminated)).toEqual([true, true]);
  });

  it('costs a thread for a late or aborted job only when it ran', async () => {
    const { clock, workers, decode } = setUp();
    const abort = new AbortController();
    // Jobs 1 and 2 take the two threads. Job 3 runs out at 100 while it waits and costs nothing.
    // Job 1 runs out at 200 and loses its thread, so job 4 gets a third one.
    const jobs = [decode(200), decode(1000, frameOf('2'), abort.signal), decode(100), decode()];
    await clock.advance(200);
    expect(workers.map(({ jobs, isTerminated }) => [jobs, isTerminated])).toEqual([
      [[1], true],
      [[2], false],
      [[4], false],
    ]);
    abort.abort(new Error('unwanted'));
    workers[2]!.emit('message', { id: 4, ok: true, value: 'done' });
    const late = 'Protocol JSON decode timed out';
    expect(await Promise.all(jobs)).toEqual([late, 'unwanted', late, 'done']);
    expect(clock.pendingTimers).toBe(0);
  });

  // The only job has id 1, so a reply for 7 is invalid. Even a proper error reply, "broken", ends
  // the thread.
  it.each([
    ['message', { id: 7, ok: true }, 'Invalid protocol decoder reply'],
    ['message', { id: 1, ok: false, error: { message: 'x'.repeat(4097) } }, 'Invalid protocol decoder reply'],
    ['message', { id: 1, ok: false, error: { message: 'broken' } }, 'broken'],
    ['exit', 3, 'Protocol decoder exited (3)'],
  ])('retires a thread after %s %.40j', async (event, payload, message) => {
    const { workers, decode } = setUp();
    const job = decode();
    workers[0]!.emit(event, payload);
    expect(await job).toBe(message);
    expect(workers[0]!.isTerminated).toBe(true);
  });
});

describe('receivers', () => {
  function listen(pool: ProtocolJsonPool) {
    const heard: unknown[] = [];
    const source = { isPaused: false };
    const receiver = new ProtocolJsonReceiver(pool, new LspMessageParser(), {
      message: ({ id }) => heard.push(id),
      fail: (error) => heard.push(error.name),
      pause: () => (source.isPaused = true),
      resume: () => (source.isPaused = false),
      deadlineAt: () => Date.now() + 50_000,
    });
    return { heard, source, receiver };
  }
  // A frame that holds this text is larger than `INLINE_DECODE_BYTES`, as the JSON around it adds
  // to it.
  const filling = 'x'.repeat(INLINE_DECODE_BYTES);

  it('keep their order, twelve at once, while one with broken JSON fails alone', async () => {
    const pool = new ProtocolJsonPool(WORKER);
    const broken = listen(pool);
    const all = Array.from({ length: 12 }, () => listen(pool));
    // The extra byte is the opening brace. The frame is whole but its JSON is not, so the message
    // pushed after it is never heard.
    broken.receiver.push(Buffer.from(`Content-Length: ${filling.length + 1}\r\n\r\n{${filling}`));
    broken.receiver.push(encodeLspMessage({ id: 1 }));
    // Messages 1 and 3 are large, 2 and 4 small, so a small one would overtake if the order were
    // not kept.
    for (const { receiver } of all)
      receiver.push(Buffer.concat([1, 2, 3, 4].map((id) => encodeLspMessage({ id, result: id % 2 ? filling : '' }))));
    expect(all.every(({ source }) => source.isPaused)).toBe(true);
    await vi.waitFor(() => expect(all.map(({ heard }) => heard)).toEqual(all.map(() => [1, 2, 3, 4])), 30_000);
    expect(all.some(({ source }) => source.isPaused)).toBe(false);
    await expect.poll(() => broken.heard).toEqual(['SyntaxError']);
    await Promise.all([broken, ...all].map(({ receiver }) => receiver.close()));
  });
});
