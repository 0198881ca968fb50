/*
 * Resolves catalogued language servers against real temporary folders and checks which file would
 * be started, from which source and with what arguments and environment, or which code the failure
 * has. `setUp` puts the application, the project, the person's commands and a finished install
 * under one base, and each test supplies only the files that it is about. `outcome` turns a launch
 * or a failure into one text for the tables, while `resolve` gives the whole launch. The suites
 * are skipped on Windows, as they expect POSIX paths and use shell scripts.
 */
import { chmodSync, existsSync, mkdirSync, symlinkSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { describe, expect, test } from 'vitest';
import type { LanguageServerConfig } from '#core/shared/lsp/capabilities.ts';
import { DEFAULT_LANGUAGE_SERVERS, ESLINT_LANGUAGE_SERVER_ID as ESLINT } from '#core/shared/lsp/default-servers.ts';
import { writeFiles } from '#test/driver/fixture.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { createProcessExecution } from '../../platform/process/process-execution.ts';
import type { RuntimeOverrides } from '../contract.ts';
import { createOnDemandLanguageServerResolver } from './resolve.ts';

const PYRIGHT = 'pyright-langserver';
/**
 * Names only the platform and architecture that the test runs on, so the entry fits on any
 * machine.
 */
const manifestOf = (servers: object) =>
  JSON.stringify({ schemaVersion: 1, targets: { [`${process.platform}-${process.arch}`]: { servers } } });

/** One folder with the application, a project, the person's commands, and what an install leaves. */
function setUp(files: Readonly<Record<string, string>>, overrides: Partial<RuntimeOverrides> = {}) {
  const base = temporaryFolder();
  // Made apart from the files, since many tests put nothing into the project.
  mkdirSync(join(base, 'project'));
  writeFiles(base, files);
  // The fake Ruff scripts are really run, so they need the permission to be executed.
  for (const name of Object.keys(files)) chmodSync(join(base, name), 0o755);
  const resolver = createOnDemandLanguageServerResolver(
    {
      async ensureInstalled() {
        // The install exists only if the test wrote files under `installed`. `NO_PACKAGE` as an
        // outcome therefore means that no earlier source was accepted and the installer had
        // nothing either.
        if (!existsSync(join(base, 'installed'))) throw Object.assign(new Error('No package'), { code: 'NO_PACKAGE' });
        return { root: join(base, 'installed') };
      },
    },
    () => {},
    { projectPythonExecutable: () => join(base, 'project/venv/python'), ...createProcessExecution() },
  );
  // The application's own `.bin` comes before the person's `bin` on the search path, so a test can
  // show that a command found there is not taken for the person's.
  const runtime = {
    appPath: join(base, 'app'),
    userDataPath: join(base, 'data'),
    environment: { PATH: [join(base, 'app/node_modules/.bin'), join(base, 'bin')].join(delimiter), KEPT: 'host' },
    // The recognisable `/tools` at the end shows that a search path went through this function.
    pathWithUserToolDirectories: (path: string) => `${path}${delimiter}/tools`,
    ...overrides,
  };
  const resolve = async (id: string, changes: Partial<LanguageServerConfig> = {}) => {
    // The id must be one of the default servers. Changes replace whole fields, so a given `args`
    // or `env` is not merged with the default.
    const config = { ...DEFAULT_LANGUAGE_SERVERS.find((server) => server.id === id)!, ...changes };
    return await resolver(config, join(base, 'project'), runtime);
  };
  /** Where it came from and which file it is, or the failure's code. */
  const outcome = (id: string, changes?: Partial<LanguageServerConfig>) =>
    resolve(id, changes).then(
      ({ source, command }) => `${source} ${command.slice(base.length + 1)}`,
      ({ code }: { code: string }) => code,
    );
  return { base, resolve, outcome };
}

const ENTRY = { kind: 'script', command: 'server.js', args: [] };
const RUNTIME = 'app/assets/language-servers';
/**
 * The manifest and the file that the default entry names, side by side, so the entry can be
 * started unless a test changes it.
 */
const inDirectory = (directory: string, id: string, entry: object = ENTRY) => ({
  [`${directory}/manifest.json`]: manifestOf({ [id]: entry }),
  [`${directory}/server.js`]: '',
});
const DEVELOPMENT = { 'app/node_modules/pyright/langserver.index.js': '' };

describe.skipIf(process.platform === 'win32')('a catalogued server', () => {
  // The first four rows give the order of precedence: each takes away what won in the row before,
  // from the person's command through the shipped runtime and the development copy to the install.
  // The later rows show that a broken manifest of the shipped runtime is an error, even with a
  // good install at hand.
  test.each([
    [`custom bin/${PYRIGHT}`, { [`bin/${PYRIGHT}`]: '', ...inDirectory(RUNTIME, PYRIGHT), ...DEVELOPMENT }],
    [`runtime ${RUNTIME}/server.js`, { ...inDirectory(RUNTIME, PYRIGHT), ...DEVELOPMENT }],
    [
      'development app/node_modules/pyright/langserver.index.js',
      { [`app/node_modules/.bin/${PYRIGHT}`]: '', ...inDirectory(RUNTIME, 'other'), ...DEVELOPMENT },
    ],
    ['runtime installed/server.js', inDirectory('installed', PYRIGHT)],
    ['NO_PACKAGE', {}],
    ['VORN_LSP_BUNDLE_MISSING', { ...inDirectory('installed', 'other') }],
    ['VORN_LSP_BUNDLE_INVALID', { [`${RUNTIME}/manifest.json`]: '{', ...inDirectory('installed', PYRIGHT) }],
    ['VORN_LSP_BUNDLE_INVALID', { [`${RUNTIME}/manifest.json`]: '{"schemaVersion":2,"targets":{}}' }],
  ])('resolves to %s (%#)', async (expected, files) => {
    expect(await setUp(files).outcome(PYRIGHT)).toBe(expected);
  });

  test('has no development entry when packaged, nor any copy of ours under another command', async () => {
    expect(await setUp(DEVELOPMENT, { isPackaged: true }).outcome(PYRIGHT)).toBe('NO_PACKAGE');
    // Another command means a program of the person's own. Its absence is reported as such, with
    // no fallback to the development copy and without the installer's code.
    expect(await setUp(DEVELOPMENT).outcome(PYRIGHT, { command: 'mine' })).toBe('ENOENT');
  });

  test('is looked up on its own search path when it has one', async () => {
    const { base, resolve } = setUp({ 'own/mine': '' });
    const { env } = await resolve(PYRIGHT, { command: 'mine', env: { PATH: join(base, 'own'), MORE: '1' } });
    // The configured `PATH` replaces the host's and is still extended by `/tools`, while the
    // host's other variables stay.
    expect(env).toEqual({ PATH: `${base}/own:/tools`, KEPT: 'host', MORE: '1' });
  });

  // `INVALID` is for entries that are malformed or lead out of the install, `MISSING` for those
  // that name something inside it that is not there.
  test.each([
    [{ command: '../outside.js' }, 'VORN_LSP_BUNDLE_INVALID'],
    [{ command: 'link.js' }, 'VORN_LSP_BUNDLE_INVALID'],
    [{ prependPath: ['{runtime}/..'] }, 'VORN_LSP_BUNDLE_INVALID'],
    [{ systemCommand: 'both' }, 'VORN_LSP_BUNDLE_INVALID'],
    [{ env: { A: 1 } }, 'VORN_LSP_BUNDLE_INVALID'],
    [{ typescriptSdk: 'absent.js' }, 'VORN_LSP_RESOURCE_MISSING'],
    [{ prependPath: ['absent'] }, 'VORN_LSP_RESOURCE_MISSING'],
  ])('is not started from an entry with %j', async (fields, code) => {
    const { base, outcome } = setUp({
      ...inDirectory('installed', PYRIGHT, { ...ENTRY, ...fields }),
      'outside.js': '',
    });
    // The target exists, so the rows that lead to it are refused for where it lies and not because
    // it is absent.
    symlinkSync(join(base, 'outside.js'), join(base, 'installed/link.js'));
    expect(await outcome(PYRIGHT)).toBe(code);
  });

  test('gets the tokens, the directories and the Java of its entry', async () => {
    // The first argument starts with a token and comes out as a normalised path. The second has
    // its token further in, so only the token is replaced and `/x/..` stays. An unknown token is
    // passed on as written.
    const args = ['{storage}/x/..', '--in={workspace}/x/..', '{unknown}'];
    const entry = { kind: 'java', command: '{runtime}/s.jar', args, prependPath: ['jre'], env: { AT: '{runtime}' } };
    // The `java` is found through the entry's `prependPath`, and the jar under `bundles` has to
    // turn up in the initialization options.
    const own = { 'installed/s.jar': '', 'installed/jre/java': '', 'installed/bundles/debug.jar': '' };
    const { base, resolve } = setUp({ ...inDirectory('installed', 'jdtls', entry), ...own });
    const launch = await resolve('jdtls', { args: ['--mine'] });
    expect(launch).toMatchObject({
      command: `${base}/installed/jre/java`,
      args: [
        '-jar',
        `${base}/installed/s.jar`,
        expect.stringMatching(/\/data\/LanguageServers\/jdtls\/[0-9a-f]{20}$/),
        `--in=${base}/project/x/..`,
        '{unknown}',
        '--mine',
      ],
      env: { AT: `${base}/installed` },
      initializationOptions: { bundles: [`${base}/installed/bundles/debug.jar`] },
    });
    // The storage directory is made during resolution, as nothing in this test creates it.
    expect(existsSync(launch.args[2]!)).toBe(true);
  });
});

describe.skipIf(process.platform === 'win32')('a project’s own', () => {
  // Changes replace whole manifest fields, and the program file is written in any case, so a
  // refusal comes from the manifest alone.
  const eslintPackage = (directory: string, changes: object = {}) => {
    const manifest = { name: 'vscode-langservers-extracted', version: '4.10.0', bin: { [ESLINT]: `bin/${ESLINT}` } };
    return {
      [`${directory}/package.json`]: JSON.stringify({ ...manifest, ...changes }),
      [`${directory}/bin/${ESLINT}`]: '',
    };
  };
  const LOCAL = 'project/node_modules/vscode-langservers-extracted';
  // Both an install and a command on the search path stand ready. The outcome `runtime` thus shows
  // that a refused local copy gives way to the install, not to the person's command.
  const fallback = { ...inDirectory('installed', ESLINT), [`bin/${ESLINT}`]: '' };

  // Versions 4.10.0 and 4.11.0 pass, 4.9.9 and 5.0.0 do not. The path in `bin` has to match to the
  // letter: `./bin/` is refused although it leads to the same file.
  test.each([
    [{}, 'project-local'],
    [{ version: '4.11.0' }, 'project-local'],
    [{ version: '4.9.9' }, 'runtime'],
    [{ version: '5.0.0' }, 'runtime'],
    [{ name: 'other' }, 'runtime'],
    [{ bin: { [ESLINT]: `./bin/${ESLINT}` } }, 'runtime'],
  ])('ESLint server with %j: %s, and never with a search path', async (changes, source) => {
    const { resolve } = setUp({ ...eslintPackage(LOCAL, changes), ...fallback });
    // A `PATH` from the settings must not get through either, so the given `/bin` is replaced.
    expect(await resolve(ESLINT, { env: { PATH: '/bin' } })).toMatchObject({
      source,
      env: { PATH: '', NODE_PATH: '' },
    });
  });

  // The version may come on either output stream, and 0.5.3 is accepted where 0.5.2 is not. A
  // failing exit code counts against a program even if the version that it printed would do.
  test.each([
    ['echo ruff 0.5.3', 'project-local project/venv/ruff'],
    ['echo ruff 0.14.0 >&2', 'project-local project/venv/ruff'],
    ['echo ruff 0.5.2', 'NO_PACKAGE'],
    ['echo ruff 1.0.0; exit 1', 'NO_PACKAGE'],
  ])('Ruff that answers by "%s": %s', async (script, expected) => {
    // The `bin/ruff` on the search path is there to show that it is not used when the project's
    // own is refused.
    const { outcome } = setUp({ 'project/venv/ruff': `#!/bin/sh\n${script}\n`, 'bin/ruff': '' });
    expect(await outcome('ruff')).toBe(expected);
  });

  test('tool is not one that a link brings in from outside', async () => {
    const outside = { ...eslintPackage('outside'), 'outside/ruff': '#!/bin/sh\necho ruff 1.0.0\n' };
    // The `.keep` file only brings `node_modules` into being, so that the link can be put there.
    const { base, outcome } = setUp({ ...outside, 'project/node_modules/.keep': '' });
    symlinkSync(join(base, 'outside'), join(base, LOCAL));
    symlinkSync(join(base, 'outside'), join(base, 'project/venv'));
    // Both tools have a name and version that would be accepted in the project itself, so it is
    // the link that rules them out.
    expect([await outcome(ESLINT), await outcome('ruff')]).toEqual(['NO_PACKAGE', 'NO_PACKAGE']);
  });
});
