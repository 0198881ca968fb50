/*
 * Tests formatting from two sides. The first two tests call pure functions, one that checks a
 * server's edits and one that turns a document's path into a path relative to its folder. The
 * others open an editor through `openTestCode`, put their own answers in place of the language
 * server or of the quality calls on `host.api`, and then read the text, the cursor and the
 * collected notices. Those notices pile up within a test, so the later expectations list the
 * earlier messages too.
 */
import { expect, test } from 'vitest';
import { formatFailure, type QualityFormatAnswer } from '#contracts/shared/developer/quality.ts';
import { workspaceRelativeDocumentPath } from '#core/shared/developer/document-path.ts';
import { openTestCode } from '../../code/testing.ts';
import { normalizeEdits } from './normalize-edits.ts';

const edit = (from: number, to: number, newText: string) => ({
  range: { start: { line: 0, character: from }, end: { line: 0, character: to } },
  newText,
});

test.each([
  [[edit(0, 1, 'a')], { ok: true, changes: [] }],
  [[edit(0, 2, ''), edit(1, 3, '')], { ok: false, reason: 'range-overlap' }],
  [[edit(0, 4, '')], { ok: false, reason: 'range-out-of-bounds' }],
  [[edit(2, 1, '')], { ok: false, reason: 'range-inverted' }],
  [[null], { ok: false, reason: 'edit-shape-invalid' }],
])('edits are taken all or not at all: %j', (edits, verdict) => {
  expect(normalizeEdits(edits, 'abc\nd')).toEqual(verdict);
});

// On win32 the root matches despite its case and slashes, and the result keeps the capitals of the
// document. `/work` begins with `/w` but is another folder, so it yields null.
test('letter case counts in a document’s path only where the system minds it', () => {
  const paths = ['win32', 'linux'].map((platform) =>
    workspaceRelativeDocumentPath('C:/W/', 'c:\\w\\Src\\A.ts', platform),
  );
  expect([...paths, workspaceRelativeDocumentPath('/w', '/work/a.ts', 'linux')]).toEqual(['Src/A.ts', null, null]);
});

// With an empty selection the whole-document request is sent and fails. With 0 to 4 selected the
// range request answers, and its edit shrinks the two spaces at 1 to 3 into one.
test('a server formats the selection alone; its failure is one notice and changes nothing', async () => {
  const { open, host, languageFeatures, notices } = await openTestCode();
  const { tabId, view } = open('/w/a.ts', 'a  =  1');
  host.answers['textDocument/formatting'] = () => ({ ok: false, error: 'timed out' });
  host.answers['textDocument/rangeFormatting'] = () => ({ ok: true, value: [edit(1, 3, ' ')] });
  expect(await languageFeatures.formatDocument(tabId)).toBe(false);
  view.dispatch({ selection: { anchor: 0, head: 4 } });
  expect(await languageFeatures.formatting.formatDocument(tabId, { silent: true })).toBe(true);
  expect(view.state.doc.toString()).toBe('a =  1');
  await languageFeatures.formatDocument(open('/w/a.txt', '').tabId);
  expect(notices).toEqual(['Could not format: timed out', 'Could not format: no formatter knows this file']);
});

test('Prettier’s answer keeps the cursor, and is dropped after typing or a restart', async () => {
  const { open, host, languageFeatures, notices } = await openTestCode();
  const { tabId, view } = open('/w/a.ts', 'let  name = 1\n');
  // Called from within the formatter's answer, so each variant happens while a run is in flight.
  let meanwhile = (): void => view.dispatch({ changes: { from: 0, insert: ' ' } });
  Object.assign(host.api, {
    devQualityFacts: async () => ({ applicability: 'applicable' }),
    async devQualityFormat(): Promise<QualityFormatAnswer> {
      meanwhile();
      return { ok: true, changed: true, formatted: 'let name = 1\r\n' };
    },
  });
  expect(await languageFeatures.formatDocument(tabId)).toBe(false);
  meanwhile = () => languageFeatures.formatting.reset();
  expect(await languageFeatures.formatDocument(tabId)).toBe(false);
  expect([view.state.doc.toString(), ...notices]).toEqual([' let  name = 1\n']);

  // The cursor stands after `na` at offset 8. The leading space and one inner space before it go
  // away, which puts it at 6.
  meanwhile = () => view.dispatch({ selection: { anchor: ' let  na'.length } });
  expect(await languageFeatures.formatDocument(tabId)).toBe(true);
  expect([view.state.doc.toString(), view.state.selection.main.head]).toEqual(['let name = 1\n', 'let na'.length]);
});

test('what waits for the permission to run the project’s code is told once to whoever saves, and at each command', async () => {
  const { open, host, languageFeatures, notices } = await openTestCode();
  const { tabId } = open('/w/a.ts', 'a');
  const file = '.prettierrc.js';
  Object.assign(host.api, {
    devQualityFacts: async () => ({ applicability: 'applicable' }),
    devQualityFormat: async () => ({ ...formatFailure('project-code'), file }),
  });
  const message = 'Could not format: it would run code of this project (.prettierrc.js)';
  const { formatting } = languageFeatures;
  // Two silent saves leave a single notice; the plain command after them adds the same one again.
  for (let save = 0; save < 2; save++) expect(await formatting.formatDocument(tabId, { silent: true })).toBe(false);
  expect(notices).toEqual([message]);
  await formatting.formatDocument(tabId);
  expect(notices).toEqual([message, message]);
});
