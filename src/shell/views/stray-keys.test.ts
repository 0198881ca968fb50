/*
 * Checks with made-up ports that stray keys are handed on in order, that a failing frame is
 * skipped, and that typing comes last.
 */
import { expect, test } from 'vitest';
import type { PressedKey } from '../wire/pressed-keys.ts';
import { StrayKeys } from './stray-keys.ts';

const key = (text: string): PressedKey => ({ key: text, code: '', keyCode: 0, shiftKey: false, at: 0 });

test('what went astray is typed only once every frame has told of its keys', async () => {
  const typed: string[] = [];
  let isAsked = false;
  const stray = new StrayKeys({
    leftAt: async () => 5,
    // The first check finds `inner` newly asking, so typing is put off: `b` is collected, and only
    // the second check leads to `typed`.
    async hasKeyboard() {
      // Another frame tells of a key before the page answers.
      if (!isAsked) stray.asked('inner', async () => [key('b')]);
      isAsked = true;
      return false;
    },
    wait: (keys) => typed.push(...keys.map((one) => one.key)),
    type: () => typed.push('typed'),
  });
  stray.asked('gone', () => Promise.reject(new Error('The frame is gone')));
  stray.asked('outer', async (leftAt) => [key(`a${leftAt}`)]);
  stray.left();
  await expect.poll(() => typed).toEqual(['a5', 'b', 'typed']);
});
