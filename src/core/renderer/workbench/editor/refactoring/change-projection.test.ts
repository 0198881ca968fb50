/*
 * Pins which part of an edit `changeExcerpt` picks out for display. Each row replaces a range of
 * the same five lines and names the expected line, counted from one, with the text that goes and
 * the text that comes.
 */
import { expect, test } from 'vitest';
import { changeExcerpt } from './change-projection.ts';

/**
 * All but the last two keep a carriage return, which must not count as a difference when the new
 * text has bare line feeds.
 */
const LINES = ['let tea = 1;\r', 'let jam = 2;\r', 'tea + jam;\r', '', 'case ZodIssueCode.invalid_type:'];
/**
 * Ends at the start of the empty fourth line, so it takes in three lines with their breaks.
 */
const WHOLE = { start: { line: 0, character: 0 }, end: { line: 3, character: 0 } };

test.each([
  ['a word', { start: { line: 0, character: 4 }, end: { line: 0, character: 7 } }, 'ten', 1, 'tea', 'ten'],
  [
    'a long name that loses a word',
    { start: { line: 4, character: 5 }, end: { line: 4, character: 17 } },
    'IssueCode',
    5,
    'Zod',
    '',
  ],
  [
    'a long name with another word',
    { start: { line: 4, character: 18 }, end: { line: 4, character: 30 } },
    'invalid_kind',
    5,
    'type',
    'kind',
  ],
  [
    'a long name that is another',
    { start: { line: 4, character: 18 }, end: { line: 4, character: 30 } },
    'inside',
    5,
    'invalid_type',
    'inside',
  ],
  ['a text that differs in a word', WHOLE, 'let tea = 1;\r\nlet jar = 2;\r\ntea + jam;\r\n', 2, 'm', 'r'],
  ['a text with a new line', WHOLE, 'let tea = 1;\nlet jam = 2;\nmilk;\ntea + jam;\n', 3, '', 'milk;⏎'],
  ['a text that differs in two lines', WHOLE, 'let tea = 1;\nlet jam = 3;\ntea * jam;\n', 2, '2;…', '3;⏎tea *'],
])('of %s the changed part is shown', (_name, range, newText, line, removed, inserted) => {
  // Prefix and suffix go unchecked.
  expect(changeExcerpt(LINES, { range, newText })).toMatchObject({ line, removed, inserted });
});
