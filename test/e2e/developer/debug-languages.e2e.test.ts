/*
 * Debugs small programs in several languages through the application: Go, C, a page in a browser,
 * Python in a venv, and an endless script. All tests share one application and one project, and
 * `begin` gives each of them a clean start by removing or replacing the launch file. Most then
 * follow the same path: set a breakpoint, press F5, wait for the stop, look at a value or the
 * output, and wait until the session has ended. Tests whose tools the machine lacks are skipped.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { delimiter, dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startApplication } from '../../driver/application.ts';
import { debugging } from '../../driver/debugging.ts';
import { makeFolder } from '../../driver/fixture.ts';
import { processesWith } from '../../driver/processes.ts';
import { endingWith, startOnce } from '../../driver/start-once.ts';
import { lacks, program } from '../../program.ts';

/**
 * The sum is 5 only after the line of `total` has run, so a stop there followed by one step shows
 * that both the stop and the step work.
 */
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
 * The function runs every 50 milliseconds, so a breakpoint that takes effect after the page has
 * loaded is still reached on a later turn.
 */
const PAGE = 'setInterval(() => {\n  const answer = 42;\n  document.title = answer;\n}, 50);\n';

/** One project for all languages. Each test has its own program, and begins without a launch file. */
const running = startOnce(async () => {
  const folder = realpathSync(
    makeFolder({
      'go.mod': 'module tool\n\ngo 1.19\n',
      'main.go': GO,
      'sum/main.c': C,
      'sum/CMakeLists.txt': 'cmake_minimum_required(VERSION 3.20)\nproject(sum C)\nadd_executable(sum main.c)\n',
      'sum/build/.cmake/api/v1/query/codemodel-v2': '',
      'page.js': PAGE,
      'main.py': 'import sys\nprint("prefix", sys.prefix)\ndone = True\n',
      'busy.js': 'let turns = 0;\nconsole.log("turning");\nfor (;;) turns++;\n',
    }),
  );
  const python = lacks('systemPython') ? undefined : program('systemPython');
  const venv = join(folder, 'b/.venv');
  // The venv sees the system's packages because debugpy is installed there and not in the venv.
  // Leaving out pip saves its installation.
  if (python) execFileSync(python, ['-m', 'venv', '--without-pip', '--system-site-packages', venv]);
  // The folder of the chosen Python comes first, so a search by name meets that one before others
  // on the path.
  const PATH = [...(python ? [dirname(python)] : []), process.env['PATH']].join(delimiter);
  const application = await startApplication({
    folder,
    settings: { languageServers: [] },
    environment: { PATH },
  });
  return { application, folder, venv, [Symbol.asyncDispose]: endingWith(application, folder) };
});

/**
 * The old launch file goes in any case, or one test's configuration would start in the next.
 * Without an argument there is none at all, which the Go test needs for its button to create one.
 */
async function begin(configuration?: object) {
  const { application, folder, venv } = await running();
  rmSync(join(folder, '.vscode'), { recursive: true, force: true });
  if (configuration) {
    mkdirSync(join(folder, '.vscode'));
    writeFileSync(join(folder, '.vscode/launch.json'), JSON.stringify({ configurations: [configuration] }));
  }
  return { application, folder, venv, ...debugging(application) };
}

test.skipIf(lacks('go', 'dlv'))('the Go template debugs with delve, and the output shows', async () => {
  const { application, page, editing, output, breakAt, stoppedAt, variable } = await begin();
  await page.keyboard.press('Control+Shift+D');
  await page.getByRole('button', { name: 'Create a launch file' }).click();
  await page.getByRole('option', { name: /^Go/ }).click();
  await editing.tab('launch.json').waitFor();
  await page.keyboard.press('Control+Shift+E');
  await editing.open('main.go');
  await breakAt('total := first');
  await page.keyboard.press('F5');
  await stoppedAt('total := first');
  // At the stop the line has not run yet; the step assigns `total`, which is then 2 + 3.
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
    const { application, folder, page, editing, output, breakAt, stoppedAt, variable } = await begin();
    const cwd = join(folder, 'sum');
    // The empty `codemodel-v2` file placed in `build` asks CMake to describe its targets while it
    // configures, so it must be there before this step. The build type adds the debug information
    // that breakpoints and variables need.
    execFileSync(program('cmake'), ['-B', 'build', '-DCMAKE_BUILD_TYPE=Debug'], { cwd });
    execFileSync(program('cmake'), ['--build', 'build'], { cwd });
    await editing.open('main.c');
    await breakAt('int total');
    await page.keyboard.press('F5');
    await stoppedAt('int total');
    await page.keyboard.press('F10');
    await stoppedAt('printf');
    // Only the exact text counts, since a value that merely contains a 5 would fit otherwise.
    await variable('total').getByText('5', { exact: true }).waitFor();
    await application.takePicture('debug-c');
    await page.keyboard.press('F5');
    await output.getByText('total 5').waitFor();
    await output.getByText('has ended').waitFor();
  },
);

