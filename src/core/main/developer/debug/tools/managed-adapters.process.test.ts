/*
 * Runs the managed debug adapters with real processes, while the catalog, the download and the
 * chosen Python are supplied by the test. setUp lays out a project with "bin", "payload" and
 * "staging" folders and wires them into the ports. The ports read the shared `world` object at
 * each call, so a test can change the search path or the digest between two resolutions, and they
 * count acquisitions and collect reports in it. Tests that expect a second look at an adapter
 * already resolved call invalidate() first.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, globSync, mkdirSync, realpathSync, statSync, symlinkSync } from 'node:fs';
import { expect, test } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { DEFAULT_DEBUG_ADAPTERS } from '#core/shared/developer/default-debug-adapters.ts';
import { program } from '#test/program.ts';
import { createProcessExecution } from '../../../platform/process/process-execution.ts';
import { type ProjectFiles, testProject } from '../../run/testing.ts';
import { browserExecutableCandidates, browserVersionFromProductInfo } from './browsers.ts';
import { createManagedDebugAdapters, type ManagedAdapterPorts } from './managed-adapters.ts';
import { APP_PATH, catalogWith, TARGET } from './testing.ts';

const { executeProcess } = createProcessExecution();
const DOWNLOADABLE = { version: '1.2.3', targets: { any: TARGET } };

/** Programs are looked up in "bin"; whatever is acquired lies in "payload". */
function setUp(files: ProjectFiles, tools: Record<string, object> = {}, ports: Partial<ManagedAdapterPorts> = {}) {
  // The tests match message texts such as "No browser was found", so the language must be fixed.
  setLanguage('en');
  const project = testProject(files);
  const world = { digest: 'first', acquired: 0, reports: [] as string[], PATH: project.at('bin') };
  const adapters = createManagedDebugAdapters({
    catalog: async () => catalogWith(tools),
    async acquire({ onProgress }) {
      world.acquired += 1;
      // The address with its credentials must not reach a window. The debugpy test expects a bare
      // "downloading" for this step.
      onProgress?.({ state: 'downloading', detail: 'https://me:pw@tools.example' });
      // This early "ready" must be held back as well: the reports may show "ready" once, after the
      // staging.
      onProgress?.({ state: 'ready' });
      return { root: project.at('payload'), markerSha256: world.digest };
    },
    stagingRoot: project.at('staging'),
    // By default there is neither a Python nor a Go, so a test that needs one passes it in through
    // `ports`.
    resolvePython: async () => null,
    bundledGo: () => null,
    exec: executeProcess,
    nodeExecPath: process.execPath,
    // Read at each call, so assigning `world.PATH` after setUp still takes effect.
    env: async () => ({ PATH: world.PATH }),
    ...ports,
  });
  // Starts from the application's default entry for the id, so the default arguments and
  // transports are tested as well.
  const launch = (id: string, more: object = {}, signal?: AbortSignal) =>
    adapters.resolveAdapterLaunch(
      DEFAULT_DEBUG_ADAPTERS.find((adapter) => adapter.id === id)!,
      { name: 'run', type: id, request: 'launch', ...more },
      { signal, report: ({ state, detail }) => void world.reports.push([state, detail].join(' ').trim()) },
    );
  return { ...project, world, adapters, launch, resolve: async (id: string) => (await launch(id)).adapter };
}

/**
 * The version is only claimed and need not be that of the interpreter. That is how a test gets a
 * Python 3.7.1 without having one.
 */
function systemPython(version = '3.11.2'): Partial<ManagedAdapterPorts> {
  const executablePath = program('systemPython');
  return { resolvePython: async () => ({ executablePath, realPath: executablePath, version }) };
}

