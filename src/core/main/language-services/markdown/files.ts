/** The file system as a server sees it through the host: only what the window may read. */
import { constants, watch } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import { readFileHandleChunksBounded } from '../../filesystem/reads/bounded-read.ts';

/** The real path of what the window may read, else null. */
export type ResolveInside = (path: string) => string | null;

export interface FileRevision {
  readonly size: number;
  readonly mtimeMs: number;
}

export interface MarkdownWatchPorts {
  /** Does not check the directory. The listener gets the changed entry's name where the system tells it. */
  watch(directory: string, listener: (name: string | null) => void, onError: (error: Error) => void): { close(): void };
  revision(filePath: string): Promise<FileRevision | null>;
  isWatchableDirectory(directory: string): Promise<boolean>;
}

/** One failure for everything that is not handed out, so that a server learns nothing from it. */
export function unavailable(): Error {
  return new Error('The file is not available');
}

export async function statInside(resolveInside: ResolveInside, path: string) {
  const realPath = resolveInside(path);
  return realPath === null ? null : await stat(realPath).catch(() => null);
}

export function markdownWatchPorts(resolveInside: ResolveInside): MarkdownWatchPorts {
  return {
    watch: (directory, listener, onError) =>
      watch(directory, { persistent: false }, (_event, name) => listener(name)).on('error', onError),
    async revision(filePath) {
      const status = await statInside(resolveInside, filePath);
      return status && { size: status.size, mtimeMs: status.mtimeMs };
    },
    isWatchableDirectory: async (directory) => (await statInside(resolveInside, directory))?.isDirectory() ?? false,
  };
}

export async function readBounded(realPath: string, maxBytes: number): Promise<Buffer> {
  // Opening a pipe would otherwise wait for a writer for ever.
  const handle = await open(realPath, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  try {
    const status = await handle.stat();
    if (!status.isFile() || status.size > maxBytes) throw unavailable();
    return Buffer.concat(await readFileHandleChunksBounded(handle, maxBytes));
  } finally {
    await handle.close();
  }
}
