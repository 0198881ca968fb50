/*
 * Floods a terminal with 25 MB and compares it with a bare emulator, first by the time the output
 * takes, then by how long answers took during it. The first comparison does all the running: each
 * side waits for the result file in `take` and keeps the whole record. The second only reads those
 * records, one per round, so it has to come after the first and can't have more rounds than that
 * gathered.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { makeFolder } from '#test/driver/fixture.ts';
import { requireProgram } from '#test/programs.mjs';
import { startBareTerminal } from './support/bare-terminal.ts';
import { type Bench, percentile } from './support/harness.ts';
import { startWindow } from './support/window.ts';

const BYTES = 25_000_000;

/** What `programs/flood.mjs` measured in its terminal. */
interface Flood {
  readonly duration: number;
  /** How long each question waited for its answer meanwhile. */
  readonly answers: readonly number[];
  readonly cols: number;
  readonly rows: number;
}

function writeBuildLog(file: string): void {
  const lines: string[] = [];
  // Adds up characters, which equal bytes here because the text is plain ASCII. A line has 71 to
  // 73 of them, which makes about 343,000 lines; the last may pass the limit by less than its own
  // length.
  for (let length = 0; length < BYTES; length += lines.at(-1)!.length) {
    const number = String(lines.length).padStart(7, '0');
    lines.push(
      `\u001B[32m[${number}]\u001B[0m compiled packages/part-${lines.length % 977}/source/module.ts in 12 ms\r\n`,
    );
  }
  writeFileSync(file, lines.join(''));
}

/** The output of a large build, and what a person feels who types meanwhile. */
const bench: Bench = async (compare) => {
  const folder = makeFolder();
  const [log, result] = [join(folder, 'build.log'), join(folder, 'result.json')];
  writeBuildLog(log);
  const command = [process.execPath, join(import.meta.dirname, 'programs/flood.mjs'), log, result];
  const take = async (): Promise<Flood> => {
    while (!existsSync(result)) await pause(20);
    const flood = JSON.parse(readFileSync(result, 'utf8')) as Flood;
    // The next `take` would otherwise find this file and return the same flood again.
    rmSync(result);
    return flood;
  };
  const [floods, bareFloods]: [Flood[], Flood[]] = [[], []];
  try {
    await using window = await startWindow({ folder, environment: { SHELL: requireProgram('bash') } });
    await using bare = await startBareTerminal(window.display);
    await window.press('Control+`');
    await window.waitFor('.terminal-pane.running');
    await compare({
      name: `${BYTES / 1e6} MB of output`,
      async run() {
        await window.command('Input.insertText', { text: command.join(' ') });
        await window.press('Enter');
        const flood = await take();
        floods.push(flood);
        return flood.duration;
      },
      peer: {
        name: 'the bare emulator at the same pseudo-terminal',
        async run() {
          // Takes the size that the window's terminal reported in its first run, so that both wrap
          // lines alike. 120 by 40 serves only while no such run is there.
          await bare.run(command, floods[0] ?? { cols: 120, rows: 40 });
          const flood = await take();
          bareFloods.push(flood);
          return flood.duration;
        },
      },
      // At least 80 % of its speed.
      atMost: { ratio: 1.25 },
    });
    // Each flood shrinks to the 95th percentile of its answers, and `values()` makes an iterator
    // that hands out one per round.
    const [echoes, bareEchoes] = [floods, bareFloods].map((all) =>
      all.map(({ answers }) => percentile(answers, 0.95)).values(),
    );
    await compare({
      name: 'from a key press to its echo meanwhile, 95 of 100',
      run: () => echoes!.next().value!,
      peer: { name: 'the bare emulator', run: () => bareEchoes!.next().value! },
      atMost: { value: 50 },
    });
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
};
export default bench;
