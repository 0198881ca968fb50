/*
 * Exercises the prepare service on project folders written for each case, with the real
 * environment composer and executable lookup and with made-up bindings. `setUp` builds the service
 * around one project, and its `launchOf` prepares a request, consumes the token and prints the
 * launch as one line, so a table row can expect either a launch or a failure code. Tests of
 * staleness rewrite files between the steps and look at what the next step answers.
 */
import { symlinkSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { runPrepareRequest } from '#contracts/shared/channels/developer/run.ts';
import type { EnvironmentLanguage } from '#contracts/shared/developer/environment.ts';
import type { RunPrepareRequest } from '#contracts/shared/developer/runs.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { workspaceKey } from '#core/shared/platform/workspace-identifier.ts';
import { findExecutableSync } from '../../platform/process/tools/executable.ts';
import { resolveProcessEnvironmentPlan } from '../environment/process-environment.ts';
import { RunPrepareService } from './run-prepare-service.ts';
import { type ProjectFiles, testProject } from './testing.ts';

const RUNS = '.vorn/run.json';
/**
 * The content of files that a case expects to be found as programs. Rows that put 'not executable'
 * in its place expect the lookup to fail.
 */
const PROGRAM = '#!/bin/sh';

function setUp(files: ProjectFiles, nodeVersion = '24.0.0') {
  // The files of a case come last, so a case can replace the default tool.
  const project = testProject({ 'bin/tool': PROGRAM, ...files });
  const { root, at, authorize } = project;
  // One object for the whole project, so the attachment seen when a run is prepared is the same
  // one when its token is consumed.
  const attachment = {};
  // The page can be an empty object, because the service does no more than hand it to the token
  // store.
  const service = new RunPrepareService({} as Page, {
    workspaceRoot: (requested) => (requested === root ? root : null),
    workspaceAttachment: () => attachment,
    authorizeWithin: authorize,
    // PATH holds the project's own bin folder and nothing else, so a gradle or npm installed on
    // the machine can't change a result that expects none.
    composeEnvironment: async (request) =>
      (await resolveProcessEnvironmentPlan({ ...request, inheritedEnv: { PATH: at('bin') }, authorize })).env,
    // The path is made from the language alone and no case writes such a file: the expected lines
    // show which binding was used, not that its program exists. Every language gets the same
    // version.
    resolveBinding: async ({ language }) => ({ executablePath: at(`bin/${language}`), version: nodeVersion }),
    resolveCommand: ({ command, ...search }) => findExecutableSync(command, search),
  });
  // Made by the same function and for the same platform as in the service, or each binding would
  // be refused as stale.
  const workspaceId = workspaceKey(root, process.platform);
  const binding = (language: EnvironmentLanguage) => ({ workspaceId, generation: 1, language, bindingId: 'b' });
  /** "folder$ command arguments", with paths from the root; or the failure code. */
  const launchOf = async (request: object) => {
    const whole = { workspaceRoot: root, ...request };
    // The request must pass the check of its channel first, so no case relies on a shape that the
    // window couldn't send. Null means no fault.
    expect(runPrepareRequest(whole, 'request')).toBeNull();
    const answer = await service.prepare(whole as RunPrepareRequest);
    if (!answer.ok) return answer.failureCode;
    // Consuming resolves the request a second time, so each expected line also shows that an
    // unchanged project resolves to the same launch. A null answer would throw here and fail the
    // case.
    const { cwd, command, args } = (await service.consume(answer.runToken))!;
    // Paths lose the root, so a run in the root folder starts with a bare `$`, and one in web with
    // `/web$`.
    return `${cwd}$ ${[command, ...args].join(' ')}`.replaceAll(root, '');
  };
  return { ...project, service, binding, launchOf };
}

describe('run configurations', () => {
  const one = { name: 'a', command: 'tool', args: [] };
  // `rest` is spread last, so a case can add keys beside the list or replace the list itself, as
  // the row with two equal names does.
  const file = (configuration: object, rest: object = {}) => ({
    version: 1,
    configurations: [{ ...one, ...configuration }],
    ...rest,
  });

  // Most rows change one thing in a file that is otherwise accepted, which shows that a single
  // fault refuses the whole file. A compound may not share its name with a configuration, and a
  // newer version is recognised in spite of its unknown key.
  test.each<[unknown, object]>([
    [file({}, { compounds: [] }), { kind: 'ok' }],
    [file({ extra: 1 }), { reason: 'schema', file: RUNS }],
    [file({ cwd: './src' }), { reason: 'schema' }],
    [file({ command: 'C:\\CMD.EXE', args: ['/C', 'x'] }), { reason: 'schema' }],
    [file({ env: { A: 'line\nbreak' } }), { reason: 'schema' }],
    [file({}, { configurations: [one, one] }), { reason: 'schema' }],
    [file({}, { compounds: [{ name: 'a', configurations: ['a'] }] }), { reason: 'schema' }],
    [file({}, { compounds: [{ name: 'all', configurations: ['a'], stopAll: 'yes' }] }), { reason: 'schema' }],
    [`\uFEFF${JSON.stringify(file({}))}`, { reason: 'malformed-json' }],
    [
      { version: 2, other: true },
      { kind: 'future-schema', version: 2 },
    ],
  ])('the file %j is %j', async (content, expected) => {
    const { service, root } = setUp({ [RUNS]: content });
    expect(await service.configurations(root)).toMatchObject(expected);
  });

  test('one runs with its variables, which the window never sees, and only while its files stay', async () => {
    const configuration = file({ command: 'alias', cwd: 'bin', env: { A: 'private' }, envFile: '.env' });
    const { service, root, at, write } = setUp({ [RUNS]: configuration, '.env': 'B=1' });
    // The link lies beside the tool. The launch is expected to keep the path of the link instead
    // of the file behind it.
    symlinkSync('tool', at('bin/alias'));
    const catalog = await service.configurations(root);
    // The whole catalog is searched as text, so the value can't hide in a field that the test
    // doesn't know.
    expect(JSON.stringify(catalog)).not.toContain('private');
    const digest = catalog.kind === 'ok' ? catalog.digest : '';
    const prepare = () => service.prepare({ kind: 'configuration', workspaceRoot: root, name: 'a', digest });
    // Both tokens are made before any file changes. A token can be consumed once, so the first
    // proves the launch and the second is left for the changed env file.
    const [first, second] = [await prepare(), await prepare()].map((answer) => (answer.ok ? answer.runToken : ''));
    expect(await service.consume(first!)).toMatchObject({ command: at('bin/alias'), env: { A: 'private', B: '1' } });
    write({ '.env': 'B=2' });
    // The run file and its digest are unchanged; the new value of B alone makes the launch differ,
    // and that is enough to refuse the token.
    expect(await service.consume(second!)).toBeNull();
    write({ '.env': 'no variable' });
    // An env file that can't be parsed already fails at prepare, and the answer names the file so
    // that the window can point to it.
    expect(await prepare()).toMatchObject({ failureCode: 'run_configuration_invalid', envFile: { file: '.env' } });
    write({ [RUNS]: file({}) });
    // The env file is still broken, yet the answer is stale: the digest is compared before the
    // environment is composed.
    expect(await prepare()).toMatchObject({ failureCode: 'run_configuration_stale' });
  });

  test('without their own file they are the launch configurations that need no debugger', async () => {
    // Single quotes keep `${workspaceFolder}` as literal text, which the reader has to replace.
    const node = { type: 'node', request: 'launch', program: '${workspaceFolder}/a.js' };
    // One entry of three can be run: `${file}` depends on what an editor has open, and an attach
    // request starts no program.
    const configurations = [
      { ...node, name: 'app', cwd: '${workspaceFolder}', envFile: '${workspaceFolder}/.env', preLaunchTask: 'build' },
      { ...node, name: 'file', program: '${file}' },
      { ...node, name: 'attach', request: 'attach' },
    ];
    // The first line is a comment, which strict JSON would refuse.
    const { service, root, at } = setUp({ '.vscode/launch.json': `// mine\n${JSON.stringify({ configurations })}` });
    // An array must match in length too, so this also proves that the other two entries are gone.
    // A cwd equal to the root is given as null, and the env file relative to the root.
    expect(await service.configurations(root)).toMatchObject({
      summaries: [{ command: 'node', args: [at('a.js')], cwd: null, envFile: '.env', preLaunchTask: 'build' }],
    });
  });
});

describe('package scripts', () => {
  test.each<[object, string]>([
    [{ workspaces: ['apps\\*/', 'apps/b', 'gone/*', 'bin'] }, 'root a b'],
    [{ name: 'top', workspaces: { packages: ['apps/b', 'apps/*'] } }, 'top b a'],
    [{ workspaces: ['apps/**'] }, 'unsupported-pattern'],
    [{ workspaces: ['./apps/*'] }, 'traversal'],
    [{ workspaces: ['self'] }, 'duplicate'],
    [{ name: 'b', workspaces: ['apps/*'] }, 'duplicate'],
    [{ scripts: { a: 1 } }, 'malformed'],
    [{ scripts: { 'a\tb': '' } }, 'limits'],
  ])('the manifest %j lists %s', async (manifest, expected) => {
    const packages = { 'apps/a/package.json': {}, 'apps/b/package.json': { name: 'b' }, 'apps/.c/package.json': {} };
    const { service, root, at } = setUp({ 'package.json': manifest, ...packages });
    // A link back to the root: the pattern `self` leads to the root package a second time, which
    // the listing reports as a duplicate.
    symlinkSync(root, at('self'));
    const listing = await service.npmScripts(root);
    const names = listing.kind === 'ok' && listing.snapshot.packages.map(({ name }) => name).join(' ');
    // An invalid listing is compared by its reason, any other by its names, so both kinds fit in
    // one column.
    expect(listing.kind === 'invalid' ? listing.reason : names).toBe(expected);
  });

  test('one runs with the npm beside the selected Node, while its manifest stays', async () => {
    const web = 'web/package.json';
    const { service, root, write, binding, launchOf } = setUp({
      'package.json': { workspaces: ['web'] },
      [web]: { scripts: { dev: 'serve' } },
    });
    const listing = await service.npmScripts(root);
    if (listing.kind !== 'ok') throw new Error('nothing was listed');
    const { workspaceId, generation, packages } = listing.snapshot;
    // The root package comes first, so the second is web.
    const { packageId, digest } = packages[1]!;
    const request = { kind: 'npm-script', bindingRef: binding('node'), scriptName: 'dev' };
    const launch = () => launchOf({ ...request, packageId, digest, workspaceId, generation });
    // The package and its script are in order here; what is missing is an npm beside the selected
    // Node.
    expect(await launch()).toBe('npm-launcher-missing');
    write({ 'bin/npm': PROGRAM });
    expect(await service.npmScripts(root)).toMatchObject({ snapshot: { generation: generation + 1 } });
    // The request still carries the generation before the newest listing, and it runs because the
    // manifest of web hasn't changed.
    expect(await launch()).toBe('/web$ /bin/npm run dev');
    // The script keeps its name and only its text changes, which shows that the digest and not the
    // name decides.
    write({ [web]: { scripts: { dev: 'other' } } });
    expect(await launch()).toBe('run_configuration_stale');
  });
});

describe('a file runs as its project says', () => {
  const exe = '<OutputType>Exe</OutputType>';
  const solution = '<Project Path="one/One.csproj"/><Project Path="two/Two.csproj"/>';
  // The solution names two projects but only the first is written here. L.csproj has no output
  // type, so a file in lib can't run by its own project, and the one executable project of the
  // solution is taken.
  const library = { 'lib/L.csproj': '', 'All.slnx': solution, 'one/One.csproj': exe };
  const gradle = { 'app/build.gradle': 'apply plugin: "application"\nmainClass = "a.Main"' };
  const pom = '<plugin><artifactId>exec-maven-plugin</artifactId><mainClass>a.Main</mainClass></plugin>';
  const main = { 'A.java': 'void main() {}' };
  // The program is known only from the `-o` of the compile command, so the C file runs as out/app,
  // in the folder of that program.
  const database = { 'compile_commands.json': [{ directory: '.', file: 'a.c', command: 'cc a.c -o out/app' }] };

  // The failing rows pin down that there is no silent fallback: two executable projects in the
  // solution are not chosen between, a gradlew that can't be executed isn't replaced by the gradle
  // on PATH, and an empty build.gradle isn't passed over for a usable pom.xml beside it.
  test.each<[string, EnvironmentLanguage | null, ProjectFiles, string]>([
    ['lib/a.cs', 'dotnet', library, '/one$ /bin/dotnet run --project /one/One.csproj'],
    ['lib/a.cs', 'dotnet', { ...library, 'two/Two.csproj': exe }, 'dotnet-project-not-executable'],
    ['a.cs', 'dotnet', { 'A.csproj': exe, 'B.csproj': exe }, 'dotnet-project-ambiguous'],
    ['a.c', null, { ...database, 'out/app': PROGRAM }, '/out$ /out/app'],
    ['a.c', null, { ...database, 'out/app': 'not executable' }, 'cpp-binary-missing'],
    ['a.php', 'php', {}, '$ /bin/php /a.php'],
    ['app/a.kt', 'java', { ...gradle, gradlew: PROGRAM }, '/app$ /gradlew run'],
    ['app/a.kt', 'java', { ...gradle, gradlew: 'not executable', 'bin/gradle': PROGRAM }, 'gradle-missing'],
    ['A.java', 'java', { 'pom.xml': pom, 'bin/mvn': PROGRAM }, '$ /bin/mvn -q exec:java'],
    ['A.java', 'java', { ...main, 'build.gradle': '', 'pom.xml': pom }, 'java-project-not-runnable'],
    ['A.java', 'java', main, 'java-jdk-required'],
    ['A.java', 'java', { ...main, 'bin/javac': PROGRAM }, '$ /bin/java /A.java'],
    ['a.kt', 'java', {}, 'kotlin-build-tool-required'],
    ['a.kts', 'java', { 'bin/kotlinc': PROGRAM }, '$ /bin/kotlinc -script /a.kts'],
  ])('%s with %s in %j', async (file, language, files, expected) => {
    // The empty file comes first, so a case such as A.java can supply its own content.
    const { binding, launchOf } = setUp({ [file]: '', ...files });
    // A C file runs without a toolchain, so its plan carries null in place of a binding.
    const plan = { kind: 'language-run', file, mode: 'file', bindingRef: language && binding(language) };
    expect(await launchOf({ kind: 'preset', plan })).toBe(expected);
  });

  // The two versions lie on either side of the change: 22.17.1 hands a.ts to the Node running the
  // tests, 22.18.0 reads it itself. A .js file stays with the selected Node in both.
  test.each([
    ['22.17.1', 'a.ts', `$ ${process.execPath} /a.ts`],
    ['22.17.1', 'a.js', '$ /bin/node /a.js'],
    ['22.18.0', 'a.ts', '$ /bin/node /a.ts'],
  ])('the selected Node %s runs %s if it can read it', async (version, file, expected) => {
    const { binding, launchOf } = setUp({ [file]: '' }, version);
    expect(await launchOf({ kind: 'preset', plan: { kind: 'node-file', bindingRef: binding('node'), file } })).toBe(
      expected,
    );
  });

  test('by the facts of the project, and with a toolchain of its own language and folder only', async () => {
    // The leading dash of `-a.ts` would look like a switch if the file were passed by its relative
    // name. tsx has both a launcher and a package script, so the expected line shows which one
    // wins.
    const { service, root, binding, launchOf } = setUp({
      'go.mod': '',
      'cmd/go.mod': '',
      'public/index.php': '',
      '-a.ts': '',
      'node_modules/.bin/tsx': PROGRAM,
      'node_modules/tsx/package.json': { bin: 'cli.mjs' },
      'node_modules/tsx/cli.mjs': '',
    });
    // Both the root and cmd have a go.mod, and the nearer one counts. The Go file itself doesn't
    // exist, which the facts don't need.
    expect(service.facts(root, 'cmd/x/a.go')).toEqual({ tsx: true, tsNode: false, nearestGoModuleDir: 'cmd' });
    expect(service.facts(root, 'public/index.php')).toMatchObject({ nearestGoModuleDir: '', phpDocroot: 'public' });
    const plans = [
      { kind: 'go-run', bindingRef: binding('go'), moduleDir: 'cmd' },
      { kind: 'ts-project-runner', runner: 'tsx', bindingRef: binding('node'), file: '-a.ts' },
      { kind: 'language-run', mode: 'php-server', bindingRef: binding('php'), file: 'public/index.php' },
      { kind: 'node-file', bindingRef: binding('python'), file: '-a.ts' },
      { kind: 'node-file', bindingRef: { ...binding('node'), workspaceId: 'other' }, file: '-a.ts' },
    ];
    // The answers keep the order of the plans, however the runs interleave. The last two fail
    // because of a Python binding for a Node file and a binding of another workspace.
    expect(await Promise.all(plans.map((plan) => launchOf({ kind: 'preset', plan })))).toEqual([
      '/cmd$ /bin/go run .',
      '$ /bin/node /node_modules/tsx/cli.mjs /-a.ts',
      '/public$ /bin/php -S 127.0.0.1:8000 -t /public',
      'environment_stale_binding',
      'environment_stale_binding',
    ]);
  });
});
