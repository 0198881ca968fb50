/*
 * Tests what servers draw and change in an editor, from token data up to whole editors. The
 * smaller tests call functions directly with made-up data. The others open an editor through
 * `openTestCode`, put functions into `host.answers` to play the server, and let time pass with
 * `rest` or `clock.advance`. Promises that a test holds back show what happens when answers come
 * late or in another order.
 */
import { undo } from '@codemirror/commands';
import { LanguageDescription } from '@codemirror/language';
import { languages } from '@codemirror/language-data';
import { EditorState, Text } from '@codemirror/state';
import { expect, test } from 'vitest';
import { LSP_REQUEST_CANCELLED, type LspAnswer } from '#contracts/shared/lsp/records.ts';
import { finishSteps } from '#core/shared/lifecycle/steps.ts';
import { answered, openTestCode, range } from '../../code/testing.ts';
import type { EditorHandle } from '../../contract.ts';
import { lspFoldRangesField } from '../../folding/server-ranges.ts';
import { type } from '../../testing.ts';
import { commentLinks } from './comment-links.ts';
import { applyColorPresentation } from './document-colors.ts';
import { resolveRelativeToFile } from './link-targets.ts';
import { applySemanticTokenEditSteps, prepareAnswer } from './semantic-tokens.ts';

const FILE = '/w/a.ts';
/**
 * Tokens name their type by index, so 1 means `unheard`, which the editor does not draw. Modifiers
 * are bits, so 1 means `readonly`.
 */
const legend = { tokenTypes: ['class', 'unheard'], tokenModifiers: ['readonly'] };

function shown({ view }: EditorHandle, selector: string): string[] {
  return [...view.dom.querySelectorAll(selector)].map(({ textContent }) => textContent);
}

// Five numbers make a token: lines down, characters on, length, type and modifiers. In the third
// case the unknown token sits at 2 and draws nothing, but the next counts 2 on from it and covers
// 4 to 7. In the fourth, a length of 9 from 4 is cut at the line's end, 7, and a token five lines
// further down has no line. Damage ends the reading, so the good group after it is not drawn
// either.
test.each([
  ['an incomplete group', [0, 0, 3, 0, 0, 0, 4, 3, 0], ['0-3']],
  ['damage', [0, 0, 3, 0, 0, 0, -1, 3, 0, 0, 0, 4, 3, 0, 0], ['0-3']],
  ['an unknown type, which still moves on', [0, 2, 1, 1, 0, 0, 2, 3, 0, 0], ['4-7']],
  ['the end of the line and of the text', [0, 4, 9, 0, 0, 5, 0, 1, 0, 0], ['4-7']],
  ['one start for two', [0, 0, 3, 0, 0, 0, 0, 2, 0, 0], ['0-2']],
])('semantic tokens with %s', (_case, data, expected) => {
  const key = { documentRevision: 1, serverGeneration: 1 };
  const prepared = finishSteps(prepareAnswer(Text.of(['one two', 'x']), { data, legend }, undefined, key));
  const spans: string[] = [];
  // The text is 7 characters, a line break and 1 more, so 9 is its end.
  prepared?.presentation.decorations.between(0, 9, (from, to) => void spans.push(`${from}-${to}`));
  expect(spans).toEqual(expected);
});

test('a delta gives what splicing from the end gives, and nothing where a splice would not fit', () => {
  let seed = 7;
  // A fixed seed makes every run try the same 500 cases.
  const below = (limit: number): number => (seed = (seed * 48_271) % 0x7fff_ffff) % limit;
  for (let round = 0; round < 500; round++) {
    const previous = Array.from({ length: 12 }, (_, index) => index);
    // A start can be 0 to 12, where 12 is the end of the list; 0 to 3 numbers are deleted and up
    // to two put in.
    const edits = Array.from({ length: below(5) }, () => ({
      start: below(13),
      deleteCount: below(4),
      data: [90, 91].slice(below(3)),
    }));
    // The model splices from the highest start down, so the positions of the edits still to come
    // stay valid.
    const model = [...previous];
    // `splice` returns an array, which counts as true even when empty, so `every` stops only at an
    // edit that does not fit. Deleting 1 at 12 from a list of 12 is such a case, and the whole
    // answer must then be null.
    const fits = edits
      .toSorted((first, second) => second.start - first.start)
      .every(
        ({ start, deleteCount, data }) =>
          start + deleteCount <= model.length && model.splice(start, deleteCount, ...data),
      );
    expect(finishSteps(applySemanticTokenEditSteps(previous, edits))).toEqual(fits ? model : null);
  }
});

