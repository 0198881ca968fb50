/*
 * Starts the real application on project folders with real compilers, interpreters and shells, and
 * works it through commands, pickers and the status bar. `openProject` gives a test its
 * application and folder, and `personAt` wraps both into the actions and observations that the
 * tests share. Results are read from the terminal, from files that the programs write, or from the
 * list of processes. Most waits poll, since builds and programs end in their own time.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { expect, it } from 'vitest';
import { type Application, startApplication } from '#test/driver/application.ts';
import { Editing } from '#test/driver/editing.ts';
import { processesWith } from '#test/driver/processes.ts';
import { projectsInTurn } from '#test/driver/projects.ts';
import { openToolchains } from '#test/driver/toolchains.ts';
import { program } from '#test/program.ts';

/**
 * For steps that wait for compilers, terminals or child processes.
 */
const patience = { timeout: 40_000 };
const json = JSON.stringify;
const TYPE_ERROR = "Type 'string' is not assignable to type 'number'.";

const TASKS = '.vscode/tasks.json';
/**
 * The single quotes keep `${workspaceFolder}` as plain text, which the application has to replace.
 */
const APP = { name: 'app', type: 'node', request: 'launch', program: '${workspaceFolder}/dist/a.js' };

/** Everything can be run in it: TypeScript, a workspace of npm packages, Python, Java and C. */
const RUNNABLE = {
  'tsconfig.json': json({ files: ['a.ts'], compilerOptions: { outDir: 'dist', lib: ['es5'], types: [] } }),
  '.env': 'WORD=number',
  '.vscode/launch.json': json({ configurations: [{ ...APP, preLaunchTask: 'tsc: build', envFile: '.env' }] }),
  'package.json': json({ workspaces: ['packages/*'] }),
  'packages/web/serve.js': 'require("fs").appendFileSync("starts", "x"); setInterval(() => {}, 1000);',
  'main.py': 'import sys\nprint("prefix", sys.prefix.split("/")[-1])\nsys.exit(3)\n',
  'Main.java': 'class Main { public static void main(String[] a) { System.out.println("java " + 6 * 7); } }',
  'main.c': '#include <stdio.h>\nint main(void) { printf("c %d\\n", 6 * 7); }\n',
  'CMakeLists.txt': 'cmake_minimum_required(VERSION 3.14)\nproject(p C)\nadd_executable(app main.c)\n',
  'build/.cmake/api/v1/query/codemodel-v2': '',
};

/**
 * Adds what depends on the folder's path or on the tools of this machine. The files of `RUNNABLE`
 * have to be there already: the package file goes into an existing folder, and CMake reads
 * `CMakeLists.txt`.
 */
function makeRunnable(folder: string): void {
  program('javac');
  const serve = `node ${join(folder, 'packages/web/serve.js')}`;
  writeFileSync(join(folder, 'packages/web/package.json'), json({ name: 'web', scripts: { serve } }));
  mkdirSync(join(folder, 'node_modules/.bin'), { recursive: true });
  // A small script stands where npm would put the compiler. It runs the TypeScript of this
  // repository with the Node of the test, so nothing has to be installed in the project. Without
  // the mode it could not be executed.
  writeFileSync(
    join(folder, 'node_modules/.bin/tsc'),
    `#!/bin/sh\nexec ${process.execPath} ${resolve('node_modules/typescript-lsp-sdk/bin/tsc')} "$@"\n`,
    { mode: 0o755 },
  );
  execFileSync(program('systemPython'), ['-m', 'venv', '--without-pip', '.venv'], { cwd: folder });
  // Only configures and builds nothing, so there is no program yet. The empty query file in
  // `build` has to exist by now, because CMake describes its targets only when it finds one while
  // generating.
  execFileSync(program('cmake'), ['-B', 'build', `-DCMAKE_MAKE_PROGRAM=${program('make')}`], { cwd: folder });
}

