/*
 * Checks that the idle time-out of a download stands still while a write to the disk is pending. A
 * fake file blocks in `writev` until the test lets it go, and the test clock passes the idle limit
 * meanwhile.
 */
import type { FileHandle } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { PluginSecretLeases } from '../../../secrets/leases.ts';
import { startTestServer } from '../testing.ts';
import { withDownload } from './download.ts';
import { holder, MINUTE } from './testing.ts';

test('the time that the disk takes is no silence of the server', async () => {
  const server = await startTestServer((_request, response) => response.end('content'));
  const clock = createTestClock();
  const writing = Promise.withResolvers<void>();
  const disk = Promise.withResolvers<void>();
  const file = {
    async writev(pieces: readonly Uint8Array[]) {
      writing.resolve();
      await disk.promise;
      return { bytesWritten: Buffer.concat(pieces).length };
    },
  } as unknown as FileHandle;
  const saved = withDownload(
    {
      prepared: { url: new URL(server.origin), request: { method: 'GET', headers: {} }, values: [] },
      guard: { policy: { privateHttp: [server.target] } },
      patterns: new PluginSecretLeases().open({ ...holder, sink: 'test', values: [] }).patterns,
      maxBytes: 100,
      idleTimeoutMs: 1000,
      totalTimeoutMs: MINUTE,
      clock,
      controller: new AbortController(),
      onProgress() {},
    },
    async (download) => await download.writeTo(file),
  );
  // The clock may move only once the write has begun, as before that the time would count as the
  // server's silence.
  await writing.promise;
  // Five times the idle limit, but far below the total limit of a minute.
  await clock.advance(5000);
  disk.resolve();
  expect(await saved).toMatchObject({ bytes: 7 });
});
