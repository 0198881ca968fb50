/*
 * Pins down what the message formatter shows, from exact outputs for small messages. The tables
 * run `formatMessage` over placeholders, selectors, plural rules by locale and malformed syntax,
 * which must come back unchanged. The last two tests call the narrower functions directly: one
 * fills placeholders only, the other splits a message into selectors and the texts around them.
 */
import { describe, expect, test } from 'vitest';
import { formatMessage, messageSelectors, substituteMessageVars } from './message-format.ts';

/**
 * Each branch has its own wording, even an odd one, so the output alone tells which branch was
 * picked.
 */
const FILES = '{n, plural, =0 {none} one {# file} few {# fileses} many {# files} other {# of a file}}';

describe('a formatted message', () => {
  // These rows pass no locale, so the English plural rules apply. In the row with `007`, the
  // branch `=7` is found by the number, while `#` still shows the text as it was given. In the row
  // with three levels, the third selector stays as text, yet the placeholder inside it is filled.
  test.each([
    [
      'placeholders, with blanks in their braces',
      'Open {{ name }} at {{path.x}}',
      { name: 'a', 'path.x': 1 },
      'Open a at 1',
    ],
    ['a placeholder without a value', 'Open {{name}}', { constructor: 'x' }, 'Open {{name}}'],
    ['an exact number before its category', FILES, { n: 0 }, 'none'],
    ['a number given as text', FILES, { n: ' 0.0 ' }, 'none'],
    ['the value as written', '{n, plural, =7 {#!} other {x}}', { n: '007' }, '007!'],
    ['no grouping', '{n, plural, other {#}}', { n: 1000 }, '1000'],
    ['the other branch for an absent variable', '{n, plural, one {1} other {many}}', {}, 'many'],
    ['a selected branch', '{kind, select, a {A} other {?}}', { kind: 'a' }, 'A'],
    ['nothing without a branch', 'x{kind, select, a {A}}y', { kind: 'b' }, 'xy'],
    ['the hash of the plural around a select', '{n, plural, other {{k, select, a {#a}}}}', { n: 3, k: 'a' }, '3a'],
    ['the hash outside any plural', 'issue #{{n}}', { n: 3 }, 'issue #3'],
    [
      'two levels of selectors and no third',
      '{a, select, other {{b, select, other {{c, select, other {{{v}}}}}}}}',
      { v: 1 },
      '{c, select, other {1}}',
    ],
    [
      'a value with syntax in it',
      '{n, plural, other {#}} {{v}}',
      { n: '{{v}}', v: '{n, select, other {x}}' },
      '{{v}} {n, select, other {x}}',
    ],
    ['everything after unclosed braces', '{{ {n, plural, other {x}}', { n: 1 }, '{{ {n, plural, other {x}}'],
  ])('has %s', (_, message, variables, expected) => {
    expect(formatMessage(message, variables)).toBe(expected);
  });

  // Russian tells four categories apart: 1 is "one", 22 is "few", 11 is "many" and 1.5 is "other".
  // English has no "few", so 2 takes "other". The last locale is malformed and falls back to the
  // English rules.
  test.each([
    ['ru-RU', 1, '1 file'],
    ['ru-RU', 22, '22 fileses'],
    ['ru-RU', 11, '11 files'],
    ['ru-RU', 1.5, '1.5 of a file'],
    ['en-US', 2, '2 of a file'],
    ['no locale!', 1, '1 file'],
  ])('counts by the rules of %s: %d', (locale, n, expected) => {
    expect(formatMessage(FILES, { n }, locale)).toBe(expected);
  });

  // In order: no kind, an unknown kind, an exact number of ten digits where nine are allowed, a
  // label that begins with a digit, a comma between branches, a missing last brace, and nine
  // branches.
  test.each([
    '{n}',
    '{n, date, other {x}}',
    '{n, plural, =1234567890 {x}}',
    '{n, plural, 1st {x}}',
    '{n, plural, one {x}, other {y}}',
    '{n, plural, one {x} other {y}',
    `{n, plural, ${'abcdefghi'.replaceAll(/./g, '$& {x}')}}`,
  ])('shows malformed syntax as it stands: %s', (message) => {
    expect(formatMessage(message, { n: 1 })).toBe(message);
  });

  // The counterpart of the nine branches above: exactly eight still parse, and the last of them
  // can be chosen.
  test('takes eight branches', () => {
    expect(formatMessage(`{n, select, ${'abcdefgh'.replaceAll(/./g, '$& {$&}')}}`, { n: 'h' })).toBe('h');
  });
});

test('substitution alone fills placeholders and leaves selectors', () => {
  expect(substituteMessageVars('{n, select, other {{{n}}}}', { n: 1 })).toBe('{n, select, other {1}}');
});

// The label `one` comes twice. The later text `c` wins but keeps the first one's place, so it
// precedes the text of `other`. The nested selector is returned as plain text.
test('a message splits into its selectors and the texts around them', () => {
  expect(messageSelectors('{{a}} {x')).toEqual({ texts: ['{{a}} {x'], selectors: [] });
  expect(messageSelectors('{n, plural, one {a} other {{m, select, other {b}}} one {c}}')).toEqual({
    texts: ['', ''],
    selectors: [{ name: 'n', kind: 'plural', branches: ['c', '{m, select, other {b}}'] }],
  });
});