test('the person’s own debugpy and delve come first, and a venv’s Python is started by its own path', async () => {
  program('debugpy');
  const { at, world, resolve } = setUp({});
  // The venv sees the system's packages, so its Python can import the debugpy that is installed
  // there.
  execFileSync(program('systemPython'), ['-m', 'venv', '--without-pip', '--system-site-packages', at('venv')]);
  // Both programs lie in one folder, so a single search path serves both lookups.
  symlinkSync(program('dlv'), at('venv/bin/dlv'));
  world.PATH = at('venv/bin');
  // A venv's python3 is usually a link to the system's interpreter. Expecting the path inside the
  // venv shows that the link is not followed, which would lose the venv.
  expect(await resolve('debugpy')).toMatchObject({ command: at('venv/bin/python3'), args: ['-m', 'debugpy.adapter'] });
  expect(await resolve('delve')).toMatchObject({ command: at('venv/bin/dlv') });
  expect(world.acquired).toBe(0);
});

test('a missing adapter says how to get it, and is found once it is there', async () => {
  // This program runs and prints a version but never says "Delve Debugger", so it must not pass
  // for delve.
  const { at, write, world, resolve } = setUp({ 'bin/dlv': '#!/bin/sh\necho another program 1.2.3' });
  await expect(resolve('debugpy')).rejects.toThrow(
    /pip install debugpy.*Managed debugpy needs a selected Python interpreter/,
  );
  // The catalog of this test is empty, so there is nothing to install. The failure adds no entry
  // to the reports checked below.
  await expect(resolve('netcoredbg')).rejects.toMatchObject({ code: 'VORN_DEVTOOL_TARGET_UNSUPPORTED' });
  await expect(resolve('delve')).rejects.toThrow('go install');
  expect(world.reports).toEqual(['error no-python-selected', 'error no-bundled-go']);
  // Now the name and the version stand on two lines, which the delve pattern allows. There is no
  // invalidate() here, because a failed resolution must not be remembered.
  write({ 'bin/dlv': '#!/bin/sh\necho Delve Debugger; echo Version: 1.20.2' });
  expect((await resolve('delve')).command).toBe(at('bin/dlv'));

  // The interpreter is checked before the download, hence no acquisition for one that is too old.
  const old = setUp({}, { debugpy: DOWNLOADABLE }, systemPython('3.7.1'));
  await expect(old.resolve('debugpy')).rejects.toThrow('Managed debugpy needs Python 3.8 or newer');
  expect(old.world.acquired).toBe(0);
});

test('debugpy is staged once for an interpreter, without links, and anew from another wheel', async () => {
  const wheel = (version: string) => ({
    'payload/debugpy/__init__.py': `__version__ = "${version}"`,
    'payload/debugpy/adapter.py': '',
  });
  const { at, write, world, adapters, resolve } = setUp(wheel('1.2.3'), { debugpy: DOWNLOADABLE }, systemPython());
  // A link in the wheel that leads elsewhere must not be carried into the stage.
  symlinkSync('/etc/passwd', at('payload/debugpy/link'));
  const stage = (await resolve('debugpy')).env!['PYTHONPATH']!;
  expect(world.reports).toEqual(['downloading', 'installing staging', 'ready']);
  expect(['adapter.py', 'link'].map((name) => existsSync(`${stage}/debugpy/${name}`))).toEqual([true, false]);
  await resolve('debugpy');
  expect(world.acquired).toBe(1);

  // The payload changes but its digest does not, so the existing stage is still used and 6.6.6
  // goes unnoticed.
  write(wheel('6.6.6'));
  adapters.invalidate();
  await resolve('debugpy');
  // With a new digest a new stage is due. The wheel now calls itself 6.6.6 while the tool is
  // listed as 1.2.3, so it is refused.
  world.digest = 'second';
  adapters.invalidate();
  await expect(resolve('debugpy')).rejects.toMatchObject({ code: 'VORN_DEVTOOL_DIGEST_MISMATCH' });
  expect(world.reports.at(-1)).toBe('error finish-failed');
  // The refused stage leaves no folder, and the first one stays.
  expect(globSync(at('staging/debugpy/*/*'))).toEqual([stage]);
});

