/*
 * Checks what the save rules make of a text, and which line ending is detected in one.
 */
import { expect, it } from 'vitest';
import { detectEol } from './line-endings.ts';
import { applySaveRules } from './save-rules.ts';

// A lone carriage return ends no line, so the blank before it is not trimmed.
it.each([
  ['both rules, to CRLF', 'a \r\nb\t', true, true, 'crlf', 'a\r\nb\r\n'],
  ['no rule, to LF', 'a \r\nb\t', false, false, 'lf', 'a \nb\t'],
  ['blank lines', ' \n\t\n', true, true, 'lf', '\n\n'],
  ['a stray carriage return', 'a \rb\n', true, true, 'lf', 'a \rb\n'],
  ['an empty text', '', true, true, 'crlf', ''],
] as const)('%s', (_name, text, trimTrailingWhitespace, insertFinalNewline, eol, saved) => {
  const rules = { trimTrailingWhitespace, insertFinalNewline, eol };
  expect(applySaveRules(text, rules)).toBe(saved);
  expect(applySaveRules(saved, rules)).toBe(saved);
});

it('takes the commoner line ending for a text’s own', () => {
  // One break of each kind is a tie, and a tie gives "lf".
  expect(['', 'a\n', 'a\r\n', 'a\r\nb\r\nc\n', 'a\r\nb\n', 'a\rb'].map(detectEol)).toEqual([
    'lf',
    'lf',
    'crlf',
    'crlf',
    'lf',
    'lf',
  ]);
});
