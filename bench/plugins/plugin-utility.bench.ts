/*
 * Times one small image probe in a plugin utility process, beside starting the bench's own
 * executable with an empty script. The gap between them is what the worker adds to a bare process
 * start.
 */
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { createPluginUtilityProcessPool, forkUtilityWorker } from '#core/main/plugin-host/runtime/workers/pools.ts';
import { forkUtilityProcess } from '#shell/services/utility-process.ts';
import { noisePng } from '#test/plugins/gallery/files.ts';
import type { Bench } from '../support/harness.ts';

const bench: Bench = async (compare) => {
  // Without `retireAfterEachTask`, later rounds could meet a process that is already warm.
  const pool = createPluginUtilityProcessPool({
    script: join(import.meta.dirname, '../../dist/runtime/utility-worker.mjs'),
    spawn: forkUtilityWorker({ fork: forkUtilityProcess }),
    retireAfterEachTask: true,
  });
  // An image of 8 by 8 pixels keeps the probe itself small beside the start.
  const task = { operation: 'image.probe', bytes: noisePng(8, 8).file };
  await compare({
    name: 'the first task of a fresh utility process',
    async run() {
      const outcome = await pool.run(task);
      // A failed task comes back as an outcome, not as an exception, and would otherwise count as
      // a fast round.
      if (!outcome.ok) throw new Error(outcome.message);
    },
    peer: {
      name: 'node -e 0',
      async run() {
        await promisify(execFile)(process.execPath, ['-e', '0']);
      },
    },
    rounds: 15,
    atMost: { ratio: 1.5 },
  });
};
export default bench;
