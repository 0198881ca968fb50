/*
 * Gives a shell a background child and then turns the shell into a program that never collects it,
 * so that `isProcessAlive` meets an ended process whose id is still taken.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { isProcessAlive } from './process-alive.ts';

test.skipIf(process.platform !== 'linux')('an ended process whose parent never asks for it does not run', async () => {
  // `cat` reads descriptor 3 and runs until the test closes that pipe; `exec` keeps the shell's
  // id.
  const parent = spawn('sh', ['-c', 'cat <&3 & echo $!; exec sleep 600'], {
    stdio: ['ignore', 'pipe', 'ignore', 'pipe'],
  });
  try {
    const [line] = (await once(parent.stdout!, 'data')) as [Buffer];
    const child = Number(line.toString());
    expect([parent.pid!, child].map(isProcessAlive)).toEqual([true, true]);
    // A shell may collect its child; what takes its place does not.
    await vi.waitFor(() => expect(readFileSync(`/proc/${parent.pid}/comm`, 'utf8')).toBe('sleep\n'));
    parent.stdio[3]!.destroy();
    await vi.waitFor(() => expect(isProcessAlive(child)).toBe(false));
    // Signal 0 still finds the id, so the false answer came from the state in `/proc`.
    expect(() => process.kill(child, 0)).not.toThrow();
    expect(isProcessAlive(parent.pid!)).toBe(true);
  } finally {
    parent.kill('SIGKILL');
  }
  await once(parent, 'exit');
  expect(isProcessAlive(parent.pid!)).toBe(false);
});
