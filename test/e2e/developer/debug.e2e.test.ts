/*
 * Tests debugging from end to end in JavaScript, TypeScript, Go, C, Python and a browser page.
 * Most tests go through `begin`, which opens the common project, replaces its launch and task
 * files and returns the helpers for the page; the compound test opens a project of its own. From
 * there a test opens a file, sets a breakpoint, presses F5, waits for the stop and compares values
 * that follow from the small programs below. The waits between key presses matter, because each
 * key acts on the state that the debugger has reached by then. Tests that need a tool are skipped
 * where it is lacking.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startApplication } from '../../driver/application.ts';
import { debugging } from '../../driver/debugging.ts';
import { freePort } from '../../driver/free-port.ts';
import { startLocalService } from '../../driver/local-service.ts';
import { parentOf, processesWith } from '../../driver/processes.ts';
import { projectsInTurn } from '../../driver/projects.ts';
import { chooseToolchain, openToolchains } from '../../driver/toolchains.ts';
import { lacks, program } from '../../program.ts';

/**
 * For hour 3 the height is 6, then 6 + 7 = 13, and rounding leaves it at 13. The test changes it
 * to 40 before the rounding, so the program prints `level 40` instead of `level 13`. The
 * JavaScript variant drops the single type annotation, which keeps the line numbers equal in both
 * files.
 */
const TIDES = `function heightAt(hour: number) {
  const station = { id: 'brest', depth: 7 };
  let height = hour * 2;
  height += station.depth;
  height = Math.round(height);
  return height;
}
const level = heightAt(3);
process.stdout.write('level ' + level + '\\n');
`;
/**
 * The loop gives a condition on `hour` nine values to choose from, 0 to 8. The error after it is
 * not caught, so it ends the program unless the debugger stops there.
 */
const HOURS = `for (let hour = 0; hour < 9; hour++) {
  globalThis.last = hour;
}
throw new RangeError("no water");
`;
const GO = `package main

import "fmt"

func main() {
	first := 2
	total := first + 3
	fmt.Println("total", total)
}
`;
const C = `#include <stdio.h>
int main(void) {
  int first = 2;
  int total = first + 3;
  printf("total %d\\n", total);
  return 0;
}
`;
/**
 * The page repeats its work every 50 ms, so the breakpoint is hit even if the script was loaded
 * before it was set.
 */
const PAGE = 'setInterval(() => {\n  const answer = 42;\n  document.title = answer;\n}, 50);\n';
const TICKS = 'setInterval(() => {\n  const answer = 42;\n  globalThis.last = answer;\n}, 50);\n';
/**
 * `url()` gives undefined while no inspector is open, and the line printed is then `undefined`. It
 * still serves as the sign that the stdin handler is in place.
 */
const LISTENER = `${TICKS}process.stdin.on('data', () => require('node:fs').writeFileSync('alive', ''));\nconsole.log(require('node:inspector').url());\n`;
const COMPILER = join(import.meta.dirname, '../../../node_modules/.bin/tsc');
/**
 * `sourceMap` is what leads a stop in `dist/a.js` back to `src/a.ts`. The empty `types` keeps out
 * the declarations of installed packages, which is why the source declares `process` itself.
 */
const compilerOptions = { sourceMap: true, rootDir: 'src', outDir: 'dist', lib: ['es2022'], types: [] };
/**
 * The argument decides whether the build passes: `"deep"` is no number and fails, `7` compiles and
 * makes `word` equal to `fathoms7` with the value from `.env`.
 */
const source = (value: string) =>
  `declare var process: any;\nconst depth: number = ${value};\nconst word = process.env.WORD + depth;\nprocess.title = word;\n`;

/** One project for all: each test has its own program. */
const PROGRAMS = {
  'tides.js': TIDES.replace(': number', ''),
  'tides.ts': TIDES,
  'hours.js': HOURS,
  'tsconfig.json': JSON.stringify({ files: ['src/a.ts'], compilerOptions }),
  'src/a.ts': source('"deep"'),
  '.env': 'WORD=fathoms',
  'child.js': TICKS,
  'port.js': LISTENER,
  'process.js': LISTENER,
  'go.mod': 'module tool\n\ngo 1.19\n',
  'main.go': GO,
  'sum/main.c': C,
  'sum/CMakeLists.txt': 'cmake_minimum_required(VERSION 3.20)\nproject(sum C)\nadd_executable(sum main.c)\n',
  'sum/build/.cmake/api/v1/query/codemodel-v2': '',
  'page.js': PAGE,
  'main.py': 'import sys\nprint("prefix", sys.prefix)\ndone = True\n',
  'busy.js': 'let turns = 0;\nconsole.log("turning");\nfor (;;) turns++;\n',
};

