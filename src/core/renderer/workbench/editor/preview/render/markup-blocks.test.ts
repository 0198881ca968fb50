/*
 * Sends real Markdown through `renderMarkdownProgram` and cuts the joined markup with
 * `markupBlocks`, so the cutting is checked against what the parser writes rather than against
 * markup made up by hand.
 */
import { expect, it } from 'vitest';
import { LONGEST_RUN_UNITS } from '../limits.ts';
import { markupBlocks } from './markup-blocks.ts';
import { renderMarkdownProgram } from './render-program.ts';

const blocksOf = async (source: string) =>
  markupBlocks((await renderMarkdownProgram({ source, plain: false, claimed: [] })).join(''));

it('leaves a paragraph of many formulas in one piece', async () => {
  const [paragraph, ...others] = await blocksOf('so $\\frac{a}{b}$, '.repeat(30));
  expect(paragraph!.markup.length).toBeGreaterThan(LONGEST_RUN_UNITS);
  expect(paragraph!.runs).toBeUndefined();
  expect(others).toEqual([]);
});

it('gives the columns of a long table one width in all its runs', async () => {
  const [table] = await blocksOf(
    `| a | b |\n| --- | --- |\n${'| short | a text that needs more room |\n'.repeat(900)}`,
  );
  // A run without a `colgroup` gives undefined here, which would join the set below and fail the
  // comparison.
  const columns = table!.runs!.map((run) => /<colgroup>.*<\/colgroup>/.exec(run)?.[0]);
  expect(columns.length).toBeGreaterThan(5);
  // Equal strings fall together in the set, so one entry proves that all runs have the same
  // widths.
  expect(new Set(columns)).toEqual(
    new Set(['<colgroup><col style="width:18.18%"><col style="width:81.82%"></colgroup>']),
  );
});

it.each([
  ['a row of thousands of cells', `|${'a|'.repeat(9_000)}\n|${'-|'.repeat(9_000)}`],
  ['code within a list', `- a\n\n  \`\`\`\n${'  line\n'.repeat(20_000)}  \`\`\``],
  ['a paragraph without blanks', '**a**_b_'.repeat(20_000)],
])('never makes a run of %s too long to be laid in at once', async (_, source) => {
  const [block] = await blocksOf(source);
  // A run may pass `LONGEST_RUN_UNITS`, but must stay below twice that.
  expect(Math.max(...block!.runs!.map((run) => run.length))).toBeLessThan(2 * LONGEST_RUN_UNITS);
});
