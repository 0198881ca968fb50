/*
 * Downloads a file from a local server through the host's plugin transfers and compares that with
 * a plain Node pipeline that also hashes and writes to disk. A second comparison puts a bound of
 * 64 MiB on the growth of this process's resident memory during the same download. The server runs
 * as a child process, so its memory stays out of that figure, and the transfer's journal, leases
 * and unfinished files live in one temporary folder.
 */
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createWriteStream, mkdtempSync, rmSync } from 'node:fs';
import { get } from 'node:http';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { useFileLeaseDirectory } from '#core/main/filesystem/durable/lease-file.ts';
import { PluginResourceRegistry } from '#core/main/plugin-host/resources/registry.ts';
import { PluginTargetRegistry } from '#core/main/plugin-host/resources/targets/registry.ts';
import { createPluginTransferResources } from '#core/main/plugin-host/resources/transfer-resources.ts';
import { PluginSecretLeases } from '#core/main/plugin-host/secrets/leases.ts';
import { HttpTransferTempJournal } from '#core/main/plugin-host/transfers/http/downloads/temporary-files.ts';
import { PluginHttpTransfers } from '#core/main/plugin-host/transfers/http/downloads/transfers.ts';
import type { Bench } from '../support/harness.ts';

const MIB = 1024 * 1024;

const bench: Bench = async (compare) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'vorn-bench-'));
  const server = spawn(process.execPath, [path.join(import.meta.dirname, '../programs/large-server.mjs')], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  try {
    useFileLeaseDirectory(path.join(folder, 'leases'));
    // The first output of the server has to be its port alone; with other words beside it, Number
    // would give NaN.
    const port = Number(String((await once(server.stdout, 'data'))[0]));
    const url = `http://127.0.0.1:${port}/`;
    const targets = new PluginTargetRegistry();
    const instances = { claim: <Row extends object>(row: Row) => ({ ...row, instance: 'bench' }), abandoned: () => [] };
    const transfers = new PluginHttpTransfers({
      journal: new HttpTransferTempJournal(path.join(folder, 'journal.json'), instances),
      directory: path.join(folder, 'unfinished'),
      leases: new PluginSecretLeases(),
      takeSlot: () => () => {},
      targets,
      resources: createPluginTransferResources(new PluginResourceRegistry(() => path.join(folder, 'spool')), String),
    });
    const holder = { ownerId: 'window', pluginId: 'bench' };
    const control = { signal: new AbortController().signal, assertCurrent() {} };
    // The scope's one fixed origin is the server's own, and the policy names plain HTTP to the
    // loopback address at that port. maxBytes comes to 256 × 1,048,576 = 268,435,456, the full
    // size named in the comparison.
    const request = {
      ...holder,
      scope: {
        id: 'api',
        fixed: [new URL(url).origin],
        largeDownload: { maxBytes: 256 * MIB, idleTimeoutMs: 60_000, totalTimeoutMs: 600_000 },
      },
      tier: 'standard',
      grantedOrigins: () => [],
      url,
      options: {},
      policy: { privateHttp: [{ protocol: 'http:', hostname: '127.0.0.1', port }] },
      resolve: () => '',
      control,
    } as const;

    /** Answers by how many MiB the process had grown at most. */
    async function download(): Promise<number> {
      const target = targets.mintSaveTargetUnchecked(holder.ownerId, holder.pluginId, path.join(folder, 'saved'));
      const { transfer } = transfers.create(request, target, (file) => file);
      const before = process.memoryUsage.rss();
      let most = before;
      let view = transfers.start(holder, transfer, 0, control);
      // watch gets the revision last seen, and memory is sampled once per answer. Starting most at
      // before keeps the result from falling below zero, even when memory shrinks.
      while (view.state === 'running') {
        view = await transfers.watch(holder, transfer, view.revision, control);
        most = Math.max(most, process.memoryUsage.rss());
      }
      if (view.state !== 'succeeded') throw new Error(view.errorCode);
      await transfers.close(holder, transfer);
      return (most - before) / MIB;
    }

    async function pipeToFile(): Promise<void> {
      const { promise, resolve } = Promise.withResolvers<NodeJS.ReadableStream>();
      // With agent false each request opens a connection of its own, so no round gains from one
      // kept alive by another.
      get(url, { agent: false }, resolve);
      const hash = createHash('sha256');
      // Hashes the pieces as they pass on to the file, so the body is never held whole.
      async function* hashed(source: AsyncIterable<Buffer>) {
        for await (const piece of source) {
          hash.update(piece);
          yield piece;
        }
      }
      await pipeline((await promise) as AsyncIterable<Buffer>, hashed, createWriteStream(path.join(folder, 'piped')));
      hash.digest('hex');
    }

    await compare({
      name: 'a plugin’s download of 256 MiB to a file',
      // Drops the MiB that download answers, which are the figure of the second comparison and not
      // of this one.
      async run() {
        await download();
      },
      peer: { name: 'a Node pipe to a file with SHA-256', run: pipeToFile },
      atMost: { ratio: 1.5 },
    });
    await compare({ name: 'the host grows meanwhile', run: download, unit: 'MiB', atMost: { value: 64 } });
  } finally {
    server.kill();
    rmSync(folder, { recursive: true });
  }
};
export default bench;
