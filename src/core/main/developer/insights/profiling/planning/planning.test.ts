/*
 * Checks the planning of profiler runs and the search for their tools against real files in
 * temporary folders. Most planning tests go through `planned`, which computes all presets for one
 * file and turns the wanted one into a command line or a reason, so that a case is a plain
 * comparison of text. The tools in those command lines are made-up paths and are not started. The
 * tests of tool discovery do start processes: they write small shell scripts that answer as a
 * profiler would, or fail to.
 */
import { realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { profileCommandPreview, type ProfilerId } from '#contracts/shared/developer/profiling/plans.ts';
import { writeFiles } from '#test/driver/fixture.ts';
import { temporaryFolder } from '../../../../filesystem/testing/temporary-folder.ts';
import { createProcessExecution } from '../../../../platform/process/process-execution.ts';
import { zipFixture } from '../../../../platform/zip/testing.ts';
import { languageProfileTarget } from '../../../run/language-profile-target/language-launch.ts';
import { inspectJar, manifestMainClass } from '../../../run/language-profile-target/runnable-jar.ts';
import type { ProfilingFacts } from '../contract.ts';
import { nativeProfilerTools, verifyNativeProfilerTool } from '../tools/native-tools.ts';
import { discoverPySpyExecutable, verifyPySpyExecutable } from '../tools/py-spy.ts';
import { profileLabel, targetOf } from './plan-parts.ts';
import { planProfilingPreset, profilingPresetsFor } from './presets.ts';

const { executeProcess } = createProcessExecution();
/**
 * With every tool present on Linux, a case takes away or changes only the fact that it is about.
 */
const FACTS: ProfilingFacts = {
  pySpyExecutable: '/py-spy',
  pythonExecutable: '/python',
  goExecutable: '/go',
  nodeExecutable: '/node',
  dotnetExecutable: '/dotnet',
  javaExecutable: '/java',
  dotnetTraceExecutable: '/dotnet-trace',
  perfExecutable: '/perf',
  wprExecutable: '/wpr',
  asyncProfilerLibrary: '/libasyncProfiler.so',
  platform: 'linux',
  recordingInstance: 'VornProfile1',
  nodeReadsTypeScript: false,
};

function project(files: Readonly<Record<string, string>>): string {
  // The temporary folder may itself be reached through a link. Authorized paths come back
  // resolved, and would not match `root` when it is replaced by `ROOT`.
  const root = realpathSync(temporaryFolder());
  writeFiles(root, files);
  return root;
}

/** The command lines, with "OUT" for the artifact's stem, or the reason for having none. */
async function planned(root: string, profiler: ProfilerId, target: string, facts: Partial<ProfilingFacts> = {}) {
  // Resolves links and throws for a missing path, which lets the search for `go.mod` move on to
  // the parent folder. It does not confine anything to the root.
  const authorizeWithin = (path: string): string => realpathSync(path);
  // The runtimes come from the facts of the case, so that a case without Java also has none when
  // the launch is worked out.
  const launchOf = (_: string, path: string, { javaExecutable: java, dotnetExecutable: dotnet }: ProfilingFacts) =>
    languageProfileTarget(root, path, authorizeWithin, { java, dotnet }, inspectJar);
  const ports = { authorizeWithin, languageProfileTarget: launchOf };
  const presets = await profilingPresetsFor(ports, root, { ...FACTS, ...facts }, target);
  const preset = presets.find((each) => each.profiler === profiler)!;
  if (preset.state === 'unavailable') return preset.reason;
  return profileCommandPreview(preset.plan)
    .replaceAll(`.vorn/profiles/${targetOf(target).artifactStem}`, 'OUT')
    .replaceAll(pathToFileURL(root).href, 'ROOT')
    .replaceAll(root, 'ROOT');
}

/**
 * `^$` matches no test's name, so that only benchmarks run.
 */
const GO = '/go test -run "^$" -bench .';
/**
 * The build output is already in place, because the expected command starts `app.dll` and builds
 * nothing.
 */
const CSHARP = {
  'app/app.csproj': '<Project><PropertyGroup><OutputType>Exe</OutputType></PropertyGroup></Project>',
  'app/a.cs': '',
  'app/bin/Debug/net8.0/app.dll': '',
  'app/bin/Debug/net8.0/app.runtimeconfig.json': '{"runtimeOptions":{"tfm":"net8.0"}}',
};

// `-a.PY` shows that a leading dash gets `./` and that the extension may be in capitals. For
// `a/b/m.go` the module is in `a`, so the command runs there, names `./b` and reaches its outputs
// through `../`. Node takes folder and name as two arguments, which the `OUT` replacement can't
// match, hence the digest written out. Where two things are missing, the case fixes which reason
// wins: the runtime before the tool, and the target before perf.
test.for<[ProfilerId, string, Record<string, string>, Partial<ProfilingFacts>, string]>([
  ['py-spy', '-a.PY', {}, {}, '/py-spy record --format speedscope --output OUT.speedscope.json -- /python ./-a.PY'],
  ['py-spy', 'a.py', {}, { pySpyExecutable: null, pythonExecutable: null }, 'runtime-not-selected'],
  ['go-pprof', 'a/b/m.go', { 'a/go.mod': '' }, {}, `${GO} -cpuprofile ../OUT.pprof -o ../OUT.test ./b`],
  ['go-pprof', 'm.go', { 'go.mod': '' }, {}, `${GO} -cpuprofile OUT.pprof -o OUT.test .`],
  ['go-pprof', 'm.go', {}, {}, 'target-unsupported'],
  ['go-pprof', 'm.go', {}, { goExecutable: null }, 'runtime-not-selected'],
  ['node-cpu-prof', 'a.ts', {}, {}, 'target-unsupported'],
  [
    'node-cpu-prof',
    'a.ts',
    {},
    { nodeReadsTypeScript: true },
    '/node --cpu-prof --cpu-prof-dir .vorn/profiles --cpu-prof-name a-0d18d4eb.cpuprofile a.ts',
  ],
  ['node-cpu-prof', 'a.tsx', {}, { nodeReadsTypeScript: true }, 'target-unsupported'],
  [
    'dotnet-trace',
    'app/a.cs',
    CSHARP,
    {},
    '/dotnet-trace collect --format Speedscope --output OUT.nettrace -- /dotnet ROOT/app/bin/Debug/net8.0/app.dll',
  ],
  ['dotnet-trace', 'app/a.cs', CSHARP, { dotnetTraceExecutable: null }, 'tool-missing'],
  [
    'async-profiler',
    'A.java',
    { 'A.java': 'class A { void main() {} }' },
    {},
    '/java -agentpath:/libasyncProfiler.so=start,event=cpu,collapsed,file=OUT.collapsed ROOT/A.java',
  ],
  ['perf', 'main.c', { 'main.c': '' }, { perfExecutable: null }, 'target-unsupported'],
])('%s for %s', async ([profiler, target, files, facts, expected]) => {
  expect(await planned(project(files), profiler, target, facts)).toBe(expected);
});

// tsx is tried first. Its entry starts with `./` but climbs, and `evil.mjs` does exist, so it is
// the path that is refused and not a missing file. ts-node declares no exports and falls back to
// its conventional `./esm.mjs`.
test('a loader whose entry leaves its package gives way to the next', async () => {
  const root = project({
    'node_modules/tsx/package.json': '{"name":"tsx","version":"4","exports":"./../evil.mjs"}',
    'node_modules/evil.mjs': '',
    'node_modules/ts-node/package.json': '{"name":"ts-node","version":"10"}',
    'node_modules/ts-node/esm.mjs': '',
  });
  expect(await planned(root, 'node-cpu-prof', 'a.ts')).toMatch(/--loader ROOT\/node_modules\/ts-node\/esm.mjs a.ts$/);
  // A plain script needs no loader, so none is added although one is installed.
  expect(await planned(root, 'node-cpu-prof', 'a.js')).toMatch(/cpuprofile a.js$/);
});

test('a recording on Windows is named, in each of its steps', () => {
  const languageLaunch = { language: 'native', command: '/a.exe', args: [], target: 'b/a.exe', cwd: 'b' } as const;
  const facts = { ...FACTS, platform: 'win32', nodeLoader: null, languageLaunch } as const;
  // The slash at the end of `out/` must not be doubled in the path that the stop command gets.
  const preset = planProfilingPreset('etw', facts, { path: 'a.c', outputDirectory: 'out/', artifactStem: 'a' });
  // An unavailable preset makes the left side `false`, which fails the comparison.
  expect(preset.state === 'available' && profileCommandPreview(preset.plan).split('\n')).toEqual([
    '/wpr -start CPU -filemode -instancename VornProfile1',
    '/a.exe',
    '/wpr -stop ../out/a.etl -instancename VornProfile1',
    '/wpr -cancel -instancename VornProfile1 (cleanup)',
  ]);
});

test('long and odd paths get a label that fits and a stem of their own', () => {
  // An emoji takes two UTF-16 units, so a cut by length can leave half of one, which
  // `isWellFormed` would report. The 255 units are 7 for `perf · `, 1 for the ellipsis and 247 for
  // the tail: 123 emojis and the `a`.
  const label = profileLabel('perf', '😀'.repeat(200) + 'a');
  expect([label.length, label.isWellFormed(), label.slice(0, 8)]).toEqual([255, true, 'perf · …']);
  // Each of these names shrinks to `_`, so the stems differ by the digest of the whole path alone.
  expect(new Set(['a/ф.js', 'b/ф.js', 'a/я.js'].map((path) => targetOf(path).artifactStem)).size).toBe(3);
});

test('a jar is launched when it is the only one, and holds the class that it names', async () => {
  // The sources jar is there from the start and must not count as a second candidate.
  const root = project({ 'src/A.kt': '', 'build/libs/app-sources.jar': '' });
  // The manifest breaks the class name over two lines; a line that starts with a space continues
  // the one before, which gives `a.AKt` and so the entry `a/AKt.class`. Class files begin with
  // `cafebabe`, so the first jar names a class that isn't one.
  const writeJar = (magic: string): void => {
    const entries = [
      { name: 'META-INF/' },
      { name: 'META-INF/MANIFEST.MF', content: 'Main-Class: a.A\r\n Kt\r\n\r\n' },
      { name: 'a/AKt.class', content: Buffer.from(`${magic}00000041`, 'hex') },
    ];
    writeFileSync(join(root, 'build/libs/app.jar'), zipFixture(entries));
  };
  writeJar('deadbeef');
  expect(await planned(root, 'java-jfr', 'src/A.kt')).toBe('target-unsupported');
  writeJar('cafebabe');
  expect(await planned(root, 'java-jfr', 'src/A.kt')).toMatch(/settings=profile -jar ROOT\/build\/libs\/app.jar$/);
  // A second candidate, even an empty one in another build folder, makes the choice ambiguous, and
  // then nothing is launched.
  writeFiles(root, { 'target/other.jar': '' });
  expect(await planned(root, 'java-jfr', 'src/A.kt')).toBe('target-unsupported');
});

// The header's name may be in any case, but a space must follow the colon and a blank line must
// end the section. A repeated header, a value that is no class name and a header in a later
// section all give null.
test.for<[string, string | null]>([
  ['main-class: a.B\n\n', 'a.B'],
  ['Main-Class: a.B\n', null],
  ['Main-Class:a.B\n\n', null],
  ['Main-Class: a.B\r\r', null],
  ['Main-Class: a.B\nMain-Class: a.C\n\n', null],
  ['Main-Class: ../B\n\n', null],
  ['Created-By: x\n\nMain-Class: a.B\n\n', null],
])('the main class of %j', ([manifest, expected]) => {
  expect(manifestMainClass(manifest)).toBe(expected);
});

/**
 * The mode makes the file executable, and the first line has the system run it with `sh`.
 */
function script(folder: string, name: string, body: string): string {
  writeFileSync(join(folder, name), `#!/bin/sh\n${body}\n`, { mode: 0o755 });
  return join(folder, name);
}

test('py-spy is the chosen one, else the one beside Python, else the one on the path, and must name its version', async () => {
  const [chosen, venv, pathValue] = [project({}), project({}), project({})];
  // The version may come on the error stream, with a `v` and a suffix.
  const real = script(chosen, 'real', 'echo "Py-Spy v0.4.2-rc.1" >&2');
  symlinkSync(real, join(chosen, 'link'));
  // Discovery returns both of these, since it goes by place alone. Verification then turns them
  // down: one prints a version of only two parts, the other exits with an error.
  const [beside, onPath] = [script(venv, 'py-spy', 'echo py-spy 0.4'), script(pathValue, 'py-spy', 'exit 1')];
  const search = { pathValue, pythonExecutable: join(venv, 'python') };
  expect(await discoverPySpyExecutable({ ...search, configuredExecutable: join(chosen, 'link') })).toBe(real);
  // A chosen py-spy that is gone gives way to the next place, unlike the native tools in the test
  // below.
  expect(await discoverPySpyExecutable({ ...search, configuredExecutable: join(chosen, 'gone') })).toBe(beside);
  expect(await discoverPySpyExecutable({ pathValue })).toBe(onPath);
  const verified = await Promise.all([real, beside, onPath].map((each) => verifyPySpyExecutable(each, executeProcess)));
  expect(verified).toEqual([{ executablePath: real, version: '0.4.2-rc.1' }, null, null]);
});

test('a native tool must prove to be that tool, and a chosen one that is gone is not replaced', async () => {
  // The first file has both the expected name and the ELF header; the second has only the header,
  // and the third holds text.
  const folder = project({ 'libasyncProfiler.so': '\x7fELF', 'libprofiler.so': '\x7fELF', 'asyncProfiler.so': 'text' });
  const isTaken = async (profiler: ProfilerId, file: string): Promise<boolean> =>
    (await verifyNativeProfilerTool(profiler, file, executeProcess)) === file;
  const libraries = ['libasyncProfiler.so', 'libprofiler.so', 'asyncProfiler.so'];
  const taken = await Promise.all(libraries.map((name) => isTaken('async-profiler', join(folder, name))));
  expect(taken).toEqual([true, false, false]);
  const perf = script(folder, 'perf', 'echo perf version 6.1');
  // The same script passes as perf and fails as dotnet-trace, so an answer alone is not enough: it
  // must name the right tool.
  expect([await isTaken('perf', perf), await isTaken('dotnet-trace', perf)]).toEqual([true, false]);
  // The right word in the output does not make up for a failed exit.
  expect(await isTaken('etw', script(folder, 'wpr', 'echo WPR; exit 1'))).toBe(false);
  // The lookup finds something for any name. `perfExecutable` is still null because the configured
  // path is gone, and the library is null because it isn't taken from the lookup.
  expect(nativeProfilerTools({ perfExecutable: '/gone' }, () => perf)).toMatchObject({
    perfExecutable: null,
    wprExecutable: perf,
    asyncProfilerLibrary: null,
  });
});
