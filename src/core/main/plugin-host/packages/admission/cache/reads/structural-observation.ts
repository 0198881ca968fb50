/** When a read may skip the walk of its whole generation. This only saves work: bytes are proven either way. */
import path from 'node:path';

import { isThenable } from '#core/shared/lifecycle/thenable.ts';
import { watchedObservation, type ObservationTarget } from '../../../../../platform/paths/observations.ts';
import type { ArtifactHashes, GenerationLease } from '../contract.ts';
import { MAX_WATCHED_GENERATION_DIRECTORIES } from '../limits.ts';
import { inventoryDirectories } from './tree-walk.ts';

interface Frame {
  readonly seen: Set<GenerationLease>;
  readonly used: Set<GenerationLease>;
}

const targets = new WeakMap<GenerationLease, readonly ObservationTarget[]>();
const walks = new WeakMap<GenerationLease, string>();

/** A token that stays equal while no change in the generation is reported. Take it just before a walk. */
export function generationObservation(lease: GenerationLease, artifacts: ArtifactHashes): string {
  const watched = targets.get(lease) ?? generationTargets(lease.directory, artifacts);
  targets.set(lease, watched);
  return watchedObservation(watched, 'exact');
}

function generationTargets(directory: string, artifacts: ArtifactHashes): ObservationTarget[] {
  const directories = inventoryDirectories(artifacts);
  if (directories.size > MAX_WATCHED_GENERATION_DIRECTORIES) return [{ directory, recursive: true }];
  return Array.from(directories, (relative) => ({ directory: path.join(directory, relative) }));
}

export function rememberGenerationWalk(lease: GenerationLease, token: string): void {
  walks.set(lease, token);
}

export function generationWalkStands(lease: GenerationLease, artifacts: ArtifactHashes): boolean {
  return walks.has(lease) && walks.get(lease) === generationObservation(lease, artifacts);
}

/** Groups the reads of one synchronous task, so that it walks each generation once even where nothing is watched. */
export class GenerationStructuralObservation {
  #frame: Frame | undefined;

  /** After the task, `close` is called for each lease that it walked. */
  run<Value>(task: () => Value, close: (lease: GenerationLease) => void): Value {
    const outer = this.#frame;
    const frame: Frame = { seen: new Set(), used: new Set() };
    outer?.seen.clear();
    this.#frame = frame;
    try {
      const value = task();
      if (isThenable(value)) throw new TypeError('Generation observation requires a synchronous callback');
      this.#frame = outer;
      for (const lease of frame.used) close(lease);
      return value;
    } finally {
      for (const lease of frame.used) outer?.used.add(lease);
      this.#frame = outer;
    }
  }

  read<Value>(lease: GenerationLease, artifacts: ArtifactHashes, full: () => Value, selected: () => Value): Value {
    const frame = this.#frame;
    if (frame?.seen.has(lease) === true || generationWalkStands(lease, artifacts)) return selected();
    const token = generationObservation(lease, artifacts);
    const value = full();
    rememberGenerationWalk(lease, token);
    frame?.seen.add(lease);
    frame?.used.add(lease);
    return value;
  }
}
