/*
 * Checks with real key presses and clicks when a call of `focus()` may take the keyboard from a
 * text. The guard is installed once and remembers the last field between events, so each test ends
 * with a grant that clears it.
 */
import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { element } from './element.ts';
import { grantKeyboard, guardKeyboard } from './keyboard.ts';

const field = element('textarea', {}, 'text');
/**
 * Enter counts as typing only in a field that is marked as multiline.
 */
const editor = element('div', { 'aria-multiline': true }, 'text');
const line = element('input');
const other = element('button', {}, 'Other');

editor.contentEditable = 'true';
// Once only: each call would wrap `focus` again and add its listeners anew.
beforeAll(guardKeyboard);
beforeEach(() => document.body.append(editor, line, field, other));
afterEach(() => {
  grantKeyboard();
  document.body.replaceChildren();
});

const undo = '{Control>}z{/Control}';

// The last column tells whether the late button gets focus. Escape leaves the remembered field as
// it is, while Enter in a single-line input, Control+P and F5 clear it.
test.each<[string, HTMLElement, string, boolean]>([
  ['a letter', editor, 'a', false],
  ['a move of the caret', editor, '{ArrowLeft}', false],
  ['an undo', editor, undo, false],
  ['a new line', editor, '{Enter}', false],
  ['a letter and Escape', editor, 'a{Escape}', false],
  ['a name that is half typed', line, 'na', false],
  ['a name that is typed', line, 'name{Enter}', true],
  ['the keys of a command', editor, 'a{Control>}p{/Control}', true],
  ['F5', editor, 'a{F5}', true],
  ['a letter that nobody typed into a field', other, 'a', true],
])('after %s something else gets the keyboard: %4$s', async (_name, typedInto, keys, isFree) => {
  const late = element('button', {}, 'Late');
  document.body.append(late);
  typedInto.focus();
  await userEvent.keyboard(keys);
  late.focus();
  expect(document.activeElement === late).toBe(isFree);
});

test('what has lost its field, or was asked for, gets the keyboard', async () => {
  line.focus();
  await userEvent.keyboard('a');
  // A hidden field no longer counts as typed into, so no grant is needed here.
  line.hidden = true;
  other.focus();
  expect(document.activeElement).toBe(other);
  line.hidden = false;
  line.focus();
  await userEvent.keyboard('a');
  grantKeyboard();
  other.focus();
  expect(document.activeElement).toBe(other);
});

test('a press of a button is no typing, one into a text is', async () => {
  await userEvent.click(other);
  field.focus();
  expect(document.activeElement).toBe(field);
  await userEvent.click(field);
  other.focus();
  expect(document.activeElement).toBe(field);
});

test.each([
  [undo, true],
  ['{Control>}y{/Control}', true],
  ['{Control>}x{/Control}', true],
  ['{Control>}a{/Control}', true],
  ['{Control>}c{/Control}', false],
])('%s is kept from a text that has lost the keyboard: %s', async (keys, isKept) => {
  await userEvent.click(editor);
  // Refused, because the click into the editor counts as typing; the call after the grant goes
  // through.
  other.focus();
  grantKeyboard();
  other.focus();
  const kept: boolean[] = [];
  // Added after the guard's own listener on the window, so it sees whether that one prevented the
  // key.
  const look = ({ key, defaultPrevented }: KeyboardEvent): void => {
    if (key !== 'Control') kept.push(defaultPrevented);
  };
  window.addEventListener('keydown', look);
  await userEvent.keyboard(keys);
  await userEvent.click(editor);
  await userEvent.keyboard(keys);
  window.removeEventListener('keydown', look);
  // First with the button focused, then with the editor focused, where no key is kept back.
  expect(kept).toEqual([isKept, false]);
});
