/** Reads that examine every file of a generation, and hash only those asked for while no fingerprint has moved. */
import type { BigIntStats } from 'node:fs';

import { tooLargeError } from '../../../../../filesystem/file-errors.ts';
import { inventoryName } from '../content/digest.ts';
import type { Fingerprints, KnownGeneration } from '../contract.ts';
import { assertArtifactBudget, assertBatchBudget } from './cache-read-budget.ts';
import { packageArtifactFingerprint } from './entries.ts';
import { runCacheReadSync, type CacheReadProgram } from './program.ts';
import { inspectTreeSteps } from './tree-walk.ts';

export interface ReadProof {
  /** As the last full verification recorded them. */
  readonly fingerprints: () => Fingerprints | undefined;
  /** Hashes the whole generation and records its fingerprints anew, or fails. */
  readonly fullRehash: () => CacheReadProgram;
}

/** Proves the generation's structure, and answers the selected files that are within their budgets. */
export function* walkLeasedGeneration(
  root: string,
  { artifacts, limits }: KnownGeneration,
  selection: ReadonlyMap<string, number>,
  proof: ReadProof,
): CacheReadProgram<Map<string, Buffer>> {
  const watch = unchangedObserver(proof.fingerprints());
  const rows = yield* inspectTreeSteps(root, artifacts, true, limits, { selection, observer: watch.observer });
  if (!watch.unchanged) yield* proof.fullRehash();
  return new Map(rows.map(({ relative, bytes }) => [relative, bytes]));
}

function unchangedObserver(fingerprints: Fingerprints | undefined) {
  const watch = {
    unchanged: true,
    observer: (relative: string, status: BigIntStats): void => {
      if (fingerprints?.get(relative) !== packageArtifactFingerprint(status)) watch.unchanged = false;
    },
  };
  return watch;
}

/** Null for a path that the inventory lacks; fails with "EFBIG" for a file over the budget. */
export function* readLeasedArtifactSteps(
  root: string,
  known: KnownGeneration,
  relative: string,
  maxBytes: number,
  proof: ReadProof,
): CacheReadProgram<Buffer | null> {
  assertArtifactBudget(maxBytes);
  const name = inventoryName(known.artifacts, relative);
  const read = yield* walkLeasedGeneration(root, known, new Map(name === null ? [] : [[name, maxBytes]]), proof);
  if (name === null) return null;
  // The walk has found every file of the inventory, so only its size can have kept one from being read.
  const bytes = read.get(name);
  if (bytes === undefined) throw tooLargeError(maxBytes);
  return bytes;
}

/** One walk for several files. A path that the inventory lacks, or whose file is over the budget, gets null. */
export function readLeasedArtifacts(
  root: string,
  known: KnownGeneration,
  relatives: readonly string[],
  maxBytes: number,
  proof: ReadProof,
): Map<string, Buffer | null> {
  assertBatchBudget(relatives, maxBytes);
  const names = new Map(relatives.map((relative) => [relative, inventoryName(known.artifacts, relative)]));
  const selection = new Map(Array.from(names.values(), (name) => [name ?? '', maxBytes]));
  const read = runCacheReadSync(walkLeasedGeneration(root, known, selection, proof));
  return new Map(Array.from(names, ([relative, name]) => [relative, read.get(name ?? '') ?? null]));
}
