import { expect, it } from 'vitest';
import { replacementEdits, type ReplacementRules } from './replacement-edits.ts';

const rules = (query: string, replacement: string, more: Partial<ReplacementRules> = {}): ReplacementRules => ({
  query,
  replacement,
  caseSensitive: false,
  wholeWord: false,
  regex: false,
  ...more,
});

const sketch = (text: string, using: ReplacementRules) =>
  replacementEdits(text, using).map(
    ({ range: { start, end }, newText }) => `${start.line}:${start.character}-${end.line}:${end.character} ${newText}`,
  );

it.each([
  ['a literal text, signs and all', 'f(x)\nF(x) f(x)', rules('f(x)', '$1'), ['0:0-0:4 $1', '1:0-1:4 $1', '1:5-1:9 $1']],
  ['captures', 'ab\ncd', rules('(\\w)(\\w)', '$2$1', { regex: true }), ['0:0-0:2 ba', '1:0-1:2 dc']],
  ['a match over lines', 'a\nb\nc', rules('a\\nb', 'x', { regex: true }), ['0:0-1:1 x']],
  ['only what changes', 'One one', rules('one', 'one'), ['0:0-0:3 one']],
  ['whole words', 'cat concat', rules('cat', 'dog', { wholeWord: true }), ['0:0-0:3 dog']],
])('replaces %s', (_name, text, using, edits) => {
  expect(sketch(text, using)).toEqual(edits);
});