const openProject = projectsInTurn((folder) => {
  // The folder of the system Python goes first in PATH, so its programs are found before others of
  // the same name. Where there is none, PATH stays as it was.
  const python = lacks('systemPython') ? [] : [dirname(program('systemPython'))];
  const PATH = [...python, process.env['PATH']].join(delimiter);
  return startApplication({ folder, environment: { PATH }, settings: { languageServers: [] } });
});

/** The project has these launch and task files and no others. */
async function begin(launch?: object, task?: object) {
  // `package.json` needs the absolute path of `child.js`, so it is written by a callback that
  // receives the project's folder and cannot be part of `PROGRAMS`.
  const { application, folder } = await openProject(PROGRAMS, (project) =>
    writeFileSync(
      join(project, 'package.json'),
      JSON.stringify({ scripts: { dev: `node ${join(project, 'child.js')}` } }),
    ),
  );
  const place = join(folder, '.vscode');
  const write = (name: string, content: object): void => {
    mkdirSync(place, { recursive: true });
    writeFileSync(join(place, name), JSON.stringify(content));
  };
  // What an earlier test left in `.vscode` has to go before the new files are written, or a test
  // without a launch file would find an old one. `force` covers the case that the folder does not
  // exist.
  rmSync(place, { recursive: true, force: true });
  // The given launch is spread last, so it can replace the defaults; the browser test sets `type`
  // to `chrome` this way.
  if (launch) write('launch.json', { configurations: [{ name: 'App', type: 'node', ...launch }] });
  if (task) write('tasks.json', { version: '2.0.0', tasks: [task] });
  return { application, folder, launchFile: join(place, 'launch.json'), ...debugging(application) };
}

test.each(['tides.js', 'tides.ts'])(
  'F5 stops in %s without a launch file; variables, steps, hover, watch and console work',
  async (name) => {
    const { application, page, editing, panel, output, line, breakAt, stoppedAt, variable, evaluate } = await begin();
    await editing.open(name);
    await breakAt('height += station');
    await page.keyboard.press('F5');
    // The debugger stops before the line runs, so `height` is still 3 * 2 = 6 and the watch on
    // `height * 10` shows 60. The line is the fourth of the file, which the frame row names.
    await stoppedAt('height += station');
    await page.locator('.cm-breakpoint-on:visible').waitFor();
    await panel.locator('.debug-frame-row.current', { hasText: `${name}:4` }).waitFor();
    await variable('height').getByText('6').waitFor();
    // The tree keeps what was opened at an earlier stop.
    if ((await variable('station').getAttribute('aria-expanded')) === 'false') await variable('station').click();
    await variable('id').getByText("'brest'").waitFor();
    await panel.getByRole('textbox', { name: 'Expression to watch' }).fill('height * 10');
    await page.keyboard.press('Enter');
    await panel.locator('.debug-watch').getByText('60').waitFor();
    await page.locator('#bottompanel-tab-running').click();
    await page.locator('.running-row', { hasText: name }).getByText('Paused').waitFor();
    await page.locator('#bottompanel-tab-debug-console').click();

    // One step runs the addition: `height` becomes 13 and the watch 130. `id` must show without
    // another click, so the tree has kept `station` open over the step.
    await page.keyboard.press('F10');
    await stoppedAt('Math.round');
    await variable('height').getByText('13').waitFor();
    await variable('id').waitFor();
    await panel.locator('.debug-watch').getByText('130').waitFor();
    await line('Math.round').locator('.cm-debug-value.changed').getByText('height = 13').waitFor();

    // A failing expression must end as an error in the output and leave the session usable for the
    // steps after it.
    await evaluate('nope');
    await output.getByText('ReferenceError: nope is not defined').waitFor();
    // The new value is written into the paused program. The watch (400), the value beside the line
    // and the variable must all follow without a step.
    await variable('height').locator('.debug-value').dblclick();
    await page.keyboard.type('40');
    await page.keyboard.press('Enter');
    await panel.locator('.debug-watch').getByText('400').waitFor();
    await line('Math.round').getByText('height = 40').waitFor();
    await variable('height').getByText('40').waitFor();
    await evaluate('station');
    await output.getByText('Expand result').click();
    await output.getByText('depth: 7', { exact: true }).waitFor();
    // The pointer rests on `depth` in `station.depth`, so the 7 comes from the property and not
    // from a variable of that name.
    await line('height += station').getByText('depth', { exact: true }).hover();
    await page.locator('.cm-debug-hover-value').getByText('7', { exact: true }).waitFor();
    await application.takePicture(`debug-${name}`);

    // Stepping out runs the rest of the function and stops at the caller, on the line that assigns
    // `level`.
    await page.keyboard.press('Shift+F11');
    await editing.text.locator('.cm-debug-line', { hasText: 'level' }).waitFor();
    // The two files end in different ways: the JavaScript one simply continues, the TypeScript one
    // records its steps up to the end, and the count of these is awaited below.
    if (name === 'tides.js') await page.keyboard.press('F5');
    else await panel.getByRole('button', { name: 'Record from here' }).click();
    await panel.getByRole('status').getByText(`${name} has ended`).waitFor();
    // 40 can only come from the value typed in above, so the edit reached the program and not just
    // the display.
    await output.getByText('level 40').waitFor();
    if (name === 'tides.ts') await panel.getByText(/^Recorded steps · \d+$/).waitFor();
    // By now the session is over, and neither the marked line nor the values beside the code may
    // remain in the editor.
    expect(await page.locator('.cm-debug-line, .cm-debug-values').count()).toBe(0);
  },
);

