/*
 * Checks bracket colours, the pair around the cursor and indent guides at two levels. Where
 * drawing matters, `open` mounts an editor, and the tests poll its DOM, since the grammar, the
 * reading of brackets and the redraw after a pause all finish later. Where only the computation
 * matters, they call the index, the pair finders and the indent functions on a state directly.
 */
import { ensureSyntaxTree, forceParsing, indentUnit, language } from '@codemirror/language';
import { EditorState } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { expect, test } from 'vitest';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import { openTestEditor } from '../testing.ts';
import { BracketDepthIndex, scanBrackets } from './bracket-depth.ts';
import { scannedPair, treePair } from './enclosing-pair.ts';
import { activeIndentBlock, guideLevels } from './indent-levels.ts';
import { CHECKPOINT_LINES, PAIR_SCAN_LIMIT } from './limits.ts';

/**
 * Resolves only once a language is set, because brackets are not coloured before that.
 */
async function open(doc: string, fileName = 'a.js'): Promise<EditorView> {
  const settings = { ...DEFAULT_SETTINGS, tabSize: 2, guidesBracketPairs: true };
  const { view } = openTestEditor({ doc, fileName, settings });
  await expect.poll(() => view.state.facet(language), { timeout: 20_000 }).not.toBeNull();
  return view;
}

/**
 * Writes each marked bracket with its level, or with "!" when it has the class for an unexpected
 * closer.
 */
function brackets(view: EditorView): string {
  return [...view.contentDOM.querySelectorAll('[class*="cm-bracket-"]')]
    .map(({ className, textContent }) => textContent + (/level-(\d)/.exec(className)?.[1] ?? '!'))
    .join(' ');
}

// In "f([ )); {}" the first ")" finds the "(" beneath the open "[", so it gets level 1 and drops
// both. The second finds no opener and becomes ")!", after which "{" starts at level 1 again.
test.each([
  ['a.js', 'f(["("], /[(]/) // )', '(1 [2 ]2 )1'],
  ['a.js', 'f(`(${g("[")})`)', '(1 {2 (3 )3 }2 )1'],
  ['a.js', 'f([ )); {}', '(1 [2 )1 )! {1 }1'],
  ['a.json', '{"(": []}', '{1 [2 ]2 }1'],
  ['a.html', '<p>1) a</p><script>f()</script>', '(1 )1'],
  ['a.rb', 'f("(") # )', '(1 )1'],
  ['a.md', '1) a', ''],
])('the brackets of %s in %j', async (fileName, doc, expected) => {
  const view = await open(doc, fileName);
  await expect.poll(() => brackets(view), { timeout: 20_000 }).toBe(expected);
});

test('letters move the brackets behind them, and what they mean for these is seen after a pause', async () => {
  const view = await open('a /(b/ [1]');
  await expect.poll(() => brackets(view), { timeout: 20_000 }).toBe('(1 [2 ]2');
  view.dispatch({ changes: { from: 1, insert: 'bc' } });
  // Read without polling: the old marks must have moved with the text in the same update.
  expect(brackets(view)).toBe('(1 [2 ]2');
  // Without a dividend it is a regular expression.
  view.dispatch({ changes: { from: 0, to: 3 } });
  await expect.poll(() => brackets(view), { timeout: 20_000 }).toBe('[1 ]1');
});

test('thousands of brackets in a row are no thousands of elements', async () => {
  // On reaching `MAX_COLOURS_IN_LINE`, a line loses the marks it already had, so just the pair on
  // the second line stays coloured.
  const view = await open(`${'['.repeat(3000)}${']'.repeat(3000)};\n[]`);
  await expect.poll(() => brackets(view), { timeout: 20_000 }).toBe('[1 ]1');
  await expect
    .poll(() => view.contentDOM.querySelectorAll('.tok-punctuation').length, { timeout: 20_000 })
    .toBeLessThan(9);
});

test('the end of a long text is coloured by what its beginning opens', { timeout: 60_000 }, async () => {
  const view = await open(`{\n${'f([1], "(");\n'.repeat(5000)}g()`);
  // The editor's own parsing stops after three seconds by the clock, which a busy machine uses up.
  const parsedOn = (): string => (forceParsing(view, view.state.doc.length, 1000), brackets(view));
  // Only visible ranges are coloured, so the end has to be in sight.
  view.dispatch({ effects: EditorView.scrollIntoView(view.state.doc.length) });
  await expect.poll(() => parsedOn().slice(-17), { timeout: 25_000 }).toBe('[3 ]3 )2 (2 )2'.padStart(17, '(2 '));
  // A brace at the very start puts every later bracket one level deeper: the last call goes from 2
  // to 3.
  view.dispatch({ changes: { from: 0, insert: '{' } });
  await expect.poll(() => parsedOn().slice(-5), { timeout: 25_000 }).toBe('(3 )3');
});

