/** Files by the SHA-256 of their bytes, each written once. */
import { open, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { isSha256 } from '#contracts/shared/ai-tasks/values.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { SNAPSHOT_LIMITS } from './limits.ts';
import { digestOf, readIntoConsumedBuffer, readRegularNoFollow } from './regular-file.ts';
import { refuseSnapshot, WorkspaceSnapshotError } from './snapshot-errors.ts';

/**
 * Keeps the bytes under their digest, for which the caller answers. With `consumeBuffer` an image that is stored
 * already is read back into the caller's own memory.
 */
export async function storeBlob(
  directory: string,
  digest: string,
  bytes: Buffer,
  consumeBuffer = false,
  signal?: AbortSignal,
): Promise<void> {
  const file = path.join(directory, digest);
  try {
    await writeFile(file, bytes, { flag: 'wx', mode: 0o400, signal });
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') {
      // A full disk leaves a part of it, which would stand in the way of the next try.
      await rm(file, { force: true });
      throw error;
    }
    const stored = await readIntoConsumedBuffer(file, consumeBuffer ? bytes : Buffer.alloc(bytes.length), signal);
    if ((await digestOf(stored)) !== digest) refuseMismatch();
  }
}

export async function readBlob(directory: string, digest: string): Promise<Buffer> {
  if (!isSha256(digest)) throw new TypeError('blob digest is not a sha256 digest');
  const stored = await readRegularNoFollow(path.join(directory, digest), SNAPSHOT_LIMITS.fileBytes);
  if (typeof stored === 'string' || (await digestOf(stored.bytes)) !== digest) return refuseMismatch();
  return stored.bytes;
}

function refuseMismatch(): never {
  return refuseSnapshot('failed', 'a stored image does not match its digest');
}

/** Stores many images side by side, equal ones once. */
export class BlobBatch {
  readonly #directory: string;
  readonly #signal: AbortSignal | undefined;
  readonly #stored = new Map<string, Promise<void>>();

  constructor(directory: string, signal?: AbortSignal) {
    this.#directory = directory;
    this.#signal = signal;
  }

  /** What a crash left half written under the digest is replaced. */
  store(digest: string, bytes: Buffer): Promise<void> {
    const known = this.#stored.get(digest);
    if (known) return known;
    const stored = this.#store(digest, bytes);
    this.#stored.set(digest, stored);
    return stored;
  }

  async #store(digest: string, bytes: Buffer): Promise<void> {
    try {
      await storeBlob(this.#directory, digest, bytes, false, this.#signal);
    } catch (error) {
      if (!(error instanceof WorkspaceSnapshotError)) throw error;
      await rm(path.join(this.#directory, digest), { force: true });
      await storeBlob(this.#directory, digest, bytes, false, this.#signal);
    }
  }
}

/** After it a power loss can't take the image. */
export async function flushBlob(directory: string, digest: string): Promise<void> {
  const handle = await open(path.join(directory, digest), 'r');
  try {
    await handle.sync();
  } finally {
    await handle.close();
  }
}
