/*
 * Tests the way of a debug launch from the choice of its adapter to the arguments that the adapter
 * gets. `launch` fills in the required fields, so each case names just what matters to it.
 * Toolchains and Java metadata are faked, while build outputs, tsx and Cargo's records are real
 * files in temporary folders. The expected values therefore also pin down which source wins when
 * several could supply a value.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import type { DeveloperEnvironmentSnapshot } from '#contracts/shared/developer/environment.ts';
import { DEFAULT_DEBUG_ADAPTERS } from '#core/shared/developer/default-debug-adapters.ts';
import { writeFiles } from '#test/driver/fixture.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { normalizeDebugLaunchConfiguration, selectDebugAdapter } from './adapter-choice.ts';
import { launchForAdapter } from './adapter-arguments.ts';
import { compiledDebugTarget, javaCompiledMainExists } from './compiled-targets.ts';
import { withAdapterType } from './generated-launch.ts';
import { prepareDebugLaunchConfiguration } from './launch-environment.ts';
import { prepareDebugProjectLaunch } from './project-launch.ts';

type Fields = Partial<DebugLaunchConfiguration>;
const launch = (fields: Fields): DebugLaunchConfiguration => ({ name: 'Test', type: '', request: 'launch', ...fields });
/**
 * Disables one adapter and enables the others, whatever their defaults are.
 */
const without = (id: string) => DEFAULT_DEBUG_ADAPTERS.map((adapter) => ({ ...adapter, enabled: adapter.id !== id }));

test('the adapter is chosen by force, browser, type, extension and language, in this order', () => {
  // Stands first in the list and claims Python files. "PY" here and "a.Py" below show that case is
  // ignored on both sides.
  const own = { ...DEFAULT_DEBUG_ADAPTERS[0]!, id: 'own', extensions: ['PY'] };
  const choose = (fields: Fields, adapterId?: string) =>
    selectDebugAdapter([own, ...without('codelldb')], launch(fields), { adapterId }).id;
  // "python" is neither an adapter's id nor an early alias, so with "a.Py" the extension decides
  // and "own" wins. With a module there is no extension, and the late alias leads to debugpy.
  // "debugpy" is an id and wins before the extension is looked at.
  expect([
    choose({ type: 'node' }, 'delve'),
    choose({ type: 'pwa-chrome', program: 'a.py' }),
    choose({ type: 'node', program: 'a.py' }),
    choose({ type: 'debugpy', program: 'a.py' }),
    choose({ type: 'python', program: 'a.Py' }),
    choose({ type: 'python', module: 'pytest' }),
    choose({ type: 'go', program: '/w/cmd' }),
  ]).toEqual(['delve', 'js-debug-browser', 'js-debug', 'debugpy', 'own', 'debugpy', 'delve']);
  // A forced adapter has no substitute: js-debug would fit the type, yet the disabled codelldb
  // ends the choice.
  expect(() => choose({ type: 'node' }, 'codelldb')).toThrow(expect.objectContaining({ code: 'NO_ADAPTER' }));
  expect(() => choose({ program: 'main.c' })).toThrow('No debug adapter is configured for .c files');
  // The aliases are a Map, so a type named like an inherited object property finds nothing. With
  // no extension, the message names the type.
  expect(() => choose({ type: 'constructor' })).toThrow('for .constructor files');
  expect(() => selectDebugAdapter(without('js-debug-browser'), launch({ type: 'msedge' }))).toThrow(
    'canonical js-debug-browser',
  );
});

