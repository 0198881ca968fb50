/*
 * Opens test editors, folds through the commands and compares the text that remains visible.
 * Server ranges are pushed by hand in place of a language server's answer, while the region and
 * grammar cases rest on the text itself. Several cases edit the document before or after folding,
 * to check that ranges, folds and summaries follow the changes.
 */
import { foldedRanges, unfoldAll } from '@codemirror/language';
import { beforeAll, describe, expect, it, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { EditorHandle } from '../contract.ts';
import { diagnosticRanges, type DiagnosticSeverity } from '../base/text/diagnostic-ranges.ts';
import { openTestEditor } from '../testing.ts';
import { foldAll, foldKind, foldLevel } from './fold-commands.ts';
import { isRegionEnd, isRegionStart } from './region-markers.ts';
import { pushLspFoldRanges, resolveLspFoldRanges, type ServerFoldRange } from './server-ranges.ts';

beforeAll(() => setLanguage('en'));

/** The text as a person sees it, with "…" for what is folded. */
function shown({ view }: EditorHandle): string {
  let text = '';
  let end = 0;
  foldedRanges(view.state).between(0, view.state.doc.length, (from, to) => {
    // Folds come in order of their start, so one that starts before the last end lies within text
    // already replaced by "…".
    if (from < end) return;
    text += `${view.state.sliceDoc(end, from)}…`;
    end = to;
  });
  return text + view.state.sliceDoc(end);
}

function openWithRanges(doc: string, ranges: readonly ServerFoldRange[]) {
  const editor = openTestEditor({ doc });
  pushLspFoldRanges(editor.view, resolveLspFoldRanges(editor.view.state, ranges));
  return editor;
}

it('what a program adds in a folded block is folded, and what it adds around stays outside', () => {
  const editor = openWithRanges('a {\n  b\n}\nc', [{ startLine: 0, endLine: 1 }]);
  foldAll(editor.view);
  // The fold runs from the end of "a {" to the end of "b". The added 1 falls between these and is
  // hidden; the added 2 comes after the end and stays visible.
  editor.setDoc('0\na {\n  1\n  b\n  2\n}\nc', { undoable: false });
  expect(shown(editor)).toBe('0\na {…\n  2\n}\nc');
});

describe('ranges of a language server', () => {
  it('fold to the furthest end that lies in the text', () => {
    const editor = openWithRanges('a\nb\nc\nd', [
      { startLine: 0, endLine: 1 },
      { startLine: 0, endLine: 2, endCharacter: 90 },
      { startLine: 1, endLine: 9 },
    ]);
    foldAll(editor.view);
    expect(shown(editor)).toBe('a…\nd');
  });

  it('follow edits', () => {
    const editor = openWithRanges('a\nb\nc\nd\ne', [
      { startLine: 0, endLine: 1 },
      { startLine: 2, endLine: 3 },
    ]);
    const { view } = editor;
    // The first range starts as 1–3. The "!" stays before its start and the "?" after its end,
    // which makes it 2–4. The deletion then takes all lines of the second range, and no fold is
    // left of it.
    view.dispatch({ changes: { from: 1, insert: '!' } });
    view.dispatch({ changes: { from: 4, insert: '?' } });
    view.dispatch({ changes: { from: view.state.doc.line(3).from, to: view.state.doc.line(5).from } });
    foldAll(view);
    expect(shown(editor)).toBe('a!…?\ne');
  });

  it('fold by level, by kind, and never around the cursor', () => {
    const editor = openWithRanges('0\n1\n2\n3\n4\n5', [
      { startLine: 0, endLine: 4, kind: 'region' },
      { startLine: 1, endLine: 2, kind: 'imports' },
      { startLine: 3, endLine: 4 },
    ]);
    const { view } = editor;
    foldLevel(view, 2);
    expect(shown(editor)).toBe('0\n1…\n3…\n5');
    unfoldAll(view);
    foldKind(view, 'imports');
    expect(shown(editor)).toBe('0\n1…\n3\n4\n5');
    unfoldAll(view);
    // Position 6 is the start of the line "3", inside the region 1–9. That is the only range of
    // its kind and of depth 1, so neither command has anything to fold.
    view.dispatch({ selection: { anchor: 6 } });
    expect(foldKind(view, 'region')).toBe(false);
    expect(foldLevel(view, 1)).toBe(false);
  });
});

describe('regions', () => {
  it.each([
    ['//#region A', true, false],
    ['  # region A', true, false],
    ['#pragma region', true, false],
    ['<!-- #endregion -->', false, true],
    ['// <editor-fold desc="x">', true, false],
    ['#End Region', false, true],
    ['# Region of interest', false, false],
    ['const region = 1;', false, false],
  ])('%s', (line, starts, ends) => {
    // The last two rows contain the word without being markers, so neither function may accept
    // them.
    expect([isRegionStart(line), isRegionEnd(line)]).toEqual([starts, ends]);
  });

  it('fold to their own end, and stay true while their lines are edited', () => {
    const editor = openTestEditor({ doc: '//#region A\n1\n//#region B\n2\n//#endregion\n3\n//#endregion\n4' });
    const { view } = editor;
    foldKind(view, 'region');
    // Region A must skip the end marker of the nested B; stopping there would leave "3" visible.
    expect(shown(editor)).toBe('//#region A…\n4');
    unfoldAll(view);
    // Without its "//#" the first line is no longer a marker. B still folds to the first end
    // marker, and the last one stays as plain text.
    view.dispatch({ changes: { from: 0, to: 3 } });
    foldKind(view, 'region');
    expect(shown(editor)).toBe('region A\n1\n//#region B…\n3\n//#endregion\n4');
  });
});

it('folds what the grammar tells, and its comments', async () => {
  const editor = openTestEditor({
    fileName: 'a.ts',
    doc: '\n/* a\n b */\nfunction f() {\n  return {\n    a,\n  };\n}\n',
  });
  // Highlighting appears only once the grammar is in place, and the folds below need its syntax
  // tree.
  await vi.waitFor(() => expect(editor.view.contentDOM.querySelector('.tok-keyword')).not.toBeNull());
  expect(foldKind(editor.view, 'imports')).toBe(false);
  foldKind(editor.view, 'comment');
  expect(shown(editor)).toContain('/* a…\nfunction');
  // The function body has depth 1 and the returned object depth 2, so the object folds and the
  // body stays open.
  foldLevel(editor.view, 2);
  expect(shown(editor)).toContain('return {…}');
});

it('tells what a fold hides, and keeps that true', async () => {
  let severity: DiagnosticSeverity = 'warning';
  const editor = openTestEditor({
    doc: '//#region\n1\n2\n//#endregion\n',
    languageExtensions: [
      diagnosticRanges.compute(['doc'], () => ({ severity: () => severity, placeOf: () => undefined })),
    ],
  });
  foldAll(editor.view);
  const placeholder = editor.view.contentDOM.querySelector<HTMLElement>('.cm-fold-summary')!;
  expect(placeholder.textContent).toContain('3 lines');
  expect(placeholder.ariaLabel).toBe('3 lines. Has warnings');
  severity = 'hint';
  // Position 10 is the start of the line "1", within the fold, so the hidden lines grow from 3 to
  // 4.
  editor.view.dispatch({ changes: { from: 10, insert: '0\n' } });
  // The repaint waits for a measure phase. Checking the element found earlier also shows that it
  // was updated in place.
  await vi.waitFor(() => expect(placeholder.ariaLabel).toBe('4 lines'));
  placeholder.click();
  expect(shown(editor)).not.toContain('…');
});
