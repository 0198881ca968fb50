/*
 * Exercises the quality domain on test projects on disk, with real child processes and the
 * Prettier among the application's packages. One `quality` object serves the tests, and they steer
 * it through the shared `mayRunProjectCode`. Where the question is whether project code ran, a
 * script leaves a file named `ran` beside itself, and the test looks for that file.
 */
import { existsSync, symlinkSync } from 'node:fs';
import { beforeEach, expect, test } from 'vitest';
import { PRETTIER_MAX_INPUT_BYTES } from '#contracts/shared/developer/quality.ts';
import { bundled } from '#test/bundled.ts';
import { createProcessExecution } from '../../platform/process/process-execution.ts';
import { APP_PATH, catalogWith } from '../debug/tools/testing.ts';
import { type ProjectFiles, testProject } from '../run/testing.ts';
import { resolveProjectPrettier, shippedPrettier } from './prettier-installation.ts';
import { formatWithPrettier } from './prettier-run.ts';
import { createQualityDomain } from './quality-domain.ts';

const running = {
  exec: createProcessExecution().executeProcess,
  nodeExecPath: process.execPath,
  environment: process.env,
};
let mayRunProjectCode = true;
// Some tests leave the permission at false, which would otherwise carry over into the next one.
beforeEach(() => {
  mayRunProjectCode = true;
});
const quality = createQualityDomain({
  ...running,
  ownModules: bundled(new URL('own-modules.worker.ts', import.meta.url)),
  // A closure, so that a change made in the middle of a test counts for the next call.
  mayRunProjectCode: () => mayRunProjectCode,
  // This throws inside the domain's `catch`, so an unexpected error rejects `format` instead of
  // passing for an ordinary `provider-failed` answer.
  reportError: (error) => expect.fail(String(error)),
  tools: {
    catalog: async () => catalogWith({}),
    acquire: () => Promise.reject(new Error('nothing is downloaded')),
    stagingRoot: '',
    shipped: () => shippedPrettier(APP_PATH),
  },
});
const ownPrettier = (script: string): ProjectFiles => ({
  'node_modules/prettier/package.json': { name: 'prettier', version: '3.0.0', bin: { prettier: './cli.js' } },
  'node_modules/prettier/cli.js': script,
});

test('the nearest configuration inside the project counts', async () => {
  const outside = testProject({ '.prettierrc': 'tabWidth: 8' });
  const { root, at } = testProject({
    'a/.prettierrc': 'semi: false',
    'a/b/package.json': { name: 'passed-over' },
    'a/c/package.json': { prettier: { singleQuote: true } },
    '.editorconfig': '[*]\nindent_style = tab',
  });
  // The root's only configuration now leads out of the project, so `x.js` must be `fallback` and
  // be indented by two spaces. Eight would show that the link was followed, a tab that
  // `.editorconfig` was read.
  symlinkSync(outside.at('.prettierrc'), at('.prettierrc'));
  const paths = ['a/b/x.js', 'a/c/x.JS', 'x.js', 'x.py'];
  expect(paths.map((path) => quality.facts(root, path).applicability)).toEqual([
    'applicable',
    'applicable',
    'fallback',
    'inapplicable',
  ]);
  const answers = await Promise.all(
    ['a/b/x.js', 'a/c/x.js', 'x.js'].map((path) => quality.format({ workspaceRoot: root, path, content: '{f("x")}' })),
  );
  // The first loses its semicolon through `a/.prettierrc`, past a package.json that declares
  // nothing. The second has single quotes but keeps its semicolon, so the nearer configuration
  // replaces the farther one and is not merged with it.
  expect(answers.map((answer) => answer.ok && answer.formatted)).toEqual([
    '{\n  f("x")\n}\n',
    "{\n  f('x');\n}\n",
    '{\n  f("x");\n}\n',
  ]);
});

// In the first case the error quotes the document's own comment; unless quoted lines are dropped,
// `Process aborted` would match first and give `cancelled`. A configuration that exits with code 0
// leaves an empty output for the text `a`, which the run takes for a failure.
test.each<[string, ProjectFiles, string, object]>([
  ['a syntax error beside misleading words', {}, '// Process aborted\nlet = = 1', { reason: 'syntax-error' }],
  [
    'a broken script as configuration',
    { 'prettier.config.cjs': 'module.exports = { a: };' },
    'a',
    { reason: 'config-invalid', file: 'prettier.config.cjs' },
  ],
  [
    'a configuration that ends the process',
    { 'prettier.config.cjs': 'process.exit(0)' },
    'a',
    { reason: 'provider-failed' },
  ],
  ['a missing plugin', { '.prettierrc': { plugins: ['prettier-plugin-none'] } }, 'a', { reason: 'plugin-unavailable' }],
  ['too long a text', {}, 'a'.repeat(PRETTIER_MAX_INPUT_BYTES + 1), { reason: 'document-too-large' }],
])('%s is told as that', async (_name, files, content, failure) => {
  const answer = await quality.format({ workspaceRoot: testProject(files).root, path: 'x.js', content });
  expect(answer).toMatchObject({ ok: false, ...failure });
});