test('a build with errors asks first; once mended, the stop is in the source and the dotenv file holds', async () => {
  const { page, editing, output, line, breakAt, stoppedAt, variable, folder } = await begin(
    {
      request: 'launch',
      program: '${workspaceFolder}/dist/a.js',
      envFile: '${workspaceFolder}/.env',
      preLaunchTask: 'build',
    },
    { label: 'build', type: 'process', command: COMPILER, problemMatcher: '$tsc' },
  );
  await editing.open('a.ts');
  await breakAt('process.title');
  await page.keyboard.press('F5');
  // The failed build does not start the program by itself: the editor offers a choice, and this
  // button leads to the list of problems.
  await page.getByRole('button', { name: 'Show errors' }).click();
  await page.locator('.problems-message', { hasText: 'is not assignable' }).first().waitFor();

  // The change is made on disk. Clicking on `number = 7` waits until the editor has taken it over,
  // so the second F5 does not meet the old text.
  writeFileSync(join(folder, 'src/a.ts'), source('7'));
  await editing.tab('a.ts').click();
  await line('number = 7').click();
  await page.keyboard.press('F5');
  await stoppedAt('process.title');
  // The launch names `dist/a.js`; the selected tab must nevertheless be the source.
  await editing.tab('a.ts').and(page.locator('[aria-selected=true]')).waitFor();
  await variable('word').getByText('fathoms7').waitFor();
  await page.keyboard.press('Shift+F5');
  await output.getByText('has ended').waitFor();
});

test.skipIf(lacks('npm'))('a breakpoint hits in the child of npm, and Stop leaves no process', async () => {
  const launch = { request: 'launch', runtimeExecutable: 'npm', runtimeArgs: ['run', 'dev'] };
  const { page, editing, output, breakAt, stoppedAt, folder } = await begin(launch);
  const script = join(folder, 'child.js');
  await editing.open('child.js');
  await breakAt('globalThis.last');
  await page.keyboard.press('F5');
  await stoppedAt('globalThis.last');
  // This proves that the search finds the child while it runs, which gives the empty list after
  // Stop its meaning.
  expect(processesWith(script)).not.toEqual([]);
  await page.keyboard.press('Shift+F5');
  await output.getByText('has ended').waitFor();
  // The child is started by npm and not by the debugger itself, so it could outlive the session.
  // Polling allows it some time to end.
  await expect.poll(() => processesWith(script)).toEqual([]);
});