test('after an edit tokens come as a delta; a restart clears them and asks for all', async () => {
  // Kept in a variable because the test changes it in place further down.
  const settings = { semanticHighlighting: true };
  const { hub, host, open, rest } = await openTestCode({ settings });
  host.answers['textDocument/semanticTokens/full'] = () => answered({ data: [0, 0, 3, 0, 1], resultId: 'a', legend });
  // Answers only to the result `a`. Its edit adds a second group at index 5, right after the first
  // token, which marks `Two` four characters on.
  host.answers['textDocument/semanticTokens/full/delta'] = ({ extra }) =>
    answered(
      extra?.['previousResultId'] === 'a' && {
        edits: [{ start: 5, deleteCount: 0, data: [0, 4, 3, 0, 0] }],
        resultId: 'b',
        legend,
      },
    );
  const editor = open(FILE, 'One ');
  await rest();
  await expect.poll(() => shown(editor, '.cm-semantic-class.cm-semantic-mod-readonly')).toEqual(['One']);
  type(editor, 'Two');
  await rest();
  // The full answer never contains `Two`, so seeing it proves that the delta was applied.
  await expect.poll(() => shown(editor, '.cm-semantic-class')).toEqual(['One', 'Two']);
  hub.restart();
  // The text still holds both words, but the full answer knows only the first. `Two` must
  // therefore vanish, which shows that no earlier result was built upon.
  await expect.poll(() => rest().then(() => shown(editor, '.cm-semantic-class'))).toEqual(['One']);
  settings.semanticHighlighting = false;
  // The new value reaches the editor with this call; the tokens must then go without any edit.
  editor.applySettings(hub.context.settings(), { type: 'dark' });
  await rest();
  expect(shown(editor, '.cm-semantic-class')).toEqual([]);
});

test('an editor whose file gets another name is drawn for that one', async () => {
  const { host, open, move, rest } = await openTestCode();
  // Puts tokens, hints and colour swatches into one value, so that a single poll waits until all
  // three agree.
  const all = (editor: EditorHandle) => [
    shown(editor, '.cm-semantic-class'),
    shown(editor, '.cm-inlay-hint'),
    shown(editor, '.cm-lsp-color-swatch').length,
  ];
  host.answers['textDocument/semanticTokens/full'] = () => answered({ data: [0, 0, 3, 0, 0], legend });
  // The label is the path in the request, so the hint shows under which name the server was asked.
  host.answers['textDocument/inlayHint'] = ({ document }) =>
    answered([{ position: { line: 0, character: 3 }, label: document.filePath }]);
  host.answers['textDocument/documentColor'] = () =>
    answered([{ range: range(0, 0, 3), color: { red: 1, green: 0, blue: 0, alpha: 1 } }]);
  const editor = open(FILE, 'Red');
  await expect.poll(() => rest().then(() => all(editor))).toEqual([['Red'], [FILE], 1]);
  move(editor, '/w/b.ts');
  await expect.poll(() => rest().then(() => all(editor))).toEqual([['Red'], ['/w/b.ts'], 1]);
  // Under this name nothing may remain, although the answers above would still give something.
  move(editor, '/w/b.txt');
  await expect.poll(() => rest().then(() => all(editor))).toEqual([[], [], 0]);
});

