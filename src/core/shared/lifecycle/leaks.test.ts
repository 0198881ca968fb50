/*
 * Checks the leak detection itself by leaking on purpose. `test.fails` passes only when its test
 * fails, and as these bodies are not meant to throw, the failure has to come from the checks that
 * `failOnHostLeaks` installs. The last test ends everything it starts and must pass under the same
 * checks.
 */
import { spawn } from 'node:child_process';
import { open } from 'node:fs/promises';
import { createServer } from 'node:net';
import { devNull } from 'node:os';
import { expect, test } from 'vitest';
import { createResourceScope } from './resource-scope.ts';
import { failOnHostLeaks } from './testing/host.ts';

failOnHostLeaks();

test.fails('a timer that is never cleared', () => {
  // `unref` only lets the process exit before the timer fires; the timer itself stays active.
  setTimeout(() => undefined, 60_000).unref();
});

test.fails('a listener on a signal that goes on living', () => {
  new AbortController().signal.addEventListener('abort', () => undefined);
});

test.fails('a scope that nobody disposes', () => {
  createResourceScope('main:leak');
});

test.fails('a process that nobody ends', () => {
  const child = spawn(process.execPath, ['-e', 'setTimeout(() => {}, 5000)'], { stdio: 'ignore' });
  child.unref();
});

test.fails('a file that nobody closes', async () => {
  const file = await open(devNull);
  expect(file.fd).toBeGreaterThan(0);
});

test('what ends in time is no leak', async () => {
  const scope = createResourceScope('main:tidy');
  const timer = setInterval(() => undefined, 1000);
  scope.own(() => clearInterval(timer));
  scope.signal.addEventListener('abort', () => undefined);
  const server = createServer();
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  scope.own(() => server.close());
  const file = await open(devNull);
  scope.own(() => file.close());
  const child = spawn(process.execPath, ['-e', ''], { stdio: 'ignore' });
  // The scope doesn't own the child, so its end is awaited here.
  await new Promise((resolve) => child.once('close', resolve));
  await scope.dispose();
});