test.each(['port', 'process'])('an attach asks for its %s, and the program runs on after Stop', async (target) => {
  // The `process` case names this port twice, in the launch file and in the program's arguments,
  // so that both sides meet at the same one and two programs do not compete for the default.
  const port = await freePort();
  const { page, editing, output, breakAt, stoppedAt, folder } = await begin({
    request: 'attach',
    ...(target === 'process' && { processId: '${command:pickProcess}', port }),
  });
  const name = `${target}.js`;
  // `--inspect=0` opens an inspector at once on a port the system picks. `--inspect-port` only
  // sets the port for later and opens nothing, so this program can be attached to only after its
  // inspector has been started from outside.
  const inspector = target === 'port' ? '--inspect=0' : `--inspect-port=${port}`;
  const listener = spawn(process.execPath, [inspector, name], { cwd: folder });
  onTestFinished(() => void listener.kill('SIGKILL'));
  // The first output comes after the script has installed its stdin handler; input sent after this
  // point is not missed.
  const address = String(await once(listener.stdout, 'data'));
  const alive = join(folder, 'alive');
  // The two cases may find the same project, and a file from the first would make the second pass
  // without an answer.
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
    await page.keyboard.type(String(listener.pid));
    // The word boundary keeps PID 123 from choosing PID 1234, which the typed digits also match.
    await page.getByRole('option', { name: new RegExp(`PID ${listener.pid}\\b`) }).click();
  }
  await stoppedAt('globalThis.last');
  await page.keyboard.press('Shift+F5');
  await output.getByText('has ended').waitFor();
  // Only a program that runs on after the detach can handle this input and write `alive`. The
  // parent is compared as well: it must still be the process started here, a child of the test.
  listener.stdin.write('\n');
  await expect.poll(() => existsSync(alive)).toBe(true);
  expect(parentOf(listener.pid!)).toBe(process.pid);
});

test.skipIf(lacks('go', 'dlv'))('the Go template debugs with delve, and the output shows', async () => {
  const { application, page, editing, output, breakAt, stoppedAt, variable } = await begin();
  await editing.run('Create a launch file');
  await page.getByRole('option', { name: /^Go/ }).click();
  // It opens once it is written, and would come before the program.
  await editing.tab('launch.json').and(page.locator('[aria-selected=true]')).waitFor();
  await editing.open('main.go');
  await breakAt('total := first');
  await page.keyboard.press('F5');
  // `total` has no value yet at this stop. The step to `fmt.Println` runs 2 + 3, and only then is
  // 5 expected.
  await stoppedAt('total := first');
  await page.keyboard.press('F10');
  await stoppedAt('fmt.Println');
  await variable('total').getByText('5').waitFor();
  await application.takePicture('debug-go');
  await page.keyboard.press('F5');
  await output.getByText('total 5').waitFor();
  await output.getByText('has ended').waitFor();
});

test.skipIf(process.arch !== 'x64' || lacks('cmake', 'make', 'gcc', 'libcHeaders'))(
  'F5 in a C file debugs the program that CMake has built from it',
  async () => {
    const { folder, page, editing, output, breakAt, stoppedAt, variable } = await begin();
    const cwd = join(folder, 'sum');
    // The empty file `codemodel-v2` in the build folder is a query to CMake's file API. It must
    // exist before this call, since CMake answers queries while it configures. The answer
    // describes the targets and their sources, and the Debug build type adds the line information
    // that breakpoints need.
    execFileSync(program('cmake'), ['-B', 'build', '-DCMAKE_BUILD_TYPE=Debug'], { cwd });
    execFileSync(program('cmake'), ['--build', 'build'], { cwd });
    await editing.open('main.c');
    await breakAt('int total');
    await page.keyboard.press('F5');
    await stoppedAt('int total');
    await page.keyboard.press('F10');
    await stoppedAt('printf');
    await variable('total').getByText('5', { exact: true }).waitFor();
    await page.keyboard.press('F5');
    await output.getByText('total 5').waitFor();
    await output.getByText('has ended').waitFor();
  },
);

test('a page stops in the browser, in its file; Stop ends the browser', async () => {
  // The served script is the same text as `page.js` in the project. With `webRoot` on the project
  // folder, the address `/page.js` maps to that file and the lines agree. Any other path gets the
  // HTML that loads the script.
  const { origin } = await startLocalService((path, response) =>
    response.end(path === '/page.js' ? PAGE : '<!doctype html><script src="page.js"></script>'),
  );
  // This argument is only a label on the browser's command line. It contains the port of the
  // service, so the search finds this browser and not another one on the machine.
  const mark = `--debugged-page=${new URL(origin).port}`;
  const { application, page, editing, output, breakAt, stoppedAt, variable } = await begin({
    type: 'chrome',
    request: 'launch',
    url: `${origin}/`,
    webRoot: '${workspaceFolder}',
    runtimeArgs: ['--headless', '--no-sandbox', mark],
  });
  await editing.open('page.js');
  await breakAt('document.title');
  await page.keyboard.press('F5');
  await stoppedAt('document.title');
  await variable('answer').getByText('42').waitFor();
  await application.takePicture('debug-page');
  expect(processesWith(mark)).not.toEqual([]);
  await page.keyboard.press('Shift+F5');
  await output.getByText('has ended').waitFor();
  await expect.poll(() => processesWith(mark)).toEqual([]);
});

