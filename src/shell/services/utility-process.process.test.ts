/*
 * Starts a real utility process whose script tries five forbidden things and reports the error
 * code of each, next to one read that is allowed. The test then kills it and checks what the
 * handle does afterwards.
 */
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { makeFolder } from '#test/driver/fixture.ts';
import { forkUtilityProcess } from './utility-process.ts';

/**
 * `Promise.try` turns errors thrown at once into rejections, so synchronous and asynchronous
 * attempts are reported alike, in the order listed.
 */
const SCRIPT = `
  import { execFileSync } from 'node:child_process';
  import { once } from 'node:events';
  import { readFileSync, writeFileSync } from 'node:fs';
  import { connect } from 'node:net';
  import { Worker } from 'node:worker_threads';
  process.on('message', async (folder) => {
    const attempts = [
      () => readFileSync(folder + '/private'),
      () => writeFileSync(folder + '/allowed', ''),
      () => once(connect(9, '127.0.0.1'), 'connect'),
      () => execFileSync(process.execPath, ['-e', '0']),
      () => new Worker('0', { eval: true }),
    ];
    const codes = await Promise.all(attempts.map((attempt) => Promise.try(attempt).then(() => 'done', (error) => error.code)));
    process.send({ codes, allowed: readFileSync(folder + '/allowed', 'utf8'), variables: Object.keys(process.env) });
  });`;

test('a utility process reads only what it was allowed, and can neither write, connect, spawn nor start a thread', async () => {
  const folder = makeFolder({ 'script.mjs': SCRIPT, private: 'no', allowed: 'yes' });
  // The script is started through a link, which works only because the path is resolved before the
  // fork.
  symlinkSync(folder, join(folder, 'link'));
  const child = forkUtilityProcess(join(folder, 'link/script.mjs'), {
    serviceName: 'test',
    readable: [join(folder, 'allowed')],
  });
  const exit = new Promise((resolve) => child.on('exit', resolve));
  child.postMessage(folder);
  // If the process ends early, its exit code wins the race and the comparison fails, instead of
  // waiting for a message that can't come.
  const answer = await Promise.race([exit, new Promise((resolve) => child.on('message', resolve))]);
  child.kill();
  expect(answer).toEqual({
    codes: Array.from({ length: 5 }, () => 'ERR_ACCESS_DENIED'),
    allowed: 'yes',
    variables: [],
  });
  // A process ended by a signal has no exit code of its own and is reported as -1.
  expect(await exit).toBe(-1);
  expect(() => child.postMessage(0)).toThrow('gone');
});
