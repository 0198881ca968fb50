import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { makeFolder } from '#test/driver/fixture.ts';
import type { Bench } from './harness.ts';
import { programLines } from './texts.ts';
import { startWindow } from './window.ts';

const MOST_MB = 600;
const WATCHED_MS = 5000;
/** By then the cursor has stopped blinking. */
const REST_MS = 12_000;
/** Clock ticks of the kernel's counters. */
const MS_PER_TICK = 10;

/** A window with a project and an open file that nobody touches: its memory, and what it does all the same. */
const bench: Bench = async (compare) => {
  const names = Array.from({ length: 1000 }, (_, index) => `part-${index % 20}/file-${index}.ts`);
  const text = programLines(300).join('\n');
  const folder = makeFolder(Object.fromEntries([...names, 'open.ts'].map((name) => [name, text])));
  await using window = await startWindow({ folder });
  try {
    await window.openFile(join(folder, 'open.ts'));
    await pause(REST_MS);
    await compare({
      name: 'memory of all processes',
      unit: 'MB',
      run: () => window.processes().reduce((sum, processId) => sum + memoryOf(processId), 0),
      atMost: { value: MOST_MB },
    });
    await compare({
      name: 'processor time at rest',
      unit: '%',
      async run() {
        const before = new Map(window.processes().map((processId) => [processId, processorTimeOf(processId)]));
        await pause(WATCHED_MS);
        const spent = [...before].reduce((sum, [processId, time]) => sum + processorTimeOf(processId) - time, 0);
        return (spent / WATCHED_MS) * 100;
      },
      rounds: 7,
      atMost: { value: 1 },
    });
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
};
export default bench;

/** Pages that several processes share count in parts. */
function memoryOf(processId: number): number {
  const [, kilobytes = '0'] = /^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${processId}/smaps_rollup`, 'utf8')) ?? [];
  return Number(kilobytes) / 1024;
}

function processorTimeOf(processId: number): number {
  // The program's name stands in brackets before the counters.
  const fields = readFileSync(`/proc/${processId}/stat`, 'utf8').split(') ')[1]?.split(' ') ?? [];
  return (Number(fields[11]) + Number(fields[12])) * MS_PER_TICK;
}
