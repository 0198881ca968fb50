/** The one place where a package's bytes come off the disk, and are hashed as they do. */
import { createHash } from 'node:crypto';
import type { BigIntStats } from 'node:fs';

import { READ_CHUNK_BYTES } from '../../../../../filesystem/reads/limits.ts';
import { knownHash, rememberHash } from '../content/known-hashes.ts';
import { PluginPackageCacheError } from '../contract.ts';
import { beforeReadIdentityDiagnostic, isPrivateFile, isSameIdentity, packageArtifactFingerprint } from './entries.ts';
import { examineDescriptor, readInto } from './file-steps.ts';
import { pause, type CacheReadProgram } from './program.ts';

export interface ExpectedFile {
  /** The state of its name, examined before it was opened. */
  readonly named: BigIntStats;
  readonly sha256: string;
  readonly maxBytes: number;
  /** It lies in the cache, and so must be private. */
  readonly cached: boolean;
}

/**
 * Proves an open file. Answers its bytes when they are to be kept, and null otherwise: then one that has not changed
 * since it was last hashed is not read again.
 */
export function* readPackageDescriptorSteps(
  descriptor: number,
  { named, sha256, maxBytes, cached }: ExpectedFile,
  keep: boolean,
): CacheReadProgram<Buffer | null> {
  const opened = yield* examineDescriptor(descriptor);
  const isPlain = cached ? isPrivateFile(opened) : opened.isFile();
  if (!isPlain || !isSameIdentity(named, opened) || named.size !== opened.size) {
    const cause = beforeReadIdentityDiagnostic(named, opened, cached, false);
    throw new PluginPackageCacheError('artifact changed before it was read', { cause });
  }
  if (opened.size > maxBytes) throw new PluginPackageCacheError('artifact byte budget exceeded');
  if (!keep && knownHash(opened) === sha256) return null;

  const readAt = Date.now();
  const size = Number(opened.size);
  // Not from the shared pool: whoever gets the bytes can reach the whole memory behind them.
  const buffer = Buffer.allocUnsafeSlow(keep ? size : Math.min(size, READ_CHUNK_BYTES));
  const hash = createHash('sha256');
  let offset = 0;
  while (offset < size) {
    const start = keep ? offset : 0;
    const slice = buffer.subarray(start, start + Math.min(READ_CHUNK_BYTES, size - offset));
    const bytesRead = yield* readInto(descriptor, slice, offset);
    if (bytesRead === 0) break;
    hash.update(slice.subarray(0, bytesRead));
    offset += bytesRead;
  }
  const after = yield* examineDescriptor(descriptor);
  if (offset !== size || after.size !== opened.size) {
    throw new PluginPackageCacheError('artifact changed while it was read');
  }
  if (hash.digest('hex') !== sha256) throw digestChanged(cached);
  if (packageArtifactFingerprint(after) === packageArtifactFingerprint(opened)) rememberHash(after, sha256, readAt);
  return keep ? buffer : null;
}

export function digestChanged(cached: boolean): PluginPackageCacheError {
  return new PluginPackageCacheError(
    cached ? 'aggregate cached package digest changed' : 'aggregate package digest changed',
  );
}

/** The SHA-256 of bytes in memory, in slices between which the event loop may turn. */
export function* retainedBytesDigest(bytes: Uint8Array): CacheReadProgram<string> {
  const hash = createHash('sha256');
  for (let offset = 0; offset < bytes.length; offset += READ_CHUNK_BYTES) {
    if (offset > 0) yield* pause();
    hash.update(bytes.subarray(offset, offset + READ_CHUNK_BYTES));
  }
  return hash.digest('hex');
}