test('a cancelled request clears nothing, a failed one does, and a late one never shows', async () => {
  const { host, open, rest } = await openTestCode();
  // Character 99 lies far beyond the end of the line, and the hint must be shown all the same.
  const hint = (label: unknown, kind?: number) => ({ position: { line: 0, character: 99 }, label, kind });
  let failure: LspAnswer | Promise<LspAnswer> | undefined;
  // While `failure` is undefined the good answer is given. Label parts are joined to `ab`, a blank
  // label is left out, and `p` is expected first although it is answered second.
  host.answers['textDocument/inlayHint'] = () =>
    failure ?? answered([hint([{ value: 'a' }, { value: 'b' }]), hint('p', 2), hint(' ')]);
  host.answers['textDocument/documentColor'] = () =>
    failure ?? answered([{ range: range(0, 0, 3), color: { red: 1, green: 0, blue: 0, alpha: 1 } }]);
  host.answers['textDocument/foldingRange'] = () => failure ?? answered([{ startLine: 0, endLine: 1 }]);
  const editor = open(FILE, 'red\nx');
  const all = () => [
    shown(editor, '.cm-inlay-hint'),
    shown(editor, '.cm-lsp-color-swatch').length,
    editor.view.state.field(lspFoldRangesField)?.length,
  ];
  // Typing a space makes the editor ask again, this time with the given answer in force.
  const edit = async (answer: typeof failure): Promise<void> => {
    failure = answer;
    type(editor, ' ');
    await rest();
    await rest();
  };
  await edit(undefined);
  expect(all()).toEqual([['p', 'ab'], 1, 1]);
  // A cancelled request says nothing about the text, so hints, swatch and folds all stay.
  await edit({ ok: false, error: 'replaced', code: LSP_REQUEST_CANCELLED });
  expect(all()).toEqual([['p', 'ab'], 1, 1]);
  const late = Promise.withResolvers<LspAnswer>();
  // This request is still open when the next one fails. Its answer arrives last, and its hint must
  // not appear in the emptied editor.
  await edit(late.promise);
  await edit({ ok: false, error: 'broken' });
  late.resolve(answered([hint('late')]));
  await rest();
  // The folds become undefined, not an empty list.
  expect(all()).toEqual([[], 0, undefined]);
});

test('a colour’s edits apply all or not at all', async () => {
  const editor = (await openTestCode()).open(FILE, 'red');
  // This edit covers character 1 to 2, inside the colour's own span of 0 to 3. The two cannot both
  // apply, so not even the label is written.
  const additionalTextEdits = [{ range: range(0, 1, 2), newText: 'x' }];
  expect(applyColorPresentation(editor.view, { from: 0, to: 3 }, { label: 'blue', additionalTextEdits })).toBe(false);
  expect(editor.getDoc()).toBe('red');
});

test('the formats of a colour stay under the pointer while another one is picked', async () => {
  const { host, open, rest } = await openTestCode();
  const color = { red: 1, green: 0, blue: 0, alpha: 1 };
  host.answers['textDocument/documentColor'] = () => answered([{ range: range(0, 0, 3), color }]);
  // The label carries the opacity, so it tells for which colour the format was made.
  host.answers['textDocument/colorPresentation'] = ({ extra }) =>
    answered([{ label: `rgb ${(extra as { color: typeof color }).color.alpha}` }]);
  const editor = open(FILE, 'red');
  await rest();
  const find = <Kind extends HTMLElement>(selector: string) => editor.view.dom.querySelector<Kind>(selector);
  find('.cm-lsp-color-swatch')!.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
  const format = () => find('.cm-lsp-color-format');
  await expect.poll(() => format()?.textContent).toBe('rgb 1');
  // Held across the change of colour, to compare the element itself and not just its text.
  const pressed = format()!;
  const opacity = find<HTMLInputElement>('input[type=range]')!;
  opacity.value = '0.5';
  // Setting `value` from a script fires no event, so the test sends it.
  opacity.dispatchEvent(new Event('input'));
  await expect.poll(() => format()?.textContent).toBe('rgb 0.5');
  expect(format()).toBe(pressed);
  // The button was made for the first colour, but the press must write the format of the second.
  pressed.click();
  expect(editor.getDoc()).toBe('rgb 0.5');
});

