import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join, sep } from 'node:path';
import { laterCalls } from './file-calls.ts';
import type { ArchiveTexts, ExtractedFiles } from '../../platform/zip/contract.ts';

/** Flushes that wait together share one commit of the file system. */
const WRITES_AT_ONCE = 8;

/**
 * The files relative to the directory that holds a marker file: the archive's top, or the one folder
 * that everything lies in. Null when neither holds it.
 */
export function rootedAtMarker(
  files: ExtractedFiles,
  marker: string,
  outsideRoot: (path: string) => string,
): ExtractedFiles | null {
  if (files.has(marker)) return files;
  const folders = new Set(files.keys().map((path) => path.split('/', 1)[0]));
  const [folder] = folders;
  const prefix = `${folder}/`;
  if (folders.size !== 1 || !files.has(prefix + marker)) return null;
  const rooted = new Map<string, Uint8Array>();
  for (const [path, bytes] of files) {
    if (!path.startsWith(prefix)) throw new Error(outsideRoot(path));
    rooted.set(path.slice(prefix.length), bytes);
  }
  return rooted;
}

/**
 * Writes and flushes files beside their destination, and moves them there together. With the destination's own
 * name for the staging directory they are written in place, for a caller that moves it itself.
 */
export async function publishAtomically(
  files: ExtractedFiles,
  destination: string,
  texts: Pick<ArchiveTexts, 'unsafePath'>,
  stagingName: string,
): Promise<void> {
  const staging = join(dirname(destination), stagingName);
  try {
    await mkdir(staging, { recursive: true });
    const folders = new Set([staging]);
    for (const path of files.keys()) {
      const target = join(staging, path);
      if (!target.startsWith(staging + sep)) throw new Error(texts.unsafePath(path));
      if (!folders.has(dirname(target))) await mkdir(dirname(target), { recursive: true });
      for (let folder = dirname(target); !folders.has(folder); folder = dirname(folder)) folders.add(folder);
    }
    await writeFlushed(staging, files);
    for (const folder of folders) await laterCalls.flushDirectory(folder);
    if (staging !== destination) await rename(staging, destination);
    await laterCalls.flushDirectory(dirname(destination));
  } catch (error) {
    await rm(staging, { recursive: true, force: true });
    throw error;
  }
}

/** Fails only when no write is under way any more, so that the folder can be removed. */
async function writeFlushed(folder: string, files: ExtractedFiles): Promise<void> {
  const waiting = files.entries();
  const write = async (): Promise<void> => {
    for (const [path, bytes] of waiting) await writeFile(join(folder, path), bytes, { flush: true });
  };
  const outcomes = await Promise.allSettled(Array.from({ length: WRITES_AT_ONCE }, write));
  for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason;
}
