/*
 * Starts a real child Node process, destroys the parent's ends of its output pipes and expects a
 * clean exit. The child exits with its count of uncaught exceptions, so code 0 means that none of
 * its writes became one.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, test } from 'vitest';

test('a process whose output nobody reads any more goes on without a failure', async () => {
  const script = `
    import { setTimeout as delay } from 'node:timers/promises';
    import { outliveOutputReaders } from ${JSON.stringify(new URL('closed-output.ts', import.meta.url))};
    outliveOutputReaders();
    let failures = 0;
    process.on('uncaughtException', (error) => {
      failures += 1;
      if (failures < 9) console.error(error);
    });
    process.stdin.resume();
    await new Promise((resolve) => process.stdin.once('end', resolve));
    for (let line = 0; line < 3; line += 1) {
      console.error(line);
      console.log(line);
      await delay(20);
    }
    process.exit(failures);`;
  // The script writes only once its input has ended, which happens after both pipes are destroyed;
  // its pauses leave time for late stream errors to be counted.
  const child = spawn(process.execPath, ['--input-type=module', '-e', script]);
  child.stdout.destroy();
  child.stderr.destroy();
  child.stdin.end();
  expect(await once(child, 'exit')).toEqual([0, null]);
});
