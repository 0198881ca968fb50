/*
 * Compares a rerun of a Vitest file in the workbench with the same command typed into a terminal
 * tab, once for a tiny file and once for a huge one. Each size gets its own project, home and
 * window. `runOnce` has to go first: it brings up the passed summary and the button that `RERUN`
 * clicks. The workbench side is timed inside the page up to the drawn result, the terminal side
 * out here, until a marker file appears.
 */
import { existsSync, rmSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { installPackages } from '#core/main/developer/test/testing.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { requireProgram } from '#test/programs.mjs';
import type { Bench } from './support/harness.ts';
import { type BenchWindow, startWindow } from './support/window.ts';

const SIZES = [3, 10_000];
const VITEST = 'node_modules/vitest/vitest.mjs run a.test.js --reporter=default --reporter=json --maxWorkers=1';
/**
 * The attribute's value is in double quotes because `RERUN` puts the selector between single ones.
 */
const PASSED = '.test-results-summary[data-test-state="passed"]';

/** From the click until the frame after the one that shows the result. */
const RERUN = `(async () => {
  const start = performance.now();
  document.querySelector('.test-results-actions button').click();
  for (const isPassed of [false, true])
    while ((document.querySelector('${PASSED}') !== null) !== isPassed) await new Promise(requestAnimationFrame);
  await new Promise(requestAnimationFrame);
  return performance.now() - start;
})()`;

async function runOnce(window: BenchWindow, file: string): Promise<void> {
  await window.openFile(file);
  await window.waitFor('.cm-test-status');
  // Control is 2 and Shift is 8, together 10. `press` knows only Control, so this key is sent as a
  // raw command.
  const key = { key: 'P', code: 'KeyP', windowsVirtualKeyCode: 80, modifiers: 10 };
  for (const type of ['rawKeyDown', 'keyUp']) await window.command('Input.dispatchKeyEvent', { type, ...key });
  // Two lists follow each other: first the command, then the toolchain, found by the version of
  // the Node.js that runs this bench.
  for (const [list, text] of [
    ['.quick-pick-input', 'Run tests in file'],
    ['[placeholder^="Choose a toolchain"]', process.versions.node],
  ] as const) {
    await window.waitFor(list);
    await window.command('Input.insertText', { text });
    // Lets the list settle on the typed text before Enter takes its choice.
    await window.rest();
    await window.press('Enter');
  }
  await window.waitFor(PASSED);
}

/** What the workbench adds to a run of Vitest. */
const bench: Bench = async (compare) => {
  for (const size of SIZES) {
    const tests = Array.from({ length: size }, (_, number) => `it('case ${number}', () => {});\n`);
    const folder = makeFolder({
      'package.json': '{ "devDependencies": { "vitest": "*" } }',
      'a.test.js': `import { it } from 'vitest';\n${tests.join('')}`,
    });
    // A home that is passed in isn't removed with the window, so the `finally` below does it.
    const home = makeFolder({ '.config/Vorn/settings.json': '{ "languageServers": [] }' });
    const done = join(home, 'done');
    // The folder of the running Node.js comes first, so that a plain `node` finds the same one.
    const PATH = [dirname(process.execPath), process.env['PATH']].join(delimiter);
    installPackages(folder, 'vitest');
    try {
      await using window = await startWindow({ folder, home, environment: { PATH, SHELL: requireProgram('bash') } });
      await runOnce(window, join(folder, 'a.test.js'));
      await compare({
        name: `a Vitest file of ${size} tests, from the click to the drawn result`,
        async run() {
          await window.rest();
          return (await window.evaluate(RERUN)) as number;
        },
        peer: {
          name: 'the same command in a terminal tab',
          async run() {
            await window.press('Control+`');
            await window.waitFor('.terminal-tab:not(.hidden) .terminal-pane.running');
            await window.rest();
            const command = `${process.execPath} ${VITEST} --outputFile.json=${home}/report.json`;
            // `&&` creates the marker only after a run that passed; `exit` closes the shell either
            // way.
            await window.command('Input.insertText', { text: `${command} && : > ${done}; exit` });
            await window.rest();
            // The clock starts when the command is already typed, so only the run counts, plus up
            // to about 5 ms of polling.
            const start = performance.now();
            await window.press('Enter');
            while (!existsSync(done)) await pause(5);
            const took = performance.now() - start;
            rmSync(done);
            return took;
          },
        },
        atMost: { ratio: 1.5 },
      });
    } finally {
      for (const made of [folder, home]) rmSync(made, { recursive: true, force: true, maxRetries: 20 });
    }
  }
};
export default bench;
