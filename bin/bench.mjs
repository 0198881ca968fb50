// npm run bench -- [names of cases]
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { missingProgramPackages } from '../test/programs.mjs';
import { root, runScript, runtime, setUp } from './setup.mjs';

await runScript(async () => {
  await setUp({ forBench: true });
  const missing = missingProgramPackages({ bench: true });
  // Only a notice: the benches start all the same.
  if (missing.length > 0) console.log(`Some benches need these packages, please install them: ${missing.join(' ')}.`);
  const bench = spawn(runtime(), [join(root, 'bench/run.ts'), ...process.argv.slice(2)], {
    cwd: root,
    stdio: 'inherit',
  });
  return await new Promise((resolve, reject) => {
    bench.once('error', reject);
    // The status is null when a signal ended the process; that counts as failure 1. An error at
    // the start, such as a missing program, rejects instead.
    bench.once('exit', (status) => resolve(status ?? 1));
  });
});