test.skipIf(lacks('debugpy', 'systemPython'))('a Python file is debugged in the selected venv', async () => {
  const { application, folder, page, editing, output, breakAt, stoppedAt } = await begin();
  const venv = join(folder, 'b/.venv');
  // `--system-site-packages` lets the new environment import the debugpy of the system Python, so
  // nothing has to be installed. Leaving out pip makes the creation quicker.
  execFileSync(program('systemPython'), ['-m', 'venv', '--without-pip', '--system-site-packages', venv]);
  await editing.open('main.py');
  await openToolchains(application, /Python/);
  await chooseToolchain(application, /b\/\.venv/);
  // The choice must have reached the status bar before F5, or the program could start with the
  // former interpreter.
  await page.locator('#statusbar [title*="(b/.venv)"]').waitFor();
  await breakAt('done = True');
  await page.keyboard.press('F5');
  await stoppedAt('done = True');
  // The program prints `sys.prefix` on the line before the breakpoint, so the path of the
  // environment is already in the output while it is stopped.
  await output.getByText(venv).waitFor();
  await page.keyboard.press('Shift+F5');
  await output.getByText('has ended').waitFor();
});

test('a busy program is profiled while it runs; F6 pauses it, and F5 lets it run on', async () => {
  const { page, editing, output, stoppedAt, evaluate } = await begin();
  await editing.open('busy.js');
  await page.keyboard.press('F5');
  // The text is printed just before the endless loop, so the profile and the pause below meet the
  // program while it is turning.
  await output.getByText('turning').waitFor();
  await editing.run('Live CPU profile');
  await editing.run('Finish live profile');
  await page.locator('.profile-flame:visible').waitFor();
  await editing.tab('busy.js').first().click();
  // No breakpoint is set here; the stop comes from the pause alone. The loop is one line, so that
  // line is known beforehand.
  await page.keyboard.press('F6');
  await stoppedAt('turns++');
  // The typed expression does not itself contain `has turned: true`, so the match must be the
  // result and not an echo of the input.
  await evaluate('"has turned: " + (turns > 0)');
  await output.getByText('has turned: true').waitFor();
  await page.keyboard.press('F5');
  // The mark of the current line disappears only when the program runs again. Waiting for that
  // keeps Stop from acting on the paused state.
  await editing.text.locator('.cm-debug-line').waitFor({ state: 'detached' });
  await page.keyboard.press('Shift+F5');
  await output.getByText('has ended').waitFor();
  await expect.poll(() => processesWith('./busy.js')).toEqual([]);
});

