import type { AgentChange } from '#contracts/shared/ai-tasks/changes/change-set.ts';
import type { AgentReviewFile, AgentReviewGroup, ReviewFileImage } from '#contracts/shared/ai-tasks/ledger/reviews.ts';
import { matchesImage } from '../../containment/apply/targets.ts';
import { capturedImage } from '../../containment/snapshot/captured-image.ts';
import { digestOf } from '../../containment/snapshot/regular-file.ts';
import { checkContent, type ContentCurrency } from '../../content/currency.ts';
import { SMALL_CONTENT_BYTES } from '../../content/limits.ts';
import { runTaskContentProgram } from '../../content/programs/run.ts';
import type { SnapshotImages } from './baseline.ts';
import { reviewError } from './contract.ts';
import { wholeFileHunk } from './hunks.ts';

export interface EffectiveImage {
  /** Null for a file that is not there. */
  readonly image: ReviewFileImage | null;
  /** Of an image that stands in no snapshot yet. */
  readonly bytes?: Uint8Array;
}

export function sameImage(left: ReviewFileImage | null, right: ReviewFileImage | null): boolean {
  if (left === null || right === null) return left === right;
  return left.size === right.size && matchesImage(left, right);
}

/** What the agent proposes: the person may have decided on parts of it in the file's own editor. */
export function proposedImage(
  file: Pick<AgentReviewFile, 'elementReview'> | undefined,
  { after }: Pick<AgentChange, 'after'>,
): ReviewFileImage | null {
  return file?.elementReview?.reviewedImage ?? after;
}

/** The text of a changed file without its rejected hunks. */
export async function textWithout(
  rejected: Iterable<string>,
  { path, before, after }: { readonly path: string; readonly before: Uint8Array; readonly after: Uint8Array },
  executable: boolean,
  current: ContentCurrency,
): Promise<{ readonly image: ReviewFileImage; readonly bytes: Uint8Array }> {
  const program = { kind: 'review-text', path, before, after, rejected: [...rejected] } as const;
  const isSmall = before.length + after.length <= SMALL_CONTENT_BYTES;
  const bytes = await runTaskContentProgram(program, current, isSmall);
  return { image: { digest: await digestOf(bytes), size: bytes.length, executable }, bytes };
}

/** What a file of a reviewed turn is to be after the person's decisions so far. */
export async function effectiveReviewAfter(
  group: Pick<AgentReviewGroup, 'status' | 'files'>,
  entry: AgentChange,
  snapshot: SnapshotImages,
  current: ContentCurrency,
): Promise<EffectiveImage> {
  const { path, before } = entry;
  const file = group.files.find((each) => each.path === path);
  const proposed = proposedImage(file, entry);
  const rejected = new Set(file?.hunks.filter(({ status }) => status === 'rejected').map(({ id }) => id));
  if (group.status === 'restored' || rejected.has(wholeFileHunk(path))) return { image: before };
  if (rejected.size === 0) return { image: proposed };
  if (!before || !proposed) throw reviewError('agent_review_integrity');
  const old = await capturedImage(snapshot, before.digest);
  checkContent(current);
  const changed = await capturedImage(snapshot, proposed.digest);
  checkContent(current);
  return await textWithout(rejected, { path, before: old, after: changed }, proposed.executable, current);
}
