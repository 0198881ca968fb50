import { isThenable } from '#core/shared/lifecycle/thenable.ts';
import { tooLargeError } from '../../../../../filesystem/file-errors.ts';
import type { GenerationLease } from '../contract.ts';
import { ARTIFACT_OBSERVATION_MAX_ARTIFACTS, ARTIFACT_OBSERVATION_MAX_BYTES } from '../limits.ts';

interface Frame {
  readonly id: string;
  readonly artifacts: Map<string, Buffer>;
  bytes: number;
  lease?: GenerationLease;
}

/** Keeps the first read of each file during one synchronous run for one plugin, so that the run sees one version. */
export class VerifiedArtifactObservation {
  /** A frame that was cleared never comes back, not even when a run inside it ends. */
  #frame: Frame | undefined;

  run<Value>(id: string, callback: () => Value): Value {
    this.#frame = { id, artifacts: new Map(), bytes: 0 };
    try {
      const value = callback();
      if (isThenable(value)) throw new TypeError('Artifact observation requires a synchronous callback');
      return value;
    } finally {
      this.#frame = undefined;
    }
  }

  invalidate(id: string): void {
    if (this.#frame?.id === id) this.#frame = undefined;
  }

  read(
    id: string,
    lease: GenerationLease,
    relative: string,
    maxBytes: number,
    open: () => Buffer | null,
    assertCurrent: () => void,
  ): Buffer | null {
    if (this.#frame?.lease !== undefined && this.#frame.lease !== lease) this.invalidate(id);
    const frame = this.#frame;
    if (frame?.id !== id) return open();
    frame.lease = lease;

    const kept = frame.artifacts.get(relative);
    if (kept !== undefined) {
      assertCurrent();
      if (this.#frame !== frame) return open();
      if (kept.length > maxBytes) throw tooLargeError(maxBytes);
      return unpooledCopy(kept);
    }
    const bytes = open();
    const hasRoom = frame.artifacts.size < ARTIFACT_OBSERVATION_MAX_ARTIFACTS;
    if (bytes !== null && hasRoom && frame.bytes + bytes.length <= ARTIFACT_OBSERVATION_MAX_BYTES) {
      frame.artifacts.set(relative, unpooledCopy(bytes));
      frame.bytes += bytes.length;
    }
    return bytes;
  }
}

/** A small buffer shares its memory with others, which whoever gets it could read or send on. */
export function unpooledCopy(bytes: Uint8Array): Buffer {
  return Buffer.from(new Uint8Array(bytes).buffer);
}
