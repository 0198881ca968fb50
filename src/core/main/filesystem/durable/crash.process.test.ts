/*
 * Kills real writer processes at random moments and checks what they leave in a folder they share.
 * Each round starts four of them, waits until all are dead, then looks for torn files and lost
 * counter updates. What the writers report on their output is the measure: one character for a
 * write, a plus for a counter update. At the end the leftover temporaries are aged and one more
 * write has to sweep them.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, readdirSync, utimesSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';

import { expect, it } from 'vitest';

import { bundled } from '#test/bundled.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { atomicWriteTextFile } from './atomic-write.ts';
import { isTemporaryName } from './temporary-file.ts';

const writer = fileURLToPath(bundled(new URL('../testing/crash-writer.ts', import.meta.url)));

/** Lets a writer run until it has reported so many writes, kills it in the midst of the next, and answers its report. */
async function writeAndDie(folder: string, writes: number): Promise<string> {
  const child = spawn(process.execPath, [writer, folder], { stdio: ['ignore', 'pipe', 'inherit'] });
  let report = '';
  child.stdout.setEncoding('utf8').on('data', (text: string) => {
    report += text;
    if (report.length >= writes) child.kill('SIGKILL');
  });
  // Unlike "exit", "close" waits for the output to end too, so no character sent before the kill
  // is missed.
  await once(child, 'close');
  return report;
}

/**
 * A whole file has the same number in its first and last line and its last digit 20,000 times
 * between: 37 encloses a row of sevens. A missing file passes, since a writer may die before its
 * first publication.
 */
function isWhole(file: string): boolean {
  if (!existsSync(file)) return true;
  const [first, digits = '', last] = readFileSync(file, 'utf8').split('\n');
  return first === last && digits === String(Number(first) % 10).repeat(20_000);
}

it('leaves whole files, every reported update and no lasting temporary, whenever its writers die', async () => {
  const folder = temporaryFolder();
  const counter = path.join(folder, 'counter.json');
  let commits = 0;
  let writes = 0;
  while (writes < 2000) {
    const reports = await Promise.all(
      Array.from({ length: 4 }, () => writeAndDie(folder, Math.ceil(Math.random() * 200))),
    );
    const report = reports.join('');
    writes += report.length;
    commits += report.split('+').length - 1;
    expect(isWhole(path.join(folder, 'later.txt'))).toBe(true);
    expect(isWhole(path.join(folder, 'now.txt'))).toBe(true);
    const { count } = JSON.parse(readFileSync(counter, 'utf8')) as { count: number };
    // Not equality: a writer can die after its update is in place but before it has reported it.
    expect(count).toBeGreaterThanOrEqual(commits);
  }

  const hourAgo = Date.now() / 1000 - 3600;
  // Fresh temporaries are spared by the sweep even when their writer is dead, so they are made an
  // hour old.
  for (const name of readdirSync(folder).filter(isTemporaryName)) utimesSync(path.join(folder, name), hourAgo, hourAgo);
  await atomicWriteTextFile(path.join(folder, 'next.txt'), 'next');
  expect(readdirSync(folder).filter(isTemporaryName)).toEqual([]);
}, 240_000);
