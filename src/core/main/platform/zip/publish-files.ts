import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join, sep } from 'node:path';
import type { ArchiveTexts, ExtractedFiles } from './contract.ts';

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
 * Writes files beside their destination and moves them there together. With the destination's own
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
    for (const [path, bytes] of files) {
      const target = join(staging, path);
      if (!target.startsWith(staging + sep)) throw new Error(texts.unsafePath(path));
      await mkdir(dirname(target), { recursive: true });
      await writeFile(target, bytes);
    }
    await rename(staging, destination);
  } catch (error) {
    await rm(staging, { recursive: true, force: true });
    throw error;
  }
}
