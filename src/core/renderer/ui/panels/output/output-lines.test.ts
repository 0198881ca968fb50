/*
 * Checks the line store against a plain array that forgets nothing: sixty rounds push a random
 * batch, trim to a random count, then compare numbers, texts and error marks.
 */
import { expect, test } from 'vitest';
import { OutputLines } from './output-lines.ts';

test('lines keep their numbers, whatever comes and goes', () => {
  const lines = new OutputLines();
  const all: string[] = [];
  let first = 0;
  for (let step = 0; step < 60; step += 1) {
    for (let count = Math.floor(Math.random() * 2000); count > 0; count -= 1) {
      lines.push(`line ${all.length}`, all.length % 100 === 0);
      all.push(`line ${all.length}`);
    }
    const keep = 1 + Math.floor(Math.random() * 12_000);
    expect(lines.keepLast(keep)).toBe(all.length - first > keep);
    first = Math.max(first, all.length - keep);
    expect([lines.first, lines.end, lines.length]).toEqual([first, all.length, all.length - first]);
    // Just outside both ends, at both ends, and on either side of one block's length (4096) from
    // the oldest kept line.
    for (const number of [first - 1, first, first + 4095, first + 4096, all.length - 1, all.length]) {
      const isKept = number >= first && number < all.length;
      expect(lines.textAt(number)).toBe(isKept ? all[number] : '');
      expect(lines.isError(number)).toBe(isKept && number % 100 === 0);
    }
  }
});
