/** Reads of one file alone, for a generation whose last full walk still stands. The bytes are hashed all the same. */
import path from 'node:path';

import { errorCode, fileError } from '../../../../../filesystem/file-errors.ts';
import { SAFE_READ_FLAGS } from '../../../../../filesystem/reads/authorized-open.ts';
import { inventoryName } from '../content/digest.ts';
import { PluginPackageCacheError, type KnownGeneration } from '../contract.ts';
import { artifactReadCeiling, assertArtifactBudget, assertBatchBudget } from './cache-read-budget.ts';
import { readPackageDescriptorSteps } from './descriptor-read.ts';
import { isPrivateFile, isSealedDirectory, packageSourceFingerprint } from './entries.ts';
import { closeFile, examine, openFile } from './file-steps.ts';
import { runCacheReadAsync, runCacheReadSync, withCleanup, type CacheReadProgram } from './program.ts';

const PARENT_CHANGED = 'selected artifact parent changed';

/**
 * Yields null for a name the inventory doesn't have, without touching the disk. The parent
 * directories are fingerprinted before and after the read, so that bytes are returned only if both
 * agree.
 */
function* readSelectedArtifactSteps(
  directory: string,
  { artifacts, limits }: KnownGeneration,
  relative: string,
  maxBytes: number,
): CacheReadProgram<Buffer | null> {
  assertArtifactBudget(maxBytes);
  const name = inventoryName(artifacts, relative);
  if (name === null) return null;
  const parents = yield* parentsFingerprint(directory, name);
  const file = path.join(directory, name);
  const named = yield* examine(file);
  if (!isPrivateFile(named)) throw new PluginPackageCacheError('selected artifact is not private');

  // The ceiling here comes from the generation's policy and not from the caller's budget, which is
  // compared only after the read. A file of 300 bytes under a budget of 100 is therefore read and
  // checked first, and fails with EFBIG only if nothing else was wrong.
  const expected = { named, sha256: artifacts.get(name)!, maxBytes: artifactReadCeiling(limits, name), cached: true };
  const descriptor = yield* openFile(file, SAFE_READ_FLAGS);
  const bytes = yield* withCleanup(
    readPackageDescriptorSteps(descriptor, expected, true),
    closeFile(descriptor),
    'Selected artifact read and close failed',
  );
  // Comes before the size check, so a changed parent is reported as such and can't turn into a
  // null in a batch.
  if ((yield* parentsFingerprint(directory, name)) !== parents) throw new PluginPackageCacheError(PARENT_CHANGED);
  if (named.size > maxBytes) throw fileError('EFBIG', 'File exceeds read budget');
  return bytes;
}

/**
 * For a/b/c.js this examines the directory itself, then a, then a/b. The path of the file is put
 * together in the last round but not examined, since the caller does that.
 */
function* parentsFingerprint(directory: string, name: string): CacheReadProgram<string> {
  const fingerprints: string[] = [];
  let parent = directory;
  for (const component of name.split('/')) {
    const status = yield* examine(parent);
    if (!isSealedDirectory(status)) throw new PluginPackageCacheError(PARENT_CHANGED);
    fingerprints.push(packageSourceFingerprint(parent, status));
    parent = path.join(parent, component);
  }
  return fingerprints.join('\n');
}

export function readSelectedArtifact(...read: Parameters<typeof readSelectedArtifactSteps>): Buffer | null {
  return runCacheReadSync(readSelectedArtifactSteps(...read));
}

/**
 * The steps don't know the signal; it goes to the runner alone.
 */
export function readSelectedArtifactAsync(
  directory: string,
  known: KnownGeneration,
  relative: string,
  maxBytes: number,
  signal?: AbortSignal,
): Promise<Buffer | null> {
  return runCacheReadAsync(readSelectedArtifactSteps(directory, known, relative, maxBytes), signal);
}

/**
 * Each file goes through the complete single read, parents included, and maxBytes applies to each
 * of them separately.
 */
export function readSelectedArtifacts(
  directory: string,
  known: KnownGeneration,
  relatives: readonly string[],
  maxBytes: number,
): Map<string, Buffer | null> {
  return readBatch(relatives, maxBytes, (relative) => readSelectedArtifact(directory, known, relative, maxBytes));
}

/** A batch of single reads, in which a file over the budget gets null. */
export function readBatch(
  relatives: readonly string[],
  maxBytes: number,
  read: (relative: string) => Buffer | null,
): Map<string, Buffer | null> {
  // Refuses a bad budget or too long a list before the first read.
  assertBatchBudget(relatives, maxBytes);
  return new Map(
    relatives.map((relative) => {
      try {
        return [relative, read(relative)];
      } catch (error) {
        // Only a file over the budget becomes null; any other error ends the batch without a
        // result. A null can also mean that the inventory lacks the name, and the map doesn't tell
        // the two apart. A path given twice is read twice and appears once.
        if (errorCode(error) !== 'EFBIG') throw error;
        return [relative, null];
      }
    }),
  );
}
