/*
 * Types real key presses into the focused field on a page and checks the characters a shell would
 * get, and that taking them detaches the field.
 */
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { EarlyInput } from './early-input.ts';

test.each([
  ['ls -l{Enter}', 'ls -l\r'],
  ['makr{Backspace}e{Tab}', 'makr\u007Fe\t'],
  ['{ArrowUp}{ArrowLeft}x{Home}y{Enter}', '\u001B[A\u001B[Dx\u001B[Hy\r'],
])('typed before the terminal is there: %s', async (keys, input) => {
  const early = new EarlyInput();
  document.body.append(early.el);
  early.focus();
  await userEvent.keyboard(keys);
  expect(early.take()).toBe(input);
  expect(early.el.isConnected).toBe(false);
});
