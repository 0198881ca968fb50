/*
 * Fetches the description of the latest release, and on request its installer, into a folder of
 * its own. Bytes stream from `fetchPieces` through `limited`, which stops them at a maximum, and
 * then into memory for a description or onto the disk for an installer. A download hands out its
 * path after `verify` has compared size and digest; `verify` can also be called later, on the
 * stored file. Old downloads are cleared at the start of each check.
 */
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { lstat, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { t } from '#contracts/shared/i18n/translation.ts';
import { preparePrivateDirectory } from '../filesystem/private-directory.ts';
import type { Release, Updater } from './contract.ts';
import { fetchPieces, newerRelease, publishedInstallersUrl } from './feed.ts';
import { KEPT_DOWNLOAD_MS, MAX_DESCRIPTION_BYTES } from './limits.ts';

/** Some installers are programs themselves. */
const INSTALLER_MODE = 0o700;

export interface FeedUpdaterOptions {
  readonly resourcesDirectory: string;
  /** A folder for nothing but downloads. */
  readonly downloads: string;
  readonly version: string;
}

/** The updater of this build; null when it has no feed. */
export function pickAutoUpdater({ resourcesDirectory, downloads, version }: FeedUpdaterOptions): Updater | null {
  const feed = publishedInstallersUrl(resourcesDirectory);
  if (!feed) return null;
  return {
    async check(signal) {
      await removeOldDownloads(downloads);
      const pieces = limited(fetchPieces(feed.href, signal), MAX_DESCRIPTION_BYTES, t('update.badDescription'));
      return newerRelease(Buffer.concat(await Array.fromAsync(pieces)).toString(), feed, version);
    },
    async download(release, onProgress, signal) {
      // A fresh folder for each download keeps parallel ones apart, and lets a failure be cleared
      // away whole.
      const folder = await mkdtemp(path.join(preparePrivateDirectory(downloads), 'download-'));
      const file = path.join(folder, installerName(release));
      try {
        // The announced size is the limit, so a longer answer is cut off while it arrives. A
        // shorter one is found by `verify`.
        const pieces = limited(fetchPieces(release.url, signal), release.size, t('update.badFile'), onProgress);
        await writeFile(file, pieces, { flag: 'wx', mode: INSTALLER_MODE });
        await verify(release, file);
        return file;
      } catch (error) {
        await rm(folder, { recursive: true, force: true });
        throw error;
      }
    },
    verify,
  };
}

async function verify({ size, sha512 }: Release, file: string): Promise<void> {
  // `lstat` doesn't follow links, so a link is refused even if its target has the right content.
  // The size comes before the digest because it costs no reading.
  const status = await lstat(file);
  if (!status.isFile() || status.size !== size) throw new Error(t('update.badFile'));
  const hash = createHash('sha512');
  for await (const piece of createReadStream(file)) hash.update(piece as Buffer);
  if (!hash.digest().equals(sha512)) throw new Error(t('update.badFile'));
}

/** The system picks the program by the ending, which is all that the feed has to say about the name. */
function installerName({ url }: Release): string {
  // A path ending in `app-1.2.tar.gz` gives `.tar.gz`, one ending in `app.exe` gives `.exe`, and
  // one without an ending gives the empty text. A query isn't part of the path.
  const [ending = ''] = /(\.tar)?\.[A-Za-z0-9]{1,16}$/.exec(new URL(url).pathname) ?? [];
  return `Vorn-update${ending}`;
}

async function* limited(
  pieces: AsyncIterable<Uint8Array>,
  maxBytes: number,
  refusal: string,
  onProgress?: (bytes: number) => void,
): AsyncGenerator<Uint8Array> {
  let bytes = 0;
  for await (const piece of pieces) {
    // Counted before the piece is passed on, so the excess doesn't reach the consumer. With a
    // limit of 100 and two pieces of 60, the first reports 60 and the second throws at 120.
    // Progress is the total so far, not the size of a piece.
    bytes += piece.length;
    if (bytes > maxBytes) throw new Error(refusal);
    onProgress?.(bytes);
    yield piece;
  }
}

async function removeOldDownloads(downloads: string): Promise<void> {
  const remove = async (name: string): Promise<void> => {
    const folder = path.join(downloads, name);
    if (Date.now() - (await lstat(folder)).mtimeMs > KEPT_DOWNLOAD_MS) await rm(folder, { recursive: true });
  };
  // What stays is tried again with the next check.
  await Promise.allSettled((await readdir(downloads).catch(() => [])).map(remove));
}
