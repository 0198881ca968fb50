import { randomBytes } from 'node:crypto';
import { lstatSync } from 'node:fs';
import { open, rm, type FileHandle } from 'node:fs/promises';
import path from 'node:path';
import { syncDirectory } from '../../filesystem/durable/atomic-write.ts';
import { laterCalls, runLater } from '../../filesystem/durable/file-calls.ts';
import { renameWithRetry } from '../../filesystem/durable/publication.ts';

const STAGING_MODE = 0o600;
/** With the dots, the random digits and the suffix a name stays within the 255 bytes that file systems take. */
const MAX_STAGING_BASE_BYTES = 200;

export interface StagedPublication {
  /** Put before the staging file's name. */
  readonly prefix: '' | '.';
  /** Fails with "EEXIST" rather than replace what is there by then. */
  readonly absent: boolean;
  /** Writes the content into the empty staging file. */
  fill(staging: FileHandle): Promise<void>;
  /** The last word: it throws to abandon the write. */
  readonly beforePublish: () => void;
  /** Hears the staging file's path before there is such a file, and again when it has gone. */
  readonly onStaging?: (staging: string, exists: boolean) => void;
  /** False leaves it to the system when the content reaches the disk. */
  readonly durable?: boolean;
}

/** The destination is the old file or the whole new one, which keeps the old one's mode. No staging file stays. */
export async function publishStaged(destination: string, publication: StagedPublication): Promise<void> {
  const { prefix, absent, beforePublish, onStaging, durable = true } = publication;
  const folder = path.dirname(destination);
  const base = path.basename(destination);
  const { read } = new TextEncoder().encodeInto(base, new Uint8Array(MAX_STAGING_BASE_BYTES));
  const staging = path.join(folder, `${prefix}${base.slice(0, read)}.${randomBytes(24).toString('hex')}.part`);
  onStaging?.(staging, true);
  try {
    {
      await using file = await open(staging, 'wx', STAGING_MODE);
      await publication.fill(file);
      const replaced = absent ? undefined : lstatSync(destination, { throwIfNoEntry: false });
      // A memory card has no modes to keep, and refuses the change.
      if (replaced?.isFile()) await file.chmod(replaced.mode & 0o777).catch(() => {});
      if (durable) await file.sync();
    }
    await runLater(renameWithRetry(laterCalls, staging, destination, { beforePublish, noClobber: absent }));
    if (durable) await syncDirectory(folder).catch(() => {});
  } finally {
    const isGone = await rm(staging, { force: true }).then(
      () => true,
      () => false,
    );
    if (isGone) onStaging?.(staging, false);
  }
}