test('comments have links, code has none', async () => {
  const javascript = await LanguageDescription.matchLanguageName(languages, 'javascript')!.load();
  // One bracket belongs to its address and stays, while the full stop after it goes. `x./far.ts`
  // follows a letter, and the last address stands in a string, so neither becomes a link.
  const doc = "// See https://a.org/b_(c). (./near.ts#L2), not x./far.ts\nconst a = 'https://b.org';";
  const state = EditorState.create({ doc, extensions: javascript });
  expect(commentLinks(state, [{ from: 0, to: doc.length }]).map(({ target }) => target)).toEqual([
    'https://a.org/b_(c)',
    './near.ts#L2',
  ]);
  // From `C:\a\b`, two steps up reach the drive's root and three would leave it. A bare `n` is not
  // a relative path here.
  expect(['../../n', '../../../n', 'n'].map((path) => resolveRelativeToFile(path, 'C:\\a\\b\\f.ts'))).toEqual([
    'C:\\n',
    null,
    null,
  ]);
});

test('linked names change together and are undone together, until one is no name', async () => {
  const { host, open, rest } = await openTestCode({ settings: { linkedEditing: true } });
  // The ranges are the `a` in the opening tag, 1 to 2, and the one in the closing tag, 5 to 6.
  host.answers['textDocument/linkedEditingRange'] = () => answered({ ranges: [range(0, 1, 2), range(0, 5, 6)] });
  const editor = open(FILE, '<a></a>');
  editor.view.dispatch({ selection: { anchor: 2 } });
  await rest();
  type(editor, 'b');
  expect(editor.getDoc()).toBe('<ab></ab>');
  // One undo must take back both names.
  undo(editor.view);
  expect(editor.getDoc()).toBe('<a></a>');
  // `c` is still part of a name and is repeated. The space ends the link, so the rest stays where
  // it was typed.
  type(editor, 'c d');
  expect(editor.getDoc()).toBe('<ac d></ac>');
});

test('what is typed before the linked names are known is repeated once they are; an older answer unlinks nothing', async () => {
  const { host, open, rest, clock } = await openTestCode({ settings: { linkedEditing: true } });
  // Each request leaves its promise here in the order of asking, so the test decides when and in
  // which order they are answered.
  const answers: PromiseWithResolvers<LspAnswer>[] = [];
  host.answers['textDocument/linkedEditingRange'] = () => {
    answers.push(Promise.withResolvers());
    return answers.at(-1)!.promise;
  };
  const linked = answered({ ranges: [range(0, 1, 2), range(0, 5, 6)] });
  const editor = open(FILE, '<a></a>');
  editor.view.dispatch({ selection: { anchor: 0 } });
  await clock.advance(1000);
  // `splice(0)` also empties the list, so `answers[0]` below is the request for the new cursor
  // position.
  const outdated = answers.splice(0);
  expect(outdated).not.toEqual([]);
  editor.view.dispatch({ selection: { anchor: 2 } });
  await clock.advance(1000);
  type(editor, 'bc');
  await clock.advance(1000);
  // The closing tag is unchanged while the answer is open, and exactly one request waits.
  expect([editor.getDoc(), answers.length]).toEqual(['<abc></a>', 1]);
  answers[0]!.resolve(linked);
  // These belong to the earlier cursor position. Their null comes after the good answer and must
  // not end the link.
  for (const { resolve } of outdated) resolve(answered(null));
  await Promise.resolve();
  await clock.advance(50);
  expect(editor.getDoc()).toBe('<abc></abc>');
  type(editor, 'd');
  expect(editor.getDoc()).toBe('<abcd></abcd>');
  // A single undo takes back everything typed, both before and after the link was known, together
  // with its repetition.
  undo(editor.view);
  expect(editor.getDoc()).toBe('<a></a>');
  host.answers['textDocument/linkedEditingRange'] = () => answered(null);
  for (const { resolve } of answers) resolve(answered(null));
  await rest();
});

