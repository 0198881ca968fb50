/*
 * Feeds hand-written server capabilities and rename answers to the filter and merge functions. The
 * filter table goes through a `willRename` declaration first, so a malformed filter is dropped
 * before anything is matched. The merge tests compare whole results, which fixes the order of the
 * edits as well as their content.
 */
import { expect, test } from 'vitest';
import { fileOperationFilters, fileOperationMatches, mergeFileOperationEdits } from './file-operations.ts';
import { MAX_FILE_OPERATION_EDIT_FILES } from './limits.ts';

// A rename without `isFolder` counts as a file, which is why the filter for folders fails here.
test.each([
  [{ pattern: { glob: '**/*.{ts,js}' } }, '/p/a.ts', true],
  [{ pattern: { glob: '**/*.ts' } }, 'C:\\p\\a.ts', true],
  [{ pattern: { glob: '**/*.ts' } }, '/p/a.TS', false],
  [{ pattern: { glob: '**/*.ts', options: { ignoreCase: true } } }, '/p/a.TS', true],
  [{ pattern: { glob: '**', matches: 'folder' } }, '/p/a.ts', false],
  [{ scheme: 'untitled', pattern: { glob: '**' } }, '/p/a.ts', false],
  [{ pattern: { glob: '**/[z-a]' } }, '/p/a', false],
  [null, '/p/a', false],
])('the filter %j and the file %s: %s', (filter, oldPath, matches) => {
  const filters = fileOperationFilters(
    { workspace: { fileOperations: { willRename: { filters: [filter] } } } },
    'willRename',
  );
  expect(fileOperationMatches(filters, { oldPath, newPath: '/new' })).toBe(matches);
});

const start = { line: 0, character: 0 };
const edit = (newText: string, annotationId?: string) => ({
  range: { start, end: start },
  newText,
  ...(annotationId && { annotationId }),
});

test('edits of several servers are joined by file, without what is malformed', () => {
  // File `c` loses its good edit as well, since one malformed edit drops the whole list of that
  // file. File `b` goes because its list is empty.
  const answers = [{ changes: { a: [edit('1')], b: [], c: [edit('2'), {}] } }, null, { changes: { a: [edit('3')] } }];
  expect(mergeFileOperationEdits(answers)).toEqual({ changes: { a: [edit('1'), edit('3')] } });
  expect(mergeFileOperationEdits([null, {}, { changes: { a: [] } }])).toBeNull();
});

test('one answer with document changes decides the form, and each server keeps its annotations', () => {
  const textDocument = { uri: 'b', version: 4 };
  const rename = { kind: 'rename', oldUri: 'c', newUri: 'd' };
  // Both servers call their annotation `id`, so each gets the index of its answer in front. The
  // empty record has neither a text document nor a `kind` and is dropped.
  expect(
    mergeFileOperationEdits([
      { changes: { a: [edit('1', 'id')] }, changeAnnotations: { id: 'first' } },
      {
        documentChanges: [{ textDocument, edits: [edit('2', 'id')] }, rename, {}],
        changeAnnotations: { id: 'second' },
      },
    ]),
  ).toEqual({
    documentChanges: [
      { textDocument: { uri: 'a', version: null }, edits: [edit('1', '0:id')] },
      { textDocument, edits: [edit('2', '1:id')] },
      rename,
    ],
    changeAnnotations: { '0:id': 'first', '1:id': 'second' },
  });
});

test('an edit beyond the limit is refused whole', () => {
  // Deletes carry no text edits, so it is the count of entries alone that passes the limit.
  const documentChanges = Array.from({ length: MAX_FILE_OPERATION_EDIT_FILES + 1 }, () => ({
    kind: 'delete',
    uri: 'a',
  }));
  expect(() => mergeFileOperationEdits([{ documentChanges }])).toThrow('larger than Vorn applies at once');
});