test('a condition outlives the application; a launch file from the template stops there and at an exception', async () => {
  const { application, launchFile, ...before } = await begin();
  await before.editing.open('hours.js');
  // The index starts at 0, so this is the second element of the gutter.
  await before.page.locator('.cm-breakpoint-gutter:visible > .cm-gutterElement').nth(1).click({ button: 'right' });
  await before.page.getByRole('menuitem', { name: 'Add conditional breakpoint' }).click();
  // The condition holds in one of the nine rounds, so the stop later must show `hour` as 5.
  await before.page.getByRole('textbox', { name: 'Condition' }).fill('hour === 5');
  await application.takePicture('debug-condition');
  await before.page.keyboard.press('Enter');
  await before.page.locator('.cm-breakpoint-on:visible').waitFor();
  if (!(await before.panel.isVisible())) await before.page.keyboard.press('Control+Shift+D');
  await before.page.getByRole('button', { name: 'Create a launch file' }).click();
  await before.page.getByRole('option', { name: 'Node.js' }).click();
  // The poll yields false until the file exists, which avoids reading a missing file, and then its
  // text until the template has been written.
  await expect.poll(() => existsSync(launchFile) && readFileSync(launchFile, 'utf8')).toContain('"program": "${file}"');
  await application.restart();

  // The helpers are made anew after the restart, and those in `before` are no longer used. The
  // breakpoint is not set again: it has to come from what the application saved.
  const { page, editing, output, stoppedAt, variable, evaluate } = debugging(application);
  await editing.open('hours.js');
  await page.keyboard.press('F5');
  await stoppedAt('globalThis.last');
  await variable('hour').getByText('5').waitFor();
  await page.getByRole('tab', { name: 'Debug', exact: true }).click();
  const panel = page.locator('.debug-panel:not(.compact)');
  await panel.getByRole('checkbox', { name: 'Uncaught Exceptions' }).click();
  // The filter was ticked in one panel but is shown in two places, and both must agree.
  await expect.poll(() => page.getByRole('checkbox', { name: 'Uncaught Exceptions', checked: true }).count()).toBe(2);
  // Rounds 6 to 8 do not meet the condition, so the next stop is the error thrown after the loop.
  await panel.getByRole('button', { name: 'Continue' }).click();
  await page.locator('.cm-debug-exception', { hasText: 'no water' }).waitFor();
  await panel.locator('.debug-content').evaluate((content) => content.scrollTo(0, 0));
  await application.takePicture('debug-exception');

  // The restart begins a new process, which reaches the condition again.
  await page.keyboard.press('Control+Shift+F5');
  await stoppedAt('globalThis.last');
  await page.getByRole('tab', { name: 'Debug console' }).click();
  await evaluate('"process " + process.pid');
  // The pattern is anchored to the quoted result, such as `'process 4711'`, and so passes over the
  // typed expression. The digits in it give 4711.
  const processId = Number(/\d+/.exec(await output.getByText(/^'process \d+'$/).innerText())?.[0]);
  // The process has to be found while it is stopped, otherwise its absence at the end would prove
  // nothing.
  expect(parentOf(processId)).toBeDefined();
  await page.keyboard.press('Shift+F5');
  await output.getByText('has ended').waitFor();
  await expect.poll(() => parentOf(processId)).toBeUndefined();
});

/**
 * `server.js` requires `built.json`, which only the build task writes. If the server started
 * before the build, it would fail at its first line; a `built` of 42 therefore shows the order.
 */
const COMPOUND = {
  '.vscode/launch.json': JSON.stringify({
    configurations: [
      { name: 'Server', type: 'node', request: 'launch', program: '${workspaceFolder}/server.js' },
      { name: 'Job', type: 'python', request: 'launch', program: '${workspaceFolder}/job.py' },
    ],
    compounds: [{ name: 'Both', configurations: ['Server', 'Job'], stopAll: true, preLaunchTask: 'build' }],
  }),
  '.vscode/tasks.json': JSON.stringify({
    version: '2.0.0',
    tasks: [{ label: 'build', type: 'process', command: process.execPath, args: ['build.js'] }],
  }),
  'build.js': "require('node:fs').writeFileSync('built.json', '42');\n",
  'server.js': "const built = require('./built.json');\nconsole.log(built);\n",
  'job.py': 'depth = 7\nprint(depth)\n',
};

test.skipIf(lacks('debugpy', 'systemPython'))(
  'a compound builds first, stops in Node and in Python, and ends as one',
  async () => {
    // This project brings its own `.vscode` folder, which `begin` would delete.
    const { application } = await openProject(COMPOUND);
    const { page, editing, panel, breakAt, stoppedAt, variable } = debugging(application);
    await editing.open('job.py');
    await breakAt('print(depth)');
    await editing.open('server.js');
    await breakAt('console.log');
    await page.keyboard.press('F5');
    // The file holds two configurations and a compound, so F5 asks which to start.
    await page.getByRole('option', { name: 'Both' }).click();

    const sessions = panel.getByRole('combobox', { name: 'Debug session' });
    // The label includes the state, so the selection waits until that session has stopped.
    // Choosing a session also moves the editor to its line.
    await sessions.selectOption({ label: 'Job · Stopped' });
    await stoppedAt('print(depth)');
    await variable('depth').first().getByText('7').waitFor();
    await application.takePicture('debug-compound');
    await sessions.selectOption({ label: 'Server · Stopped' });
    await stoppedAt('console.log');
    await variable('built').getByText('42').waitFor();
    expect(await panel.getByText('not verified').count()).toBe(0);
    // One Stop is enough for both sessions because the compound sets `stopAll`.
    await page.keyboard.press('Shift+F5');
    await panel.getByRole('status').getByText('has ended').waitFor();
  },
);