test('a page stops in the browser, in its file; Stop ends the browser', async () => {
  const server = createServer(({ url }, response) =>
    response.end(url === '/page.js' ? PAGE : '<!doctype html><script src="page.js"></script>'),
  ).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  // Port 0 lets the system pick a free one, and the number is known only once the server listens.
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  // An argument that serves only to find this browser's processes again. The port sets it apart
  // from other browsers on the machine.
  const mark = `--debugged-page=${port}`;
  const { application, page, editing, output, breakAt, stoppedAt, variable } = await begin({
    name: 'Page',
    type: 'chrome',
    request: 'launch',
    url: `http://127.0.0.1:${port}/`,
    webRoot: '${workspaceFolder}',
    runtimeArgs: ['--headless', '--no-sandbox', mark],
  });
  await editing.open('page.js');
  await breakAt('document.title');
  await page.keyboard.press('F5');
  await stoppedAt('document.title');
  await variable('answer').getByText('42').waitFor();
  await application.takePicture('debug-page');
  // Shows that the mark does find the running browser. Without this, the empty list expected after
  // Stop would prove nothing.
  expect(processesWith(mark)).not.toEqual([]);
  await page.keyboard.press('Shift+F5');
  await output.getByText('has ended').waitFor();
  await expect.poll(() => processesWith(mark)).toEqual([]);
});

test.skipIf(lacks('debugpy', 'systemPython'))('a Python file is debugged in the selected venv', async () => {
  const { application, venv, page, editing, output, breakAt, stoppedAt } = await begin();
  await editing.open('main.py');
  await page.locator('#statusbar').getByText('Toolchains ▾').click();
  await page.getByRole('option', { name: /Python/ }).click();
  await page.getByRole('option', { name: /b\/\.venv/ }).click();
  // The choice must have taken effect before F5, or the program could start with the interpreter
  // selected before.
  await page.locator('#statusbar [title*="(b/.venv)"]').waitFor();
  await breakAt('done = True');
  await page.keyboard.press('F5');
  await stoppedAt('done = True');
  // The program prints `sys.prefix`, which is the venv's folder only if the venv's own interpreter
  // runs it.
  await output.getByText(venv).waitFor();
  await application.takePicture('debug-venv');
  await page.keyboard.press('Shift+F5');
  await output.getByText('has ended').waitFor();
});

test('F6 pauses a busy program, and F5 lets it run on', async () => {
  const { application, page, editing, output, stoppedAt, evaluate } = await begin();
  await editing.open('busy.js');
  await page.keyboard.press('F5');
  // The program prints this just before its loop, so the pause cannot come before the program has
  // started.
  await output.getByText('turning').waitFor();
  await page.keyboard.press('F6');
  await stoppedAt('turns++');
  // The awaited text "has turned: true" does not occur in the expression itself, so only the
  // computed result can match, not an echo of the input.
  await evaluate('"has turned: " + (turns > 0)');
  await output.getByText('has turned: true').waitFor();
  await application.takePicture('debug-pause');
  await page.keyboard.press('F5');
  // The marked line disappears once the program runs on. The loop has no end, so only Stop can
  // finish the session.
  await editing.text.locator('.cm-debug-line').waitFor({ state: 'detached' });
  await page.keyboard.press('Shift+F5');
  await output.getByText('has ended').waitFor();
  // The process itself must be gone as well, not just the session in the window.
  await expect.poll(() => processesWith('./busy.js')).toEqual([]);
});
