/*
 * Drives the lens rows of an editor from outside: a fake host answers the language requests, and
 * the rendered rows are read back as text. The first two tests open an editor, wait for the rows,
 * then change the text or click a row and look at what the host and the callbacks received. The
 * two tables at the end call the pure helpers directly, without an editor.
 */
import { expect, test } from 'vitest';
import type { LspAnswer } from '#contracts/shared/lsp/records.ts';
import { answered, openTestCode, range } from '../../code/testing.ts';
import type { EditorHandle } from '../../contract.ts';
import { entryPointLines } from './entry-points.ts';
import { serverLensAction } from './lens-lines.ts';

const FILE = '/w/a.ts';
/**
 * Kind 12 is a function in the LSP. Lines here are zero-based, while the rows read back are
 * numbered from one.
 */
const symbol = (line: number) => ({
  name: `f${line}`,
  kind: 12,
  range: range(line, 0, 3),
  selectionRange: range(line, 0, 1),
});

/** Each row as "line: text". */
function rows({ view }: EditorHandle): string[] {
  return [...view.dom.querySelectorAll('.cm-code-lens')].map(
    (row) => `${view.state.doc.lineAt(view.posAtDOM(row)).number}: ${row.textContent.trim()}`,
  );
}

test('counts go one at a time under their own route; a failed one shows no number; rows follow the text', async () => {
  const { host, open, rest } = await openTestCode();
  let [running, most] = [0, 0];
  host.answers['textDocument/documentSymbol'] = () => answered([0, 1, 2].map(symbol));
  host.answers['textDocument/references'] = async ({ position, route, extra }): Promise<LspAnswer> => {
    most = Math.max(most, ++running);
    // Yields while the request still counts as running; without this, overlapping requests would
    // never push the peak above one.
    await Promise.resolve();
    running -= 1;
    if (position?.line === 1 || route !== 'code-lens' || extra?.['includeDeclaration'])
      return { ok: false, error: 'no' };
    return answered(Array.from({ length: position!.line }, () => ({ uri: 'file:///w/b.ts', range: range(0, 0, 1) })));
  };
  const editor = open(FILE, 'a()\nb()\nc()');
  await expect.poll(() => rest().then(() => rows(editor))).toEqual(['1: 0 references', '2: ', '3: 2 references']);
  expect(most).toBe(1);
  // Offset 3 is the end of "a()", so the later rows move down by one. They are checked without
  // polling: they must move with the edit itself, not with a new answer.
  editor.view.dispatch({ changes: { from: 3, insert: '\n' } });
  expect(rows(editor)).toEqual(['1: 0 references', '3: ', '4: 2 references']);
});

test('a server’s lens takes the place of ours until it fails; tests, entry points and facts get theirs', async () => {
  const ran: string[] = [];
  const gutter = [{ line: 2 }, { line: 3 }, { line: 4 }];
  const { host, open, rest } = await openTestCode({
    tests: { extension: () => [], menuItems: () => [], testGutterLines: () => gutter, dispose: () => undefined },
    runTestAtCursor: (path, line) => ran.push(`${path}:${line}`),
    runActiveFile: (debug) => ran.push(`file ${debug}`),
    codeFacts: {
      facts: () => [
        { line: 1, title: '3 ms' },
        { line: 99, title: 'beyond' },
      ],
      onFacts: () => () => undefined,
    },
  });
  host.answers['textDocument/codeLens'] = () =>
    answered([1, 2].map((line) => ({ range: range(line, 0, 1), data: { run: line } })));
  host.answers['codeLens/resolve'] = ({ extra }) => {
    const lens = extra!['item'] as { data: { run: number } };
    return answered({
      ...lens,
      command: lens.data.run === 1 ? { title: 'go', command: 'x.run', arguments: [1] } : undefined,
    });
  };
  const editor = open(FILE, 'if (import.meta.main) main();\nb\nc\nd\ne');
  await expect
    .poll(() => rest().then(() => rows(editor)))
    .toEqual(['1: Run | Debug | 3 ms', '2: go', '3: Run', '4: Run']);
  for (const key of ['e1d', 't3', 's0']) editor.view.dom.querySelector<HTMLElement>(`[data-key=${key}]`)!.click();
  await rest();
  expect(ran.sort()).toEqual(['/w/a.ts:3', 'file true']);
  expect(host.requests.at(-1)?.extra).toEqual({ command: 'x.run', arguments: [1] });

  const { from, to } = editor.view.state.doc.line(4);
  editor.view.dispatch({ changes: { from, to: to + 1 } });
  await expect.poll(() => rest().then(() => rows(editor))).toEqual(['1: Run | Debug | 3 ms', '2: go', '3: Run']);
});

test.each([
  ['a.go', 'package main\nfunc main() {', [2]],
  ['a.go', 'package tide\nfunc main() {', []],
  ['Program.cs', 'using A;\n/* a\nb */\n[X]\nRun();', [5]],
  ['Program.cs', 'using A;\npublic static class B {', []],
])('the entry points of %s', (name, text, lines) => expect(entryPointLines(name, text.split('\n'))).toEqual(lines));

test.each([
  ['file:///W/a.ts', 7],
  ['file:///w/b.ts', 0],
  ['file:///w/%zz/a.ts', 0],
])('a lens that names %s leads to line %i', (uri, line) => {
  const command = { title: '', command: 'editor.action.showReferences', arguments: [uri, { line: 7, character: 0 }] };
  expect(serverLensAction({ range: range(0, 0, 1), command }, FILE)).toMatchObject({
    kind: 'navigate',
    position: { line },
  });
});
