/*
 * Pins down the limits that content work runs under and the helpers that measure and compare
 * bytes. The CPU queue and the memory budget are shared by the whole module, so each test gives
 * back what it takes, or the next one would start with less. The byte helpers are checked against
 * Node's own results and real files.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { contentEqual, contentJsonBytes, hashFile, sameBytes } from './bytes.ts';
import { ALWAYS_CURRENT as current } from './currency.ts';
import { WORKING_BYTES } from './limits.ts';
import { acquireContentCpu, retainContentWorkingBytes } from './quotas.ts';

const EXCEEDED = 'task_content_quota_exceeded';

test('one job runs, seven wait, and the next is refused', async () => {
  const soon = () => Date.now() + 10_000;
  const leave = await acquireContentCpu(current, soon());
  const order: number[] = [];
  // The first of the seven waiters. Its deadline is 20 ms away and the slot stays taken, so it can
  // only time out.
  const late = acquireContentCpu(current, Date.now() + 20);
  const cancelled = new AbortController();
  // Each callback runs up to its first `await` at once, so all six are queued, in order, before
  // the next line.
  const waiting = Array.from({ length: 6 }, async (_, index) => {
    const check = Object.assign(() => {}, index === 2 ? { signal: cancelled.signal } : {});
    const next = await acquireContentCpu(check, soon());
    order.push(index);
    next();
    // The second call has to do nothing.
    next();
  });
  await expect(acquireContentCpu(current, soon())).rejects.toThrow(EXCEEDED);
  await expect(late).rejects.toThrow(EXCEEDED);
  cancelled.abort(new Error('cancelled'));
  await expect(waiting[2]).rejects.toThrow('cancelled');
  leave();
  await Promise.allSettled(waiting);
  // Index 2 was cancelled while waiting; the others got their turns in the order of arrival.
  expect(order).toEqual([0, 1, 3, 4, 5]);
  (await acquireContentCpu(current, soon()))();
});

test('memory is reserved up to its budget and given back once', () => {
  for (const bytes of [-1, 1.5, WORKING_BYTES + 1]) expect(() => retainContentWorkingBytes(bytes)).toThrow(EXCEEDED);
  const release = retainContentWorkingBytes(WORKING_BYTES);
  expect(() => retainContentWorkingBytes(1)).toThrow(EXCEEDED);
  release();
  // Releasing again must neither throw nor upset the budget, which the next line takes in full.
  release();
  retainContentWorkingBytes(WORKING_BYTES)();
});

// Sizes include the quotes and the newline: '😀' is 2 + 4 + 1 = 7, and the lone surrogate is
// escaped to six characters, 2 + 6 + 1 = 9.
test.each([
  ['', 3],
  [{ a: 1 }, 8],
  ['é', 5],
  ['€', 6],
  ['😀', 7],
  ['\ud800', 9],
  ['\u0001', 9],
  [{ list: [1, 'two', null, { deep: true }], gone: undefined }, 38],
])('the JSON line of %j has %i bytes', (value, bytes) => {
  expect(contentJsonBytes(value, 100)).toBe(bytes);
  expect(Buffer.byteLength(`${JSON.stringify(value)}\n`)).toBe(bytes);
  // A limit one byte short is refused, not cut off.
  expect(() => contentJsonBytes(value, bytes - 1)).toThrow('task_content_limit_exceeded');
});

test('files and buffers are compared to their last byte', async () => {
  const folder = temporaryFolder();
  const bytes = Buffer.alloc(700_000, 'x');
  const other = Buffer.from(bytes);
  // Only the last of 700,000 bytes differs, so a comparison that stopped early would call the two
  // equal.
  other[other.length - 1] = 0;
  const files = [bytes, bytes, other, Buffer.alloc(0)].map((content, index) => {
    const file = path.join(folder, String(index));
    writeFileSync(file, content);
    return file;
  });
  const [one, same, changed, empty] = files as [string, string, string, string];
  expect([
    await sameBytes(one, same, current),
    await sameBytes(one, changed, current),
    await sameBytes(empty, empty, current),
    await contentEqual(bytes, other, current),
    await contentEqual(bytes, Buffer.from(bytes), current),
  ]).toEqual([true, false, true, false, true]);
  expect((await hashFile(one, current)).bytes).toBe(700_000);
});
