/*
 * Compares how long one flood of output takes as a build task whose output is searched for
 * problems and as a plain command in a terminal tab. Both sides run in the same window and end in
 * `enter`, which sends the text and takes the duration from result.json. That file is also the
 * only sign that a run is over, so each run has to leave it deleted for the next.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { makeFolder } from '#test/driver/fixture.ts';
import { requireProgram } from '#test/programs.mjs';
import type { Bench } from './support/harness.ts';
import { startWindow } from './support/window.ts';

const LINES = 200_000;
/** With Control and Shift. */
const PALETTE_KEY = { key: 'P', code: 'KeyP', windowsVirtualKeyCode: 80, modifiers: 10 };

/** Every hundredth line is an error as the compiler prints it into a terminal. */
function lineOf(number: number): string {
  const file = `\u001B[96mpackages/part-${number % 97}/source/module.ts\u001B[0m`;
  if (number % 100 > 0) return `${file} was checked as number ${number} in 12 ms\r\n`;
  return `${file}:${number + 1}:7 - \u001B[91merror\u001B[0m TS2322: Type 'string' is not assignable.\r\n`;
}

/** What reading a task's output for problems adds to showing it. */
const bench: Bench = async (compare) => {
  // The log and the result are relative names: task and terminal both have to start in the opened
  // folder, where `enter` looks for the result.
  const args = [join(import.meta.dirname, 'programs/flood.mjs'), 'build.log', 'result.json'];
  const group = { kind: 'build', isDefault: true };
  const task = { label: 'flood', type: 'process', command: process.execPath, args, group, problemMatcher: '$tsc' };
  const folder = makeFolder({
    'build.log': Array.from({ length: LINES }, (_, number) => lineOf(number)).join(''),
    '.vscode/tasks.json': JSON.stringify({ tasks: [task] }),
  });
  const result = join(folder, 'result.json');
  try {
    await using window = await startWindow({ folder, environment: { SHELL: requireProgram('bash') } });
    const enter = async (text: string): Promise<number> => {
      await window.command('Input.insertText', { text });
      await pause(300);
      await window.press('Enter');
      while (!existsSync(result)) await pause(20);
      await pause(300);
      const { duration } = JSON.parse(readFileSync(result, 'utf8')) as { duration: number };
      // Left in place, it would end the next round's wait at once, with this round's duration.
      rmSync(result);
      return duration;
    };
    await compare({
      name: `a task with $tsc prints ${LINES} lines`,
      async run() {
        for (const type of ['rawKeyDown', 'keyUp'])
          await window.command('Input.dispatchKeyEvent', { type, ...PALETTE_KEY });
        await window.waitFor('[role=combobox]');
        return await enter('Run build task');
      },
      peer: {
        name: 'the same command in a terminal tab',
        async run() {
          await window.press('Control+`');
          await window.waitFor('.terminal-tab:not(.hidden) .terminal-pane.running');
          // With `exec` the program takes the shell's place, so no prompt is left behind when it
          // ends.
          return await enter(`exec ${[process.execPath, ...args].join(' ')}`);
        },
      },
      atMost: { ratio: 1.5 },
    });
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
};
export default bench;
