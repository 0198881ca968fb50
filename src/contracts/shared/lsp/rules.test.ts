/*
 * Runs the shared checks on sample values from both directions: answers and progress that are cut
 * down to a known form, and request arguments that are accepted or refused. The fixtures at the
 * top are shared, and many cases spread one of them and override just the member under test. The
 * bounding functions return what may be kept, or null when nothing can be. The argument checks
 * return null when they accept, so null means the opposite there.
 */
import { describe, expect, test } from 'vitest';
import { lspChannels, lspDocumentEdit, lspRequestParams, packageChannels } from '../channels/lsp.ts';
import { chain, hierarchyItem, normalizeCodeLens, normalizeSelectionRanges } from './items.ts';
import { MAX_CODE_LENS_PAYLOAD_CHARS, MAX_LINK_TOOLTIP_CHARS } from './limits.ts';
import { boundPresentationResult } from './presentation.ts';

/**
 * Nothing orders the two ends, so `range(1, 0)` gives a reversed range for the cases that need
 * one.
 */
const range = (from: number, to: number) => ({ start: { line: 0, character: from }, end: { line: 0, character: to } });
const color = { red: 1, green: 0, blue: 0, alpha: 1 };
const edit = { range: range(0, 0), newText: '' };
const edits = (length: number) => Array.from({ length }, () => edit);
const item = { name: 'A', kind: 5, uri: 'file:///a', range: range(0, 2), selectionRange: range(0, 1) };
const document = { filePath: '/a', languageId: 'x', text: '', workspaceFolders: [] };

// A bad element mostly costs only itself: of three presentations with 0, 16 and 17 edits, the
// first loses its empty list, the second stays whole and the third goes. Linked ranges stand or
// fall together: 2–4 and 0–2 only touch and pass, while 2–4 with 0–3 makes the whole answer null,
// as does a single range.
test.each<[string, unknown, unknown]>([
  [
    'documentColor',
    [
      { range: range(1, 1), color, more: 1 },
      { range: range(1, 0), color },
    ],
    [{ range: range(1, 1), color }],
  ],
  ['documentColor', [{ range: range(0, 1), color: { ...color, red: 255 } }], []],
  ['documentColor', undefined, null],
  [
    'colorPresentation',
    [0, 16, 17].map((length) => ({ label: `${length}`, additionalTextEdits: edits(length) })),
    [{ label: '0' }, { label: '16', additionalTextEdits: edits(16) }],
  ],
  [
    'colorPresentation',
    [{ label: ' ' }, { label: 'a', textEdit: {} }, { label: 'b', additionalTextEdits: [edit, 1] }],
    [],
  ],
  [
    'documentLink',
    [{ range: range(0, 1) }, { range: range(0, 1), target: 't', tooltip: 'x'.repeat(MAX_LINK_TOOLTIP_CHARS + 1) }],
    [{ range: range(0, 1), target: 't' }],
  ],
  [
    'foldingRange',
    [
      { startLine: 1, endLine: 1 },
      { startLine: 1, endLine: 2, kind: 'other', endCharacter: -1 },
    ],
    [{ startLine: 1, endLine: 2 }],
  ],
  ['linkedEditingRange', { ranges: [range(2, 4), range(0, 2)] }, { ranges: [range(2, 4), range(0, 2)] }],
  ['linkedEditingRange', { ranges: [range(2, 4), range(0, 3)] }, null],
  ['linkedEditingRange', { ranges: [range(0, 1)] }, null],
  ['hover', 'as it came', 'as it came'],
])('the answer to %s is bounded (%#)', (method, answer, bounded) => {
  expect(boundPresentationResult(`textDocument/${method}`, answer)).toStrictEqual(bounded);
});

test('a lens needs a sound command, if any, and a payload of limited size', () => {
  const lens = (command: unknown, data?: unknown) => normalizeCodeLens({ range: range(0, 0), command, data });
  // One half fits with room to spare, while a half in the arguments and another in `data` leave no
  // room for anything around them.
  const half = 'x'.repeat(MAX_CODE_LENS_PAYLOAD_CHARS / 2);
  // The strict comparison also proves that a null command leaves no `command` key behind, not even
  // an undefined one.
  expect(lens(null, half)).toStrictEqual({ range: range(0, 0), data: half });
  expect(lens({ title: '', command: 'a\nb' })).toBeNull();
  expect(lens({ title: '', command: '', arguments: [half] }, half)).toBeNull();
});

