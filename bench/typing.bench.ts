import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { makeFolder } from '#test/driver/fixture.ts';
import type { Bench, Compare } from './support/harness.ts';
import { bundle } from './support/page-tasks.ts';
import { programLines } from './support/texts.ts';
import { type BenchWindow, startWindow } from './support/window.ts';

/** Letters that are taken back at once: a line that gets longer with each round would come to scroll. */
const KEYS = [...'word'.split(''), ...Array<string>(4).fill('Backspace')];
/** Of somebody who types quickly. Without it several keys of the cheaper editor would share a frame. */
const PAUSE_MS = 40;
const EXTRA_MS = 4;
const SERVED_LINES = 2000;

/** Every feature of the editor is on until the person switches it off, but for these. */
const MORE_FEATURES = {
  formatOnType: true,
  guidesBracketPairs: true,
  linkedEditing: true,
  renderWhitespace: 'all',
  rulers: [80, 120],
};

/**
 * What a key press costs the page in an editor tab, beside the editor component alone: in the same window, in the same
 * size, with the same text in the same language.
 */
const bench: Bench = async (compare) => {
  const files = { 'short.ts': 200, 'long.ts': 200_000 };
  const folder = makeFolder({
    ...Object.fromEntries(Object.entries(files).map(([name, lines]) => [name, programLines(lines).join('\n')])),
    'served/tsconfig.json': '{ "files": ["served.ts", "compute.d.ts"] }',
    'served/served.ts': programLines(SERVED_LINES).join('\n'),
    'served/compute.d.ts': 'declare function compute(part: number, name: string): string;',
    'home/.config/Vorn/settings.json': JSON.stringify(MORE_FEATURES),
  });
  try {
    {
      await using window = await startWindow({ folder });
      for (const [name, lines] of Object.entries(files)) {
        await window.openFile(join(folder, name));
        await startTyping(window, lines);
        await compareKeys(compare, window, `a key press in ${lines.toLocaleString('en')} lines`, lines);
      }
    }
    await using window = await startWindow({ folder: join(folder, 'served'), home: join(folder, 'home') });
    await window.openFile(join(folder, 'served/served.ts'));
    await startTyping(window, SERVED_LINES);
    // The server has read the file: it doesn't know the typed letter.
    await window.waitFor('.cm-lsp-diagnostic-error');
    await compareKeys(compare, window, 'with every feature of the editor and a TypeScript server', SERVED_LINES);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
};
export default bench;

/** Types a first letter in the middle of so many lines. */
async function startTyping(window: BenchWindow, lines: number): Promise<void> {
  await window.press('Control+g');
  for (const digit of String(lines >> 1)) await window.press(digit);
  await window.press('Enter');
  await window.press('End');
  // The document stays edited: otherwise each turn would store its unsaved text anew.
  await window.press('x');
  await coloured(window);
}

async function compareKeys(compare: Compare, window: BenchWindow, name: string, lines: number): Promise<void> {
  const { script } = await bundle('bare-editor');
  // Once in each window: it knows the component that the next one replaces.
  await window.evaluate(`if (!('makeBareEditor' in window)) {${script}} void 0`);
  await window.evaluate(`makeBareEditor(${lines})`);
  await window.evaluate(`hideBareEditor()`);
  await window.focusEditor();
  await compare({
    name,
    run: () => costOfKey(window),
    peer: {
      name: 'the bare editor component',
      async run() {
        await window.evaluate(`showBareEditor()`);
        const cost = await costOfKey(window);
        await window.evaluate(`hideBareEditor()`);
        await window.focusEditor();
        return cost;
      },
    },
    rounds: 7,
    atMost: { more: EXTRA_MS },
  });
}

/** Waits until the editor with the keyboard has read its text as far as it shows it. */
async function coloured(window: BenchWindow): Promise<void> {
  const spans = `document.activeElement.querySelectorAll('.cm-line span').length`;
  while (Number(await window.evaluate(spans)) < 50) await window.rest();
}

/** The processor time of the page's main thread for each key, drawing included. */
export async function costOfKey(window: BenchWindow): Promise<number> {
  await window.rest();
  const tasks = await window.tasksDuring(async () => {
    for (const key of KEYS) {
      await window.press(key);
      await delay(PAUSE_MS);
    }
    await window.frames(2);
  });
  return tasks.reduce((sum, task) => sum + task, 0) / KEYS.length;
}
