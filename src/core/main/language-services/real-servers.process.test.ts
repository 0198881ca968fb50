/*
 * Starts real language servers through a language host and checks what comes back: diagnostics,
 * completions, navigation, edits and server states. Each test starts its own host, opens documents
 * in it and polls for their problems, because reports arrive apart from the call that caused them.
 * Requests follow on the same documents, at positions counted by hand in the sample texts, so a
 * changed sample shifts them. The host's `fetch` is a mock, through which the tests for JSON and
 * YAML supply schemas or see which were asked for.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { LspDocument } from '#contracts/shared/lsp/records.ts';
import { documentEdit } from '#core/shared/lsp/document-edit.ts';
import { DEFAULT_LANGUAGE_SERVERS, ESLINT_LANGUAGE_SERVER_ID } from '#core/shared/lsp/default-servers.ts';
import { program } from '#test/program.ts';
import { APPLICATION, writeFiles } from '#test/driver/fixture.ts';
import { startLanguageHost, type LanguageHost } from './testing/language-host.ts';

vi.setConfig({ testTimeout: 180_000 });

/**
 * Lines and characters count from zero, as in the protocol: `at(1, 27)` is the second line, after
 * 27 characters.
 */
const at = (line: number, character: number) => ({ position: { line, character } });
/**
 * One poll gives up well before the 180 seconds of the test, so a failure shows the last value
 * seen instead of a bare timeout.
 */
const PATIENT = { timeout: 90_000 };

/**
 * Returns the poll unawaited: a caller adds a matcher and awaits that, and the problems are read
 * again until it holds. While `problems` gives undefined the result stays undefined, which does
 * not equal an empty list, so `toEqual([])` passes only on a list that is there and empty.
 */
function messages(window: LanguageHost, document: LspDocument, capability?: string) {
  return expect.poll(() => window.problems(document, capability)?.map(({ message }) => message), PATIENT);
}

async function labels(window: LanguageHost, document: LspDocument, line: number, character: number) {
  // The protocol lets a server answer with a bare array or with a list object that holds `items`;
  // both forms are taken here.
  const answer = await window.ask(document, 'textDocument/completion', at(line, character));
  return ((answer.items ?? answer) as { label: string }[]).map(({ label }) => label);
}

/**
 * Sends only the difference between the old and the new text. `baseLength` is the length of the
 * old text, and `resync: false` must come back, so `document` has to hold the text that the host
 * has now. Use the returned document for further edits, as its text is the base of the next one.
 */
async function retype({ api }: LanguageHost, document: LspDocument, text: string): Promise<LspDocument> {
  const edit = { ...document, baseLength: document.text.length, ...documentEdit(document.text, text) };
  expect(await api.lspChangeEdit(edit)).toEqual({ ok: true, value: { resync: false } });
  return { ...document, text };
}

test('TypeScript reports, completes, navigates, formats and updates imports', async () => {
  const window = await startLanguageHost();
  writeFiles(window.folder, {
    'tsconfig.json': '{}',
    'lib.ts': 'export function twice(n: number) { return n * 2; }\n',
  });
  const main = await window.open(
    'main.ts',
    `import { twice } from './lib';\nexport const a: string = twice(1);\nwindow;\n`,
  );
  await messages(window, main).toEqual(["Type 'number' is not assignable to type 'string'."]);

  // Character 3 is just after "win" in `window`, a global that the sample does not declare; its
  // definition is looked for in the DOM library below.
  expect(await labels(window, main, 2, 3)).toContain('window');
  expect(JSON.stringify(await window.ask(main, 'textDocument/hover', at(1, 27)))).toContain('twice(n: number)');
  // In the second line `twice` begins at character 25 and its parenthesis is character 30, so 27
  // is inside the name and 31 is just behind the parenthesis, where the argument begins.
  const help = await window.ask(main, 'textDocument/signatureHelp', at(1, 31));
  expect(help.signatures[0].label).toBe('twice(n: number): number');
  const targetAt = async (line: number, character: number) =>
    fileURLToPath((await window.ask(main, 'textDocument/definition', at(line, character)))[0].targetUri);
  expect(await targetAt(1, 27)).toBe(join(window.folder, 'lib.ts'));
  expect(await targetAt(2, 2)).toMatch(/lib\.dom\.d\.ts$/);
  const tokens = await window.ask(main, 'textDocument/semanticTokens/full');
  expect(tokens.legend.tokenTypes).toContain('function');
  const [item] = await window.ask(main, 'textDocument/prepareCallHierarchy', at(1, 27));
  // The prepared item goes back whole, since the request consists of nothing else. The call stands
  // at the top level of main.ts, so the caller found is in that file.
  const [caller] = await window.ask(main, 'callHierarchy/incomingCalls', { item });
  expect(fileURLToPath(caller.from.uri)).toBe(main.filePath);
  expect(await window.api.lspWorkspaceSymbols('twice', 1)).toMatchObject({ value: [{ name: 'twice' }] });

  // Nothing is renamed on disk. The request only asks which edits the rename would need: the
  // import in main.ts changes from `./lib` to `./tools`.
  const files = [{ oldPath: join(window.folder, 'lib.ts'), newPath: join(window.folder, 'tools.ts') }];
  expect(await window.ask(main, 'workspace/willRenameFiles', { extra: { files } })).toMatchObject({
    changes: { [pathToFileURL(main.filePath).href]: [{ newText: './tools' }] },
  });

  // The line becomes `export const a=twice(1);`. Without the annotation the type error goes, and
  // without the blanks around `=` the formatter has exactly two single spaces to insert.
  const mended = await retype(window, main, main.text.replace(': string = ', '='));
  await messages(window, mended).toEqual([]);
  const edits = await window.ask(mended, 'textDocument/formatting');
  expect(edits.map(({ newText }: { newText: string }) => newText)).toEqual([' ', ' ']);
  expect(window.states.map(({ state }) => state)).toEqual(['ready']);
});

