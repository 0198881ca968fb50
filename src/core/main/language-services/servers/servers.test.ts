/*
 * Checks the ESLint lookup and its issues, the interpreter given to pyright, and the limits on
 * reading schemas. The lookup runs on real files in temporary folders, because links and missing
 * directories decide its result. The schema tests pass in their own `resolveInside` or `fetch`, so
 * they need neither a window nor a network. Most expectations compare issue codes, and a few
 * compare translated words.
 */
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { describe, expect, test } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { writeFiles } from '#test/driver/fixture.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { SCHEMA_CONTENT_LIMITS } from '../limits.ts';
import { providerStateFingerprint, providerStateProgress } from '../traffic/provider-state.ts';
import { eslintWorkspaceConfiguration } from './eslint-configuration.ts';
import { eslintIssueForLog, eslintIssueForNotification, eslintIssueForRequest } from './eslint-issues.ts';
import { schemaContentReader } from './schemas.ts';
import { languageServerWorkspaceConfiguration } from './server-settings.ts';

// Some expectations below match English words, such as 'not available', so the language has to be
// fixed before the tests run.
setLanguage('en');

describe('ESLint', () => {
  // None of these tests writes `src/new`, so by default the search starts from a file and a
  // directory that do not exist yet. The section 'eslint.part' counts as ESLint's because of the
  // dot after the name.
  const answerFor = (root: string, file = join(root, 'src/new/a.js')) =>
    eslintWorkspaceConfiguration(root, { section: 'eslint.part', scopeUri: pathToFileURL(file).href })!;

  // In the first case the legacy file in `src` wins over the flat one at the root, because the
  // nearer directory decides. In the second, `src/package.json` has no `eslintConfig` and is
  // passed over; at the root the flat file then comes before `.eslintrc`.
  test.each([
    [{ 'eslint.config.js': '', 'src/.eslintrc.json': '' }, 'src/.eslintrc.json', false],
    [{ '.eslintrc': '', 'eslint.config.mjs': '', 'src/package.json': '{}' }, 'eslint.config.mjs', true],
  ])('among %j takes %s', (files, name, useFlatConfig) => {
    const root = temporaryFolder();
    writeFiles(root, files);
    const { settings, issue } = answerFor(root);
    expect(settings).toMatchObject({ validate: 'on', useFlatConfig, experimental: { useFlatConfig: false } });
    expect(settings['options']).toEqual({
      overrideConfigFile: join(root, name),
      ...(!useFlatConfig && { useEslintrc: false }),
    });
    expect(issue).toBeUndefined();
  });

  test('takes the configuration of a package, and leaves the items of others alone', () => {
    const root = temporaryFolder();
    writeFiles(root, { 'package.json': '{"eslintConfig":{"root":true}}' });
    expect(answerFor(root).settings['options']).toEqual({ overrideConfig: { root: true }, useEslintrc: false });
    // The name merely begins with the same letters. Without a dot after 'eslint' it is another
    // server's section, and null leaves it to others.
    expect(eslintWorkspaceConfiguration(root, { section: 'eslintish' })).toBeNull();
  });

  test('stays off, and says why, when it has nothing inside the project to go by', () => {
    // The outer folder holds a valid configuration on purpose: a search that climbed past the
    // project root would find it, and 'bare' would not be MISSING.
    const outer = temporaryFolder();
    const projects = { 'bare/a.js': '', 'linked/a.js': '', 'list/package.json': '{"eslintConfig":[]}' };
    writeFiles(outer, { 'eslint.config.js': '', ...projects });
    // The link lies inside the project but its target does not, and the real path is what counts.
    symlinkSync(join(outer, 'eslint.config.js'), join(outer, 'linked/eslint.config.js'));
    // 'list' is invalid because its `eslintConfig` is an array and not a record, 'gone' because
    // the root itself does not exist.
    const answers = ['bare', 'linked', 'list', 'gone'].map((name) => answerFor(join(outer, name)));
    // Here the root is fine, but the file asked about lies beside it.
    answers.push(answerFor(join(outer, 'bare'), join(outer, 'a.js')));
    // Splitting 'VORN_LSP_ESLINT_CONFIG_MISSING' at 'CONFIG_' leaves 'MISSING'. An answer without
    // an issue would show as 'undefined'.
    expect(answers.map(({ settings, issue }) => `${settings['validate']} ${issue?.code.split('CONFIG_')[1]}`)).toEqual([
      'off MISSING',
      'off OUTSIDE_ROOT',
      'off INVALID',
      'off INVALID',
      'off OUTSIDE_ROOT',
    ]);
  });

  // The line break in the first case has to become a space before the plugin pattern can match
  // across it. That text also mentions `eslint.config`, so it checks the order of the patterns as
  // well.
  test.each([
    ["Cannot find package\n'eslint-plugin-x' imported from eslint.config.js", 'VORN_LSP_ESLINT_PLUGIN_MISSING'],
    ['could not find config file', 'VORN_LSP_ESLINT_CONFIG_MISSING'],
    ["Error while loading rule 'x'", 'VORN_LSP_ESLINT_CONFIG_INVALID'],
    ["The library doesn't export an ESLint class", 'VORN_LSP_ESLINT_LIBRARY_MISSING'],
    ['ESLint server is running', undefined],
  ])('that logs %j has the issue %s', (line, code) => {
    expect(eslintIssueForLog(line)?.code).toBe(code);
  });

  test('names a file in an issue only inside the root', () => {
    const status = (state: number) =>
      eslintIssueForNotification('eslint/status', { state, uri: 'file:///p/a.js' }, '/p');
    expect([status(2), status(3)?.filePath]).toEqual([null, '/p/a.js']);
    const issue = eslintIssueForRequest('eslint/noLibrary', { source: { uri: 'file:///q/a.js' } }, '/p');
    // Comparing the keys shows that `filePath` is absent, not merely undefined.
    expect(Object.keys(issue!)).toEqual(['code', 'detail']);
  });

  test('keeps its exact issue against a vague failure', () => {
    const event = { filePath: '', serverId: 'a', state: 'degraded', code: 'VORN_A' } as const;
    const stored = providerStateFingerprint(undefined, event)!;
    // The later event has a vaguer failure and no code, so it yields no new fingerprint; a
    // different code, in the next line, does.
    expect(providerStateFingerprint(stored, { filePath: '', serverId: 'a', state: 'failed', detail: 'x' })).toBeNull();
    expect(providerStateFingerprint(stored, { ...event, code: 'VORN_B' })).not.toBeNull();
    expect(providerStateProgress(event).detail).toBe('VORN_A: Language provider is unavailable');
  });
});

