/*
 * Drives the editor's debugger through launch files, from a failing build to a stopped or detached
 * program. The tests share one application and one folder, started on the first call of `running`.
 * Each test therefore writes its launch configuration before it presses F5, overwriting the one
 * left by the test before. A test sets a breakpoint, starts, waits for the stop, ends the session
 * with Shift+F5 and then looks at what is left of the processes.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startApplication } from '../../driver/application.ts';
import { debugging } from '../../driver/debugging.ts';
import { makeFolder } from '../../driver/fixture.ts';
import { parentOf, processesWith } from '../../driver/processes.ts';
import { endingWith, startOnce } from '../../driver/start-once.ts';
import { lacks } from '../../program.ts';

/**
 * The timer fires every 50 ms, so a breakpoint set long after the start is still hit.
 */
const TICKS = 'setInterval(() => {\n  const answer = 42;\n  globalThis.last = answer;\n}, 50);\n';
/**
 * The stdin handler is installed before the inspector's address is printed, so the first output
 * also means that the program can answer. The file `alive` is its answer.
 */
const LISTENER = `${TICKS}process.stdin.on('data', () => require('node:fs').writeFileSync('alive', ''));\nconsole.log(require('node:inspector').url());\n`;
const COMPILER = join(import.meta.dirname, '../../../node_modules/.bin/tsc');

/**
 * With `"deep"` a string goes to a number and the build fails; with `7` it compiles and `word`
 * becomes `fathoms7`.
 */
const source = (value: string) =>
  `declare var process: any;\nconst depth: number = ${value};\nconst word = process.env.WORD + depth;\nprocess.title = word;\n`;

/** One project for all: each test has its own program, and writes the launch file that it needs. */
const running = startOnce(async () => {
  const build = { label: 'build', type: 'process', command: COMPILER, problemMatcher: '$tsc' };
  const folder = realpathSync(
    makeFolder({
      '.vscode/tasks.json': JSON.stringify({ version: '2.0.0', tasks: [build] }),
      'tsconfig.json': JSON.stringify({ compilerOptions: { sourceMap: true, rootDir: 'src', outDir: 'dist' } }),
      'src/a.ts': source('"deep"'),
      '.env': 'WORD=fathoms',
      'child.js': TICKS,
      'port.js': LISTENER,
      'process.js': LISTENER,
    }),
  );
  // The script holds the absolute path of `child.js`, known only once the folder exists. The npm
  // test searches the processes for the same path.
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ scripts: { dev: `node ${join(folder, 'child.js')}` } }));
  const application = await startApplication({ folder, settings: { languageServers: [] } });
  return {
    ...debugging(application),
    folder,
    launches(configuration: object) {
      const configurations = [{ name: 'App', type: 'node', ...configuration }];
      writeFileSync(join(folder, '.vscode/launch.json'), JSON.stringify({ configurations }));
    },
    [Symbol.asyncDispose]: endingWith(application, folder),
  };
});

test('a build with errors asks first; once mended, the stop is in the source and the dotenv file holds', async () => {
  const { page, editing, output, line, breakAt, stoppedAt, variable, folder, launches } = await running();
  launches({
    request: 'launch',
    program: '${workspaceFolder}/dist/a.js',
    envFile: '${workspaceFolder}/.env',
    preLaunchTask: 'build',
  });
  await editing.open('a.ts');
  await breakAt('process.title');
  await page.keyboard.press('F5');
  await page.getByRole('button', { name: 'Show errors' }).click();
  await page.locator('.problems-message', { hasText: 'is not assignable' }).first().waitFor();

  // The file is mended on disk, outside the editor. The click on `number = 7` then waits until the
  // editor shows the new text.
  writeFileSync(join(folder, 'src/a.ts'), source('7'));
  await editing.tab('a.ts').click();
  await line('number = 7').click();
  await page.keyboard.press('F5');
  await stoppedAt('process.title');
  // The program runs from `dist/a.js`, so a selected `a.ts` tab shows that the source map was
  // followed.
  await editing.tab('a.ts').and(page.locator('[aria-selected=true]')).waitFor();
  await variable('word').getByText('fathoms7').waitFor();
  await page.keyboard.press('Shift+F5');
  await output.getByText('has ended').waitFor();
});

test.skipIf(lacks('npm'))('a breakpoint hits in the child of npm, and Stop leaves no process', async () => {
  const { page, editing, output, breakAt, stoppedAt, folder, launches } = await running();
  launches({ request: 'launch', runtimeExecutable: 'npm', runtimeArgs: ['run', 'dev'] });
  const script = join(folder, 'child.js');
  await editing.open('child.js');
  await breakAt('globalThis.last');
  await page.keyboard.press('F5');
  await stoppedAt('globalThis.last');
  // Without this check, the empty list at the end would also pass if the search never matched
  // anything.
  expect(processesWith(script)).not.toEqual([]);
  await page.keyboard.press('Shift+F5');
  await output.getByText('has ended').waitFor();
  await expect.poll(() => processesWith(script)).toEqual([]);
});

test.each(['port', 'process'])('an attach asks for its %s, and the program runs on after Stop', async (target) => {
  const { page, editing, output, breakAt, stoppedAt, folder, launches } = await running();
  launches({ request: 'attach', ...(target === 'process' && { processId: '${command:pickProcess}' }) });
  const name = `${target}.js`;
  // `--inspect=0` lets the system pick a free port. The `process` case starts with no inspector,
  // and the debugger has to reach it by its process id.
  const program = spawn(process.execPath, [...(target === 'port' ? ['--inspect=0'] : []), name], { cwd: folder });
  onTestFinished(() => void program.kill('SIGKILL'));
  const address = String(await once(program.stdout, 'data'));
  const alive = join(folder, 'alive');
  // Both cases share the folder, so a file left by the first would satisfy the second.
  rmSync(alive, { force: true });
  await editing.open(name);
  await breakAt('globalThis.last');
  await page.keyboard.press('F5');
  if (target === 'port') {
    await expect.poll(() => page.locator('input:focus').inputValue()).toBe('9229');
    await page.locator('input:focus').fill(new URL(address).port);
    await page.keyboard.press('Enter');
  } else {
    await page.getByPlaceholder('Choose the process to attach to').waitFor();
    await page.keyboard.type(String(program.pid));
    // The `\b` keeps PID 123 from matching PID 1234.
    await page.getByRole('option', { name: new RegExp(`PID ${program.pid}\\b`) }).click();
  }
  await stoppedAt('globalThis.last');
  await page.keyboard.press('Shift+F5');
  await output.getByText('has ended').waitFor();
  // A program still paused, or ended by Stop, could not handle this input and would write no file.
  program.stdin.write('\n');
  await expect.poll(() => existsSync(alive)).toBe(true);
  expect(parentOf(program.pid!)).toBe(process.pid);
});