test('what is typed before anybody asked for linked names is repeated too, also when the servers were replaced', async () => {
  const { hub, host, open, rest, clock } = await openTestCode({ settings: { linkedEditing: true } });
  // Records the text the server held at each request.
  const asked: (string | undefined)[] = [];
  // While this is empty requests are answered at once; a promise put into it holds them back.
  const starts: PromiseWithResolvers<void>[] = [];
  host.answers['textDocument/linkedEditingRange'] = async () => {
    const text = host.texts.get(FILE);
    asked.push(text);
    await starts[0]?.promise;
    // Names come only for the text before the typing, so a link proves that the server was asked
    // before it received the new text.
    return answered(text === '<a></a>' ? { ranges: [range(0, 1, 2), range(0, 5, 6)] } : null);
  };
  const editor = open(FILE, '<a></a>');
  await rest();
  editor.view.dispatch({ selection: { anchor: 2 } });
  // No time passes between moving the cursor and typing, so no request can have gone out yet.
  type(editor, 'bc');
  await rest();
  expect(editor.getDoc()).toBe('<abc></abc>');
  expect(host.texts.get(FILE)).toBe('<abc></abc>');

  // Replaces all 11 characters and puts the cursor at the end, outside both names, to start the
  // second half afresh.
  editor.view.dispatch({ changes: { from: 0, to: 11, insert: '<a></a>' }, selection: { anchor: 7 } });
  await rest();
  starts.push(Promise.withResolvers());
  editor.view.dispatch({ selection: { anchor: 2 } });
  type(editor, 'd');
  await clock.advance(50);
  // Emptied so that the first entry is the first request after the restart.
  asked.length = 0;
  hub.restart();
  starts[0]?.resolve();
  await rest();
  await rest();
  // The new servers must also be asked about the text as it was before `d`, or they would give no
  // names.
  expect(asked[0]).toBe('<a></a>');
  expect(editor.getDoc()).toBe('<ad></ad>');
});

test('punctuation is formatted as it is typed, unless the person has typed on', async () => {
  const { host, open, rest } = await openTestCode({ settings: { formatOnType: true } });
  // The answer always deletes the first character of the line, so each applied answer costs one
  // leading space.
  host.answers['textDocument/onTypeFormatting'] = () => answered([{ range: range(0, 0, 1), newText: '' }]);
  const editor = open(FILE, '  a');
  type(editor, 'b;');
  await rest();
  expect(editor.getDoc()).toBe(' ab;');
  // `b` was typed too but caused no request.
  expect(host.requests.flatMap(({ extra }) => extra?.['ch'] ?? [])).toEqual([';']);
  // The `c` comes after the semicolon, so the answer is out of date and the remaining space stays.
  type(editor, ';c');
  await rest();
  expect(editor.getDoc()).toBe(' ab;;c');
});

test('a save waits for its formatter only so long, and what comes later is not applied', async () => {
  const { hub, host, clock, notices, open } = await openTestCode({ settings: { formatOnSave: true } });
  const edits = answered([{ range: range(0, 0, 1), newText: '' }]);
  host.answers['textDocument/formatting'] = () => edits;
  const editor = open(FILE, '  a');
  // The deleted character lies outside this selection, so the formatting is not limited to what is
  // selected.
  editor.view.dispatch({ selection: { anchor: 2, head: 3 } });
  await hub.prepareSave(editor.tabId);
  expect(editor.getDoc()).toBe(' a');
  const late = Promise.withResolvers<LspAnswer>();
  host.answers['textDocument/formatting'] = () => late.promise;
  // Both must run together: the formatter does not answer, so the save is released only as the
  // clock moves on.
  await Promise.all([hub.prepareSave(editor.tabId), clock.advance(2000)]);
  late.resolve(edits);
  await clock.advance(1000);
  // The late edit would have taken the last space. It is dropped, and no notice appears.
  expect([editor.getDoc(), notices]).toEqual([' a', []]);
});