test('a browser launch keeps no executable, and no address or web root that leads elsewhere', () => {
  const root = temporaryFolder();
  const normalize = (fields: Fields) => {
    const configuration = launch({ type: 'chrome', url: 'http://localhost:80', ...fields });
    return normalizeDebugLaunchConfiguration(
      selectDebugAdapter(DEFAULT_DEBUG_ADAPTERS, configuration),
      configuration,
      root,
    );
  };
  // The URL parser drops port 80, the default for http, and adds the slash. A web root equal to
  // the root becomes empty and is left out.
  const plain = launch({ type: 'js-debug-browser', browser: 'chrome', url: 'http://localhost/' });
  expect(normalize({ webRoot: root, runtimeExecutable: '/w/planted' })).toEqual(plain);
  expect([normalize({ webRoot: join(root, 'site') }).webRoot, normalize({ webRoot: 'a\\b' }).webRoot]).toEqual([
    'site',
    'a/b',
  ]);
  // A path outside the root isn't made relative, so the check for workspace paths refuses it. Bad
  // addresses share the same message.
  for (const fields of [{ webRoot: '../x' }, { webRoot: '/etc' }, { webRoot: 'C:/x' }, { url: 'file:///etc/passwd' }]) {
    expect(() => normalize(fields)).toThrow('an http(s) URL and a relative webRoot');
  }
  // The empty address would be refused too, but the request is checked first.
  expect(() => normalize({ request: 'attach', url: '' })).toThrow('attach is not supported');
  expect(() => normalize({ browser: 'msedge' })).toThrow('disagree');
});

/**
 * Runs both steps in their real order: first the type is filled in, then the environment and
 * interpreter.
 */
function prepare(fields: Fields, { root = '/w', version = '24.0.0', isSelectedAnew = false } = {}) {
  // The application looks for toolchains all the time.
  let generation = 1;
  // With `isSelectedAnew` the ids change between the two snapshots, from "python 2" to "python 3".
  // Otherwise just the generation differs, which must not fail a launch.
  const bindingOf = (language: string): string => (isSelectedAnew ? `${language} ${generation}` : language);
  return prepareDebugLaunchConfiguration(withAdapterType(launch(fields), DEFAULT_DEBUG_ADAPTERS), root, {
    composeEnvironment: async ({ explicitEnv }) => ({ PATH: '/bin', ...explicitEnv }),
    environment: {
      snapshotFor: async () =>
        ({
          workspaceId: 'w',
          generation: ++generation,
          languages: ['python', 'node'].map((language) => ({ language, bindingId: bindingOf(language) })),
        }) as unknown as DeveloperEnvironmentSnapshot,
      // The path names the language, so a result shows which toolchain was asked for.
      resolveForStart: async ({ language }) => ({ executablePath: `/selected/${language}`, realPath: '', version }),
    },
  });
}

test('a launch gets the whole environment, and the selected interpreter where it names none', async () => {
  // No type is given: ".py" finds debugpy, whose type is then written as "python". The number is
  // no text and is dropped.
  const python = await prepare({ program: 'a.py', env: { TEXT: 'a', NUMBER: 1 } });
  expect([python.type, python.python, python.env]).toEqual(['python', '/selected/python', { PATH: '/bin', TEXT: 'a' }]);
  expect(await prepare({ type: 'debugpy', python: 'own' })).toMatchObject({ python: 'own' });
  expect(await prepare({ type: 'node', runtimeExecutable: 'npm' })).toMatchObject({ runtimeExecutable: 'npm' });
  await expect(prepare({ type: 'node' }, { isSelectedAnew: true })).rejects.toMatchObject({
    code: 'VORN_ENV_STALE_BINDING',
  });
});

test('a generated TypeScript launch takes the project’s tsx, else a Node that can read it', async () => {
  const root = temporaryFolder();
  const runtime = async (fields: Fields, version: string) => {
    const { runtimeExecutable, runtimeArgs, outFiles } = await prepare(
      { program: 'a.ts', ...fields },
      { root, version },
    );
    return [runtimeExecutable, runtimeArgs, outFiles];
  };
  // 22.18 is the first version of its line taken to read TypeScript, so the selected Node stays.
  expect(await runtime({}, '22.18.0')).toEqual(['/selected/node', undefined, []]);
  // Node 20 can't read the file and there is no tsx yet, so the application's Node replaces the
  // selected one.
  expect(await runtime({}, '20.19.0')).toEqual([process.execPath, undefined, []]);
  // A written type means that the launch isn't a generated one: the same old Node stays, and
  // `outFiles` isn't set.
  expect(await runtime({ type: 'node' }, '20.19.0')).toEqual(['/selected/node', undefined, undefined]);
  // The package file alone decides that tsx is present. From here even Node 20 is kept, since tsx
  // does the translating.
  writeFiles(root, { 'node_modules/tsx/package.json': '{}' });
  expect(await runtime({}, '20.19.0')).toEqual(['/selected/node', ['--import', 'tsx'], []]);
});