// The long timeout is for a real Go build that starts with an empty cache.
test('delve is built offline from its source, once', { timeout: 180_000 }, async () => {
  const go = realpathSync(program('go'));
  const { at, write, adapters, resolve } = setUp(
    {
      'payload/delve-1/go.mod': 'module github.com/go-delve/delve\n\ngo 1.19\n',
      'payload/delve-1/vendor/modules.txt': '',
      'payload/delve-1/cmd/dlv/main.go':
        'package main\nimport "os"\nfunc main() { os.Stdout.WriteString("Version: 1.2.3") }\n',
    },
    { delve: DOWNLOADABLE },
    { bundledGo: () => go },
  );
  const built = await resolve('delve');
  expect(execFileSync(built.command, { encoding: 'utf8' })).toBe('Version: 1.2.3');
  expect(globSync(at('staging/delve/*/*/*'))).toEqual([built.command]);
  // A second build would fail on this source, so an equal result proves that the first binary was
  // used again.
  write({ 'payload/delve-1/cmd/dlv/main.go': 'no Go' });
  adapters.invalidate();
  expect(await resolve('delve')).toEqual(built);
});

test('an entry is made runnable, unless it leads out of its payload; a cancelled start installs nothing', async () => {
  const tools = { netcoredbg: DOWNLOADABLE, codelldb: DOWNLOADABLE };
  const { at, world, launch, resolve } = setUp({ 'payload/netcoredbg/netcoredbg': '', outside: '' }, tools);
  // The signal is aborted before the start, so the download must not even begin.
  await expect(launch('netcoredbg', {}, AbortSignal.abort())).rejects.toMatchObject({ code: 'VORN_DEVTOOL_CANCELLED' });
  expect(world.acquired).toBe(0);
  // The mask drops the file type from the mode and leaves the permission bits.
  expect(statSync((await resolve('netcoredbg')).command).mode & 0o777).toBe(0o755);
  mkdirSync(at('payload/extension/adapter'), { recursive: true });
  // The link lies inside the payload but its target does not, and it is the target that counts.
  symlinkSync(at('outside'), at('payload/extension/adapter/codelldb'));
  await expect(resolve('codelldb')).rejects.toThrow('js-debug payload does not contain its entrypoint');
});

test('a browser launch gets the js-debug that ships and a browser that told its version', async () => {
  // The entry only has to exist in the application's folder, since this test never starts the
  // adapter.
  const shipped = () => ({ root: APP_PATH, version: '1', digest: '', entry: 'package.json' });
  const browsers = {
    'bin/google-chrome': '#!/bin/sh\necho Google Chrome 0.1.2.3',
    'bin/chromium': '#!/bin/sh\necho Chromium 120.0.1.2 on Debian',
  };
  const { at, world, launch } = setUp(browsers, {}, { shipped });
  // The program named in the configuration must give way to the verified browser.
  const { adapter, configuration } = await launch('js-debug-browser', {
    browser: 'chrome',
    runtimeExecutable: '/evil',
  });
  expect(adapter).toMatchObject({ id: 'js-debug-browser', command: process.execPath });
  expect(configuration).toMatchObject({ type: 'pwa-chrome', runtimeExecutable: at('bin/chromium') });
  await expect(launch('js-debug-browser', { browser: 'msedge' })).rejects.toThrow('No browser was found');
  expect(world.acquired).toBe(0);

  expect(browserExecutableCandidates('win32', { ProgramFiles: 'C:\\P', ProgramW6432: 'c:\\p' })).toHaveLength(4);
  // The product name must match in full, apart from case and outer spaces: "Chrome" alone gives
  // null.
  expect(['Chrome', ' google chrome'].map((name) => browserVersionFromProductInfo('chrome', name, '1.2.3.4'))).toEqual([
    null,
    '1.2.3.4',
  ]);
});
