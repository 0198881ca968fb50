/** A generation is written into a staging directory, sealed, verified, and only then given its digest's name. */
import { chmodSync, closeSync, fchmodSync, fsyncSync, mkdirSync, openSync, renameSync } from 'node:fs';

import { PRIVATE_DIRECTORY_MODE } from '../../../../../filesystem/durable/limits.ts';
import { provenPackageDigest } from '../content/digest.ts';
import {
  PluginPackageCacheError,
  type ArtifactHashes,
  type CacheLimits,
  type FileIdentity,
  type KnownGeneration,
  type PackageRow,
  type WindowsPorts,
} from '../contract.ts';
import { inspectRoot, isWindows } from '../reads/cache-root.ts';
import { digestChanged } from '../reads/descriptor-read.ts';
import { isSameIdentity, isSealedDirectory } from '../reads/entries.ts';
import { DIRECTORY_FLAGS, statusIfPresent, statusOf, statusOfDescriptor } from '../reads/file-steps.ts';
import { runCacheReadSync, type CacheReadProgram } from '../reads/program.ts';
import { verifyTree, verifyTreeSteps, type TreeProof } from '../reads/tree-walk.ts';
import { freshStagingPath, generationDirectory, SEALED_DIRECTORY_MODE } from './layout.ts';
import { createTree, fsyncDirectory, removeEntry, removePrivateTree, verifyStagedTree } from './private-tree.ts';

/** On Windows, has the native launcher judge a tree's owner and access lists, or set them for a new tree. */
export function checkWindowsTree(windows: WindowsPorts, directory: string, initialize = false): void {
  if (!isWindows(windows)) return;
  if (windows.tree === undefined) throw new PluginPackageCacheError('native cache entry ACL verifier is unavailable');
  try {
    windows.tree(directory, initialize);
  } catch {
    throw new PluginPackageCacheError('cache entry owner or DACL is untrusted');
  }
}

/** For a caller that holds the digest's gate inside a quota transaction. A failure leaves no staging directory. */
export function publishGeneration(
  root: string,
  digest: string,
  rows: readonly PackageRow[],
  artifacts: ArtifactHashes,
  limits: CacheLimits,
  windows: WindowsPorts = {},
): void {
  const directory = generationDirectory(root, digest);
  const staging = freshStagingPath(root, digest);
  mkdirSync(staging, { mode: PRIVATE_DIRECTORY_MODE });
  try {
    publishTree(staging, rows, artifacts, limits, windows);
    if (statusIfPresent(directory)) throw new PluginPackageCacheError('digest directory appeared during publish');
    const verify = (): void => verifyGeneration(directory, digest, { artifacts, limits }, windows);
    renamePreparedGeneration(staging, directory, verify, windows.platform);
  } catch (error) {
    try {
      removePrivateTree(staging);
    } catch {
      // A later collection sweeps it; the publication's own failure is what the caller must hear.
    }
    throw error;
  }
  fsyncDirectory(root);
}

/** Fills, seals and verifies a staging directory. */
export function publishTree(
  staging: string,
  rows: readonly PackageRow[],
  artifacts: ArtifactHashes,
  limits: CacheLimits,
  windows: WindowsPorts = {},
): void {
  const placeholders = createTree(staging, rows, isWindows(windows));
  if (!isWindows(windows)) {
    verifyTree(staging, artifacts, true, limits);
    return;
  }
  checkWindowsTree(windows, staging, true);
  verifyStagedTree(staging, artifacts, limits, placeholders);
  checkWindowsTree(windows, staging);
}

/** macOS renames only a directory that may be written, so there it is unsealed for a moment and verified again. */
export function renamePreparedGeneration(
  staging: string,
  directory: string,
  verify: () => void,
  platform: NodeJS.Platform = process.platform,
): void {
  if (platform !== 'darwin') return renameSync(staging, directory);
  const descriptor = openSync(staging, DIRECTORY_FLAGS);
  let renamed: FileIdentity | undefined;
  try {
    const held = statusOfDescriptor(descriptor);
    if (!isSealedDirectory(held)) throw new PluginPackageCacheError('publication directory changed');
    assertNamed(staging, held, 'publication directory changed');
    fchmodSync(descriptor, PRIVATE_DIRECTORY_MODE);
    try {
      assertNamed(staging, held, 'publication directory changed');
      renameSync(staging, directory);
      renamed = held;
    } finally {
      fchmodSync(descriptor, SEALED_DIRECTORY_MODE);
      fsyncSync(descriptor);
    }
    assertNamed(directory, held, 'published directory changed');
    verify();
  } catch (error) {
    if (renamed !== undefined) rollBack(directory, renamed, error);
    throw error;
  } finally {
    closeSync(descriptor);
  }
}

function rollBack(directory: string, identity: FileIdentity, failure: unknown): void {
  try {
    assertNamed(directory, identity, 'publication rollback identity changed');
    removePrivateTree(directory);
  } catch (error) {
    throw new AggregateError([failure, error], 'generation publication and rollback failed', { cause: error });
  }
}

function assertNamed(target: string, identity: FileIdentity, message: string): void {
  if (!isSameIdentity(statusOf(target), identity)) throw new PluginPackageCacheError(message);
}

/** Hashes a whole generation, and proves that its inventory is the one of its digest. */
export function* verifyGenerationSteps(
  directory: string,
  digest: string,
  { artifacts, limits }: KnownGeneration,
): CacheReadProgram<TreeProof> {
  const proof = yield* verifyTreeSteps(directory, artifacts, true, limits);
  if (provenPackageDigest(proof.sizes, artifacts) !== digest) throw digestChanged(true);
  return proof;
}

export function verifyGeneration(
  directory: string,
  digest: string,
  known: KnownGeneration,
  windows: WindowsPorts,
): void {
  checkWindowsTree(windows, directory);
  runCacheReadSync(verifyGenerationSteps(directory, digest, known));
}

/** False for a generation that is absent. One that is there and does not prove its digest fails. */
export function* hasVerifiedGenerationSteps(
  root: string,
  digest: string,
  artifacts: ArtifactHashes,
  limits: CacheLimits,
  windows: WindowsPorts,
): CacheReadProgram<boolean> {
  inspectRoot(root, windows);
  const directory = generationDirectory(root, digest);
  if (statusIfPresent(directory) === undefined) return false;
  checkWindowsTree(windows, directory);
  yield* verifyGenerationSteps(directory, digest, { artifacts, limits });
  return true;
}

/** For a caller that holds the digest's gate. It loses its name first, so that a crash never leaves half of it there. */
export function removeGeneration(root: string, digest: string, removeTree = removeEntry): void {
  const directory = generationDirectory(root, digest);
  const leaving = freshStagingPath(root, digest);
  if (statusOf(directory).isDirectory()) chmodSync(directory, PRIVATE_DIRECTORY_MODE);
  renameSync(directory, leaving);
  fsyncDirectory(root);
  removeTree(leaving);
}
