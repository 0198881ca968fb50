/*
 * Measures file access at two sizes: many conditioned saves of a small text through the
 * application's own path effects, beside the same steps done by hand, and one file of 126 MB,
 * first sent by the host's stream in this process, then read through a real window. Everything
 * lies in one temporary folder, which the file access gets as its workspace root. The window is
 * opened after the first two contests, so it does not run beside them.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { open, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { FileAccess } from '#core/main/filesystem/access/file-access.ts';
import type { PathFileActor } from '#core/main/filesystem/effects/actor.ts';
import { createPathFileEffects } from '#core/main/filesystem/effects/path-file-effects.ts';
import { FileStream, type PreparedRead } from '#core/main/filesystem/streams/file-stream.ts';
import { readFileForWindow } from '#core/main/filesystem/streams/read-for-window.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { type Bench, percentile } from './support/harness.ts';
import { longestHold } from './support/loop.ts';
import { startWindow } from './support/window.ts';

const SAVES_A_ROUND = 150;
const LARGE_FILE_BYTES = 126 * 1024 * 1024;

/**
 * Its signal is not aborted and its check does nothing, so neither stops a save or a read here.
 */
const actor: PathFileActor = { signal: new AbortController().signal, assertCurrent() {} };

/** Saving small files and opening a large one. */
const bench: Bench = async (compare) => {
  const folder = makeFolder();
  const large = join(folder, 'large.ts');
  const access = new FileAccess({ userData: join(folder, 'data'), tempDir: join(folder, 'temp') });
  access.setWorkspaceRoots([folder]);
  // The fill repeats a line of 41 bytes 3,222,453 times and adds 3 bytes more, so the file ends in
  // "exp". Each Cyrillic letter takes two bytes, so a cut at an arbitrary byte can fall inside a
  // letter, but the end of the file does not.
  writeFileSync(large, Buffer.alloc(LARGE_FILE_BYTES, 'export const value = "значение";\n'));
  try {
    await compare({
      name: 'conditioned save of 20 KB, 95th percentile',
      run: () => saveOften(access, join(folder, 'ours.ts')),
      peer: { name: 'write, flush, rename, flush', run: () => writeOften(folder) },
      atMost: { ratio: 2 },
    });
    await compare({
      name: 'longest hold of the host while it sends 126 MB',
      run: () => longestHold(() => sendFile(access, large)),
      atMost: { value: 20 },
    });
    await using window = await startWindow({ folder });
    await compare({
      name: 'open 126 MB in a window',
      run: () => window.run(openInPage, large),
      peer: { name: 'read it as one string', run: () => void readFileSync(large, 'utf8') },
      rounds: 7,
      atMost: { value: 4000 },
    });
  } finally {
    await rm(folder, { recursive: true });
  }
};
export default bench;

const textOfSave = (save: number): string => `const value = ${save};\n`.repeat(1000);

async function saveOften(access: FileAccess, file: string): Promise<number> {
  const effects = createPathFileEffects({ access, trash: async () => {} });
  // The first write names no expected revision. It gives the loop a revision to start from, and
  // each save then expects the one that the write before it returned.
  let { contentRevision } = await effects.writeText(actor, file, 'new');
  const times: number[] = [];
  for (let save = 0; save < SAVES_A_ROUND; save += 1) {
    const start = performance.now();
    const options = { expectedRevision: contentRevision, eol: 'lf' } as const;
    ({ contentRevision } = await effects.writeText(actor, file, textOfSave(save), options));
    times.push(performance.now() - start);
  }
  return percentile(times, 0.95);
}

async function writeOften(folder: string): Promise<number> {
  const times: number[] = [];
  for (let save = 0; save < SAVES_A_ROUND; save += 1) {
    const start = performance.now();
    const temporary = join(folder, 'temporary');
    await writeFile(temporary, textOfSave(save), { flush: true });
    await rename(temporary, join(folder, 'theirs.ts'));
    const directory = await open(folder);
    // The rename is durable once the directory itself is flushed; the earlier flush of the file
    // covers just its content.
    await directory.sync();
    await directory.close();
    times.push(performance.now() - start);
  }
  return percentile(times, 0.95);
}

/** Everything that the host does for an open but the connection itself. */
async function sendFile(access: FileAccess, file: string): Promise<void> {
  // The prepared read arrives through a callback, not as the result of the call, so a promise
  // carries it to the stream.
  const prepared = Promise.withResolvers<PreparedRead>();
  await readFileForWindow(access, actor, file, {}, (_requestId, read) => prepared.resolve(read));
  const stream: FileStream = new FileStream(
    'bench',
    await prepared.promise,
    (chunk) => {
      JSON.stringify(chunk);
      if (chunk.data !== undefined) stream.received();
    },
    () => {},
  );
  await stream.start();
}

/** Runs in the page. */
async function openInPage(file: string): Promise<number> {
  const { vorn } = globalThis as unknown as { vorn: HostApi };
  const start = performance.now();
  const read = await vorn.readFile(file);
  if (!read.streamed) throw new Error('The file came whole');
  const { requestId } = read;
  const pieces: string[] = [];
  // Listens before it asks for the start, so that no early chunk is missed. The last chunk settles
  // the promise, with an error if it carries one; the answer to the start itself matters only when
  // it fails.
  await new Promise<void>((resolve, reject) => {
    const unsubscribe = vorn.onFileChunk((chunk) => {
      if (chunk.requestId !== requestId) return;
      if (chunk.data !== undefined) {
        pieces.push(...chunk.data);
        vorn.fileReadReceived(requestId);
      }
      if (!chunk.done) return;
      unsubscribe();
      if (chunk.error === undefined) resolve();
      else reject(new Error(chunk.error));
    });
    vorn.fileReadStart(requestId).catch(reject);
  });
  return performance.now() - start;
}
