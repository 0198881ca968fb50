/*
 * Replays the edits on a cut copy through 500 random replacements and checks that the copy stays
 * equal to the document's start and within the limit after every single edit.
 */
import { Text } from '@codemirror/state';
import { expect, test } from 'vitest';
import { seededRandom } from '#core/shared/testing/random-steps.ts';
import { copyEdits } from './copy-edits.ts';

test.each([50, 3000, 29_000, 100_000])('a copy of %i characters follows random edits of a branched text', (limit) => {
  const { below } = seededRandom(limit);
  // The numbers 0 to 5999 on lines of their own make 28,889 characters, so the limits lie far
  // below, just above and far above the starting length.
  let document = Text.of(Array.from({ length: 6000 }, (_, line) => String(line)));
  let copy = document.sliceString(0, limit);
  for (let step = 0; step < 500; step++) {
    const reach = step % 10 === 0 ? 600 : 4;
    // Every third step starts near the cut, where text moves across the limit.
    const from = Math.min(document.length, step % 3 ? below(document.length) : Math.max(0, limit - 5 + below(10)));
    const to = Math.min(document.length, from + below(reach));
    const next = document.replace(from, to, Text.of('ab\n'.repeat(reach).slice(0, below(reach)).split('\n')));
    for (const edit of copyEdits(document, next, limit)) {
      expect(edit.from <= edit.to && edit.to <= copy.length).toBe(true);
      copy = copy.slice(0, edit.from) + edit.insert + copy.slice(edit.to);
      expect(copy.length).toBeLessThanOrEqual(limit);
    }
    document = next;
    expect(copy === document.sliceString(0, limit)).toBe(true);
  }
});