test('a selection chain ends where a parent does not contain it, and passes a second time unchanged', () => {
  // The outermost range, 2–9, starts after the 1 at which its child 1–4 starts, so it doesn't
  // contain it and the chain stops at two ranges.
  const nested = { range: range(2, 3), parent: { range: range(1, 4), parent: { range: range(2, 9) } } };
  const ranges = chain(nested);
  expect(ranges).toEqual([range(2, 3), range(1, 4)]);
  // The second argument is the number of chains expected. Both the nested form and the flat list
  // made from it are taken, and one chain where two are due gives null.
  expect(normalizeSelectionRanges([nested, ranges], 2)).toEqual([ranges, ranges]);
  expect(normalizeSelectionRanges([nested], 2)).toBeNull();
});

test('a hierarchy item has a name and a known kind', () => {
  expect(hierarchyItem({ ...item, tags: ['1', 1], detail: '' })).toStrictEqual({ ...item, tags: [1] });
  // Kinds run from 1 to 26 in the protocol, so 0 and 27 are the nearest values outside. Each
  // override spoils one member of an otherwise good item.
  expect([{ kind: 0 }, { kind: 27 }, { name: '' }].map((bad) => hierarchyItem({ ...item, ...bad }))).toEqual([
    null,
    null,
    null,
  ]);
});

describe('arguments', () => {
  const position = range(0, 0).start;
  const rename = { oldPath: '/a', newPath: '/b' };

  // Each row holds a method, members that pass and members that fail. The pairs differ as little
  // as possible: subtypes take `item` beside `extra` but not inside it, and one bad rename spoils
  // the whole list of files.
  test.each<[string, object, object]>([
    ['textDocument/hover', { extra: {} }, { extra: [] }],
    ['textDocument/hover', { documentUnchanged: true }, { documentUnchanged: 1 }],
    ['textDocument/hover', {}, { method: 'shutdown' }],
    ['textDocument/hover', {}, { document: { ...document, languageId: 1 } }],
    ['textDocument/hover', {}, { route: 'refactor' }],
    ['textDocument/codeAction', { route: 'refactor' }, { route: 'code-lens' }],
    ['textDocument/references', { route: 'code-lens' }, { route: 'refactor' }],
    ['textDocument/colorPresentation', { range: range(0, 1), extra: { color } }, { extra: { color } }],
    [
      'textDocument/onTypeFormatting',
      { position, extra: { ch: ';', options: { tabSize: 2, insertSpaces: true } } },
      { position, extra: { ch: ';' } },
    ],
    ['textDocument/linkedEditingRange', { position }, {}],
    ['textDocument/selectionRange', { extra: { positions: [position] } }, { extra: { positions: [] } }],
    ['codeLens/resolve', { extra: { item: { range: range(0, 0) } } }, { extra: { item: {} } }],
    ['typeHierarchy/subtypes', { item }, { extra: { item } }],
    [
      'workspace/didRenameFiles',
      { extra: { files: [rename] } },
      { extra: { files: [rename, { ...rename, isFolder: 'yes' }] } },
    ],
  ])('of %s may be %j', (method, good, bad) => {
    expect(lspRequestParams({ method, document, ...good }, 'request')).toBeNull();
    // The bad members are spread last, so a row can also replace `method` or `document`
    // themselves.
    expect(lspRequestParams({ method, document, ...bad }, 'request')).not.toBeNull();
  });

  test('of an edit lie inside its base', () => {
    const fits = (start: number, end: number) =>
      lspDocumentEdit({ ...document, baseLength: 2, start, end }, '') === null;
    // With a base of length 2, an insertion at its very end (2, 2) fits; a reversed span (2, 1)
    // and one that ends past the base (0, 3) don't.
    expect([fits(2, 2), fits(2, 1), fits(0, 3)]).toEqual([true, false, false]);
  });
});

test('progress reaches a page only in its known form', () => {
  const [server, library] = [
    lspChannels.onLspInstallProgress.filter!,
    packageChannels.onPackageInstallProgress.filter!,
  ];
  // It carries both ids, so that the package channel can't be refusing it below for want of a
  // `packageId`.
  const degraded = { serverId: 'a', packageId: 'a', state: 'degraded', bytes: 0 };
  // Malformed optional members and unknown ones are dropped and the record survives, but an empty
  // `serverId` costs the whole record.
  expect(server({ ...degraded, total: -1, detail: 1, more: 1 })).toStrictEqual(degraded);
  expect([library(degraded), server({ ...degraded, serverId: '' }), server([])]).toEqual([null, null, null]);
});