test('JSON reports syntax and schema faults, and says nothing of a schema that it could not get', async () => {
  const window = await startLanguageHost();
  const broken = await window.open('a.json', '{"a": 1 "b": 2}');
  await messages(window, broken).toEqual(['Expected comma']);
  expect(await window.ask(broken, 'textDocument/formatting')).not.toEqual([]);

  // A package name must be a string, so an empty report here shows that no schema was applied; the
  // call to `fetch` checked below shows that one was asked for.
  await messages(window, await window.open('package.json', '{"name": 1}')).toEqual([]);
  await messages(window, await window.open('tsconfig.json', '// A comment\n{}')).toEqual([]);
  expect(window.fetch).toHaveBeenCalledWith(expect.stringMatching(/\/package\.json$/), expect.anything());

  // From here on the mock answers with a schema, so this has to come after the checks that need a
  // schema to be out of reach.
  window.fetch.mockResolvedValue(Response.json({ properties: { size: { type: 'number' } } }));
  const checked = await window.open('b.json', '{"$schema": "https://example.test/b", "size": "x"}');
  await messages(window, checked).toEqual(['Incorrect type. Expected "number".']);
  expect(window.states.map(({ state }) => state)).toEqual(['ready']);
});

test('CSS warns while a name is misspelt, also when only a request brings the text, and knows colours', async () => {
  const window = await startLanguageHost();
  const sheet = await window.open('a.css', 'a { colr: red }');
  await messages(window, sheet).toEqual(["Unknown property: 'colr'"]);
  const document = { ...sheet, text: 'a { color: red }' };
  // The corrected text travels only inside this request, marked as changed by `documentUnchanged:
  // false`; no edit is sent. The warning must still go afterwards, so the server has to check the
  // text that the request brought.
  const list = await window.ask(sheet, 'textDocument/completion', { ...at(0, 6), document, documentUnchanged: false });
  expect(list.items.length).toBeGreaterThan(300);
  await messages(window, sheet).toEqual([]);
  const [{ range, color }] = await window.ask(sheet, 'textDocument/documentColor');
  const presentations = await window.ask(sheet, 'textDocument/colorPresentation', { range, extra: { color } });
  expect(presentations).toContainEqual({ label: '#ff0000', textEdit: { range, newText: '#ff0000' } });
});

test('HTML completes, links its tags and checks its styles', async () => {
  const window = await startLanguageHost();
  const page = await window.open('a.html', '<div>\n</div>\n<style>a { colr: red }</style>\n<');
  expect(await labels(window, page, 3, 1)).toContain('span');
  const { ranges } = await window.ask(page, 'textDocument/linkedEditingRange', at(0, 2));
  expect(ranges).toMatchObject([{ start: { line: 0 } }, { start: { line: 1 } }]);
  await messages(window, page).toEqual(["Unknown property: 'colr'"]);
});

