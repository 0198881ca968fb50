/*
 * Tests the stores and the table of operations through their exported functions. Both are module
 * state that the tests share, so what one leaves behind is there for the next. The test that fills
 * the store counts on the first one having taken its source out again, and the last test expects a
 * table to which no provider was added.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { PLUGIN_DECODER_STORE_LIMITS as LIMITS } from '#contracts/plugin-api/decoder/limits.ts';
import { PLUGIN_UTILITY_REQUEST_CHANNEL as channel } from '#contracts/plugin-api/utility/protocol.ts';
import { blobPart, keepResult, stagePut, takeStaged } from './stores.ts';
import { handleDecoderTask, PLUGIN_DECODER_CONTAINER_OPERATIONS, registerDecoderProvider } from './tasks.ts';

// Runs after a failed test too, so a fake clock doesn't leak into the next one.
afterEach(() => void vi.useRealTimers());

test('a source is staged chunk by chunk and taken once', () => {
  const { token } = stagePut(Uint8Array.of(1, 2), { total: 3 }).facts;
  // Neither this refusal nor the two below it changes the entry, so the one missing byte can still
  // be staged.
  expect(() => takeStaged(token)).toThrow('incomplete');
  expect(() => stagePut(Uint8Array.of(3, 4), { total: 3, token })).toThrow('Too many bytes');
  expect(() => stagePut(Uint8Array.of(3), { total: 4, token })).toThrow('changed its size');
  stagePut(Uint8Array.of(3), { total: 3, token });
  expect([...takeStaged(token)]).toEqual([1, 2, 3]);
  expect(() => takeStaged(token)).toThrow('unknown or expired');
});

test('a full store makes room as its entries expire', () => {
  // The stores tell the time by `Date.now()`, which the fake clock also governs.
  vi.useFakeTimers();
  const begin = () => stagePut(Uint8Array.of(1), { total: 2 });
  for (let count = 0; count < LIMITS.maxEntries; count++) begin();
  expect(begin).toThrow('as much as it may');
  // One millisecond more than the limit, because an entry idle for exactly `ttlMs` is kept.
  vi.advanceTimersByTime(LIMITS.ttlMs + 1);
  expect(begin).not.toThrow();
});

test('a result of more than one part is kept until its last part is read', () => {
  expect(keepResult(new Uint8Array(LIMITS.partBytes), {}).facts).toMatchObject({ parts: 1, token: '' });
  const { token } = keepResult(new Uint8Array(LIMITS.partBytes + 1), {}).facts;
  // Part 0 went out with the first answer, and 2 lies past the end of a result with two parts.
  for (const index of [0, 2]) expect(() => blobPart({ token, index })).toThrow('No such part');
  expect(blobPart({ token, index: 1 }).bytes).toHaveLength(1);
  expect(() => blobPart({ token, index: 1 })).toThrow('unknown or expired');
});

test.each([
  [{ channel: 'other' }, 'Unknown channel'],
  [{ id: 7 }, 'Malformed task id'],
  [{ operation: 'x'.repeat(99) }, `Unknown operation: ${'x'.repeat(64)}`],
  [{ bytes: [] }, 'Task bytes missing'],
  [{ options: [] }, 'Task options are a flat record'],
])('a request with %j is rejected', async (change, message) => {
  // The change is spread last, so that each row overrides one field of the same request.
  const reply = await handleDecoderTask({
    channel,
    id: 'a',
    operation: 'stage.put',
    bytes: new Uint8Array(1),
    ...change,
  });
  expect(reply).toMatchObject({ ok: false, code: 'utility_task_rejected', message });
});

test('a provider with one foreign operation adds none', () => {
  const entry = { input: 'none', run: () => ({ facts: {}, bytes: new Uint8Array() }) } as const;
  expect(() =>
    registerDecoderProvider({ id: 'pdf', operations: { 'pdf.open': entry, 'image.render': entry } }),
  ).toThrow('Invalid');
  // `pdf.open` would fit the provider's prefix, but it must be missing too, because `image.render`
  // does not.
  expect(PLUGIN_DECODER_CONTAINER_OPERATIONS).toEqual(['stage.put', 'blob.part']);
});
