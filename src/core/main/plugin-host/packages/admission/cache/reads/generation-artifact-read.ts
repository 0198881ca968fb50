/** Chooses, for each read of a leased generation, between a full walk, the file alone, and the copy in memory. */
import type { Fingerprints, GenerationLease, GenerationSnapshot, KnownGeneration } from '../contract.ts';
import { readSelectedArtifact, readSelectedArtifactAsync, readSelectedArtifacts } from './cache-selected-reader.ts';
import { readLeasedArtifacts, readLeasedArtifactSteps, walkLeasedGeneration, type ReadProof } from './leased-reads.ts';
import { runCacheReadAsync, runCacheReadSync, type CacheReadProgram } from './program.ts';
import {
  generationObservation,
  generationWalkStands,
  rememberGenerationWalk,
  type GenerationStructuralObservation,
} from './structural-observation.ts';
import { verifyTreeSteps, type TreeProof } from './tree-walk.ts';

/** A generation whose lease was found active just now. */
export interface HeldGeneration {
  /**
   * Walks are remembered by this very object, so an equal copy of a lease would have to be walked
   * again.
   */
  readonly lease: GenerationLease;
  readonly known: KnownGeneration;
  /** By package digest. */
  readonly fingerprints: Map<string, Fingerprints>;
  /**
   * When present, the bytes come from here and the disk is walked only to prove the structure.
   */
  readonly snapshot?: GenerationSnapshot | undefined;
}

/**
 * The fingerprints are looked up at the moment a walk asks for them, so a walk that follows a
 * rehash compares against the new ones. Only the asynchronous read passes `assertCurrent`.
 */
function proofOf({ lease, known, fingerprints }: HeldGeneration, assertCurrent?: () => void): ReadProof {
  return {
    fingerprints: () => fingerprints.get(lease.digest),
    *fullRehash() {
      assertCurrent?.();
      let proof: TreeProof;
      try {
        proof = yield* verifyTreeSteps(lease.directory, known.artifacts, true, known.limits);
      } catch (error) {
        // Without recorded fingerprints, the next walk counts the first file it meets as changed
        // and so rehashes the whole generation, rather than relying on a proof that has just
        // failed.
        fingerprints.delete(lease.digest);
        throw error;
      }
      // The lease may have ended while the files were hashed; checking before the next line keeps
      // an ended lease from recording fingerprints.
      assertCurrent?.();
      fingerprints.set(lease.digest, proof.fingerprints);
    },
  };
}

/**
 * The empty selection gives every file a budget of -1, so even a file of 0 bytes is examined
 * without being opened. Files are hashed only if a fingerprint has moved, through `fullRehash`.
 */
function proveStructure({ lease, known }: HeldGeneration, proof: ReadProof): CacheReadProgram<unknown> {
  return walkLeasedGeneration(lease.directory, known, new Map(), proof);
}

/**
 * `selected` means that the structure is already proven, so the walk is left out. Otherwise the
 * walk comes before a snapshot's bytes are handed out, and a failed walk throws instead of
 * answering them.
 */
function readGenerationArtifact(
  held: HeldGeneration,
  relative: string,
  maxBytes: number,
  selected: boolean,
): Buffer | null {
  const { lease, known, snapshot } = held;
  if (snapshot !== undefined) {
    if (!selected) runCacheReadSync(proveStructure(held, proofOf(held)));
    return snapshot.readArtifact(relative, maxBytes);
  }
  if (selected) return readSelectedArtifact(lease.directory, known, relative, maxBytes);
  return runCacheReadSync(readLeasedArtifactSteps(lease.directory, known, relative, maxBytes, proofOf(held)));
}

function readGenerationArtifacts(
  held: HeldGeneration,
  relatives: readonly string[],
  maxBytes: number,
  selected: boolean,
): Map<string, Buffer | null> {
  const { lease, known, snapshot } = held;
  if (snapshot !== undefined) {
    if (!selected) runCacheReadSync(proveStructure(held, proofOf(held)));
    return snapshot.readArtifacts(relatives, maxBytes);
  }
  if (selected) return readSelectedArtifacts(lease.directory, known, relatives, maxBytes);
  return readLeasedArtifacts(lease.directory, known, relatives, maxBytes, proofOf(held));
}

/**
 * `read(false)` and `read(true)` only build the two ways of reading; the observation then calls
 * one of them. The full one runs first, and later reads in the same task take the selected one.
 */
export function observeGenerationArtifact(
  held: HeldGeneration,
  relative: string,
  maxBytes: number,
  observation: GenerationStructuralObservation,
): Buffer | null {
  const read = (selected: boolean) => () => readGenerationArtifact(held, relative, maxBytes, selected);
  return observation.read(held.lease, held.known.artifacts, read(false), read(true));
}

export function observeGenerationArtifacts(
  held: HeldGeneration,
  relatives: readonly string[],
  maxBytes: number,
  observation: GenerationStructuralObservation,
): Map<string, Buffer | null> {
  const read = (selected: boolean) => () => readGenerationArtifacts(held, relatives, maxBytes, selected);
  // The whole batch counts as one read, so a full pass walks the generation once for all its
  // paths.
  return observation.read(held.lease, held.known.artifacts, read(false), read(true));
}

/** `assertCurrent` runs after every awaited stage, so a lease that ends meanwhile fails the read. */
export async function readGenerationArtifactAsync(
  held: HeldGeneration,
  relative: string,
  maxBytes: number,
  assertCurrent: () => void,
  signal?: AbortSignal,
): Promise<Buffer | null> {
  const { lease, known, snapshot } = held;
  const stage = async <Value>(work: Promise<Value>): Promise<Value> => {
    const value = await work;
    assertCurrent();
    return value;
  };
  assertCurrent();
  if (generationWalkStands(lease, known.artifacts)) {
    // A snapshot's answer is a promise even when it resolves to null, so `??` turns to the disk
    // only when there is no snapshot.
    return stage(
      snapshot?.readArtifactAsync(relative, maxBytes, signal) ??
        readSelectedArtifactAsync(lease.directory, known, relative, maxBytes, signal),
    );
  }
  // Taken before the walk: a change reported during it makes later tokens differ, so the walk will
  // not stand. A token taken afterwards would hide that change.
  const token = generationObservation(lease, known.artifacts);
  const proof = proofOf(held, assertCurrent);
  let bytes: Buffer | null;
  if (snapshot === undefined) {
    const read = readLeasedArtifactSteps(lease.directory, known, relative, maxBytes, proof);
    bytes = await stage(runCacheReadAsync(read, signal));
  } else {
    await stage(runCacheReadAsync(proveStructure(held, proof), signal));
    bytes = await stage(snapshot.readArtifactAsync(relative, maxBytes, signal));
    // The tree may change while the snapshot's bytes are awaited, so the structure is proven on
    // both sides of that read. A program runs only once, hence the second call to
    // `proveStructure`.
    await stage(runCacheReadAsync(proveStructure(held, proof), signal));
  }
  // Reached only when every stage has succeeded, so a failed or aborted read never marks the
  // generation as walked.
  rememberGenerationWalk(lease, token);
  return bytes;
}