function personAt(application: Application, folder: string) {
  const { page } = application;
  const editing = new Editing(application);
  const status = (text: string) => page.getByRole('button').filter({ hasText: text });
  const pick = async (name: string | RegExp) => await page.getByRole('option', { name }).first().click();
  return {
    page,
    editing,
    status,
    pick,
    async run(command: string, choice: string | RegExp) {
      await editing.run(command);
      await pick(choice);
    },
    async sees(text: string) {
      // Only the tab in front is read, so the text of a hidden terminal cannot satisfy the check.
      const rows = page.locator('.terminal-tab:not(.hidden) .xterm-rows');
      await expect.poll(async () => (await rows.allTextContents()).join(), patience).toContain(text);
    },
    async finds(file: string, text: string) {
      const path = join(folder, file);
      // Gives false until the file exists, and then compares the whole content. A program that
      // started twice would have written "xx" and would not match "x".
      await expect.poll(() => existsSync(path) && readFileSync(path, 'utf8'), patience).toBe(text);
    },
    async allowsShell(command: string) {
      const dialog = await application.dialog();
      // The dialog has to name the command with its inputs filled in before it is accepted.
      await dialog.getByText(`Command: ${command}`).waitFor();
      await application.answer('Run Task');
    },
  };
}

const openProject = projectsInTurn((folder) =>
  startApplication({
    folder,
    settings: { languageServers: [], terminalConfirmOnClose: false },
    environment: {
      SHELL: program('bash'),
      NO_COLOR: undefined,
      // The application's own Node, which comes first for tests, has no npm beside it.
      PATH: `${dirname(program('npm'))}:${process.env['PATH']}`,
    },
  }),
);

/** Its three environments are all called ".venv". */
const ENVIRONMENTS = {
  'main.py': 'import only_in_b\nimport nowhere\nprint(only_in_b, nowhere)\n',
  'cloned/.venv/bin/python': '#!/bin/sh\ntouch "$0.ran"\necho Python 3.12.0\n',
  'cloned/.venv/pyvenv.cfg': 'version = 3.12.0\n',
};

function makeEnvironments(folder: string): void {
  chmodSync(join(folder, 'cloned/.venv/bin/python'), 0o755);
  for (const name of ['a', 'b'])
    execFileSync(program('systemPython'), ['-m', 'venv', '--without-pip', join(folder, name, '.venv')]);
  // Puts an empty module into the site-packages of "b" alone, so that the import resolves only
  // when that environment is selected.
  const addModule = 'import site; open(site.getsitepackages()[0] + "/only_in_b.py", "w")';
  execFileSync(join(folder, 'b/.venv/bin/python'), ['-c', addModule]);
}

async function runInNewTerminal(application: Application, line: string): Promise<void> {
  await new Editing(application).run('New terminal');
  // The newest terminal is the last one. Its input is waited for as attached, not as visible.
  const input = application.page.locator('.xterm-helper-textarea').last();
  await input.waitFor({ state: 'attached' });
  await input.focus();
  await application.page.keyboard.type(`${line}\n`);
}

