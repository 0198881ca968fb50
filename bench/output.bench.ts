/*
 * Measures what key presses in an open editor cost while a program prints in one of three places:
 * the debug console, a terminal or a build task. Every place gets its own folder and window. The
 * file "quiet" is the switch between this process and the flooding one: it exists from the outset,
 * is removed for a measurement and is written again after it, so the peer measures the same window
 * with the program silent.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { makeFolder } from '#test/driver/fixture.ts';
import { requireProgram } from '#test/programs.mjs';
import { type Bench, middle } from './support/harness.ts';
import { type BenchWindow, startWindow } from './support/window.ts';

/** Prints as fast as it is read, while the file "quiet" is missing. Every hundredth line is a compiler's error. */
const FLOOD = `const { existsSync } = require('node:fs');
let line = 0;
const print = () => {
  if (existsSync('quiet')) return setTimeout(print, 50);
  for (let count = 0; count < 200; count++, line++)
    console.log(line % 100 ? line + ': the quick brown fox jumps over the lazy dog' : 'a.ts(' + line + ',1): error TS1: No fox.');
  setImmediate(print);
};
print();
`;
const task = {
  label: 'flood',
  type: 'process',
  command: process.execPath,
  args: ['flood.js'],
  group: { kind: 'build', isDefault: true },
  problemMatcher: '$tsc',
};
/**
 * As many Backspaces as letters, so the eight presses leave the text as it was and each round
 * starts alike.
 */
const KEYS = [...'word'.split(''), ...Array<string>(4).fill('Backspace')];
const SETTLE_MS = 1500;
const F5 = { key: 'F5', code: 'F5', windowsVirtualKeyCode: 116 };

/** With Control and Shift. */
const PALETTE_KEY = { key: 'P', code: 'KeyP', windowsVirtualKeyCode: 80, modifiers: 10 };

interface Place {
  readonly name: string;
  readonly start: (window: BenchWindow) => Promise<void>;
  /** What the last row shows. */
  readonly last: string;
}

/** Opens a second group of tabs, where terminals then open. */
async function split(window: BenchWindow): Promise<void> {
  await window.evaluate(`document.querySelector('.editor-group.active [aria-label^="Split right"]').click()`);
  await pause(SETTLE_MS);
}

/**
 * Gives undefined until there is a running terminal with rows, which the waiting loop in the bench
 * takes as not finished.
 */
const lastOfTerminal = `document.querySelector('.terminal-pane.running .xterm-rows')?.textContent`;

const PLACES: readonly Place[] = [
  {
    name: 'a debugged program floods the console',
    async start(window) {
      await window.command('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...F5 });
      await window.waitFor('.debug-console-output');
    },
    last: `document.querySelector('.debug-console-output').lastChild?.textContent`,
  },
  {
    name: 'a program floods the terminal beside it',
    async start(window) {
      await split(window);
      await window.press('Control+`');
      await window.waitFor('.terminal-pane.running');
      await pause(SETTLE_MS);
      // The quotes keep a path with spaces together in the shell.
      await window.command('Input.insertText', { text: `'${process.execPath}' flood.js` });
      await window.press('Enter');
    },
    last: lastOfTerminal,
  },
  {
    name: 'a build prints errors beside it',
    async start(window) {
      await split(window);
      for (const type of ['rawKeyDown', 'keyUp'])
        await window.command('Input.dispatchKeyEvent', { type, ...PALETTE_KEY });
      await window.waitFor('[role=combobox]');
      await window.command('Input.insertText', { text: 'Run build task' });
      // Enter acts on what the list offers at that moment, so the list gets time to follow the
      // text.
      await pause(SETTLE_MS);
      await window.press('Enter');
      await window.waitFor('.terminal-pane.running');
    },
    last: lastOfTerminal,
  },
];

/** What a key press costs while a program prints without end. */
const bench: Bench = async (compare) => {
  for (const place of PLACES) {
    const folder = makeFolder({
      'flood.js': FLOOD,
      quiet: '',
      '.vscode/tasks.json': JSON.stringify({ tasks: [task] }),
    });
    const quiet = join(folder, 'quiet');
    try {
      await using window = await startWindow({ folder, environment: { SHELL: requireProgram('bash') } });
      await window.openFile(join(folder, 'flood.js'));
      await place.start(window);
      // Starting a terminal or a session can take the focus, and the keys are meant for the
      // editor.
      await window.evaluate(`document.querySelector('.cm-content').focus()`);
      await compare({
        name: `a key press until it is drawn, in processor time of the window, while ${place.name}`,
        async run() {
          // The program looks for the file every 50 ms while it is silent, so the flood can get
          // under way well before the pause ends.
          rmSync(quiet);
          await pause(SETTLE_MS);
          const cost = middle(await window.costsOfKeys(KEYS));
          writeFileSync(quiet, '');
          // The rest of what was printed is on its way.
          for (let last, seen; last === undefined || last !== seen; await pause(SETTLE_MS))
            [seen, last] = [last, await window.evaluate(place.last)];
          return cost;
        },
        peer: { name: 'while it is quiet', run: async () => middle(await window.costsOfKeys(KEYS)) },
        atMost: { more: 16 },
      });
    } finally {
      rmSync(folder, { recursive: true, force: true });
    }
  }
};
export default bench;
