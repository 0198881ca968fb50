/*
 * Times a plugin resource registry as it takes a snapshot of a 64 MiB random file and closes it
 * again, beside a plain copy that is flushed, read back and hashed once. Both functions then go
 * through `longestHold` for a second comparison, with a stricter ratio. The source, the registry's
 * spool and the copy share one temporary folder, which goes at the end.
 */
import { createHash, randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { copyFile, open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { PluginResourceRegistry } from '#core/main/plugin-host/resources/registry.ts';
import type { Bench } from '../support/harness.ts';
import { longestHold } from '../support/loop.ts';

/** A snapshot reads its file twice, to prove that it did not change. */
const bench: Bench = async (compare) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'vorn-bench-'));
  try {
    const file = path.join(folder, 'large');
    writeFileSync(file, randomBytes(64 * 1024 * 1024));
    const resources = new PluginResourceRegistry(() => path.join(folder, 'spool'));
    // Closing belongs to the measured time, and no round leaves its snapshot open for the next.
    const snapshot = async (): Promise<void> =>
      resources.close('window', await resources.snapshot('window', file, (asked) => asked, 'plugin'));
    const copy = async (): Promise<void> => {
      await copyFile(file, `${file}.copy`);
      await using copied = await open(`${file}.copy`, 'r+');
      // `copyFile` may leave its bytes in the system's cache, so without this the peer would not
      // pay for reaching the disk.
      await copied.sync();
      createHash('sha256')
        .update(await copied.readFile())
        .digest();
      rmSync(`${file}.copy`);
    };
    const name = 'copyFile, flush and one SHA-256';
    await compare({
      name: 'a plugin’s snapshot of 64 MiB',
      run: snapshot,
      peer: { name, run: copy },
      rounds: 7,
      atMost: { ratio: 2 },
    });
    await compare({
      name: 'the host’s longest hold during that snapshot',
      run: () => longestHold(snapshot),
      peer: { name, run: () => longestHold(copy) },
      rounds: 7,
      atMost: { ratio: 1 },
    });
  } finally {
    rmSync(folder, { recursive: true });
  }
};
export default bench;
