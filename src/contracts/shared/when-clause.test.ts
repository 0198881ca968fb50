/*
 * Checks the parser by printing its tree in prefix form, and the evaluator by running parsed
 * clauses against fixed key values. A null tree means that the source was refused.
 */
import { expect, test } from 'vitest';
import { evaluateWhenClause, MAX_WHEN_CLAUSE_CHARS, parseWhenClause, type WhenClause } from './when-clause.ts';

function written(clause: WhenClause | null): string | null {
  if (!clause) return null;
  if (clause.kind === 'key') return clause.key;
  if (clause.kind === 'not') return `not(${written(clause.operand)})`;
  return `${clause.kind}(${clause.operands.map(written).join(' ')})`;
}

// `&&` binds tighter than `||`, and chains nest to the left. The 500 `!` stay within the character
// limit but exceed the 128 tokens.
test.each([
  ['a && b || c', 'or(and(a b) c)'],
  ['a || b && c', 'or(a and(b c))'],
  ['a||b||c', 'or(or(a b) c)'],
  ['!a && b', 'and(not(a) b)'],
  ['!!a', 'not(not(a))'],
  ['\t!( a || editor-focus ) ', 'not(or(a editor-focus))'],
  ['', null],
  ['  ', null],
  ['a & b', null],
  ['a b', null],
  ['(a', null],
  ['a)', null],
  ['()', null],
  ['a &&', null],
  ['a\nb', null],
  ['A', null],
  ['a'.repeat(MAX_WHEN_CLAUSE_CHARS + 1), null],
  ['!'.repeat(500) + 'a', null],
  [7, null],
])('%j is %s', (source, tree) => {
  expect(written(parseWhenClause(source))).toBe(tree);
});

test.each([
  ['yes && !unknown', true],
  ['text || no', false],
  ['no || yes', true],
])('%s holds: %s', (source, holds) => {
  // The string 'true' does not count as true, and `unknown` reads as undefined.
  const values: Record<string, unknown> = { yes: true, no: false, text: 'true' };
  const clause = parseWhenClause(source);
  expect(clause && evaluateWhenClause(clause, (key) => values[key])).toBe(holds);
});
