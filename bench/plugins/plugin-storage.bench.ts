/*
 * Times a plugin's storage commit of ten changed files in a folder of 2,000, beside the bare file
 * system calls such a commit is held against. Both functions take their own time and return it, so
 * that preparation stays out of the figure.
 */
import { lstatSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { useFileLeaseDirectory } from '#core/main/filesystem/durable/lease-file.ts';
import { startStorage } from '#core/main/plugin-host/storage/testing.ts';
import type { Bench } from '../support/harness.ts';

const bench: Bench = async (compare) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'vorn-bench-'));
  try {
    useFileLeaseDirectory(path.join(folder, 'leases'));
    const { effects, actor, root, begin } = startStorage(folder);
    mkdirSync(root, { recursive: true });
    // The names run from `0.txt` to `1999.txt`, so the ten writes of a commit replace files that
    // exist and the folder keeps its size over the rounds.
    for (let index = 0; index < 2000; index += 1) writeFileSync(path.join(root, `${index}.txt`), 'stored');
    const commit = (): number => {
      const txId = begin();
      for (let index = 0; index < 10; index += 1) effects.write(actor, txId, `${index}.txt`, 'changed');
      // The clock starts after the transaction has begun and its writes are handed in.
      const start = performance.now();
      effects.commit(actor, txId);
      return performance.now() - start;
    };
    const bare = (): number => {
      const start = performance.now();
      for (const name of readdirSync(root)) lstatSync(path.join(root, name));
      // These go beside the root, not into it, so the walk above meets the same 2,000 names in the
      // next round.
      for (let index = 0; index < 11; index += 1)
        writeFileSync(path.join(folder, `${index}`), 'changed', { flush: true });
      return performance.now() - start;
    };
    await compare({
      name: 'a plugin’s commit of 10 small files beside 2,000',
      run: commit,
      peer: { name: 'an lstat walk and 11 flushed writes', run: bare },
      rounds: 21,
      atMost: { ratio: 3 },
    });
  } finally {
    rmSync(folder, { recursive: true });
  }
};
export default bench;
