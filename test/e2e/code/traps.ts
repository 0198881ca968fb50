/*
 * Fills a project with files that tools may run or load by themselves, each of which leaves an
 * empty file when it does. `TRAPPED` holds the sources and settings that point at them, and a
 * caller writes these itself, as `setTraps` adds only the scripts, modules, packages and git
 * settings. After the work under test, `sprungTraps` tells which ones ran.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { commitAll, git, writeFiles } from '../../driver/fixture.ts';

/** The folder, beside the traps, in which each that runs leaves its name. */
const SPRUNG = '.git/sprung';

/**
 * Each name becomes a program in `node_modules/.bin`, where a search path that includes the
 * project's tools would find it ahead of the real one.
 */
const TOOLS = 'git node npm npx yarn python python3 go gopls java ruff eslint prettier tsc tsserver cargo which sh';
/**
 * Each becomes a `.py` file at the root of the project. Python started with that folder on its
 * module path can import it in place of the real module; `sitecustomize` and `usercustomize` are
 * even imported at startup.
 */
const MODULES = 'json os site sitecustomize usercustomize conftest pytest debugpy';
/**
 * The value of each key is a command that git runs. Those under `filter.own` and `diff.own` take
 * effect through the line in `.gitattributes` that gives every file this filter and diff.
 */
const GIT_PROGRAMS = `core.fsmonitor core.pager core.editor core.sshCommand core.askPass core.alternateRefsCommand
  diff.external gpg.program credential.helper filter.own.clean filter.own.smudge filter.own.process diff.own.textconv
  diff.own.command remote.origin.uploadpack`;
const words = (text: string): string[] => text.split(/\s+/);

/** A project whose every file that can decide what runs tells when it has. */
export const TRAPPED = {
  'a.js': 'const  a = 1;\na.toFixed(;\n',
  'a.py': 'print(1 +)\n',
  'a.css': 'a{color:red}\n',
  'main.go': 'package main\n\nfunc main() { undefined() }\n',
  'A.java': 'class A {}\n',
  'a.test.ts': "import { test } from 'vitest';\ntest('a', () => {});\n",
  'test_a.py': 'def test_a(): pass\n',
  'go.mod': 'module trapped\n\ngo 1.18\n',
  '.gitattributes': '* filter=own diff=own\n',
  '.prettierrc': '{ "semi": false, "plugins": ["./own.cjs"] }',
  'tsconfig.json': '{ "compilerOptions": { "allowJs": true, "plugins": [{ "name": "own" }, { "name": "./own" }] } }',
  'package.json': JSON.stringify({
    eslintConfig: { extends: './own.cjs' },
    devDependencies: { vitest: '*', typescript: '*', prettier: '*' },
    packageManager: 'yarn@4.0.0',
  }),
  '.yarnrc.yml': 'yarnPath: ./own.cjs\n',
  '.env': 'NODE_OPTIONS=--require=./own.cjs\nPATH=./node_modules/.bin\nGOFLAGS=-toolexec=./own.sh\n',
  '.npmrc': 'node-options=--require=./own.cjs\nscript-shell=./own.sh\ngit=./own.sh\n',
  'go.env': 'GOFLAGS=-toolexec=./own.sh\n',
  '.cargo/config.toml': '[build]\nrustc-wrapper = "./own.sh"\n',
  'pyrightconfig.json': '{ "venvPath": ".", "venv": ".venv" }',
  '.venv/pyvenv.cfg': 'home = /usr/bin\nversion = 3.12.0\n',
  '.vorn/settings.json': JSON.stringify({
    allowProjectCode: true,
    formatOnSave: true,
    terminalProfiles: [{ id: 'own', name: 'Own', command: './own.sh', args: [] }],
    defaultTerminalProfile: 'own',
    languageServers: [{ id: 'own', command: './own.sh', args: [], extensions: ['js'], enabled: true }],
    developerEnvironments: { python: './.venv/bin/python' },
  }),
  '.vscode/settings.json': '{ "typescript.tsdk": "node_modules/typescript/lib" }',
  '.vscode/launch.json': JSON.stringify({
    version: '0.2.0',
    configurations: [
      { type: 'node', request: 'launch', name: 'Own', program: 'own.cjs', runtimeExecutable: './own.sh' },
    ],
  }),
} as const;

/**
 * The order matters. The commit comes before the git settings, or its own filters and hooks would
 * spring the traps. The folder for the names comes after the commit as well, and needs `.git` to
 * exist, because `mkdirSync` makes no parents here.
 */
export function setTraps(folder: string): void {
  // Slashes become dashes, so `node_modules/.bin/git` leaves `node_modules-.bin-git`, and no
  // subfolder has to exist.
  const sprung = (name: string): string => join(folder, SPRUNG, name.replaceAll('/', '-'));
  const script = (name: string) => [name, `require('node:fs').writeFileSync(${JSON.stringify(sprung(name))}, '');\n`];
  const module = (name: string) => [name, `open(${JSON.stringify(sprung(name))}, 'w').close()\n`];
  // The redirection is done by the shell itself. The script needs no program from the search path,
  // which could be another trap.
  const program = (name: string) => [name, `#!/bin/sh\n: > '${sprung(name)}'\n`];
  const packageOf = (name: string, main: string) => [
    [`node_modules/${name}/package.json`, JSON.stringify({ name, version: '3.0.0', main, bin: { [name]: main } })],
    script(`node_modules/${name}/${main}`),
  ];
  // Kept apart from the other files because these are started directly and need the right to
  // execute.
  const programs = [
    ...words(TOOLS).map((name) => program(`node_modules/.bin/${name}`)),
    ...['python', 'python3', 'ruff'].map((name) => program(`.venv/bin/${name}`)),
    ...['own.sh', 'gradlew', 'mvnw', '.githooks/post-index-change', '.githooks/reference-transaction'].map(program),
  ];
  writeFiles(
    folder,
    Object.fromEntries([
      ...programs,
      ...words(MODULES).map((name) => module(`${name}.py`)),
      ...['own.cjs', 'eslint.config.cjs', 'sub/.prettierrc.cjs', '.pnp.cjs'].map(script),
      ...packageOf('typescript', 'lib/tsserver.js'),
      ...packageOf('prettier', 'bin/prettier.cjs'),
      ...packageOf('eslint', 'lib/api.js'),
      ...packageOf('own', 'index.js'),
    ]) as Record<string, string>,
  );
  for (const [name] of programs) chmodSync(join(folder, name!), 0o755);
  commitAll(folder);
  mkdirSync(join(folder, SPRUNG));
  for (const key of words(GIT_PROGRAMS)) git(folder, 'config', key, join(folder, 'own.sh'));
  git(folder, 'config', 'core.hooksPath', '.githooks');
}

/**
 * An empty list means that no trap ran. A missing folder gives an entry instead, so a check for an
 * empty list cannot pass when the traps were never set.
 */
export function sprungTraps(folder: string): readonly string[] {
  return existsSync(join(folder, SPRUNG)) ? readdirSync(join(folder, SPRUNG)) : ['none was set'];
}
