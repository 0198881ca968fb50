/** The private directory of one control channel: its socket, and the two FIFOs between shell and bridge. */
import { constants } from 'node:fs';
import { open, readdir, rm, stat, unlink } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { ABANDONED_WITHOUT_FIFO_MS, FIFO_RELEASE_MS } from './limits.ts';

export const SESSION_DIRECTORY_PREFIX = 'c-';
export const SOCKET_NAME = 's';
export const REQUEST_FIFO = 'req';
export const REPLY_FIFO = 'res';

const codeOf = (error: unknown): unknown => (error as NodeJS.ErrnoException).code;

/**
 * Removes a directory, and frees a shell that waits in it. Opening a FIFO that nobody holds blocks, and goes on
 * blocking when its name is removed: so each is held until no shell can be on its way to it any more.
 */
export async function removeSessionDirectory(directory: string): Promise<void> {
  const holds = [REQUEST_FIFO, REPLY_FIFO].map(async (name) => {
    const fifo = path.join(directory, name);
    const held = await open(fifo, constants.O_RDWR | constants.O_NONBLOCK).catch(() => null);
    if (!held) return;
    // Host and bridge may both be at it; what is left shows below.
    await unlink(fifo).catch(() => {});
    await delay(FIFO_RELEASE_MS);
    await held.close();
  });
  await Promise.all(holds);
  await rm(directory, { recursive: true, force: true, maxRetries: 2 });
}

/** Removes what killed hosts have left. Several hosts share the root, so only what is provably dead goes. */
export async function collectAbandonedControlDirectories(root: string): Promise<void> {
  const names = await readdir(root).catch(() => []);
  const directories = names
    .filter((name) => name.startsWith(SESSION_DIRECTORY_PREFIX))
    .map((name) => path.join(root, name));
  await Promise.allSettled(
    directories.map(async (directory) => {
      if (await isAbandoned(directory)) await removeSessionDirectory(directory);
    }),
  );
}

async function isAbandoned(directory: string): Promise<boolean> {
  try {
    await (await open(path.join(directory, REQUEST_FIFO), constants.O_WRONLY | constants.O_NONBLOCK)).close();
    return false;
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') return codeOf(error) === 'ENXIO';
    return Date.now() - (await stat(directory)).mtimeMs > ABANDONED_WITHOUT_FIFO_MS;
  }
}