test('Markdown checks links in the person’s language, and follows the linked files', async () => {
  const window = await startLanguageHost();
  await window.api.patchSettings({ language: 'ru' });
  // Runs whether the test passes or fails, so that the Russian messages do not carry over into
  // later tests.
  onTestFinished(() => setLanguage('en'));
  writeFiles(window.folder, { 'other.md': '# Other heading\n' });
  // Links a, b, c, e and g are at fault. Link d names a heading that other.md has, and f shows
  // that the backquotes in "Title `code`" do not count in its anchor `title-code`.
  const links =
    '[a](sub/new.md) [b](#nowhere) [c][ref] [d](other.md#other-heading) [e](other.md#gone) [f](#title-code)';
  const text = `---\ntitle: x\n---\n# Title \`code\`\n\n${links}\n\n[g](../../../../../../etc/passwd) [h](./)\n`;
  const notes = await window.open('notes.md', text);
  // Sends the unchanged notes again before reading, so that the links are checked against the
  // files as they are now.
  const found = async () => {
    await window.api.lspChange(notes);
    return window.problems(notes)?.map(({ message }) => message);
  };
  expect((await found())?.toSorted()).toEqual([
    'В файле по ссылке нет заголовка «gone»: other.md#gone',
    'В этом файле нет заголовка #nowhere',
    'Ссылка «ref» не определена',
    'Ссылка ведёт за пределы проекта: ../../../../../../etc/passwd',
    'Файла по ссылке не существует: sub/new.md',
  ]);
  expect(await window.ask(notes, 'textDocument/documentSymbol')).toMatchObject([{ name: '# Title code' }]);
  expect(await labels(window, notes, 7, 40)).toContain('other.md');
  expect(await window.api.lspWorkspaceSymbols('Other', 5)).toMatchObject({ value: [{ name: '# Other heading' }] });

  writeFiles(window.folder, { 'sub/new.md': '' });
  await expect.poll(found, PATIENT).toHaveLength(4);

  // The new heading exists only in the open document, not on disk, and it mends the link to
  // `#gone`: four problems become three. This poll does not send the notes again, so the change in
  // the other document alone must renew their report.
  await retype(window, await window.open('other.md', '# Other heading\n'), '# Other heading\n## Gone\n');
  await expect.poll(() => window.problems(notes), PATIENT).toHaveLength(3);
});

test('YAML reports syntax, formats, and takes its schemas from the catalogue', async () => {
  const window = await startLanguageHost();
  const catalogue = { schemas: [{ url: 'https://example.test/s.json', fileMatch: ['sized.yml', 'sized.json'] }] };
  // Set before any document is opened. The catalogue assigns a schema to sized.yml by its name,
  // and any other address fails, so the schema that b.yaml names cannot be loaded and must leave
  // no problem behind.
  window.fetch.mockImplementation(async (url) => {
    if (String(url).endsWith('catalog.json')) return Response.json(catalogue);
    if (String(url).endsWith('s.json')) return Response.json({ properties: { size: { type: 'number' } } });
    throw new Error('offline');
  });
  await messages(window, await window.open('a.yaml', 'a: 1\na: 2\n')).toEqual(['Map keys must be unique']);
  const sized = await window.open('sized.yml', 'size:    x\n');
  await messages(window, sized).toEqual(['Incorrect type. Expected "number".']);
  expect(await window.ask(sized, 'textDocument/formatting')).toMatchObject([{ newText: 'size: x\n' }]);
  const offline = '# yaml-language-server: $schema=https://example.test/other\na: 1\n';
  await messages(window, await window.open('b.yaml', offline)).toEqual([]);
});

test('pyright reports a wrong assignment and completes a module’s members', async () => {
  const window = await startLanguageHost();
  const script = await window.open('a.py', 'import os\nx: int = "a"\nprint(os.sep)\n');
  await messages(window, script).toEqual([expect.stringContaining('is not assignable to declared type "int"')]);
  expect(await labels(window, script, 2, 9)).toContain('getcwd');
  // No server that serves Python files owns formatting, so the request is refused when a server is
  // chosen for it.
  await expect(window.ask(script, 'textDocument/formatting')).rejects.toThrow('No language-server provider owns');
});

test('what changes on disk, whoever did it, is taken in by every server', async () => {
  program('go');
  program('gopls');
  const window = await startLanguageHost();
  await window.api.watchFolders([window.folder]);
  const schema = (...names: string[]): string => JSON.stringify({ properties: { a: { enum: names } } });
  writeFiles(window.folder, { 'go.mod': 'module a\n\ngo 1.19\n', 's.json': schema('x') });
  // Each document depends on something that is not there yet: a Python module, a Go package, or
  // the value "y" in a schema that so far allows only "x".
  const documents = [
    await window.open('a.py', 'from b.c import d\n\nprint(d)\n'),
    await window.open('a.go', 'package a\n\nimport "a/b/c"\n\nvar X = c.C\n'),
    await window.open('a.json', '{"$schema": "./s.json", "a": "y"}'),
    await window.open('a.yaml', '# yaml-language-server: $schema=./s.json\na: y\n'),
  ];
  for (const document of documents) await messages(window, document).not.toEqual([]);
  // Only the disk changes here. No document is edited or sent again, so the problems can go only
  // if the servers learn of the new and changed files.
  writeFiles(window.folder, {
    'b/c.py': 'd = 1\n',
    'b/c/c.go': 'package c\n\nvar C = 1\n',
    's.json': schema('x', 'y'),
  });
  for (const document of documents) await messages(window, document).toEqual([]);
});