test('pyright is told the selected interpreter for its own sections', () => {
  // The three answers cover a part of the 'python' section, a section under another name, and the
  // right section with no interpreter selected. The last two give null.
  const answer = (section: string, python: string | null) =>
    languageServerWorkspaceConfiguration('pyright-langserver', section, '/p', () => python);
  expect([answer('python.analysis', '/v/python'), answer('pyright', '/v/python'), answer('python', null)]).toEqual([
    { pythonPath: '/v/python' },
    null,
    null,
  ]);
});

describe('a schema', () => {
  // Nothing aborts this signal, so a download in these tests has to end by its own limits.
  const wanted = new AbortController().signal;

  test('is read from a file only where the window may read, and from no other scheme', async () => {
    const folder = temporaryFolder();
    // Both files exist, so the refusal of 'secret.json' comes from `resolveInside` and not from a
    // failed read.
    writeFiles(folder, { 'open.json': '{}', 'secret.json': '{}' });
    const read = schemaContentReader(
      { fetch, resolveInside: (path) => (path.endsWith('open.json') ? path : null) },
      wanted,
    );
    expect(await read(pathToFileURL(join(folder, 'open.json')).href)).toBe('{}');
    await expect(read(pathToFileURL(join(folder, 'secret.json')).href)).rejects.toThrow('not available');
    await expect(read('data:application/json,{}')).rejects.toThrow('neither a file nor a web address');
  });

  // Without the header the size shows only while the chunks are counted; with it the body is
  // refused before any chunk is read. Both ways must cancel the stream.
  test.each([[{}], [{ 'content-length': String(SCHEMA_CONTENT_LIMITS.maxBytes + 1) }]])(
    'that never ends is cut off (%j)',
    async (headers) => {
      let isCancelled = false;
      // Each pull adds one MiB and nothing closes the stream, so a reader without a limit would go
      // on until the timeout.
      const body = new ReadableStream({
        pull: (controller) => controller.enqueue(new Uint8Array(1024 * 1024)),
        cancel: () => void (isCancelled = true),
      });
      const read = schemaContentReader({ fetch: async () => new Response(body, { headers }) }, wanted);
      await expect(read('https://example.test/a')).rejects.toMatchObject({ code: 'VORN_LSP_SCHEMA_TOO_LARGE' });
      expect(isCancelled).toBe(true);
    },
  );
});
