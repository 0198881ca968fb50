/** Removes generations that nobody holds, damaged ones too, and what dead publishers left. */
import { readdirSync } from 'node:fs';
import path from 'node:path';

import { isNotFound } from '../../../../../filesystem/file-errors.ts';
import { pluginPackageInventorySteps } from '../content/directory-inventory.ts';
import {
  PluginArtifactGraphError,
  PluginPackageCacheError,
  type KnownGeneration,
  type WindowsPorts,
} from '../contract.ts';
import { PLUGIN_ARCHIVE_LIMITS, STALE_STAGING_MS } from '../limits.ts';
import { isSealedDirectory } from '../reads/entries.ts';
import { statusIfPresent, statusOf } from '../reads/file-steps.ts';
import { type CacheReadProgram, runCacheReadSync } from '../reads/program.ts';
import { checkWindowsTree, removeGeneration, verifyGenerationSteps } from './generation-cache-storage.ts';
import { isGateBusy, withDigestGate } from './generation-gate.ts';
import { hasExternalLease, hasLiveMarker, isLiveMarker } from './generation-leases.ts';
import { GENERATION_NAME, generationDigest, generationDirectory, MARKER_NAME, STAGING_NAME } from './layout.ts';
import { fsyncDirectory, removeEntry } from './private-tree.ts';

export interface CollectionPorts {
  readonly windows: WindowsPorts;
  readonly isPinned: (digest: string) => boolean;
  readonly known: (digest: string) => KnownGeneration | undefined;
  /** `damage` says why the generation did not prove its digest, if it didn't. */
  readonly removed: (digest: string, damage: Error | undefined) => void;
}

/**
 * A generation whose gate is busy is in use, and waits for the next collection. `removeTree` may delete the files of one
 * later: what a crash leaves of them, another collection sweeps.
 */
export function* collectGenerationsSteps(
  root: string,
  retained: ReadonlySet<string>,
  ports: CollectionPorts,
  removeTree?: (directory: string) => void,
): CacheReadProgram {
  for (const name of readdirSync(root)) {
    const staged = STAGING_NAME.exec(name)?.[1];
    if (staged !== undefined) sweepStaging(root, generationDigest(staged), name);
    // Those of generations that stay would pile up.
    if (MARKER_NAME.test(name)) isLiveMarker(root, name);
    if (!GENERATION_NAME.test(name)) continue;
    const digest = generationDigest(name);
    const isWanted = (): boolean => ports.isPinned(digest) || retained.has(digest) || hasExternalLease(root, digest);
    if (isWanted()) continue;
    const damage = yield* damageSteps(root, digest, ports.known(digest), ports.windows);
    unlessBusy(root, digest, () => {
      if (isWanted() || !statusIfPresent(path.join(root, name))) return;
      removeGeneration(root, digest, removeTree);
      ports.removed(digest, damage);
    });
  }
  fsyncDirectory(root);
}

/**
 * After a failed proof: makes room for a new publication. Answers whether the generation is gone. It is judged by its
 * own name, since the proof may have failed for the caller's inventory or limits.
 */
export function discardDamagedGeneration(root: string, digest: string, ports: CollectionPorts): boolean {
  const isAbsent = (): boolean => statusIfPresent(generationDirectory(root, digest)) === undefined;
  if (ports.isPinned(digest)) return false;
  unlessBusy(root, digest, () => {
    if (isAbsent() || hasLiveMarker(root, digest)) return;
    const damage = runCacheReadSync(damageSteps(root, digest, undefined, ports.windows));
    if (damage === undefined) return;
    removeGeneration(root, digest);
    ports.removed(digest, damage);
  });
  return isAbsent();
}

/** Whether a failure speaks of the tree, rather than of the machine or of a caller that gave up. */
export function isProofFailure(error: unknown): error is Error {
  if (isGateBusy(error)) return false;
  return error instanceof PluginPackageCacheError || error instanceof PluginArtifactGraphError || isNotFound(error);
}

function* damageSteps(
  root: string,
  digest: string,
  known: KnownGeneration | undefined,
  windows: WindowsPorts,
): CacheReadProgram<Error | undefined> {
  const directory = generationDirectory(root, digest);
  try {
    if (!isSealedDirectory(statusOf(directory)))
      return new PluginPackageCacheError('generation directory is not private');
    checkWindowsTree(windows, directory);
    yield* verifyGenerationSteps(directory, digest, known ?? (yield* foundIn(directory)));
    return undefined;
  } catch (error) {
    if (isProofFailure(error)) return error;
    throw error;
  }
}

function* foundIn(directory: string): CacheReadProgram<KnownGeneration> {
  const { maxEntries, maxUncompressedBytes } = PLUGIN_ARCHIVE_LIMITS;
  // The survey counts directories too, which an archive need not list.
  const { artifacts } = yield* pluginPackageInventorySteps(directory, {
    maxEntries: 2 * maxEntries,
    maxUncompressedBytes,
  });
  const perArtifactMaxBytes = new Map(artifacts.keys().map((name) => [name, maxUncompressedBytes]));
  return { artifacts, limits: { perArtifactMaxBytes } };
}

function sweepStaging(root: string, digest: string, name: string): void {
  const staging = path.join(root, name);
  const isStale = (): boolean => {
    const status = statusIfPresent(staging);
    return status !== undefined && Date.now() - Number(status.mtimeMs) >= STALE_STAGING_MS;
  };
  if (isStale()) unlessBusy(root, digest, () => isStale() && removeEntry(staging));
}

function unlessBusy(root: string, digest: string, work: () => unknown): void {
  try {
    withDigestGate(root, digest, work);
  } catch (error) {
    if (!isGateBusy(error)) throw error;
  }
}