/**
 * Copies the entry for ESLint instead of changing the shared defaults; the other servers stay as
 * they are.
 */
const WITH_ESLINT = DEFAULT_LANGUAGE_SERVERS.map((server) =>
  server.id === ESLINT_LANGUAGE_SERVER_ID ? { ...server, enabled: true } : server,
);
const NO_VAR = { 'eslint.config.mjs': `export default [{ files: ['**/*.js'], rules: { 'no-var': 'error' } }];` };

test('ESLint shows its findings beside those of TypeScript, and offers what ESLint can do', async () => {
  const window = await startLanguageHost(WITH_ESLINT);
  writeFiles(window.folder, NO_VAR);
  mkdirSync(join(window.folder, 'node_modules'));
  // Links the application's own ESLint into the folder, where the server can find it as a
  // project's library. The link type matters only on Windows, where a junction needs no special
  // rights.
  symlinkSync(join(APPLICATION, 'node_modules/eslint'), join(window.folder, 'node_modules/eslint'), 'junction');
  const script = await window.open('a.js', '// @ts-check\nexport var a = 1;\na();\n');
  await expect.poll(() => window.problems(script, 'lint'), PATIENT).toMatchObject([{ code: 'no-var' }]);
  await messages(window, script).toEqual([expect.stringContaining('This expression is not callable')]);
  expect(window.states.map(({ state }) => state)).toEqual(['ready', 'ready']);

  const diagnostics = window.problems(script, 'lint')!;
  const { range } = diagnostics[0]!;
  const context = { diagnostics, only: ['quickfix'], triggerKind: 1 };
  // The route `lint` directs the request to ESLint, as TypeScript serves the same file. The
  // findings go back in the context so that fixes can be matched to them.
  const fixes = await window.ask(script, 'textDocument/codeAction', { route: 'lint', range, extra: { context } });
  expect(fixes).toContainEqual(expect.objectContaining({ title: 'Disable no-var for this line' }));
});

// The first case has no configuration. The second has one, but no ESLint is linked into its folder
// as in the test before.
test.each([
  ['VORN_LSP_ESLINT_CONFIG_MISSING', {}],
  ['VORN_LSP_ESLINT_LIBRARY_MISSING', NO_VAR],
])('ESLint tells why it checks nothing: %s', async (code, files) => {
  // With ESLint as the only server, the last recorded state can belong to no other.
  const window = await startLanguageHost(WITH_ESLINT.filter(({ id }) => id === ESLINT_LANGUAGE_SERVER_ID));
  writeFiles(window.folder, files);
  await window.open('a.js', 'var a;\n');
  await expect
    .poll(() => window.states.at(-1), PATIENT)
    .toMatchObject({ state: 'degraded', detail: expect.stringContaining(code) });
});

test('gopls from the search path reports and gives hints', async () => {
  program('go');
  program('gopls');
  const window = await startLanguageHost();
  writeFiles(window.folder, { 'go.mod': 'module a\n\ngo 1.19\n' });
  const main = await window.open('a.go', 'package a\n\nfunc F(count int) string { return F(1) + count }\n');
  await messages(window, main).toEqual([expect.stringContaining('mismatched types')]);
  // Covers the whole sample, whose last line is 48 characters long. The text itself never contains
  // `count:`, so finding it in the answer means that gopls named the parameter at the call `F(1)`.
  const range = { start: { line: 0, character: 0 }, end: { line: 2, character: 48 } };
  expect(JSON.stringify(await window.ask(main, 'textDocument/inlayHint', { range }))).toContain('count:');
});

test('clangd, added in the settings, reports and knows supertypes', async () => {
  const clangd = {
    id: 'clangd',
    command: program('clangd'),
    args: ['--log=error'],
    extensions: ['cpp'],
    enabled: true,
  };
  const window = await startLanguageHost([clangd]);
  const main = await window.open('a.cpp', 'struct A {};\nstruct B : A {};\nint x = y;\n');
  await messages(window, main).toEqual([expect.stringContaining("undeclared identifier 'y'")]);
  // Character 7 is the name `A`. The request goes down the hierarchy from there, to `B`, which
  // derives from it.
  const [item] = await window.ask(main, 'textDocument/prepareTypeHierarchy', at(0, 7));
  expect(await window.ask(main, 'typeHierarchy/subtypes', { item })).toMatchObject([
    { name: 'B', uri: pathToFileURL(main.filePath).href },
  ]);
});
