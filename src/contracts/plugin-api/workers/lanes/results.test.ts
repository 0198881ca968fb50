/*
 * Sends values through a result job and back through an assembly, to check how they are cut and
 * joined. `framesOf` drains a job into bare frames, and `joined` feeds frames to an assembly and
 * collects the outcomes. The tests go from one whole frame, through cuts at awkward places, to
 * interleaved, broken and abandoned sequences.
 */
import { describe, expect, test } from 'vitest';
import { BROKER_RESULT_ENCODING_LIMITS, BROKER_TERMINAL_BYTES } from '../broker-results.ts';
import { PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { BrokerResultAssembly } from './result-assembly.ts';
import { BrokerResultJob } from './result-job.ts';

const { chunkBytes } = BROKER_RESULT_ENCODING_LIMITS;
const identity = { sessionId: crypto.randomUUID(), generation: '0'.repeat(32) };
/**
 * The id counts toward a frame's measure, so the longest one leaves the least room.
 */
const longestId = 'r'.repeat(PLUGIN_WORKER_LIMITS.idLength);

function framesOf(job: BrokerResultJob): Record<string, unknown>[] {
  const part = job.prepare(identity);
  expect(part.message).toMatchObject(identity);
  // The job compares only a whole value with this limit; chunks and completions rely on
  // `chunkBytes` to fit.
  expect(part.bytes).toBeLessThanOrEqual(BROKER_TERMINAL_BYTES);
  const { sessionId: _session, generation: _generation, ...frame } = part.message;
  // Without this step `prepare` would return the same chunk again and the recursion would not end.
  job.advance();
  return part.terminal ? [frame] : [frame, ...framesOf(job)];
}

/**
 * A pending frame adds nothing, a success its value, a failure "result" and a refusal "refused".
 */
function joined(frames: readonly unknown[], assembly = new BrokerResultAssembly()): unknown[] {
  return frames.flatMap((frame) => {
    const progress = assembly.accept(frame);
    if (progress.status === 'pending') return [];
    return [progress.status === 'result' && progress.result.ok ? progress.result.value : progress.status];
  });
}

test('a small result goes whole, as it was when the call ended', () => {
  const value = { list: [-0] };
  const job = new BrokerResultJob('w:1', value);
  value.list.push(1);
  expect(framesOf(job)).toEqual([
    { protocol: 3, type: 'broker-result', requestId: 'w:1', ok: true, value: { list: [-0] } },
  ]);
  expect(() => job.prepare(identity)).toThrow('no further part');
});

test('a result that is short as text but too large as a message goes as a chunk', () => {
  // The list alone measures 8 + 10,000 × 8 = 80,008 bytes, however short its text.
  const value = Array.from({ length: 10_000 }, () => 0);
  const frames = framesOf(new BrokerResultJob('w:1', value));
  expect(frames.map(({ type }) => type)).toEqual(['broker-result-chunk', 'broker-result-complete']);
  expect(joined(frames)).toEqual([value]);
});

test('no cut falls inside a character, and every frame fits the room reserved for a result', () => {
  for (const character of ['x', 'ж', '€', '😀', '\udc00']) {
    // Eleven leads shift the repeated character one byte at a time across the first cut.
    for (let lead = chunkBytes - 8; lead <= chunkBytes + 2; lead += 1) {
      const value = 'x'.repeat(lead) + character.repeat(chunkBytes - 1);
      const frames = framesOf(new BrokerResultJob(longestId, value));
      expect(frames.every(({ text = '' }) => String(text).isWellFormed())).toBe(true);
      expect(joined(frames)[0] === value).toBe(true);
    }
  }
});

describe('joining', () => {
  const [a, b] = ['a', 'b'].map((letter) => letter.repeat(2 * chunkBytes));
  const [a0, a1, a2, aEnd] = framesOf(new BrokerResultJob('a', a));
  const [b0, b1, b2, bEnd] = framesOf(new BrokerResultJob('b', b));
  const plain = { protocol: 3, type: 'broker-result', requestId: 'a' };

  test('results may arrive in turn', () => {
    expect(joined([a0, b0, a1, b1, b2, a2, bEnd, aEnd])).toEqual([b, a]);
  });

  // In "no final chunk" the count and size match the two full chunks, so just the missing `final`
  // can refuse it. The chunk after the final one likewise has the index due next, 3.
  test.each([
    ['a gap', [a0, a2]],
    ['a repeat', [a0, a0]],
    ['a chunk after the final one', [a0, a1, a2, { ...a2, index: 3 }]],
    ['no final chunk', [a0, a1, { ...aEnd, chunks: 2, bytes: 2 * chunkBytes }]],
    ['a wrong count', [a0, a1, a2, { ...aEnd, chunks: 4 }]],
    ['a wrong size', [a0, a1, a2, { ...aEnd, bytes: 5 }]],
    ['a text that is no result', [a0, a1, { ...a2, text: 'aa' }, aEnd]],
    ['a whole value amid chunks', [a0, { ...plain, ok: true, value: 1 }]],
    ['another message', [{ protocol: 3, type: 'ready', requestId: 'a' }]],
  ])('%s is refused', (_name, frames) => {
    expect(joined(frames)).toEqual(['refused']);
  });

  test('a failure ends a result that has begun, and a dropped one leaves nothing behind', () => {
    const assembly = new BrokerResultAssembly();
    expect(joined([a0, b0, { ...plain, ok: false, error: 'no' }], assembly)).toEqual(['result']);
    assembly.drop('b');
    // `a0` and `b0` fit at index 0 again only because the failure and the drop removed the earlier
    // chunks.
    expect(joined([a0, a1, a2, aEnd, b0, b1, b2, bEnd], assembly)).toEqual([a, b]);
  });
});
