/*
 * Feeds long or deeply nested texts to grammars from the catalogue, whose loaders have put the
 * bounds on them, and checks that reading pauses, stops or cuts. Where steps matter the parser is
 * driven by hand: advance gives null until the tree is done. The last test goes through an editor
 * state instead, because reading in parts applies only where the editor's own parse context is at
 * work.
 */
import { ensureSyntaxTree, syntaxTreeAvailable } from '@codemirror/language';
import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { loadEditorLanguages } from './catalogue.ts';

async function load(name: string) {
  const { languages } = await loadEditorLanguages();
  return await languages.find((language) => language.name === name)!.load();
}

/**
 * A fractional count is cut: a unit of 7 characters gives 28,571 copies, which are 199,997
 * characters.
 */
const repeated = (unit: string, length = 200_000): string => unit.repeat(length / unit.length);

test.each([
  ['a paragraph without an end', 'Markdown', repeated('2026-12-29 INFO *a_ b [c](\n')],
  ['a line without an end', 'Markdown', repeated('*a_ ')],
  ['indented lines below a word', 'Markdown', `a\n${repeated('\t\t<a *b\n')}`],
  ['a table', 'Markdown', `|a|b|\n|-|-|\n${repeated('|*a|b|\n')}`],
  ['quotations of nothing', 'Markdown', repeated(`${'>'.repeat(9)}\n`)],
  ['deep quotations', 'Markdown', repeated('> ')],
  ['a title without an end', 'Markdown', `[a]: b "${repeated('c d\n')}`],
  ['a line of words', 'C#', repeated('a.b ')],
  ['a line of brackets', 'CMake', repeated('[')],
])('%s is read in many steps', async (_, name, text) => {
  const { language } = await load(name);
  const reading = language.parser.startParse(text);
  // Counts the calls of advance, the first one included.
  let steps = 1;
  let tree = reading.advance();
  for (; !tree; steps++) tree = reading.advance();
  expect(tree.length).toBe(text.length);
  expect(steps).toBeGreaterThan(8);
});

test('of a Markdown text of megabytes the beginning is read, and all of it is there', async () => {
  const { language } = await load('Markdown');
  const text = repeated('*a*\n\n', 1_500_000);
  const reading = language.parser.startParse(text);
  let tree = reading.advance();
  while (!tree) tree = reading.advance();
  expect(tree.length).toBe(text.length);
  // Both positions lie just behind the first star of a five-character unit. The later one is past
  // the part that is read, so only the document covers it.
  expect([1, 1_400_001].map((position) => tree.resolve(position, 1).name)).toEqual(['Emphasis', 'Document']);
});

test('what is nested without an end, and a string without an end, are cut', async () => {
  const { language } = await load('JavaScript');
  const deep = language.parser.parse('-'.repeat(20_000));
  let depth = 0;
  let deepest = 0;
  deep.iterate({
    enter() {
      deepest = Math.max(deepest, ++depth);
    },
    leave() {
      depth--;
    },
  });
  expect([deep.length, deepest < 2_000]).toEqual([20_000, true]);
  // The tokenizer is shown line breaks inside the long literal, and they end the string.
  const long = language.parser.parse(`"${'a'.repeat(1_000_000)}"`);
  expect(long.resolve(150_000, 1).name).not.toBe('String');
});

test('a long text has its colours part by part', async () => {
  const support = await load('JavaScript');
  const state = EditorState.create({ doc: repeated('call(1, { b: c });\n', 3_000_000), extensions: [support] });
  while (!syntaxTreeAvailable(state, 200_000)) ensureSyntaxTree(state, state.doc.length, 10);
  // The reading was stopped after a part, although the whole length was asked for.
  expect(syntaxTreeAvailable(state, state.doc.length)).toBe(false);
});
