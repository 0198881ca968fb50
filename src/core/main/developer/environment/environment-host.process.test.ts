/*
 * Exercises the environment host against real files, links and shell scripts that stand for the
 * toolchains. Each test builds its own machine in a folder, lets the host search it, and checks
 * both what the snapshots say and which programs were started. The selections live in a plain
 * object outside the host, so a test can restart the host, change them behind its back or watch
 * the moment they are stored. Scripts often tell another version than the files beside them, which
 * shows where a version came from.
 */
import { mkdirSync, rmSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import {
  bindingRefOf,
  type DeveloperEnvironmentSnapshot as Snapshot,
  type EnvironmentLanguage,
  isDeveloperEnvironmentSnapshot,
  NO_WORKSPACE_ENVIRONMENT_SNAPSHOT,
} from '#contracts/shared/developer/environment.ts';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import { createProcessExecution, type ExecuteProcess } from '../../platform/process/process-execution.ts';
import { type ProjectFiles, testProject } from '../run/testing.ts';
import { DeveloperEnvironmentHost } from './environment-host.ts';
import { VENV_SETTLE_MS } from './limits.ts';
import { boundedPathEntries, locateBundledGoExecutable, managerRoots } from './locations.ts';
import { compareVersionsDesc, isSupportedDeveloperRuntimeVersion } from './versions.ts';

const { executeProcess } = createProcessExecution();
/**
 * A shell script that prints one line whatever its arguments, which is all a version probe needs.
 */
const says = (text: string): string => `#!/bin/sh\necho '${text}'\n`;
const entryOf = (snapshot: Snapshot, wanted: EnvironmentLanguage) =>
  snapshot.languages.find(({ language }) => language === wanted)!;

/** A machine whose only programs lie in a folder of the test, with a project in "project". */
function setUp(files: ProjectFiles, links: Record<string, string> = {}) {
  const machine = testProject({ 'project/README': '', ...files });
  const { at } = machine;
  // Links are named and aimed relative to the machine's folder, as the files are, but created with
  // absolute targets.
  for (const [link, target] of Object.entries(links)) {
    mkdirSync(path.dirname(at(link)), { recursive: true });
    symlinkSync(at(target), at(link));
  }
  const root = at('project');
  // What the tests read and steer while a host runs. Hosts of one machine share it, and its
  // members are read at each call, so replacing `gate` or `selectionsStored` affects only what
  // happens afterwards.
  const world = {
    selections: {} as Record<string, string>,
    published: [] as Snapshot[],
    ran: [] as string[],
    gate: Promise.resolve(),
    selectionsStored: (): void => undefined,
  };
  const exec: ExecuteProcess = async (program, ...rest) => {
    // The host also looks in the usual places of the computer that runs the tests. Such programs
    // fail here unstarted and unrecorded, so `ran` holds only the test's own.
    if (!program.startsWith(machine.root)) return { code: 1, stdout: '', stderr: '' };
    // Recorded before the gate, so a test can wait until a probe has begun and know that it is
    // still held.
    world.ran.push(path.relative(machine.root, program));
    await world.gate;
    return await executeProcess(program, ...rest);
  };
  const clock = createTestClock();
  // A second call acts as a restart: a new host with no memory but the same stored selections.
  // PATH includes a folder of the project, so a program can be found on PATH and still have come
  // with the project.
  const start = (): DeveloperEnvironmentHost => {
    const host = new DeveloperEnvironmentHost({
      clock,
      env: { PATH: `${at('bin')}:${at('project/tools')}` },
      homeDir: at('home'),
      exec,
      getSelections: () => world.selections,
      persistSelection(_folder, language, identity) {
        const { [language]: _old, ...others } = world.selections;
        // A null identity removes the selection. The object is replaced, not changed, and the hook
        // runs only once the new one is in place.
        world.selections = identity === null ? others : { ...others, [language]: identity };
        world.selectionsStored();
      },
      onSnapshot: (snapshot) => void world.published.push(snapshot),
    });
    onTestFinished(() => host.dispose());
    return host;
  };
  const host = start();
  const select = async (language: EnvironmentLanguage, label: string): Promise<Snapshot> => {
    // Candidate ids are taken from a current snapshot, and the label needs to match only in part.
    // A label that matches nothing makes the test fail here.
    const { candidates } = entryOf(await host.snapshotFor(root), language);
    return await host.selectFor(root, {
      language,
      candidateId: candidates.find((each) => each.displayLabel.includes(label))!.id,
    });
  };
  return { ...machine, root, world, clock, host, start, select };
}

test('nothing that came with a project runs before it is selected', async () => {
  // The script says 3.12.4 and `pyvenv.cfg` says 3.12.1, so the version shown tells whether the
  // interpreter was run or only its file read.
  const { host, root, world, select } = setUp({
    'project/.venv/bin/python': says('Python 3.12.4'),
    'project/.venv/pyvenv.cfg': 'home = /x\nversion_info = 3.12.1.final.0\n',
    'project/tools/node': says('v20.0.0'),
  });
  const opened = await host.snapshotFor(root);
  // The `node` in `project/tools` is on PATH and yet not started either.
  expect(world.ran).toEqual([]);
  expect(entryOf(opened, 'python')).toMatchObject({
    availability: 'available',
    bindingId: null,
    candidates: [{ version: '3.12.1' }],
  });
  expect(isDeveloperEnvironmentSnapshot(opened)).toBe(true);
  // A snapshot must not give away where the project lies.
  expect(JSON.stringify(opened)).not.toContain(root);

  const ref = bindingRefOf(await select('python', '.venv'), 'python')!;
  expect(await host.resolveForStart(ref)).toMatchObject({ version: '3.12.4' });
  // Compared as a set, since how often the selected interpreter runs does not matter, only that
  // nothing else does.
  expect(new Set(world.ran)).toEqual(new Set(['project/.venv/bin/python']));
});

test('a Java is not started to be listed, only for a run', async () => {
  const { host, root, world, select } = setUp(
    {
      'opt/jdk/bin/java': says('openjdk version "21.0.4"'),
      'opt/jdk/release': 'IMPLEMENTOR="Sample"\nJAVA_VERSION="21.0.4"\n',
    },
    { 'bin/java': 'opt/jdk/bin/java' },
  );
  await host.snapshotFor(root);
  const ref = bindingRefOf(await select('java', '21.0.4'), 'java')!;
  expect(world.ran).toEqual([]);
  expect(await host.resolveForStart(ref)).toMatchObject({ version: '21.0.4' });
  // Started by the link under which it was found, not by the `opt/jdk/bin/java` it leads to.
  expect(world.ran).toEqual(['bin/java']);
});

test('venvs that link to one Python are each their own, and a shim keeps its name, also after a restart', async () => {
  // Both environments link to the same `bin/python3`, which is itself on PATH, so resolved paths
  // alone would make three Pythons one. The empty `release` tells no version, so this Java has to
  // be started to learn it.
  const { at, root, start, select } = setUp(
    {
      'bin/python3': says('Python 3.11.2'),
      'opt/shim': says('v22.1.0'),
      'opt/jdk/bin/java': says('openjdk version "1.8.0_392"'),
      'opt/jdk/release': '',
      'project/a/.venv/pyvenv.cfg': 'version = 3.11.2',
      'project/b/.venv/pyvenv.cfg': 'version = 3.11.2',
    },
    {
      'project/a/.venv/bin/python': 'bin/python3',
      'project/b/.venv/bin/python': 'bin/python3',
      'bin/node': 'opt/shim',
      'bin/java': 'opt/jdk/bin/java',
    },
  );
  await select('python', 'b/.venv');
  await select('node', '22.1.0');
  await select('java', '1.8.0');

  const restarted = start();
  // Nothing is laid over the variables before the folder is loaded, although the selections are
  // already stored.
  expect(restarted.terminalLaunchEnvironment(root)).toEqual({});
  const snapshot = await restarted.snapshotFor(root);
  // Environments of the project come first, by folder name, and then the interpreter from PATH.
  expect(entryOf(snapshot, 'python').candidates.map(({ displayLabel }) => displayLabel)).toEqual([
    'Python 3.11.2 (a/.venv)',
    'Python 3.11.2 (b/.venv)',
    'Python 3.11.2',
  ]);
  // The stored identity is `opt/shim`, but the program has to start as `bin/node`, the name that a
  // shim goes by.
  expect(await restarted.resolveForStart(bindingRefOf(snapshot, 'node')!)).toMatchObject({
    executablePath: at('bin/node'),
  });
  // The first two folders are put before the person's own PATH, which is `bin` and
  // `project/tools`, so `bin` appears twice. JAVA_HOME is the real folder of the JDK, not that of
  // the link.
  expect(restarted.terminalLaunchEnvironment(root)).toEqual({
    VIRTUAL_ENV: at('project/b/.venv'),
    JAVA_HOME: at('opt/jdk'),
    PATH: ['project/b/.venv/bin', 'bin', 'bin', 'project/tools'].map(at).join(':'),
  });
});

// Equal versions in one folder leave one entry. With 2.7.18 the two names are different Pythons,
// and both stay.
test.each([
  ['3.12.4', ['3.12.4']],
  ['2.7.18', ['3.12.4', '2.7.18']],
])('beside Python 3.12.4 a "python" of version %s is listed only if it is another', async (version, listed) => {
  const { host, root } = setUp({
    'bin/python3': says('Python 3.12.4'),
    'bin/python': says(`Python ${version}`),
  });
  const { candidates } = entryOf(await host.snapshotFor(root), 'python');
  expect(candidates.map((each) => each.version)).toEqual(listed);
});

test('a selection is checked before each start, and again by each refresh', async () => {
  const { host, root, at, write, world, select } = setUp({ 'bin/go': says('go version go1.21.3 linux/amd64') });
  const ref = bindingRefOf(await select('go', '1.21.3'), 'go')!;
  // A refresh that finds the same program keeps the binding and only raises the generation by one.
  // The older ref still starts on the next line, so a raised generation alone does not make it
  // stale.
  expect(bindingRefOf(await host.refreshFor(root), 'go')).toEqual({ ...ref, generation: ref.generation + 1 });
  await host.resolveForStart(ref);

  // The same path now tells another version. The start notices this by itself, before any refresh
  // has seen the change.
  write({ 'bin/go': says('go version go1.10 linux/amd64') });
  await expect(host.resolveForStart(ref)).rejects.toMatchObject({ code: 'VORN_ENV_STALE_BINDING' });
  expect(entryOf(await host.refreshFor(root), 'go')).toMatchObject({
    degradedReason: 'unsupported-version',
    bindingId: null,
  });
  // The refresh took the binding away, so the same ref is now unknown where before it was stale.
  await expect(host.resolveForStart(ref)).rejects.toMatchObject({ code: 'VORN_ENV_UNKNOWN_BINDING' });

  rmSync(at('bin/go'));
  // The selection is still stored but its file is gone, which is told apart from having no runtime
  // at all.
  expect(entryOf(await host.refreshFor(root), 'go')).toMatchObject({
    availability: 'unavailable',
    degradedReason: 'stale-binding',
  });
  await expect(host.selectFor(root, { language: 'go', candidateId: 'gone' })).rejects.toMatchObject({
    code: 'VORN_ENV_SELECTION_INVALID',
  });
  // Cleared without the host's doing, as by an edit of the settings. `followSelections` answers
  // true because something changed, and the reason becomes a missing runtime.
  world.selections = {};
  expect(await host.followSelections()).toBe(true);
  expect(entryOf(await host.snapshotFor(root), 'go').degradedReason).toBe('missing-runtime');
});

test('a virtual environment that comes or goes is noticed without a question', async () => {
  const { host, root, at, write, world, clock, select } = setUp({ 'bin/python3': says('Python 3.11.2') });
  const venv = at('project/.venv');
  await host.setActiveWorkspace(root);
  // The steps build on each other: the environment created in the second is selected there, and
  // the third deletes it. The new one shows a null version because it has no `pyvenv.cfg` and is
  // not run before it is selected.
  for (const [type, change, versions] of [
    ['update', () => undefined, ['3.11.2']],
    ['create', () => write({ 'project/.venv/bin/python': says('Python 3.12.4') }), [null, '3.11.2']],
    ['delete', () => rmSync(venv, { recursive: true }), ['3.11.2']],
  ] as const) {
    change();
    host.filesChanged([{ path: venv, type }]);
    // Changes are gathered for a while before the search, so the clock has to pass that time
    // first.
    await clock.advance(VENV_SETTLE_MS);
    const listed = () => entryOf(world.published.at(-1)!, 'python');
    // Polled, because the search that follows starts real processes, which the test clock does not
    // control.
    await expect.poll(() => listed().candidates.map(({ version }) => version)).toEqual(versions);
    // Without this selection the deletion would leave no stale binding to report.
    if (type === 'create') await select('python', '.venv');
    if (type === 'delete') expect(listed()).toMatchObject({ degradedReason: 'stale-binding', bindingId: null });
  }
});

test('a selection that comes back as a changed setting is not searched for again', async () => {
  const { host, root, world, select } = setUp({
    'project/.venv/bin/python': says('Python 3.12.4'),
    'project/.venv/pyvenv.cfg': 'home = /x\nversion = 3.12.1\n',
  });
  const followed: Promise<boolean>[] = [];
  // Calls back into the host while the selection is still being stored, as a watcher of the
  // settings would.
  world.selectionsStored = () => void followed.push(host.followSelections());
  const selected = await select('python', '.venv');
  // 3.12.4 is what the script says, so the selected interpreter was really run and its file's
  // 3.12.1 replaced.
  expect(entryOf(selected, 'python').candidates).toMatchObject([{ version: '3.12.4' }]);
  // False means that the host recognised its own change.
  expect(await Promise.all(followed)).toEqual([false]);
  expect(await host.snapshotFor(root)).toEqual(selected);
});

test('what starts right after a selection gets the version that the selected program tells', async () => {
  const { host, root, world, select } = setUp({
    'project/.venv/bin/python': says('Python 3.12.4'),
    'project/.venv/pyvenv.cfg': 'home = /x\nversion = 3.12.1\n',
  });
  const stored = new Promise<void>((resolve) => (world.selectionsStored = resolve));
  const selecting = select('python', '.venv');
  // The selection is stored by now, but `selecting` has not been awaited. A snapshot asked for in
  // between must already carry the final binding, or the start would get the 3.12.1 that the file
  // claims.
  await stored;
  const ref = bindingRefOf(await host.snapshotFor(root), 'python')!;
  expect(await host.resolveForStart(ref)).toMatchObject({ version: '3.12.4' });
  expect(bindingRefOf(await selecting, 'python')).toEqual(ref);
});

test('a selection overtakes a refresh; a folder that closes fails what waits for it', async () => {
  const { host, root, world, select } = setUp({ 'bin/python3': says('Python 3.11.2') });
  // Two requests for one folder at the same time share a single search, hence the one program run.
  await Promise.all([host.setActiveWorkspace(root), host.snapshotFor(root)]);
  expect(world.ran).toEqual(['bin/python3']);

  const gate = Promise.withResolvers<void>();
  world.gate = gate.promise;
  // Held at the gate: its probe is recorded as the second run but cannot answer yet.
  const overtaken = host.refreshFor(root);
  await expect.poll(() => world.ran).toHaveLength(2);
  // Finishes while the gate is still shut, so it neither waits for the refresh nor starts the
  // program itself. The third run, below, belongs to the next refresh.
  const selected = await select('python', '3.11');
  // The handler is attached at once and turns the rejection into a value, so it is not reported as
  // unhandled before the test looks at it.
  const detached = host.refreshFor(root).catch((error: unknown) => error);
  await expect.poll(() => world.ran).toHaveLength(3);
  // The folder is closed before the gate opens, so the refresh under way answers only after its
  // folder is gone.
  const closing = host.retainWorkspaceRoots([]);
  gate.resolve();
  await Promise.allSettled([closing, overtaken]);
  expect(selected.generation).toBe(2);
  expect(await detached).toMatchObject({ code: 'VORN_ENV_UNAVAILABLE' });
  await host.setActiveWorkspace(null);
  // The two are neighbours, so neither of the held refreshes published anything after the
  // selection.
  expect(world.published.slice(-2)).toEqual([selected, NO_WORKSPACE_ENVIRONMENT_SNAPSHOT]);
  await expect(host.resolveForStart(bindingRefOf(selected, 'python')!)).rejects.toThrow(
    'Workspace environment is not loaded',
  );
});

test('version managers list their newest first, and the managed Go counts only when it is complete', async () => {
  const go = 'linux-x64/payload/go/runtime/bin/go';
  // v9 and v20 tell numeric order from alphabetical order. The Volta one exits with 3, so it is
  // listed without a version. For Go, 0.10.0 is newer but lacks the `.complete.json` that marks
  // 0.9.0 as finished.
  const { host, root, at } = setUp({
    'home/.nvm/versions/node/v9.0.0/bin/node': says('v9.0.0'),
    'home/.nvm/versions/node/v20.1.0/bin/node': says('v20.1.0'),
    'home/.nvm/versions/node/v20.1.0/bin/npm': '',
    'home/.volta/tools/image/node/18.0.0/bin/node': '#!/bin/sh\nexit 3',
    [`store/packages/gopls/0.9.0/${go}`]: '',
    'store/packages/gopls/0.9.0/linux-x64/.complete.json': '',
    [`store/packages/gopls/0.10.0/${go}`]: '',
  });
  const { candidates } = entryOf(await host.snapshotFor(root), 'node');
  expect(candidates.map(({ displayLabel, capabilities }) => [displayLabel, ...capabilities])).toEqual([
    ['Node.js 20.1.0 (nvm)', 'npm'],
    ['Node.js 9.0.0 (nvm)'],
    ['Node.js (volta)'],
  ]);
  // 0.9.0 is chosen although 0.10.0 is there, because the unfinished one is passed over.
  expect(locateBundledGoExecutable(at('store'), 'linux-x64')).toBe(at(`store/packages/gopls/0.9.0/${go}`));
  expect(managerRoots({ homeDir: '/h', env: { NVM_DIR: '' } }, 'linux').map(({ manager }) => manager)).toEqual([
    'fnm',
    'volta',
  ]);
  // Quotes around an entry are removed, while the relative `bin` and the empty entry are dropped.
  expect(boundedPathEntries('"C:\\a b";bin;;D:\\c', 'win32')).toEqual(['C:\\a b', 'D:\\c']);
  // Equal versions still have a fixed order: the spelling with "v" comes first although it was
  // given last.
  expect(['18.19.1', '20.1.0', 'v20.1.0'].toSorted(compareVersionsDesc)).toEqual(['v20.1.0', '20.1.0', '18.19.1']);
});

test.each<[EnvironmentLanguage, string, boolean]>([
  ['python', '3.12', true],
  ['python', '3', false],
  ['python', '3.12.1.4', false],
  ['python', '4.0.0', false],
  ['go', '1.19', true],
  ['java', '1.7.0', false],
  ['java', '17', true],
])('%s %s is supported: %s', (language, version, isSupported) => {
  expect(isSupportedDeveloperRuntimeVersion(language, version)).toBe(isSupported);
});
