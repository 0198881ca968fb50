/** A lease on disk: a marker file that tells every process that a generation is in use, and by whom. */
import { closeSync, readdirSync, rmSync, unlinkSync } from 'node:fs';
import path from 'node:path';

import { isProcessAlive } from '../../../../../platform/process/process-alive.ts';
import {
  PluginPackageCacheError,
  type FileIdentity,
  type Fingerprints,
  type KnownGeneration,
  type WindowsPorts,
} from '../contract.ts';
import { readReservationRecord } from '../quota/reservations.ts';
import { inspectRootSteps, isWindows } from '../reads/cache-root.ts';
import { identityOf, isPrivateFile, isSameIdentity, isSealedDirectory } from '../reads/entries.ts';
import {
  closeFile,
  createExclusively,
  examine,
  flushDirectory,
  statusIfPresent,
  statusOf,
  statusOfDescriptor,
} from '../reads/file-steps.ts';
import { abortable, atOnce, step, undoAndFail, type CacheReadProgram } from '../reads/program.ts';
import { verifyGenerationSteps } from './generation-cache-storage.ts';
import { underGenerationGate } from './generation-gate.ts';
import { freshMarkerPath, generationDirectory, generationName, MARKER_NAME, RESERVATION_NAME } from './layout.ts';

interface Marker {
  readonly directoryIdentity: FileIdentity;
  readonly rootIdentity: FileIdentity;
  readonly marker: string;
  readonly markerIdentity: FileIdentity;
  /** The marker's own, open until the lease ends. */
  readonly fd: number;
}

/** A generation that was hashed just now, under a marker that is on the disk. */
export interface AcquiredGeneration extends Marker {
  readonly directory: string;
  readonly fingerprints: Fingerprints;
  readonly byteLength: number;
}

const NOT_PRIVATE = 'generation directory is not private';

/** The marker comes first and keeps collection away, so the gate is held only for a moment, not for the hashing. */
export function acquireGeneration(
  root: string,
  digest: string,
  known: KnownGeneration,
  windows: WindowsPorts = {},
  signal?: AbortSignal,
): CacheReadProgram<AcquiredGeneration> {
  function* acquire(): CacheReadProgram<AcquiredGeneration> {
    const directory = generationDirectory(root, digest);
    const rootIdentity = yield* inspectRootSteps(root, windows, signal);
    const marker = yield* underGenerationGate(root, digest, () => createMarker(root, digest, rootIdentity));
    try {
      if (isWindows(windows)) yield* combinedAdmission(root, directory, windows, signal);
      const { fingerprints, sizes } = yield* verifyGenerationSteps(directory, digest, known);
      yield* flushDirectory(root);
      if (!isSameIdentity(yield* examine(directory), marker.directoryIdentity)) {
        throw new PluginPackageCacheError('generation directory changed');
      }
      return { ...marker, directory, fingerprints, byteLength: sizes.values().reduce((sum, size) => sum + size, 0) };
    } catch (error) {
      return yield* undoAndFail(error, [releaseGeneration(root, marker)], 'generation acquisition and cleanup failed');
    }
  }
  return abortable(acquire(), signal);
}

function createMarker(root: string, digest: string, rootIdentity: FileIdentity): Marker {
  const directory = statusOf(generationDirectory(root, digest));
  if (!isSealedDirectory(directory)) throw new PluginPackageCacheError(NOT_PRIVATE);
  const marker = freshMarkerPath(root, digest);
  const fd = createExclusively(marker);
  try {
    const markerIdentity = identityOf(statusOfDescriptor(fd));
    return { directoryIdentity: identityOf(directory), rootIdentity, marker, markerIdentity, fd };
  } catch (error) {
    closeSync(fd);
    unlinkSync(marker);
    throw error;
  }
}

function* combinedAdmission(
  root: string,
  directory: string,
  { admission, async: later }: WindowsPorts,
  signal?: AbortSignal,
): CacheReadProgram {
  const unavailable = (): never => {
    throw new PluginPackageCacheError('native cache ACL verifier is unavailable');
  };
  const before = yield* examine(directory);
  if (!isSealedDirectory(before)) throw new PluginPackageCacheError(NOT_PRIVATE);
  yield* step<void>({
    sync: () => (admission ?? unavailable)(root, directory),
    async: () => (later?.admission ?? unavailable)(root, directory, signal),
  });
  const after = yield* examine(directory);
  if (!isSealedDirectory(after) || !isSameIdentity(before, after)) {
    throw new PluginPackageCacheError('generation directory changed during ACL check');
  }
}

/**
 * Fails only when the descriptor can't be closed. It needs no gate: a collection that still sees the marker keeps
 * the generation, and one that doesn't may take it.
 */
export function* releaseGeneration(root: string, acquired: Marker): CacheReadProgram {
  yield* closeFile(acquired.fd);
  try {
    yield* atOnce(() => removeMarker(root, acquired), true);
  } catch {
    // It stays until the first collection after this process has ended.
  }
}

function removeMarker(root: string, { rootIdentity, marker, markerIdentity }: Marker): void {
  if (!isSameIdentity(statusOf(root), rootIdentity) || !isSameIdentity(statusOf(marker), markerIdentity)) {
    throw new PluginPackageCacheError('generation lease marker changed');
  }
  unlinkSync(marker);
}

/** For a caller that holds the digest's gate: whether a lease or a reservation holds it. What can't be told holds. */
export function hasExternalLease(root: string, digest: string): boolean {
  const isLeased = hasLiveMarker(root, digest);
  return isLeased || readdirSync(root).some((name) => RESERVATION_NAME.test(name) && reserves(root, name, digest));
}

function reserves(root: string, name: string, digest: string): boolean {
  try {
    return readReservationRecord(path.join(root, name)).digest === digest;
  } catch {
    return true;
  }
}

/** For a caller that holds the digest's gate. */
export function hasLiveMarker(root: string, digest: string): boolean {
  const prefix = `.${generationName(digest)}.`;
  const markers = readdirSync(root).filter((name) => name.startsWith(prefix) && name.endsWith('.lease'));
  return markers.filter((name) => isLiveMarker(root, name)).length > 0;
}

/** Removes the marker of a holder that was killed. */
export function isLiveMarker(root: string, name: string): boolean {
  const marker = path.join(root, name);
  const status = statusIfPresent(marker);
  if (status === undefined) return false;
  const holder = Number(MARKER_NAME.exec(name)?.[1]);
  if (!Number.isSafeInteger(holder) || isProcessAlive(holder) || !isPrivateFile(status)) return true;
  rmSync(marker, { force: true });
  return false;
}
