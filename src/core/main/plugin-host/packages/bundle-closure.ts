/** What fixes the content of a library bundle: a digest of its tree, which its marker records. */
import { createHash, hash } from 'node:crypto';
import { constants, createReadStream } from 'node:fs';
import { lstat, open, readdir, readlink } from 'node:fs/promises';
import { join } from 'node:path';

export const PLUGIN_BUNDLE_MARKER = '.vorn-bundle.json';
/** A marker holds a list of package ids and little else. */
const MAX_MARKER_BYTES = 64 * 1024;
const collator = new Intl.Collator('en');

async function contentDigest(file: string): Promise<string> {
  const digest = createHash('sha256');
  for await (const chunk of createReadStream(file)) digest.update(chunk as Buffer);
  return digest.digest('hex');
}

async function* closureEntries(directory: string, prefix: string): AsyncGenerator<string> {
  for (const name of (await readdir(directory)).toSorted().toSorted(collator.compare)) {
    const relative = prefix + name;
    if (relative === PLUGIN_BUNDLE_MARKER) continue;
    const entry = join(directory, name);
    const facts = await lstat(entry);
    if (facts.isDirectory()) yield* closureEntries(entry, `${relative}/`);
    else if (facts.isSymbolicLink()) yield `${relative}\0l\0${await readlink(entry)}`;
    else if (facts.isFile()) yield `${relative}\0${facts.mode & 0o111 ? 'x' : 'f'}\0${await contentDigest(entry)}`;
    else yield `${relative}\0o\0`;
  }
}

/** Covers everything below the root but the marker. */
export async function pluginPackageClosureDigest(root: string): Promise<string> {
  return `sha256:${hash('sha256', JSON.stringify(await Array.fromAsync(closureEntries(root, ''))))}`;
}

/** Null unless the marker is a small regular file of JSON that stays the same while it is read. */
export async function readBundleMarker(root: string): Promise<Readonly<Record<string, unknown>> | null> {
  const path = join(root, PLUGIN_BUNDLE_MARKER);
  try {
    const named = await lstat(path, { bigint: true });
    if (!named.isFile() || named.size > MAX_MARKER_BYTES) return null;
    await using file = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW);
    const marker: unknown = JSON.parse(await file.readFile('utf8'));
    const read = await file.stat({ bigint: true });
    const isSame = (['dev', 'ino', 'size', 'mtimeNs', 'ctimeNs'] as const).every((key) => read[key] === named[key]);
    return isSame && typeof marker === 'object' ? (marker as Record<string, unknown> | null) : null;
  } catch {
    return null;
  }
}

export async function recordedPluginPackageClosureDigest(root: string): Promise<string | null> {
  const recorded = (await readBundleMarker(root))?.['closureDigest'];
  return typeof recorded === 'string' ? recorded : null;
}
