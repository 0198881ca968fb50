import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { startDisplay } from '#shell/testing/display.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { openBareWindow } from './support/bare-window.ts';
import type { Bench, Contest } from './support/harness.ts';
import { programLines } from './support/texts.ts';
import { startWindow } from './support/window.ts';

const MOST_MB = 420;
const MOST_PERCENT = 1;
export const TEXT_CURSOR = 'data:text/html,<title>Text</title><textarea autofocus>';
/** As long as a beat of what looks for signs of life, so that each round sees one. */
const WATCHED_MS = 5000;
/** By then the cursor has stopped blinking. */
export const REST_MS = 11_000;

interface Running {
  processes(): readonly number[];
}

/** A window with a project and an open file that nobody touches: its memory, and what it does all the same. */
const bench: Bench = async (compare) => {
  // Everybody writes into the usual folder, and all programs that watch a folder below it wake up.
  process.env['TMPDIR'] = '/var/tmp';
  const names = Array.from({ length: 1000 }, (_, index) => `part-${index % 20}/file-${index}.ts`);
  const text = programLines(300).join('\n');
  const folder = makeFolder(Object.fromEntries([...names, 'open.ts'].map((name) => [name, text])));
  // Only one window of a display has the keyboard, and with it a cursor that blinks.
  const display = await startDisplay();
  try {
    await using window = await startWindow({ folder, environment: { SHELL: '/bin/sh' } });
    await using bare = await openBareWindow(display.name, TEXT_CURSOR);
    await window.openFile(join(folder, 'open.ts'));
    await pause(REST_MS);
    await compare({
      name: 'memory of all processes',
      unit: 'MB',
      run: () => window.processes().reduce((sum, processId) => sum + memoryOf(processId), 0),
      atMost: { value: MOST_MB },
    });
    await compare(atRest(window, bare, 'processor time at rest'));
    await window.press('Control+`');
    await window.waitFor('.terminal-pane.running');
    await pause(REST_MS);
    await compare(atRest(window, bare, 'with a terminal in front'));
    const { windowId } = (await window.command('Browser.getWindowForTarget')) as { readonly windowId: number };
    await window.command('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } });
    // Browser and runtime take the occasion to tidy their memory.
    await pause(2 * REST_MS);
    await compare(atRest(window, bare, 'minimized'));
  } finally {
    await display.end();
    rmSync(folder, { recursive: true, force: true });
  }
};
export default bench;

/** What a window costs that nobody touches, beside the least that any costs. */
export function atRest(window: Running, bare: Running, name: string): Contest {
  let bareLoad = Number.NaN;
  return {
    name,
    unit: '%',
    async run() {
      const loads = await Promise.all([window, bare].map(({ processes }) => processorLoad(processes)));
      bareLoad = loads[1]!;
      return loads[0]!;
    },
    peer: { name: 'a bare Chromium window with a text cursor', run: () => bareLoad },
    rounds: 7,
    // On a machine that does nothing else: each waking costs several times as much on a busy one.
    atMost: { value: MOST_PERCENT },
  };
}

/** The share of one processor that the threads of some processes take for a while. */
async function processorLoad(processes: () => readonly number[]): Promise<number> {
  const before = processorTimes(processes());
  await pause(WATCHED_MS);
  const spent = [...processorTimes(processes())].map(([thread, time]) => time - (before.get(thread) ?? 0));
  return (spent.reduce((sum, time) => sum + time, 0) / WATCHED_MS) * 100;
}

/** Pages that several processes share count in parts. */
export function memoryOf(processId: number): number {
  const [, kilobytes = '0'] = /^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${processId}/smaps_rollup`, 'utf8')) ?? [];
  return Number(kilobytes) / 1024;
}

/** The processor time that each thread has spent, in milliseconds. */
function processorTimes(processIds: readonly number[]): ReadonlyMap<string, number> {
  const threads = processIds.flatMap((processId) =>
    readdirSync(`/proc/${processId}/task`).map((thread) => `/proc/${processId}/task/${thread}`),
  );
  return new Map(
    threads.map((thread) => [thread, Number(readFileSync(`${thread}/schedstat`, 'utf8').split(' ')[0]) / 1e6]),
  );
}
