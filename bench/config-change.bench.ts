/*
 * Measures how long a confirmed change of one configuration file takes until its result is there,
 * and sets it beside the start of an empty Node process. The coordinator is put together from a
 * publisher built for this run, a parser process and a codec process, with all its data under one
 * temporary folder. Each round first plans a change and then applies it, and only applying is
 * timed.
 */
import { execFile } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import { useFileLeaseDirectory } from '#core/main/filesystem/durable/lease-file.ts';
import { createPluginConfigParserProcess } from '#core/main/plugin-host/config/catalog/parser-process.ts';
import { PluginConfigFilePublisher } from '#core/main/plugin-host/config/publication/native/publisher.ts';
import {
  CONFIG_CONTEXT,
  configTestHost,
  manifestOf,
  requestFor,
} from '#core/main/plugin-host/config/publication/testing.ts';
import { createPluginUtilityProcessPool, forkUtilityWorker } from '#core/main/plugin-host/runtime/workers/pools.ts';
import { forkUtilityProcess } from '#shell/services/utility-process.ts';
import { buildConfigFilePublisher } from '../bin/config-file-publisher.mjs';
import { noisePng } from '../test/plugins/gallery/files.ts';
import type { Bench } from './support/harness.ts';

/**
 * The worker scripts are taken from the built output, so the project must be built before this
 * runs.
 */
const runtime = path.join(import.meta.dirname, '../dist/runtime');

const bench: Bench = async (compare) => {
  // The temporary folder may be reached through a link on some systems; the real path is used for
  // everything under it.
  const userData = realpathSync(mkdtempSync(path.join(tmpdir(), 'vorn-bench-')));
  const files = path.join(userData, 'files');
  mkdirSync(files);
  writeFileSync(path.join(files, 'a'), '{}\n');
  useFileLeaseDirectory(path.join(userData, 'leases'));
  // Builds the publisher into the folder and gives the digest that the publisher below is told to
  // expect, so the build has to come first.
  const expectedDigest = await buildConfigFilePublisher(userData);
  const spawn = forkUtilityWorker({ fork: forkUtilityProcess });
  // Before anything is written, the product's codec is asked again, in a fresh process of this kind.
  const codec = createPluginUtilityProcessPool({
    script: path.join(runtime, 'utility-worker.mjs'),
    spawn,
    retireAfterEachTask: true,
  });
  // A picture of 8 by 8 is enough, as the process around the codec costs far more than so small a
  // task.
  const task = { operation: 'image.probe', bytes: noisePng(8, 8).file };
  const { coordinator } = configTestHost({
    userData,
    files,
    publisher: new PluginConfigFilePublisher({
      executable: path.join(userData, 'config-file-publisher/vorn-config-file-publisher.mjs'),
      expectedDigest,
      privateRoot: path.join(userData, 'private'),
    }),
    parser: createPluginConfigParserProcess({ script: path.join(runtime, 'config-parser.mjs'), spawn }),
    // Runs the task through the pool, which retires its process after each one, so every call pays
    // for a new process.
    materialize: () => codec.run(task),
  });
  let round = 0;
  try {
    await compare({
      name: 'from confirming one file’s change to its result',
      async run() {
        // A new number gives each round another text and another key, so there is a real change to
        // plan every time.
        round += 1;
        const request = requestFor('a', `text ${round}`);
        const plan = await coordinator.plan(CONFIG_CONTEXT, manifestOf('a'), [request], `key${round}`);
        // A plan that was refused or has nothing to do would make the timing worthless, so the
        // round fails with the whole answer.
        if (!plan.ok || plan.outcome !== 'planned') throw new Error(JSON.stringify(plan));
        const start = performance.now();
        const result = await coordinator.apply(plan.planId, 'confirm');
        // Anything but 'applied' is an error as well; a quick refusal must not pass for a quick
        // change.
        if (!('outcome' in result) || result.outcome !== 'applied') throw new Error(JSON.stringify(result));
        return performance.now() - start;
      },
      peer: {
        name: 'node -e 0',
        async run() {
          await promisify(execFile)(process.execPath, ['-e', '0']);
        },
      },
      atMost: { ratio: 4 },
    });
  } finally {
    // The pool is stopped before the folder goes, and both happen even when a round has failed.
    codec.stop();
    rmSync(userData, { recursive: true, force: true });
  }
};
export default bench;
