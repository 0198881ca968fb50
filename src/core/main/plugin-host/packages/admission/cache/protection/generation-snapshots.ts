/*
 * Reads a leased generation from the disk, proves it against its digest and serves later reads
 * from that copy. protect enters the lease and queues a capture; the capture walks the tree,
 * encodes the rows, runs the proof and only then sets the snapshot on the entry, which is the
 * moment holds turns true. Retiring a lease aborts its capture and drops its entry. The size
 * budget, the queue and the health flag are shared by the leases, so one failure stops copying for
 * later ones, while finished copies keep answering.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';

import { tooLargeError } from '../../../../../filesystem/file-errors.ts';
import { inventoryName } from '../content/digest.ts';
import type {
  ArtifactHashes,
  CacheLimits,
  GenerationLease,
  GenerationProtection,
  GenerationSnapshot,
} from '../contract.ts';
import { SNAPSHOT_GENERATION_MAX_BYTES, SNAPSHOTS_MAX_BYTES } from '../limits.ts';
import { assertArtifactBudget } from '../reads/cache-read-budget.ts';
import { readBatch } from '../reads/cache-selected-reader.ts';
import { runCacheReadAsync } from '../reads/program.ts';
import { inspectTreeSteps } from '../reads/tree-walk.ts';
import {
  decodeSnapshotRow,
  decodeSnapshotRowAsync,
  encodeSnapshotRows,
  proveGenerationSnapshot,
  type ProvenSnapshot,
  type SnapshotRow,
} from './snapshot-rows.ts';

/**
 * storedBytes stays 0 until the copy is complete, so an entry that is waiting or was passed over
 * takes nothing from the budget.
 */
interface Entry {
  readonly capture: AbortController;
  snapshot?: GenerationSnapshot;
  storedBytes: number;
}

/**
 * Keeps a proven copy in memory of each leased generation that fits. Copies are made one after another, behind the
 * lease; until one is complete, and after the first failure for all later leases, reads go to the disk.
 */
export class PluginGenerationSnapshots implements GenerationProtection {
  readonly #fallback: (error: unknown) => void;
  readonly #entries = new Map<GenerationLease, Entry>();
  #queue = Promise.resolve();
  #healthy = true;

  constructor(fallback: (error: unknown) => void) {
    this.#fallback = fallback;
  }

  async protect(
    lease: GenerationLease,
    artifacts: ArtifactHashes,
    limits: CacheLimits,
    byteLength: number,
    assertCurrent: () => void,
  ): Promise<void> {
    if (!this.#healthy || this.#entries.has(lease)) return;
    // A negative length, the default in PluginGenerationProtection, means no copy, as does one
    // over the limit for a single generation.
    if (byteLength < 0 || byteLength > SNAPSHOT_GENERATION_MAX_BYTES) return;
    const entry: Entry = { capture: new AbortController(), storedBytes: 0 };
    const { signal } = entry.capture;
    this.#entries.set(lease, entry);
    this.#queue = this.#queue.then(async () => {
      const storedBytes = this.#entries.values().reduce((sum, other) => sum + other.storedBytes, 0);
      // The new generation counts with its full length, the finished ones with what they store.
      // With 30 and 10 stored and 20 to come, 60 is compared with the limit. An entry turned away
      // here stays in the map without a snapshot, so protect doesn't try that lease again.
      if (!this.#healthy || storedBytes + byteLength > SNAPSHOTS_MAX_BYTES) return;
      try {
        const proven = await capture(lease, artifacts, { ...limits, maxReadBytes: byteLength }, signal);
        // Runs after the copy but before it is published, so a throw leaves the lease without a
        // snapshot.
        assertCurrent();
        entry.snapshot = snapshotReader(proven);
        entry.storedBytes = proven.storedBytes;
      } catch (error) {
        // An error after retire is the expected end of an aborted capture and must not stop the
        // copying for other leases.
        if (!signal.aborted) this.#fail(error);
      }
    });
    await this.#queue;
  }

  holds(lease: GenerationLease): boolean {
    return this.snapshot(lease) !== undefined;
  }

  snapshot(lease: GenerationLease): GenerationSnapshot | undefined {
    return this.#entries.get(lease)?.snapshot;
  }

  retire(lease: GenerationLease): void {
    this.#entries.get(lease)?.capture.abort();
    this.#entries.delete(lease);
  }

  async dispose(): Promise<void> {
    this.#healthy = false;
    for (const lease of this.#entries.keys()) this.retire(lease);
    // Waits for a capture that is still unwinding after its abort.
    await this.#queue;
  }

  #fail(error: unknown): void {
    this.#healthy = false;
    try {
      this.#fallback(error);
    } catch {
      // Leases work without protection, whatever became of the report.
    }
  }
}

async function capture(
  lease: GenerationLease,
  artifacts: ArtifactHashes,
  limits: CacheLimits,
  signal: AbortSignal,
): Promise<ProvenSnapshot> {
  const walk = inspectTreeSteps(lease.directory, artifacts, true, limits, { read: true });
  const rows = await runCacheReadAsync(walk, signal);
  const proof = proveGenerationSnapshot(rows, lease.digest, artifacts, await encodeSnapshotRows(rows, signal));
  for (;;) {
    const next = proof.next();
    if (next.done === true) return next.value;
    // The proof yields after each hashed chunk and each row. Giving up the turn there keeps a
    // large generation from blocking the event loop, and the signal ends the wait when the lease
    // is retired.
    await nextTurn(undefined, { signal });
  }
}

function snapshotReader({ rows }: ProvenSnapshot): GenerationSnapshot {
  const find = (relative: string, maxBytes: number): SnapshotRow | null => {
    assertArtifactBudget(maxBytes);
    const row = rows.get(inventoryName(rows, relative) ?? '') ?? null;
    // Compares the file's own length, not the stored one: a 1024 byte file is refused at a limit
    // of 1000 even if it is stored in 20 characters.
    if (row !== null && row.length > maxBytes) throw tooLargeError(maxBytes);
    return row;
  };
  const readArtifact = (relative: string, maxBytes: number): Buffer | null => {
    const row = find(relative, maxBytes);
    // Decoding anew for each read gives the caller a buffer of its own, so changing it leaves the
    // copy as it was.
    return row && decodeSnapshotRow(row);
  };
  return {
    readArtifact,
    readArtifacts: (relatives, maxBytes) => readBatch(relatives, maxBytes, (name) => readArtifact(name, maxBytes)),
    async readArtifactAsync(relative, maxBytes, signal) {
      const row = find(relative, maxBytes);
      return row && decodeSnapshotRowAsync(row, signal);
    },
  };
}
