/** Which commits contain what agents changed and the person accepted. */
import type { AgentReviewFile, AgentReviewGroup, ReviewFileImage } from '#contracts/shared/ai-tasks/ledger/reviews.ts';
import type { CommitAttributionRow, CommitImageSource, CommitReview, TurnChangesDocument } from './contract.ts';

/** Nothing of these may count as the agent's work in a commit. */
const REFUSED: readonly AgentReviewGroup['status'][] = ['rejected', 'unavailable'];

function reviewedFile(group: AgentReviewGroup, path: string): AgentReviewFile | null {
  if (REFUSED.includes(group.status) || group.status === 'restored') return null;
  return group.files.find((file) => file.path === path) ?? null;
}

/** A partly rejected file has an image that the turn's changes don't know. */
function isWholeFile({ elementReview, hunks }: AgentReviewFile): boolean {
  return elementReview === undefined && hunks.every(({ status }) => status !== 'rejected');
}

/** Whether only the turn's changes can tell the accepted image. */
export function acceptedCommitNeedsDocument(group: AgentReviewGroup, path: string): boolean {
  const file = reviewedFile(group, path);
  return file !== null && group.changes !== null && isWholeFile(file);
}

/** The image of a file that a commit of a group's accepted changes contains; null when that can't be told. */
export function acceptedCommitImage(
  group: AgentReviewGroup,
  path: string,
  document?: () => TurnChangesDocument | null,
): ReviewFileImage | null {
  const review = reviewedFile(group, path)?.elementReview;
  if (review) {
    const decided = new Set(review.decisions.map(({ id }) => id));
    const isDecided = review.elements.every(({ id }) => decided.has(id)) && decided.size === review.elements.length;
    const isAccepted = review.decisions.some(({ decision }) => decision === 'accept');
    return isDecided && isAccepted ? review.reviewedImage : null;
  }
  if (!document || !acceptedCommitNeedsDocument(group, path)) return null;
  try {
    return document()?.changeSet.entries.find((entry) => entry.path === path)?.after ?? null;
  } catch {
    return null;
  }
}

/** Images from a feature that loads when they are first asked for, and gives them to `use` while it does. */
export function lateCommitImages(load: () => Promise<unknown>) {
  let source: CommitImageSource | undefined;
  const images: CommitImageSource = async (group, paths) => {
    if (!source) await load();
    return (await source?.(group, paths)) ?? paths.map(() => null);
  };
  return { images, use: (given: CommitImageSource): void => void (source = given) };
}

const bare = (digest: string): string => digest.replace(/^sha256:/, '');

/** Whether a commit has this very image. */
function isCommitted({ digest, size }: ReviewFileImage, entry: CommitReview['entries'][number] | undefined): boolean {
  return !!entry?.afterDigest && bare(digest) === bare(entry.afterDigest) && size === entry.size;
}

/**
 * Asks for the images of all groups, and files each under its path. With `only`, those that this commit has: the turns
 * of a whole project have changed the same files again and again.
 */
export async function acceptedImages(
  groups: readonly AgentReviewGroup[],
  images: CommitImageSource,
  only?: Pick<CommitReview, 'entries'>,
) {
  const committed = only && new Map(only.entries.map((entry) => [entry.path, entry]));
  const byPath = new Map<string, { readonly group: AgentReviewGroup; readonly image: ReviewFileImage }[]>();
  for (const group of groups) {
    const paths = group.files.map(({ path }) => path);
    const found = await images(group, paths);
    for (const [index, path] of paths.entries()) {
      const image = found[index];
      if (image && (!committed || isCommitted(image, committed.get(path))))
        byPath.set(path, [...(byPath.get(path) ?? []), { group, image }]);
    }
  }
  return byPath;
}

/** One row for each group whose images the commit has. A path that two groups claim is attributed to neither. */
export function attributionRows(
  groups: readonly AgentReviewGroup[],
  accepted: Awaited<ReturnType<typeof acceptedImages>>,
  { entries }: CommitReview,
  recordedAt: string,
): CommitAttributionRow[] {
  const committed = new Map(entries.map((entry) => [entry.path, entry]));
  return groups.flatMap((group) => {
    if (REFUSED.includes(group.status)) return [];
    const paths = group.files.flatMap(({ path }) => {
      const [claim, other] = accepted.get(path) ?? [];
      if (!claim || other || claim.group !== group || !isCommitted(claim.image, committed.get(path))) return [];
      const { digest, size, executable } = claim.image;
      return { path, digest: `sha256:${bare(digest)}`, size, executable };
    });
    const { id: changesetId, taskId, turnId } = group;
    return paths.length === 0 ? [] : { changesetId, taskId, turnId, recordedAt, paths };
  });
}
