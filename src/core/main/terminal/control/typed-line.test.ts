import { expect, it } from 'vitest';
import { TypedLine } from './typed-line.ts';

const UP = '\u001B[A';

it.each([
  ['ls\r', 'ls'],
  ['lx\u007Fs\r', 'ls'],
  [' export A=b\r', ' export A=b'],
  ['\u001B[200~make all\u001B[201~\r', 'make all'],
  [`${UP}\r`, 'newest'],
  [`${UP}${UP}\u001BOB\r`, 'newest', ''],
  ['new\t\r', 'newest', ''],
  ['!!\r', 'newest', ''],
  [' ne\t\r', ''],
  ['est\u0001new\r', ''],
  ['ls\u0003', ''],
  ['wrong\u0015right\rlater', 'right'],
])('knows the line of %j: %s', (keys, line, whenOthersAreLeftOut = line) => {
  const typed = new TypedLine();
  typed.promptReady();
  for (const key of keys.match(/\u001B\[\d*.|\u001BO.|[^]/g) ?? []) typed.type(key);
  expect([typed.entered('newest', false), typed.entered('newest', true)]).toEqual([line, whenOthersAreLeftOut]);
});

it('knows nothing of a line that was begun before the prompt', () => {
  const typed = new TypedLine();
  typed.type('q');
  typed.promptReady();
  typed.type('ls\r');
  expect(typed.entered('newest', false)).toBe('');
  typed.promptReady();
  typed.type('ls\r');
  expect(typed.entered('newest', false)).toBe('ls');
});
