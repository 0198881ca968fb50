/*
 * Checks how run targets for .NET, Gradle, Maven, Java, PHP and CMake projects are found. The
 * first tests hand text straight to the parsing functions, while the PHP and C tests lay out a
 * project on disk with testProject and ask about paths in it. The C cases share builders that
 * write either a compile_commands.json or a CMake file API reply. The resolver answers with an
 * executable or a failure code, and the table of cases compares either one as a single string.
 */
import { symlinkSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { type ProjectFiles, testProject } from '../testing.ts';
import { cmakePresetBinaryDirs } from './cmake-presets.ts';
import { replyMatches, resolveCMakeRunTarget } from './cmake.ts';
import { csprojIsExecutable, solutionProjectPaths } from './dotnet.ts';
import { gradleApplicationMainClass, javaDeclaresMainMethod, mavenExecMainClass } from './jvm.ts';
import { phpServerDocroot } from './php.ts';

// Spaces around the value don't matter, but a second, conditional OutputType that says otherwise
// makes the answer false. The Web SDK counts as a program without any OutputType, even with a
// version after its name.
test.each([
  ['<OutputType> WinExe </OutputType>', true],
  ['<OutputType>Exe</OutputType><OutputType Condition="x">Library</OutputType>', false],
  ['<Project Sdk="Microsoft.NET.Sdk"><!-- <OutputType>Exe</OutputType> -->', false],
  ['<Project Sdk="Microsoft.NET.Sdk.Web/8.0">', true],
])('the .NET project %s builds a program: %s', (text, expected) => {
  expect(csprojIsExecutable(text)).toBe(expected);
});

test('a solution lists each C# project once', () => {
  // Once backslashes become slashes, the first two paths are the same, so one entry is left. The
  // F# project is dropped.
  const line = (path: string) => `Project("{FA-01}") = "A", "${path}", "{B}"\r\nEndProject\r\n`;
  expect(solutionProjectPaths(['a\\A.CSPROJ', 'a/A.CSPROJ', 'f.fsproj'].map(line).join(''), 'sln')).toEqual([
    'a/A.CSPROJ',
  ]);
  expect(solutionProjectPaths('<!-- <Project Path="x.csproj"/> --><Project Path="y.csproj"/>', 'slnx')).toEqual([
    'y.csproj',
  ]);
});

// The two slashes inside the URL must not start a comment, or the main class later on that line
// would be lost. Without the application plugin a main class counts for nothing.
test.each([
  ['plugins {\n application\n}\nurl = "http://x"; mainClass.set("a.Main")', 'a.Main'],
  ["apply plugin: 'application'\nmainClassName = 'Old'\n// mainClass = 'New'", 'Old'],
  ['plugins { id("application") }\n/* mainClass = "a.Main" */', null],
  ['plugins { id "java" }\nmainClass = "a.Main"', null],
])('the Gradle script %j starts %s', (text, expected) => {
  expect(gradleApplicationMainClass(text)).toBe(expected);
});

test('a POM starts the first main class that resolves', () => {
  const exec = (name: string) =>
    `<plugin><artifactId> exec-maven-plugin </artifactId><mainClass>${name}</mainClass></plugin>`;
  // Both names are POM properties, not template values. `gone` is defined nowhere, so its plugin
  // is passed over, and `app.main` leads through the properties to a.Main.
  const pom = `<properties><app.main>a.Main</app.main></properties>${exec('${gone}')}${exec('${app.main}')}`;
  expect(mavenExecMainClass(pom)).toBe('a.Main');
});

test('a main method in a comment is none', () => {
  expect(javaDeclaresMainMethod('class A { public static void main(String... a) {} }')).toBe(true);
  expect(javaDeclaresMainMethod('class A { /* void main(String[] a) {} */ }')).toBe(false);
});

test('a PHP file is served from the nearest entry, unless it is made for a command line', () => {
  const { view, at } = testProject({
    'public/index.php': '',
    'src/a.php': '',
    'admin/index.php': '',
    'tool.php': '<?php echo $argv[1];',
  });
  // There is no index.php in src, so public serves its file, while admin has an entry of its own.
  // The last file reads `$argv`, so it gets no server.
  const docroots = ['src/a.php', 'admin/index.php', 'tool.php'].map((file) => phpServerDocroot(view, at(file)));
  expect(docroots).toEqual([at('public'), at('admin'), null]);
});

test('a preset inherits its directory through four levels, not five', () => {
  // Each preset inherits from the one numbered below it, so p4 reaches p0 in four steps and p5
  // would need five. The unknown parent `nobody` comes first and must not end the search.
  const chain = [1, 2, 3, 4, 5].map((level) => ({ name: `p${level}`, inherits: ['nobody', `p${level - 1}`] }));
  // The children are listed before their parents, so a preset can't count on its parent having
  // been read already.
  const found = cmakePresetBinaryDirs({ configurePresets: [...chain.toReversed(), { name: 'p0', binaryDir: 'out' }] });
  expect(found.map(({ presetName }) => presetName)).toEqual(['p4', 'p3', 'p2', 'p1', 'p0']);
});

describe('the program of a C file', () => {
  // Every command is an entry for the same source file, so two commands are two possible answers
  // for it.
  const database = (...commands: string[]) => ({
    'compile_commands.json': commands.map((command) => ({ directory: '.', file: 'src/main.c', command })),
  });
  const program = (name: string, source = 'src/main.c') => ({
    type: 'EXECUTABLE',
    name,
    sources: [{ path: source }],
    artifacts: [{ path: name }],
  });
  // Two indexes lie in the reply, and the first isn't even JSON, so the lookup must settle on the
  // later one. Each target gets a file named by its position, such as 0.json, to which the model
  // points.
  const replies = (root: string, build: string, ...targets: object[]): ProjectFiles => {
    const reply = `${build}/.cmake/api/v1/reply`;
    return {
      'CMakeLists.txt': '',
      'src/CMakeLists.txt': '',
      [`${build}/CMakeCache.txt`]: '',
      [`${reply}/index-1.json`]: 'outdated',
      [`${reply}/index-2.json`]: { objects: [{ kind: 'codemodel', version: { major: 2 }, jsonFile: 'model.json' }] },
      [`${reply}/model.json`]: {
        kind: 'codemodel',
        paths: { source: root, build: `${root}/${build}` },
        configurations: [{ name: '', targets: targets.map((_, index) => ({ name: '', jsonFile: `${index}.json` })) }],
      },
      ...Object.fromEntries(targets.map((target, index) => [`${reply}/${index}.json`, target])),
    };
  };
  const presets = { configurePresets: [{ name: 'fast', binaryDir: '${sourceDir}/out/${presetName}' }] };

  // Two spellings of one output are one target, not an ambiguity. Commands that only make object
  // files name no program. In the last row both build directories know `app`, but only the
  // preset's directory, out/fast, holds the binary.
  test.each<[string, (root: string) => ProjectFiles]>([
    ['my app', () => ({ ...database('cc src/main.c -o "my app"', "cc -o './my app'"), 'my app': '' })],
    ['cpp-target-ambiguous', () => database('cc -o one', 'cl /Fetwo')],
    ['cpp-binary-missing', () => database('cc -o one')],
    ['cpp-target-missing', () => database('cc -o one && rm x')],
    ['cpp-build-system-missing', () => database('cc -c -o one', 'cc -o main.o')],
    ['cpp-build-missing', () => ({ 'CMakeLists.txt': '', 'build/other': '' })],
    ['cpp-file-api-missing', () => ({ 'CMakeLists.txt': '', 'build/CMakeCache.txt': '' })],
    ['cpp-target-missing', (root) => replies(root, 'build', program('app', 'main.c'), { type: 'UTILITY' })],
    ['cpp-target-ambiguous', (root) => replies(root, 'build', program('one'), program('two'))],
    ['run_start_failed', (root) => replies(root, 'build', program('one'), { ...program('two'), artifacts: [] })],
    [
      'out/fast/app',
      (root) => ({
        ...replies(root, 'build', program('app')),
        ...replies(root, 'out/fast', program('app')),
        'CMakePresets.json': presets,
        'out/fast/app': '',
      }),
    ],
  ])('is %s', (expected, files) => {
    const { root, view, at, write } = testProject({ 'src/main.c': '' });
    // The reply has to name the root, which is known only once the project exists, so these files
    // are written in a second step.
    write(files(root));
    const target = resolveCMakeRunTarget(view, at('src/main.c'));
    expect(target.ok ? view.relative(target.executable) : target.failureCode).toBe(expected);
  });

  test('is never one outside the project', () => {
    const { view, at } = testProject({ 'src/main.c': '', ...database('cc -o app') });
    // The link leads to a real executable outside the root, so the refusal comes from where it
    // points and not from a missing file.
    symlinkSync(process.execPath, at('app'));
    expect(resolveCMakeRunTarget(view, at('src/main.c'))).toEqual({ ok: false, failureCode: 'cpp-binary-missing' });
  });

  test('is not looked for beyond the budget', () => {
    const { root, view, at, write } = testProject({ 'src/main.c': '' });
    write(replies(root, 'build', program('one'), program('two')));
    // There is room for the JSON of one target, but the reply holds two of that size.
    const remaining = JSON.stringify(program('one')).length;
    expect(() => replyMatches(view, at('build'), at('src/main.c'), { remaining })).toThrow('budget exceeded');
  });
});