it('a venv is selected in the status bar, serves terminals and the Python server, and is back after a restart', async () => {
  const { application, folder } = await openProject(ENVIRONMENTS, makeEnvironments);
  // The application starts with the language servers turned off; this test needs the one for
  // Python, so the empty list is taken back.
  application.changeSettings({ languageServers: undefined });
  const { page } = application;
  const { editing, finds } = personAt(application, folder);
  await editing.open('main.py');
  const underlined = () => page.locator('.cm-line:has(.cm-lsp-diagnostic)').allTextContents();
  // With nothing selected neither module is found. After the choice of "b" only "nowhere" is left,
  // which exists in no environment.
  await expect.poll(underlined).toEqual(['import only_in_b', 'import nowhere']);

  await openToolchains(application, /Python/);
  await page.getByRole('option', { name: /Python 3\.12\.0 \(cloned\/\.venv\)/ }).waitFor();
  await application.takePicture('toolchain-picker');
  await page.getByRole('option', { name: /b\/\.venv/ }).click();
  await expect.poll(underlined).toEqual(['import nowhere']);
  // The prefix goes to a file, where it can be compared exactly, without the prompt and line
  // breaks of a terminal.
  await runInNewTerminal(application, 'python -c "import sys; print(sys.prefix)" > prefix.txt');
  await finds('prefix.txt', `${folder}/b/.venv\n`);

  await application.kill();
  await application.start();
  await runInNewTerminal(application, 'echo $VIRTUAL_ENV > again.txt');
  await finds('again.txt', `${folder}/b/.venv\n`);
  await openToolchains(application, /Python/);
  // From the restart on the page is read from `application` again, as the `page` taken above
  // belongs to the window that was ended.
  await application.page.getByRole('option', { name: /✓.*b\/\.venv/ }).waitFor();
  await application.page.getByRole('option', { name: 'Clear the selection' }).click();
  await application.page.locator('#statusbar [title*="Python: not selected"]').waitFor();
  // The picker showed the version of this environment, yet its interpreter was never started. The
  // version therefore has to come from `pyvenv.cfg`.
  expect(existsSync(join(folder, 'cloned/.venv/bin/python.ran'))).toBe(false);
});

async function begin() {
  const { application, folder } = await openProject(RUNNABLE, makeRunnable);
  // The test above takes this setting back, so it is set to the empty list again here.
  application.changeSettings({ languageServers: [] });
  return { application, folder, ...personAt(application, folder) };
}

it('a watching compiler keeps Problems true until it is stopped, and can be copied into the tasks file', async () => {
  const { folder, page, editing, run } = await begin();
  writeFileSync(join(folder, 'a.ts'), 'const a: number = "text";\n');
  const problem = page.locator('.problems-message', { hasText: TYPE_ERROR });

  await editing.run('Toggle problems');
  await run('Run build task', 'tsc: watch');
  await problem.waitFor(patience);
  // No command is given after this edit, so only a compiler that is still watching can make the
  // problem go away.
  writeFileSync(join(folder, 'a.ts'), 'const a: number = 1;\n');
  await problem.waitFor({ state: 'detached', ...patience });

  await page.getByRole('tab', { name: 'Running' }).click();
  await page.getByRole('button', { name: 'Stop “tsc: watch”' }).click();
  // The button goes once the task has ended, since a row offers a stop only while it is under way.
  await page.getByRole('button', { name: 'Stop “tsc: watch”' }).waitFor({ state: 'hidden' });

  await run('Configure task', 'tsc: watch');
  await expect.poll(() => editing.text.textContent(), patience).toContain('"isBackground": true');
});

it('a configuration waits for its build, and asks when that has errors', async () => {
  // The declarations are needed because the project's `tsconfig.json` names only the es5 library
  // and no types, which leaves `console` and `process` unknown.
  const source = (value: string) =>
    `declare var console: any, process: any;\nvar a: number = ${value};\nconsole.log(process.env.WORD + a);\n`;
  const { folder, page, run, sees, status } = await begin();
  writeFileSync(join(folder, 'a.ts'), source('"text"'));

  await run('Run configuration', 'app');
  // The build task reports the type error, and this answer shows the problems instead of starting
  // the program, which leaves the run cancelled.
  await page.getByRole('button', { name: 'Show errors' }).click(patience);
  await page.locator('.problems-message', { hasText: TYPE_ERROR }).waitFor();

  writeFileSync(join(folder, 'a.ts'), source('42'));
  // A click on an ended run starts it again, this time with a source that compiles.
  await status('Run cancelled').click();
  // WORD is "number" in the `.env` file, and adding 42 to that text gives "number42", so this
  // proves both the new build and the environment file.
  await sees('number42');
  await status('Run ended with code 0').waitFor();
});

