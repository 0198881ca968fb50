/*
 * Kills writer processes at random moments and checks what they leave on disk. Each of 24 rounds
 * runs two writers at once in one shared folder, waits until both are dead, then inspects the
 * files the next round will write over. The reported commits add up across rounds and form the
 * lower bound for the stored counter. Leftover temporaries are allowed until the end, when one
 * more ordinary write has to clear them.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, readdirSync, utimesSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';

import { expect, it } from 'vitest';

import { temporaryFolder } from '../testing/temporary-folder.ts';
import { atomicWriteTextFile } from './atomic-write.ts';
import { isTemporaryName } from './temporary-file.ts';

const writer = fileURLToPath(new URL('../testing/crash-writer.ts', import.meta.url));

/** Starts a writer, kills it after some milliseconds of writing, and answers how many commits it reported. */
async function writeAndDie(folder: string, lifetimeMs: number): Promise<number> {
  const child = spawn(process.execPath, [writer, folder], { stdio: ['ignore', 'pipe', 'inherit'] });
  let output = '';
  child.stdout.setEncoding('utf8').on('data', (text: string) => (output += text));
  // The lifetime counts from the first output, so slow process start-up doesn't use it up.
  await once(child.stdout, 'data');
  setTimeout(() => child.kill('SIGKILL'), lifetimeMs);
  // Unlike exit, close comes after the pipe has ended, so no report is lost from the count.
  await once(child, 'close');
  return output.split('+').length - 1;
}

function isWhole(file: string): boolean {
  // A writer may die before it first publishes the file.
  if (!existsSync(file)) return true;
  const [first, digits = '', last] = readFileSync(file, 'utf8').split('\n');
  return first === last && digits === String(Number(first) % 10).repeat(20_000);
}

it('leaves whole files, every reported update and no lasting temporary, whenever its writers die', async () => {
  const folder = temporaryFolder();
  const counter = path.join(folder, 'counter.json');
  let reported = 0;
  for (let round = 0; round < 24; round += 1) {
    const lifetimes = [Math.random() * 250, Math.random() * 250];
    const counts = await Promise.all(lifetimes.map((lifetimeMs) => writeAndDie(folder, lifetimeMs)));
    for (const count of counts) reported += count;
    expect(isWhole(path.join(folder, 'later.txt'))).toBe(true);
    expect(isWhole(path.join(folder, 'now.txt'))).toBe(true);
    const { count } = existsSync(counter)
      ? (JSON.parse(readFileSync(counter, 'utf8')) as { count: number })
      : { count: 0 };
    // Not equality, because a kill can fall between an update and its report.
    expect(count).toBeGreaterThanOrEqual(reported);
  }
  expect(reported).toBeGreaterThan(100);

  const hourAgo = Date.now() / 1000 - 3600;
  // Aged by an hour, so that the write below can tell them from the temporaries of a living
  // writer.
  for (const name of readdirSync(folder).filter(isTemporaryName)) utimesSync(path.join(folder, name), hourAgo, hourAgo);
  await atomicWriteTextFile(path.join(folder, 'next.txt'), 'next');
  expect(readdirSync(folder).filter(isTemporaryName)).toEqual([]);
}, 120_000);
