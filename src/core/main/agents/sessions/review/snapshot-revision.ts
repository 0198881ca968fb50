/** Brings the snapshot that a lease holds up to the beginning of each turn. */
import { lstatSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { isSha256 } from '#contracts/shared/ai-tasks/values.ts';
import { tightenedCapacity } from '../../containment/capacity/ceilings.ts';
import { volumeReserveIssue } from '../../containment/capacity/footprint.ts';
import { storeBlob } from '../../containment/snapshot/blob-store.ts';
import { capturePass } from '../../containment/snapshot/capture-pass.ts';
import { retrySnapshotCapture, snapshotLimitsWithin } from '../../containment/snapshot/capture.ts';
import type { CaptureOptions, WorkspaceSnapshot } from '../../containment/snapshot/contract.ts';
import { isCaptureRace } from '../../containment/snapshot/snapshot-errors.ts';
import { reviewError } from './contract.ts';

/**
 * Gives the size of each blob by its digest. The loop after `current()` is synchronous, so no
 * other work of this process comes between that check and the answer. A single entry that is no
 * plain file, has a second hard link or isn't named by a digest fails the whole capture.
 */
async function heldBlobs(directory: string, current: () => void): Promise<ReadonlyMap<string, number>> {
  const held = new Map<string, number>();
  const found = await readdir(directory);
  current();
  for (const name of found) {
    const status = lstatSync(path.join(directory, name));
    if (!status.isFile() || status.nlink !== 1 || !isSha256(name)) throw reviewError('workspace_snapshot_failed');
    held.set(name, status.size);
  }
  return held;
}

const sum = (sizes: Iterable<number>): number => [...sizes].reduce((total, size) => total + size, 0);

/** Brings a snapshot up to what its workspace is now: only the images that it lacks are added. */
export async function captureSnapshotRevision(
  snapshot: WorkspaceSnapshot,
  capture: CaptureOptions,
  current: () => void,
): Promise<WorkspaceSnapshot> {
  const limits = snapshotLimitsWithin(capture.limits);
  const { layout } = snapshot;
  const held = new Map(await heldBlobs(layout.baseline, current));
  // Staged blobs count towards the total but not as held, so an image that is only staged is still
  // stored in the baseline.
  let bytes = sum([...held.values(), ...(await heldBlobs(layout.staged, current)).values()]);
  // Two files with the same image share one write through this map.
  const stored = new Map<string, Promise<void>>();

  async function store(digest: string, image: Buffer): Promise<void> {
    const size = image.length;
    const partial = held.get(digest);
    // Counted before the first await, so that stores running side by side see each other's bytes.
    // Over a held part only the difference counts: 40 bytes of a 100 byte image add 60.
    bytes += size - (partial ?? 0);
    if (bytes > limits.totalBytes) throw reviewError('workspace_change_limit');
    const issue = await volumeReserveIssue(layout.root, { bytes: size, entries: 1 }, tightenedCapacity());
    current();
    if (issue) throw reviewError(issue.code);
    // A crash left a part of it.
    if (partial !== undefined) await rm(path.join(layout.baseline, digest), { force: true });
    await storeBlob(layout.baseline, digest, image, false, capture.signal);
    current();
    // Noted only after the write, so a failed one is never taken for held.
    held.set(digest, size);
  }

  const pass = () =>
    capturePass(capture, limits, async ({ digest, bytes: image }) => {
      // The length has to match too, since a name alone may belong to a part.
      if (held.get(digest) === image.length) return;
      const storing = stored.get(digest) ?? store(digest, image);
      stored.set(digest, storing);
      await storing;
    });
  try {
    const { manifest } = await retrySnapshotCapture(limits, pass, () => {}, capture.signal);
    current();
    // The snapshot passed in keeps its own manifest.
    return Object.freeze({ ...snapshot, manifest, identities: {} });
  } catch (error) {
    // If the lease is no longer current, that error takes the place of the one from the capture.
    current();
    throw isCaptureRace(error) ? reviewError('workspace_input_stale', error) : error;
  }
}
