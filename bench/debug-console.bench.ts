import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { makeFolder } from '#test/driver/fixture.ts';
import { type Bench, middle } from './support/harness.ts';
import { type BenchWindow, startWindow } from './support/window.ts';

/** Prints as fast as it is read, while the file "quiet" is missing. */
const FLOOD = `const { existsSync } = require('node:fs');
const lines = Array.from({ length: 500 }, (_, at) => at + ': the quick brown fox jumps over the lazy dog again, and again');
const text = lines.join('\\n') + '\\n';
const print = () => existsSync('quiet') ? setTimeout(print, 50) : process.stdout.write(text, () => setImmediate(print));
print();
`;
const KEYS = [...'word'.split(''), ...Array<string>(4).fill('Backspace')];
const SETTLE_MS = 1500;
const F5 = { key: 'F5', code: 'F5', windowsVirtualKeyCode: 116 };

/** How long a key press takes while a program under the debugger prints without end. */
const bench: Bench = async (compare) => {
  const folder = makeFolder({ 'flood.js': FLOOD, quiet: '' });
  const quiet = join(folder, 'quiet');
  try {
    await using window = await startWindow({ folder });
    await window.openFile(join(folder, 'flood.js'));
    await window.command('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...F5 });
    await window.waitFor('.debug-console-output');
    await window.focusEditor();
    await delayOfKey(window);
    await compare({
      name: 'a key press while a debugged program floods the console',
      async run() {
        rmSync(quiet);
        await window.waitFor('.debug-console-passed');
        await pause(SETTLE_MS);
        const delay = await delayOfKey(window);
        writeFileSync(quiet, '');
        await end(window);
        return delay;
      },
      peer: { name: 'while it is quiet', run: () => delayOfKey(window) },
      atMost: { more: 16 },
    });
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
};
export default bench;

/** Waits until the last of what was printed is in the window, and takes it away. */
async function end(window: BenchWindow): Promise<void> {
  const lastRow = `(globalThis.seen === (globalThis.seen = document.querySelector('.debug-console-line:last-child')))`;
  do await pause(SETTLE_MS);
  while (!(await window.evaluate(lastRow)));
  await window.evaluate(`document.querySelector('.debug-console-input button:last-child').click()`);
  await window.focusEditor();
}

/** From a press until it is drawn. The processor's time would count what the flood itself takes meanwhile. */
async function delayOfKey(window: BenchWindow): Promise<number> {
  const delays: number[] = [];
  for (const key of KEYS) {
    const start = performance.now();
    await window.press(key);
    await window.frames(1);
    delays.push(performance.now() - start);
  }
  return middle(delays);
}