test('a C# or Java source is launched as what was built from it, or not at all', async () => {
  const root = temporaryFolder();
  const authorize = (path: string): string => path;
  // Connects the real searches for build outputs to the project launch. The metadata names a main
  // class whether or not it was built.
  const built = (adapterId: string, fields: Fields, mainClass = 'module/app.Main') =>
    prepareDebugProjectLaunch(adapterId, launch(fields), root, {
      current() {},
      authorize,
      compiledTarget: (_root, source) => compiledDebugTarget(root, source, authorize),
      javaMetadata: async () => ({ mainClass, classPaths: [], modulePaths: [join(root, 'out')] }),
      javaCompiled: (...metadata) => javaCompiledMainExists(root, ...metadata, authorize),
    });
  // A .NET build as the search expects it: the assembly with its runtime configuration beside it.
  const assembly = (framework: string) => ({
    [`bin/Debug/${framework}/Tool.dll`]: '',
    [`bin/Debug/${framework}/Tool.runtimeconfig.json`]: JSON.stringify({ runtimeOptions: { tfm: framework } }),
  });
  writeFiles(root, {
    'App.csproj': '<Project><OutputType>Exe</OutputType><AssemblyName>Tool</AssemblyName></Project>',
    'src/Program.cs': '',
    'out/app/Main.class': '',
    'out/app/1st.class': '',
    ...assembly('net8.0'),
  });
  const output = join(root, 'bin/Debug/net8.0');
  expect(await built('netcoredbg', { program: 'src/Program.cs' })).toEqual(
    launch({ type: 'coreclr', program: join(output, 'Tool.dll'), cwd: output }),
  );
  // A second framework's build leaves two candidates, and the launch is refused instead of one
  // being guessed.
  writeFiles(root, assembly('net9.0'));
  await expect(built('netcoredbg', { program: 'src/Program.cs' })).rejects.toThrow(
    'Build the executable .NET project first',
  );
  await expect(built('netcoredbg', { program: 'a.FS' })).rejects.toThrow('supports C# projects');

  // The module's name stays in what the adapter gets; it is removed just for the search, which
  // finds out/app/Main.class.
  const java = { type: 'java', mainClass: 'module/app.Main', classPaths: [], modulePaths: [join(root, 'out')] };
  expect(await built('java-debug', { program: 'Main.java' })).toEqual(launch(java));
  // out/app/1st.class exists, so the refusal comes from the name and not from a lacking file.
  await expect(built('java-debug', { program: 'Main.java' }, 'app.1st')).rejects.toThrow(
    'Build the Java project first',
  );
  await expect(built('java-debug', { program: 'Main.kt' })).rejects.toThrow('Kotlin');
  // A configuration with its own main class is taken as written: neither "K" nor "x" exists, and
  // the metadata's module path isn't added.
  expect(await built('java-debug', { program: 'Main.kt', mainClass: 'K', classPaths: ['x'] })).toEqual(
    launch({ type: 'java', mainClass: 'K', classPaths: ['x'] }),
  );
});

test('lldb is told of Rust where Cargo has built the program', async () => {
  const root = temporaryFolder();
  // Only Cargo's folder is created. The program itself needn't exist, as just its path is used.
  mkdirSync(join(root, 'target/debug/.fingerprint'), { recursive: true });
  const adapter = DEFAULT_DEBUG_ADAPTERS.find(({ id }) => id === 'codelldb')!;
  const languagesOf = async (fields: Fields) => {
    const resolved = { adapter, configuration: launch(fields), cwd: root, launchEnvironment: {} };
    return (await launchForAdapter(resolved as never, new AbortController().signal))['sourceLanguages'];
  };
  expect(await languagesOf({ program: join(root, 'target/debug/app') })).toEqual(['rust']);
  // The records lie one folder above "examples", the furthest up that the search goes.
  expect(await languagesOf({ program: 'target/debug/examples/app' })).toEqual(['rust']);
  // The configuration's own languages are spread later and win over Rust.
  expect(await languagesOf({ program: 'target/debug/app', sourceLanguages: ['c'] })).toEqual(['c']);
  expect(await languagesOf({ program: 'build/app' })).toBeUndefined();
});
