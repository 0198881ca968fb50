/** What fixes the content of a library bundle: a digest of its tree, which its marker records. */
import { createHash, hash } from 'node:crypto';
import { constants, createReadStream, lstatSync, readdirSync, readFileSync, readlinkSync, type Stats } from 'node:fs';
import { lstat, open, readdir, readlink } from 'node:fs/promises';
import { join } from 'node:path';
import { readRegularFileBoundedSync } from '../../filesystem/reads/bounded-read.ts';
import { packageArtifactFingerprint } from './admission/cache/reads/entries.ts';

/**
 * Left out of the digest at the root, because the marker records that digest and can't contain its
 * own hash.
 */
export const PLUGIN_BUNDLE_MARKER = '.vorn-bundle.json';
/** A marker holds a list of package ids and little else. */
const MAX_MARKER_BYTES = 64 * 1024;
/**
 * A fixed locale, so that the order, and with it the digest, does not follow the machine's
 * language.
 */
const collator = new Intl.Collator('en');

async function contentDigest(file: string): Promise<string> {
  const digest = createHash('sha256');
  for await (const chunk of createReadStream(file)) digest.update(chunk as Buffer);
  return digest.digest('hex');
}

/**
 * The first sort settles names that the collator calls equal, such as a composed and a decomposed
 * "é": the second sort is stable and keeps their order, whatever order the directory was read in.
 */
function namesOf(names: string[], prefix: string): string[] {
  return names
    .filter((name) => prefix + name !== PLUGIN_BUNDLE_MARKER)
    .sort()
    .sort(collator.compare);
}

/** `content` is a link's target, or a file's digest. */
function entryText(relative: string, facts: Stats, content: string): string {
  // Any execute bit makes an "x": 0o755 & 0o111 is not zero, while 0o644 & 0o111 is. Other
  // permission changes leave the digest alone.
  const kind = facts.isSymbolicLink() ? 'l' : !facts.isFile() ? 'o' : facts.mode & 0o111 ? 'x' : 'f';
  // No file name can hold a NUL, so the path can't run into the kind.
  return `${relative}\0${kind}\0${content}`;
}

/**
 * Directories yield only what is below them, so an empty one leaves no trace in the digest.
 */
async function* closureEntries(directory: string, prefix: string): AsyncGenerator<string> {
  for (const name of namesOf(await readdir(directory), prefix)) {
    const entry = join(directory, name);
    // Not `stat`: a link counts by its target's text and is never walked into, so it can't lead
    // outside the tree or in a circle.
    const facts = await lstat(entry);
    if (facts.isDirectory()) yield* closureEntries(entry, `${prefix}${name}/`);
    else if (facts.isSymbolicLink()) yield entryText(prefix + name, facts, await readlink(entry));
    else yield entryText(prefix + name, facts, facts.isFile() ? await contentDigest(entry) : '');
  }
}

/**
 * Must yield exactly what `closureEntries` yields, in the same order, or the two digests of one
 * tree differ.
 */
function* closureEntriesSync(directory: string, prefix: string): Generator<string> {
  for (const name of namesOf(readdirSync(directory), prefix)) {
    const entry = join(directory, name);
    const facts = lstatSync(entry);
    if (facts.isDirectory()) yield* closureEntriesSync(entry, `${prefix}${name}/`);
    else if (facts.isSymbolicLink()) yield entryText(prefix + name, facts, readlinkSync(entry));
    else yield entryText(prefix + name, facts, facts.isFile() ? hash('sha256', readFileSync(entry)) : '');
  }
}

function closureDigestOf(entries: readonly string[]): string {
  return `sha256:${hash('sha256', JSON.stringify(entries))}`;
}

/** Covers everything below the root but the marker. */
export async function pluginPackageClosureDigest(root: string): Promise<string> {
  return closureDigestOf(await Array.fromAsync(closureEntries(root, '')));
}

export function pluginPackageClosureDigestSync(root: string): string {
  return closureDigestOf([...closureEntriesSync(root, '')]);
}

/** Null unless the marker is a small regular file of JSON that stays the same while it is read. */
export async function readBundleMarker(root: string): Promise<Readonly<Record<string, unknown>> | null> {
  const path = join(root, PLUGIN_BUNDLE_MARKER);
  try {
    const named = await lstat(path, { bigint: true });
    if (!named.isFile() || named.size > MAX_MARKER_BYTES) return null;
    // Fails if the path has become a link since the `lstat`.
    await using file = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW);
    const marker: unknown = JSON.parse(await file.readFile('utf8'));
    const read = await file.stat({ bigint: true });
    // Compares the open file after reading with what the path named before: a replaced file shows
    // another inode, one rewritten in place other times or size.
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

export function recordedPluginPackageClosureDigestSync(root: string): string | null {
  const path = join(root, PLUGIN_BUNDLE_MARKER);
  const fingerprint = (): string => packageArtifactFingerprint(lstatSync(path, { bigint: true }));
  try {
    const before = fingerprint();
    // A marker of JSON `null` throws here and ends as null below.
    const { closureDigest } = JSON.parse(readRegularFileBoundedSync(path, MAX_MARKER_BYTES).toString()) as Record<
      string,
      unknown
    >;
    // The second fingerprint has to come after the read, to notice a marker that changed
    // meanwhile.
    return typeof closureDigest === 'string' && fingerprint() === before ? closureDigest : null;
  } catch {
    return null;
  }
}