test('after any edits the index knows what a reading from the start finds', () => {
  let seed = 7;
  // The fixed seed repeats the same edits in each run. The first step gives 7 * 48271 = 337897,
  // and `random(9)` then returns 1, which picks "[".
  const random = (below: number): number => (seed = (seed * 48_271) % 2_147_483_647) % below;
  const text = (length: number): string => Array.from({ length }, () => '([{)]}\n\n\n'[random(9)]).join('');
  let state = EditorState.create({ doc: text(CHECKPOINT_LINES * 20) });
  const index = new BracketDepthIndex();
  for (let step = 0; step < 200; step++) {
    const position = random(state.doc.length + 1);
    // Asking before each edit also fills checkpoints, which gives the following `invalidate`
    // something to drop.
    expect(index.stackAt(state, position)).toBe(scanBrackets(state, 0, position, ''));
    const from = random(state.doc.length);
    const to = Math.min(state.doc.length, from + random(9));
    const edit = state.update({ changes: { from, to, insert: text(random(9)) } });
    index.invalidate(edit);
    state = edit.state;
  }
  index.stackAt(state, state.doc.length);
  const { checkpoints } = index;
  // A checkpoint holds what is open at the start of its line, so an edit at the end of the text
  // leaves even the last one valid.
  index.invalidate(state.update({ changes: { from: state.doc.length, insert: '(' } }));
  expect(index.checkpoints).toBe(checkpoints);
});

test('the pair around the cursor is found by the grammar however far apart, by the text only nearby', async () => {
  const view = await open(`f(a[0], ")"${' '.repeat(PAIR_SCAN_LIMIT)})`);
  ensureSyntaxTree(view.state, view.state.doc.length, 20_000);
  // The empty transaction makes the state take up the tree that was just parsed.
  view.dispatch({});
  const { state } = view;
  const whole = { open: 1, close: state.doc.length - 1 };
  // From offset 2 the closer lies `PAIR_SCAN_LIMIT` + 9 away, beyond the scan; from offset 20 it
  // is within reach.
  expect([treePair(state, 2), treePair(state, whole.close), scannedPair(state, 2)]).toEqual([whole, whole, null]);
  expect([scannedPair(state, 4), scannedPair(state, 20)]).toEqual([{ open: 3, close: 5 }, whole]);
});

const nested = 'a {\n  b {\n\n\t\tc\n\n  }\n\n  d\n}\n\ne\nf';

test('blank lines take their guides from their neighbours, also from those outside the span', () => {
  const { doc } = EditorState.create({ doc: nested });
  expect(guideLevels(doc, 1, 12, 2, 2).join('')).toBe('012221110000');
  expect(guideLevels(doc, 3, 3, 2, 2)).toEqual([2]);
});

test.each([
  [1, { guide: 0, from: 2, to: 8 }],
  [2, { guide: 1, from: 3, to: 5 }],
  [3, { guide: 1, from: 3, to: 5 }],
  [6, { guide: 1, from: 3, to: 5 }],
  [8, { guide: 0, from: 2, to: 8 }],
  [9, { guide: 0, from: 2, to: 8 }],
  [11, null],
])('the block of a cursor in line %i', (line, expected) => {
  const state = EditorState.create({ doc: nested, extensions: [indentUnit.of('  '), EditorState.tabSize.of(2)] });
  const moved = state.update({ selection: { anchor: state.doc.line(line).from } }).state;
  expect(activeIndentBlock(moved)).toEqual(expected);
});

test('lines show their guides, and those of the block and the pair that hold the cursor', async () => {
  const view = await open('if (a) {\n  if (b) {\n    c;\n  }\n}');
  view.dispatch({ selection: { anchor: view.state.doc.line(3).to } });
  const guides = [...view.contentDOM.querySelectorAll<HTMLElement>('.cm-line')].map(({ style }) => [
    style.getPropertyValue('--indent-guides-position'),
    style.getPropertyValue('--indent-guides-image').includes('active'),
    style.getPropertyValue('--bracket-guide-position'),
  ]);
  const [none, one] = [
    ['', false, ''],
    ['0ch 0', false, ''],
  ];
  expect(guides).toEqual([none, one, ['0ch 0, 2ch 0', true, '2ch 0'], one, none]);
});
