/*
 * Starts the application with a plugin that declares tools, then calls those tools through the
 * window's own API. One comparison sets a small run against execFile of a script with the same
 * arguments; the other streams 50 MiB from a tool while small requests go to the same host, and
 * takes their 99th percentile. Both go through measure, whose argument chooses between them.
 */
import { execFile } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { startApplication } from '#test/driver/application.ts';
import { PROCESSES_FILES, PROCESSES_MANIFEST } from '#test/plugins/processes/package.ts';
import type { Bench } from '../support/harness.ts';

const STREAMED_BYTES = 50 * 1024 * 1024;
const TOOL = join(import.meta.dirname, '../../test/plugins/processes/tool.mjs');

/** Runs in the window, with the plugin's principal. Answers milliseconds. */
async function measure(streamedBytes: number): Promise<number> {
  // This function is sent to the page as source, so it sees nothing of this module's values;
  // whatever it needs, such as the byte count, comes in as an argument.
  const { vorn } = globalThis as unknown as { vorn: HostApi };
  const principal = (await vorn.pluginsRuntimeList()).find(({ id }) => id === 'tools')!.principal!;
  const timed = async (work: () => Promise<unknown>): Promise<number> => {
    const start = performance.now();
    await work();
    return performance.now() - start;
  };
  // Zero bytes stands for the small run, which is timed alone and returns before any stream is
  // opened.
  if (streamedBytes === 0) return timed(() => vorn.nativeRun('tool', 'flood', { value: '4' }, null, principal));
  const stream = (await vorn.nativeStart('tool', 'floodStream', { value: String(streamedBytes) }, null, principal))
    .stdout!;
  // Shared by the two loops below: read moves the cursor on, and ask stops once it has reached the
  // byte count.
  const progress = { cursor: 0 };
  const read = async (): Promise<void> => {
    while (progress.cursor < streamedBytes) {
      await vorn.textStreamWait(stream, progress.cursor, 10_000, principal);
      progress.cursor = (await vorn.textStreamRead(stream, progress.cursor, principal)).cursor;
    }
  };
  const times: number[] = [];
  const ask = async (): Promise<void> => {
    while (progress.cursor < streamedBytes) times.push(await timed(() => vorn.pluginsPresent()));
  };
  await Promise.all([read(), ask()]);
  await vorn.textStreamClose(stream, principal);
  // With 1,000 times the index is 990, so the nine slowest are left out.
  return times.toSorted((one, other) => one - other)[Math.floor(times.length * 0.99)]!;
}

const bench: Bench = async (compare) => {
  const folder = mkdtempSync(join(tmpdir(), 'vorn-bench-'));
  const contributes = { commands: [{ id: 'run', title: 'Run' }] };
  const manifest = {
    id: 'tools',
    name: 'tools',
    version: '1.0.0',
    api: 3,
    main: 'main.js',
    activationEvents: ['onCommand:run'],
  };
  const plugin = JSON.stringify({ ...manifest, contributes, ...PROCESSES_MANIFEST });
  for (const [name, text] of Object.entries({
    ...PROCESSES_FILES,
    'plugin.json': plugin,
    'main.js': 'export function activate() {}',
  })) {
    // File names may contain folders, which have to exist before the write.
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
  try {
    await using application = await startApplication({ folder, builtinPackages: [folder] });
    await compare({
      name: 'a declared run of a small script, from the window',
      run: () => application.page.evaluate(measure, 0),
      peer: {
        name: 'a bare execFile',
        run: async () => {
          await promisify(execFile)(process.execPath, [TOOL, 'flood', '4']);
        },
      },
      atMost: { ratio: 2 },
    });
    await compare({
      name: '99th percentile of a small request while a tool streams 50 MiB',
      run: () => application.page.evaluate(measure, STREAMED_BYTES),
      rounds: 7,
      atMost: { value: 50 },
    });
  } finally {
    rmSync(folder, { recursive: true });
  }
};
export default bench;
