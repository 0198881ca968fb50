/** The snapshot from which the changes of a turn are told, as the ledger and the turn's document name it. */
import { isSha256Digest } from '#contracts/shared/ai-tasks/values.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { shape, text, type Tested } from '#contracts/shared/records/shapes.ts';
import type { WorkspaceSnapshot } from '../../containment/snapshot/contract.ts';
import { generationLayout, isGenerationId, readGenerationReceipt } from '../../containment/snapshot/generations.ts';
import { reviewError } from './contract.ts';

/** Names a snapshot without its manifest, which may be as long as the project's list of files. */
const isBaselineForm = shape({
  generationId: isGenerationId,
  receipt: shape({ attemptId: text(1, 256), dev: text(1, 32), ino: text(1, 32) }),
  baselineCommit: text(40, 64),
  readScopeDigest: isSha256Digest,
  repositoryStateDigest: isSha256Digest,
});
export type SnapshotBaseline = Tested<typeof isBaselineForm>;

export function isSnapshotBaseline(value: unknown): value is SnapshotBaseline {
  return isRecord(value) && isBaselineForm(value);
}

/** A snapshot as far as its images are concerned. */
export type SnapshotImages = Omit<WorkspaceSnapshot, 'manifest'>;

export function describeSnapshot({ layout, receipt, manifest, baselineCommit }: WorkspaceSnapshot): SnapshotBaseline {
  const { attemptId, dev, ino } = receipt;
  const { readScopeDigest, repositoryStateDigest } = manifest;
  return {
    generationId: layout.id,
    receipt: { attemptId, dev, ino },
    baselineCommit,
    readScopeDigest,
    repositoryStateDigest,
  };
}

/** Fails once the generation is gone, or another one stands in its place. */
export async function hydrateSnapshot(generationsRoot: string, baseline: SnapshotBaseline): Promise<SnapshotImages> {
  const { generationId, receipt: expected, baselineCommit } = baseline;
  const receipt = await readGenerationReceipt(generationsRoot, generationId);
  const isSame =
    receipt?.attemptId === expected.attemptId && receipt.dev === expected.dev && receipt.ino === expected.ino;
  if (!isSame) throw reviewError('workspace_snapshot_failed');
  return { layout: generationLayout(generationsRoot, generationId), receipt, baselineCommit, identities: {} };
}