it('Ctrl+F5 runs a Python, a Java and a C file, and asks for a toolchain where none is selected', async () => {
  const { folder, page, editing, pick, sees, status } = await begin();
  const runFile = async (name: string) => {
    await editing.open(name);
    await page.keyboard.press('Control+F5');
  };

  await runFile('main.py');
  // No Python is selected in the new project, so the run asks first. The prefix printed below
  // shows that the chosen environment was used.
  await pick(/\.venv/);
  await sees('prefix .venv');
  // `main.py` ends with `sys.exit(3)`, so its exit code has to reach the status bar.
  await status('Run ended with code 3').waitFor();

  await runFile('Main.java');
  // Matches whichever Java is offered first, as that depends on the machine.
  await pick(/./);
  await sees('java 42');
  // A running program gets the keys.
  await status('Run ended with code 0').waitFor();

  await runFile('main.c');
  // The project was configured but not built, so there is nothing to run yet. The build below
  // makes the rerun work.
  await page.getByText('Build the program first.').first().waitFor();
  execFileSync(program('cmake'), ['--build', 'build'], { cwd: folder });
  await status('Run failed').click();
  await sees('c 42');
});

it('a shell task with an input and a dependency is asked about once, and again after an edit', async () => {
  // The escaped `${input:who}` stays in the file for the application to fill in. "folder" has to
  // run first, because the shell cannot write to `out/log` before `out` exists. Each run appends a
  // line, so the log counts the runs.
  const tasks = (greeting: string) =>
    json({
      version: '2.0.0',
      tasks: [
        { label: 'greet', type: 'shell', command: `echo ${greeting} \${input:who} >> out/log`, dependsOn: 'folder' },
        { label: 'folder', type: 'process', command: 'mkdir', args: ['-p', 'out'] },
      ],
      inputs: [{ id: 'who', type: 'promptString', description: 'Whom to greet', default: 'world' }],
    });
  const { folder, page, editing, run, finds, allowsShell } = await begin();
  writeFileSync(join(folder, TASKS), tasks('hello'));
  const greet = async () => {
    await run('Run task', 'greet');
    // Enter accepts the default, "world".
    await page.getByRole('textbox', { name: 'Whom to greet' }).press('Enter');
  };

  await greet();
  await allowsShell('echo hello world >> out/log');
  await finds('out/log', 'hello world\n');
  // Nobody answers a dialog this time. If the command were asked about again, the second line
  // would never be written.
  await greet();
  await finds('out/log', 'hello world\nhello world\n');

  // The changed command is no longer the one that was allowed, so the dialog has to come back.
  writeFileSync(join(folder, TASKS), tasks('bye'));
  await greet();
  await allowsShell('echo bye world >> out/log');
  await finds('out/log', 'hello world\nhello world\nbye world\n');

  // The text breaks off inside the list, and the message has to name the file at fault.
  writeFileSync(join(folder, TASKS), '{ "tasks": [');
  await editing.run('Run task');
  await page.getByText('.vscode/tasks.json: the file is not valid JSON.').first().waitFor();
});

it('a script of a workspace package runs, is stopped and run again from the status bar, and ends with the window', async () => {
  const { application, folder, page, run, pick, finds, status } = await begin();
  const server = join(folder, 'packages/web/serve.js');

  await run('Run npm script', 'serve');
  await pick('On the PATH');
  // The server writes one "x" for each start and then keeps running, so it ends only when it is
  // stopped.
  await finds('packages/web/starts', 'x');
  await status('Running npm: serve (web)').click();
  // Looks for the server itself and not only for npm, which starts it as a child process.
  await expect.poll(() => processesWith(server), patience).toEqual([]);
  await status('Run cancelled').click();
  await finds('packages/web/starts', 'xx');
  // The rerun has the same title and folder, so the ended terminal gave way and one tab is left.
  expect(await page.getByRole('tab', { name: 'Run: npm: serve' }).count()).toBe(1);

  expect(await application.close()).toBe(0);
  // Checked once and without polling: the server has to be gone by the time the window has closed.
  expect(processesWith(server)).toEqual([]);
});