test('a project’s Prettier runs only from inside it, only as it was found, and not for ever', async () => {
  // The interval keeps the process alive, so only the time limit or the signal can end it.
  const { root, at, write } = testProject(ownPrettier('setInterval(() => {}, 1000)'));
  const request = {
    ...running,
    workspaceRoot: root,
    filePath: at('x.js'),
    content: 'a',
    resolution: resolveProjectPrettier(root)!,
  };
  expect(await formatWithPrettier({ ...request, timeoutMs: 50 })).toMatchObject({ failureCode: 'format_timeout' });
  expect(await formatWithPrettier({ ...request, signal: AbortSignal.abort() })).toMatchObject({
    failureCode: 'format_cancelled',
  });
  // `request` still holds the identity of the first script. If the new one were started, it would
  // print `replaced` and the answer would be a success.
  write(ownPrettier('console.log("replaced")'));
  expect(await formatWithPrettier(request)).toMatchObject({ reason: 'provider-failed' });

  const linked = testProject({ 'node_modules/.keep': '' });
  // The path lies inside the second project, but the real folder belongs to the first, so the
  // package doesn't count.
  symlinkSync(at('node_modules/prettier'), linked.at('node_modules/prettier'));
  expect(resolveProjectPrettier(linked.root)).toBeNull();
});

/**
 * `__dirname` is the folder of the script that runs, so the mark appears in the project's root for
 * a configuration or plugin there, and in the package's folder for `cli.js`.
 */
const MARK = "require('node:fs').writeFileSync(__dirname + '/ran', '');";

// Three ways for code to get in. The expected `file` is the configuration that was found, even
// where the refused module is `own.cjs`.
test.each<[string, ProjectFiles, string]>([
  ['a script', { '.prettierrc.cjs': `${MARK} module.exports = {};` }, '.prettierrc.cjs'],
  ['a name in package.json', { 'package.json': { prettier: './own.cjs' }, 'own.cjs': MARK }, 'package.json'],
  ['a plugin', { '.prettierrc': { plugins: ['./own.cjs'] }, 'own.cjs': MARK }, '.prettierrc'],
])('a configuration that is code waits for the person: %s', async (_name, files, file) => {
  const { root, at } = testProject(files);
  const request = { workspaceRoot: root, path: 'x.js', content: '{f("x")}' };
  mayRunProjectCode = false;
  expect(await quality.format(request)).toMatchObject({ ok: false, reason: 'project-code', file });
  expect(existsSync(at('ran'))).toBe(false);
  mayRunProjectCode = true;
  await quality.format(request);
  // The counterpart of the check above: with permission the same files do leave the mark, so its
  // absence before was due to the refusal. The answer itself doesn't matter here.
  expect(existsSync(at('ran'))).toBe(true);
});

test('data counts without a question, and the application’s Prettier reads it', async () => {
  mayRunProjectCode = false;
  const { root, at, write } = testProject({
    '.prettierrc': '"shared/prettier.json"',
    'node_modules/shared/prettier.json': { semi: false },
    ...ownPrettier(MARK),
  });
  const request = { workspaceRoot: root, path: 'x.js', content: 'f( "x" )' };
  // The missing semicolon shows that the shared JSON was read, as the module hook lets data
  // through. The project's 3.0.0 has the same major version as the application's Prettier, which
  // therefore may stand in for it.
  expect(await quality.format(request)).toMatchObject({ ok: true, formatted: 'f("x")\n' });
  // An older one lays out code in another way.
  write({ 'node_modules/prettier/package.json': { name: 'prettier', version: '2.8.0', bin: './cli.js' } });
  // Now `2` stands against `3`, and the domain refuses before it starts a process.
  expect(await quality.format(request)).toMatchObject({ ok: false, reason: 'project-code' });
  // Covers both calls: the project's `cli.js` would have left its mark here in either.
  expect(existsSync(at('node_modules/prettier/ran'))).toBe(false);
});
