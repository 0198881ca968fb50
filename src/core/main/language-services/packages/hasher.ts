/*
 * Computes size and SHA-256 together, either chunk by chunk while data arrives or over a whole
 * file on disk.
 */
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { lspPackageError, throwIfAborted } from './contract.ts';

export interface ArtifactDigest {
  readonly bytes: number;
  readonly sha256: string;
}

export interface ArtifactHasher {
  readonly bytes: number;
  update(chunk: Uint8Array): void;
  /** Finishes the hasher. */
  digest(): ArtifactDigest;
}

export function createLspArtifactHasher(): ArtifactHasher {
  const hash = createHash('sha256');
  let bytes = 0;
  let isFinalized = false;
  // A Node hash can be finished once only. This turns later use into a package error with a code.
  const assertOpen = (): void => {
    if (isFinalized) throw lspPackageError('VORN_LSP_INTEGRITY_FAILED', 'LSP artifact hash is already finalized');
  };
  return {
    // A getter, so that a reader sees the running total and not the zero from the start.
    get bytes() {
      return bytes;
    },
    update(chunk) {
      assertOpen();
      bytes += chunk.length;
      hash.update(chunk);
    },
    digest() {
      assertOpen();
      isFinalized = true;
      return { bytes, sha256: hash.digest('hex') };
    },
  };
}

export async function digestFile(filePath: string, signal?: AbortSignal): Promise<ArtifactDigest> {
  const hasher = createLspArtifactHasher();
  for await (const chunk of createReadStream(filePath)) {
    // Checked for each chunk; throwing out of the loop also closes the stream.
    throwIfAborted(signal);
    hasher.update(chunk as Buffer);
  }
  return hasher.digest();
}
