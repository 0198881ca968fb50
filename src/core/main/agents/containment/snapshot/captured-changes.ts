import { type AgentChangeSet, MAX_AGENT_CHANGES } from '#contracts/shared/ai-tasks/changes/change-set.ts';
import { BlobBatch } from './blob-store.ts';
import { capturePass } from './capture-pass.ts';
import { retrySnapshotCapture, snapshotLimitsWithin } from './capture.ts';
import { type ChangedFile, changedFile, changeSetOf, composeChanges } from './changes.ts';
import type { CaptureOptions, WorkspaceSnapshot } from './contract.ts';
import { refuseSnapshot } from './snapshot-errors.ts';

/**
 * What changed in a workspace since a snapshot was taken of it, whoever did it and whatever a policy says. For the
 * review of a turn; what an agent made in a copy of its own goes through `scanChangeSet`. The new bytes are kept in
 * the snapshot's generation. It is not whole when a file was changed that no change can name.
 */
export async function capturedChanges(
  snapshot: WorkspaceSnapshot,
  capture: CaptureOptions,
  attemptId: string,
): Promise<{ readonly changeSet: AgentChangeSet; readonly isWhole: boolean }> {
  const limits = snapshotLimitsWithin(capture.limits);
  const before = new Map(snapshot.manifest.entries.map((entry) => [entry.path, entry]));
  const blobs = new BlobBatch(snapshot.layout.staged, capture.signal);
  let changed: ChangedFile[] = [];
  const { manifest } = await retrySnapshotCapture(
    limits,
    () =>
      capturePass(capture, limits, async (file) => {
        const old = before.get(file.path);
        if (old?.digest === file.digest && old.executable === file.executable && old.link === file.link) return;
        changed.push(changedFile(file, file.bytes));
        await blobs.store(file.digest, file.bytes);
      }),
    () => (changed = []),
    capture.signal,
  );
  const present = new Set(manifest.entries.map(({ path }) => path));
  const removed = [...before.keys()].filter((name) => !present.has(name));
  if (changed.length + removed.length > MAX_AGENT_CHANGES) {
    refuseSnapshot('limit-exceeded', `the workspace has more than ${MAX_AGENT_CHANGES} changes`);
  }
  const changeSet = changeSetOf(snapshot, attemptId, composeChanges(before, changed, removed));
  return { changeSet, isWhole: (snapshot.manifest.unnamed ?? '') === (manifest.unnamed ?? '') };
}
