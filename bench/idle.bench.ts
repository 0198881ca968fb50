import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { startDisplay } from '#shell/testing/display.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { openBareWindow } from './bare-window.ts';
import type { Bench, Contest } from './harness.ts';
import { programLines } from './texts.ts';
import { startWindow } from './window.ts';

const MOST_MB = 600;
const WATCHED_MS = 3000;
/** By then the cursor has stopped blinking. */
const REST_MS = 12_000;

/** A window with a project and an open file that nobody touches: its memory, and what it does all the same. */
const bench: Bench = async (compare) => {
  const names = Array.from({ length: 1000 }, (_, index) => `part-${index % 20}/file-${index}.ts`);
  const text = programLines(300).join('\n');
  const folder = makeFolder(Object.fromEntries([...names, 'open.ts'].map((name) => [name, text])));
  // Only one window of a display has the keyboard, and with it a cursor that blinks.
  const display = await startDisplay();
  try {
    await using window = await startWindow({ folder, environment: { SHELL: '/bin/sh' } });
    await using bare = await openBareWindow(display.name, 'data:text/html,<title>Text</title><textarea autofocus>');
    const atRest = (name: string): Contest => {
      const time = (processes: () => readonly number[]) => async (): Promise<number> => {
        const before = processorTimes(processes());
        await pause(WATCHED_MS);
        const after = processorTimes(processes());
        const spent = [...after].reduce((sum, [thread, ms]) => sum + ms - (before.get(thread) ?? 0), 0);
        return (spent / WATCHED_MS) * 100;
      };
      const peer = { name: 'a bare Chromium window with a text cursor', run: time(bare.processes) };
      return { name, unit: '%', run: time(window.processes), peer, rounds: 7, atMost: { value: 1 } };
    };
    await window.openFile(join(folder, 'open.ts'));
    await pause(REST_MS);
    await compare({
      name: 'memory of all processes',
      unit: 'MB',
      run: () => window.processes().reduce((sum, processId) => sum + memoryOf(processId), 0),
      atMost: { value: MOST_MB },
    });
    await compare(atRest('processor time at rest'));
    await window.press('Control+`');
    await window.waitFor('.terminal-pane.running');
    await pause(REST_MS);
    await compare(atRest('with a terminal in front'));
  } finally {
    await display.end();
    rmSync(folder, { recursive: true, force: true });
  }
};
export default bench;

/** Pages that several processes share count in parts. */
function memoryOf(processId: number): number {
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
