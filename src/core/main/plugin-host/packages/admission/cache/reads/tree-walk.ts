/** The one walk that proves a tree against its inventory: a generation, a staging directory or a source folder. */
import type { BigIntStats } from 'node:fs';
import path from 'node:path';

import { SAFE_READ_FLAGS } from '../../../../../filesystem/reads/authorized-open.ts';
import {
  PluginPackageCacheError,
  type ArtifactHashes,
  type CacheLimits,
  type Fingerprints,
  type PackageRow,
} from '../contract.ts';
import { PLUGIN_ARCHIVE_LIMITS, WALK_PAUSE_ENTRIES } from '../limits.ts';
import { artifactReadCeiling, packageReadByteCeiling } from './cache-read-budget.ts';
import { readPackageDescriptorSteps } from './descriptor-read.ts';
import {
  afterWalkIdentityDiagnostic,
  isPrivateFile,
  isSameIdentity,
  isSealedDirectory,
  packageArtifactFingerprint,
} from './entries.ts';
import { closeFile, examine, listNames, openFile } from './file-steps.ts';
import { atOnce, pause, runCacheReadSync, withCleanup, type CacheReadProgram } from './program.ts';

export interface WalkOptions {
  /** Answer the bytes of every file. Without it and without a selection, every file is hashed and none is kept. */
  readonly read?: boolean;
  /** Read only these files, each unless it is larger than its budget. The others are only examined. */
  readonly selection?: ReadonlyMap<string, number>;
  readonly observer?: (relative: string, status: BigIntStats) => void;
  /** Fills an empty file of a staging directory, and answers its open descriptor. */
  readonly fillPlaceholder?: (relative: string, status: BigIntStats) => number;
}

/** What a full verification saw of each file. */
export interface TreeProof {
  readonly fingerprints: Fingerprints;
  readonly sizes: Map<string, number>;
}

/** The directories that hold an inventory's files, as relative paths; the top is the empty one. */
export function inventoryDirectories(artifacts: ArtifactHashes): Set<string> {
  const directories = new Set(['']);
  for (const name of artifacts.keys()) {
    for (let end = name.indexOf('/'); end >= 0; end = name.indexOf('/', end + 1)) directories.add(name.slice(0, end));
  }
  return directories;
}

/** With `cached` every directory must be sealed and every file private. No link is ever followed. */
export function* inspectTreeSteps(
  root: string,
  artifacts: ArtifactHashes,
  cached: boolean,
  limits: CacheLimits = {},
  { read = false, selection, observer, fillPlaceholder }: WalkOptions = {},
): CacheReadProgram<PackageRow[]> {
  // A source folder may hold empty directories, which are no part of the package.
  const maxEntries = artifacts.size + inventoryDirectories(artifacts).size + PLUGIN_ARCHIVE_LIMITS.maxEntries;
  const isDirectory = (status: BigIntStats): boolean => (cached ? isSealedDirectory(status) : status.isDirectory());
  const rows: PackageRow[] = [];
  let bytesLeft = packageReadByteCeiling(limits.maxReadBytes);
  let entries = 0;
  let files = 0;

  function* visitDirectory(prefix: string, before: BigIntStats): CacheReadProgram {
    if (!isDirectory(before)) throw new PluginPackageCacheError('package directory is not private or not a directory');
    const directory = path.resolve(root, `./${prefix}`);
    for (const name of yield* listNames(directory)) {
      entries += 1;
      if (entries > maxEntries) throw new PluginPackageCacheError('package entry budget exceeded');
      if (entries % WALK_PAUSE_ENTRIES === 0) yield* pause();
      const status = yield* examine(path.join(directory, name));
      yield* status.isDirectory() ? visitDirectory(`${prefix}${name}/`, status) : visitFile(prefix + name, status);
    }
    const after = yield* examine(directory);
    if (!isDirectory(after) || !isSameIdentity(before, after)) {
      const cause = afterWalkIdentityDiagnostic(before, after, cached, false);
      throw new PluginPackageCacheError('package directory changed during the walk', { cause });
    }
  }

  function* visitFile(relative: string, found: BigIntStats): CacheReadProgram {
    const sha256 = artifacts.get(relative);
    if (sha256 === undefined) throw new PluginPackageCacheError('package holds a file that its inventory lacks');
    if (!(cached ? isPrivateFile(found) : found.isFile())) {
      throw new PluginPackageCacheError('artifact is not private or not a regular file');
    }
    files += 1;
    const file = path.join(root, relative);
    if (fillPlaceholder !== undefined) {
      yield* closeFile(yield* atOnce(() => fillPlaceholder(relative, found)));
    }
    const named = fillPlaceholder === undefined ? found : yield* examine(file);
    const maxBytes = artifactReadCeiling(limits, relative);
    bytesLeft -= Number(named.size);
    if (named.size > maxBytes) throw new PluginPackageCacheError('artifact byte budget exceeded');
    if (bytesLeft < 0) throw new PluginPackageCacheError('package byte budget exceeded');
    observer?.(relative, named);
    if (selection !== undefined && named.size > (selection.get(relative) ?? -1)) return;

    const descriptor = yield* openFile(file, SAFE_READ_FLAGS);
    const bytes = yield* withCleanup(
      readPackageDescriptorSteps(descriptor, { named, sha256, maxBytes, cached }, read || selection !== undefined),
      closeFile(descriptor),
      'artifact read and close failed',
    );
    if (bytes !== null) rows.push({ relative, bytes });
  }

  yield* visitDirectory('', yield* examine(path.resolve(root)));
  if (files !== artifacts.size) throw new PluginPackageCacheError('package lacks a file of its inventory');
  return rows;
}

export function inspectTree(...walk: Parameters<typeof inspectTreeSteps>): PackageRow[] {
  return runCacheReadSync(inspectTreeSteps(...walk));
}

/** Every file's bytes, each hashed against the inventory. */
export function readTree(root: string, artifacts: ArtifactHashes, cached: boolean, limits?: CacheLimits): PackageRow[] {
  return inspectTree(root, artifacts, cached, limits, { read: true });
}

/** Hashes every file and keeps none. */
export function* verifyTreeSteps(
  root: string,
  artifacts: ArtifactHashes,
  cached: boolean,
  limits?: CacheLimits,
): CacheReadProgram<TreeProof> {
  const proof: TreeProof = { fingerprints: new Map(), sizes: new Map() };
  yield* inspectTreeSteps(root, artifacts, cached, limits, {
    observer(relative, status) {
      proof.fingerprints.set(relative, packageArtifactFingerprint(status));
      proof.sizes.set(relative, Number(status.size));
    },
  });
  return proof;
}

export function verifyTree(...walk: Parameters<typeof verifyTreeSteps>): TreeProof {
  return runCacheReadSync(verifyTreeSteps(...walk));
}
