/*
 * Runs the client against real files in a temporary folder, and the token projection and the
 * diagnostic texts on plain values. `setUp` puts the root one level below that folder, so that a
 * test can place files on either side of the border. Its `ask` sends what the server would send,
 * and `changes` gathers the kinds of reported changes in order. English is set first because the
 * last test compares whole sentences.
 */
import { rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import MarkdownIt from 'markdown-it';
import { expect, onTestFinished, test } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { writeFiles } from '#test/driver/fixture.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { isInsideFsPath } from '../../platform/paths/comparable-path.ts';
import { realPathOrParent } from '../../platform/paths/real-path.ts';
import { localizeMarkdownDiagnostic } from './link-diagnostics.ts';
import { MarkdownClient } from './markdown-client.ts';
import { projectMarkdownTokens } from './tokens.ts';

setLanguage('en');

function setUp(files: Readonly<Record<string, string>>) {
  const outer = temporaryFolder();
  const rootPath = join(outer, 'project');
  writeFiles(outer, files);
  const changes: unknown[] = [];
  const client = new MarkdownClient({
    rootPath,
    extensions: ['md'],
    // No document is open, so a parse request without text has to go to the disk and meets the
    // path check.
    heldText: () => undefined,
    // Links are resolved before the comparison: `project/link.md` leads to `secret.md` and is
    // refused, though its own name lies inside the root.
    resolveInside: (path) => (isInsideFsPath(realPathOrParent(path), rootPath) ? realPathOrParent(path) : null),
    parserScript: new URL('markdown-tokens.worker.ts', import.meta.url),
    request: async (_method, params) => changes.push((params as { kind: string }).kind),
  });
  onTestFinished(() => client.dispose());
  // An empty name stands for the outer folder, which is outside the root.
  const ask = (method: string, name: string, rest = {}) =>
    client.answer(`markdown/${method}`, { uri: pathToFileURL(join(outer, name)).href, ...rest })!;
  return { outer, changes, ask };
}

test('the server sees only what the window may read', async () => {
  const { outer, ask } = setUp({ 'project/a.md': 'é', 'project/node_modules/b.md': '', 'secret.md': 'x' });
  // Asked before the link exists. `b.md` is missing because of its `node_modules` folder,
  // `secret.md` because the search starts at the root.
  expect(await ask('findMarkdownFilesInWorkspace', '')).toEqual([pathToFileURL(join(outer, 'project/a.md')).href]);
  symlinkSync(join(outer, 'secret.md'), join(outer, 'project/link.md'));
  expect(await ask('fs/readFile', 'project/a.md')).toEqual([0xc3, 0xa9]);
  expect([await ask('fs/stat', 'project'), await ask('fs/stat', 'secret.md')]).toEqual([{ isDirectory: true }, null]);
  // These three lead outside the root. The fourth, `project`, is inside but no regular file, and
  // must fail with the same words.
  const refused = [ask('fs/readFile', 'project/link.md'), ask('parse', 'secret.md'), ask('fs/readDirectory', '')];
  await Promise.all(
    [...refused, ask('fs/readFile', 'project')].map((one) => expect(one).rejects.toThrow('not available')),
  );
});

test('a watched file is followed through directories that come and go', async () => {
  const { outer, changes, ask } = setUp({ 'project/a.md': '' });
  // Neither directory exists yet. Changes are ignored because writing the new file's text could
  // otherwise add a 'change' between the two expected entries.
  await ask('fs/watcher/create', 'project/deep/er/b.md', { id: 1, options: { ignoreChange: true } });
  for (const round of [1, 2]) {
    writeFiles(outer, { 'project/deep/er/b.md': 'text' });
    // The removal has to wait for this, or the file could come and go unnoticed.
    await expect.poll(() => changes.at(-1)).toBe('create');
    rmSync(join(outer, 'project/deep'), { recursive: true });
    // Each round adds one 'create' and one 'delete': two entries after the first, four after the
    // second.
    await expect.poll(() => changes).toHaveLength(2 * round);
  }
  expect(changes).toEqual(['create', 'delete', 'create', 'delete']);
});

test('only headings and HTML carry text, within the budget', () => {
  const tokens = new MarkdownIt({ html: true }).parse('para\n\n<div>\n\n# a *b*\n', {});
  // `|| []` drops tokens without text, so the missing 'para' shows that a paragraph's content is
  // left out.
  expect(projectMarkdownTokens(tokens).flatMap(({ content }) => content || [])).toEqual(['<div>\n', 'a *b*']);
  const cut = projectMarkdownTokens(tokens, 8);
  // Six tokens and two children of the last, the heading's inline token, use up the budget of 8.
  expect([cut.length, cut.at(-1)?.children?.length]).toEqual([6, 2]);
});

// The third row lacks the heading that its sentence needs and keeps its own text. The fourth needs
// nothing from `data`, so even a number will do.
test.each([
  ['link.no-such-file', { fsPath: '/p/a.md' }, 'The linked file does not exist: /p/a.md'],
  ['link.duplicate-definition', { ref: { text: 'a' } }, 'The link “a” is defined more than once'],
  ['link.no-such-header-in-file', { hrefText: 'a.md' }, 'its own'],
  ['link.unused-definition', 7, 'This link definition is not used'],
])('%s with %j reads "%s"', (code, data, message) => {
  const start = { line: 0, character: 0 };
  const diagnostic = { range: { start, end: start }, message: 'its own', code, data };
  expect(localizeMarkdownDiagnostic(diagnostic, '/p').message).toBe(message);
});
