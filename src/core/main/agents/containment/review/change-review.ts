/** Shows a person what an agent changed, and asks about what needs a look before it reaches the project. */
import type { AgentChange, AgentChangeSet, AgentFileImage } from '#contracts/shared/ai-tasks/changes/change-set.ts';
import type { RenderedReview, RenderedReviewEntry } from '#contracts/shared/ai-tasks/changes/rendered-review.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { AGENT_WORKSPACE_LEASE_LIMITS as LIMITS } from '../../workspace/limits.ts';
import type { WorkspaceSnapshot } from '../snapshot/contract.ts';
import { VISIBLE_REVIEW_ITEMS } from './limits.ts';
import { renderLineDiff, type RenderedLineDiff } from './line-diff-text.ts';
import { type ImageSide, readImageText } from './snapshot-images.ts';

export type ReviewClass = 'opaque' | 'create' | 'delete' | 'rename' | 'executable-mode';

/** An entry of a contained attempt's review. */
export type ContainedReviewEntry = Pick<
  RenderedReviewEntry,
  'kind' | 'path' | 'from' | 'content' | 'size' | 'beforeDigest' | 'afterDigest' | 'modeChanged' | 'visibleReview'
>;

export interface VisibleReviewItem {
  readonly path: string;
  readonly from: string | null;
  readonly classes: readonly ReviewClass[];
  readonly size: number | null;
  readonly beforeDigest: string | null;
  readonly afterDigest: string | null;
}

export interface ReviewFacts {
  readonly pluginId: string;
  readonly leaseId: string;
  readonly changeSetDigest: string;
  readonly revision: number;
  readonly automation: boolean;
  /** The first ones. */
  readonly items: readonly VisibleReviewItem[];
  readonly total: number;
}

/** Answers true once the person has confirmed. */
export type VisibleReviewPrompt = (facts: ReviewFacts) => unknown;

/** The lease whose changes are reviewed. */
export interface ReviewedLease {
  readonly leaseId: string;
  readonly owner: { readonly pluginId: string };
  readonly revision: number;
  readonly automation: boolean;
}

export interface ReviewRefusal {
  readonly code: 'workspace_review_required' | 'workspace_review_declined';
  readonly detail: string;
}

/**
 * `after` is optional so that entries of a contained review, which carry digests in place of
 * images, can be classified too.
 */
type ClassifiedEntry = Pick<AgentChange, 'kind' | 'content' | 'modeChanged'> & {
  readonly after?: AgentFileImage | null;
};

/** Why an entry needs a person's look. Changed text alone has no reason. */
export function changeReviewClasses({ kind, content, modeChanged, after }: ClassifiedEntry): readonly ReviewClass[] {
  const classes: ReviewClass[] = [];
  if (content === 'opaque') classes.push('opaque');
  // Each other kind is a reason under its own name.
  if (kind !== 'replace') classes.push(kind);
  // A created file has no earlier mode to differ from, so its own executable flag is asked. A new
  // executable with opaque content gets `opaque`, `create` and `executable-mode`, in this order.
  if (modeChanged || (kind === 'create' && after?.executable === true)) classes.push('executable-mode');
  return Object.freeze(classes);
}

export function changeNeedsVisibleReview(entry: ClassifiedEntry): boolean {
  return changeReviewClasses(entry).length > 0;
}

/** What a review says of a change, but for its lines. */
export function containedReviewEntry(entry: AgentChange): ContainedReviewEntry {
  return {
    kind: entry.kind,
    path: entry.path,
    from: entry.from ?? null,
    content: entry.content,
    size: entry.after?.size ?? null,
    beforeDigest: entry.before?.digest ?? null,
    afterDigest: entry.after?.digest ?? null,
    modeChanged: entry.modeChanged,
    visibleReview: changeNeedsVisibleReview(entry),
  };
}

export async function renderChangeReview(
  snapshot: Pick<WorkspaceSnapshot, 'layout'>,
  changeSet: Pick<AgentChangeSet, 'entries'>,
): Promise<RenderedReview> {
  // All entries share this budget, counted in UTF-8 bytes. Early entries may use it up, so their
  // order decides whose lines are shown.
  let budget = LIMITS.reviewDiffBytes;
  // True when entries are left out, and set later as well when the lines of a single entry were
  // cut.
  let truncated = changeSet.entries.length > LIMITS.reviewEntries;
  const entries: RenderedReviewEntry[] = [];
  for (const entry of changeSet.entries.slice(0, LIMITS.reviewEntries)) {
    // An entry gets its own limit or what is left of the budget, whichever is less: with 500 bytes
    // left and a limit of 2000 it may take 500.
    const rendered = await renderDiffOf(snapshot, entry, Math.min(LIMITS.entryDiffBytes, budget));
    // Without a rendering the entry still appears, with its facts and no lines. It takes nothing
    // from the budget and doesn't mark the review as truncated.
    if (rendered) {
      budget -= utf8Length(rendered.diff);
      truncated ||= rendered.truncated;
    }
    entries.push(
      Object.freeze({
        ...containedReviewEntry(entry),
        ...(rendered?.stats ?? NO_LINES),
        diff: rendered?.diff ?? null,
        diffTruncated: rendered?.truncated ?? false,
      }),
    );
  }
  return Object.freeze({ entries: Object.freeze(entries), truncated });
}

/**
 * Stands for lines that were not compared. Zeros next to a null diff don't mean that the file
 * stayed the same.
 */
const NO_LINES = { added: 0, removed: 0, changed: 0 };

async function renderDiffOf(
  snapshot: Pick<WorkspaceSnapshot, 'layout'>,
  { kind, content, before, after }: AgentChange,
  maxBytes: number,
): Promise<RenderedLineDiff | null> {
  // A deletion may have the content `none`, as nothing is left afterwards, yet its earlier text
  // can still be shown.
  if (content !== 'text' && !(content === 'none' && kind === 'delete')) return null;
  // An absent image reads as empty text, so a created file shows only added lines and a deleted
  // one only removed lines. Null means that there is no text to compare, because the file is too
  // large or can't be read.
  const textOf = async (side: ImageSide, image: AgentFileImage | null): Promise<string | null> => {
    if (!image) return '';
    if (image.size > LIMITS.fileBytes) return null;
    return await readImageText(snapshot, side, image).catch(() => null);
  };
  const left = await textOf('baseline', before);
  const right = await textOf('staged', after);
  // One unreadable side drops the whole comparison. Taking it for empty would show the file as
  // wholly added or removed.
  return left === null || right === null ? null : renderLineDiff(left, right, maxBytes);
}

/** The review of a contained attempt, which carries no differences. */
export function containedReviewOf(review: {
  readonly changeSetDigest: string;
  readonly entries: readonly ContainedReviewEntry[];
}): RenderedReview & { readonly changeSetDigest: string } {
  // Cut to the same number of entries as a review with differences; the shorter list is what sets
  // `truncated` below.
  const entries = review.entries.slice(0, LIMITS.reviewEntries).map((entry) => {
    const { kind, path, from, content, size, beforeDigest, afterDigest, modeChanged, visibleReview } = entry;
    // Named one by one, so that further members an entry may carry don't reach the review.
    const facts = { kind, path, from, content, size, beforeDigest, afterDigest, modeChanged, visibleReview };
    return Object.freeze({ ...facts, ...NO_LINES, diff: null, diffTruncated: false });
  });
  return Object.freeze({
    changeSetDigest: review.changeSetDigest,
    entries: Object.freeze(entries),
    truncated: entries.length < review.entries.length,
  });
}

/** What the person is asked about, of a change set's entries or of a rendered review's. */
export function visibleReviewItems(
  entries: readonly (AgentChange | ContainedReviewEntry)[],
): readonly VisibleReviewItem[] {
  return entries.flatMap((entry) => {
    // Worked out anew from the entry's facts; the `visibleReview` flag of a contained entry isn't
    // consulted.
    const classes = changeReviewClasses(entry);
    if (classes.length === 0) return [];
    // Tells the two forms apart: a change has the member `before`, even if it is null, while a
    // contained entry has only `beforeDigest` and is taken as it stands.
    const images =
      'before' in entry
        ? {
            size: entry.after?.size ?? null,
            beforeDigest: entry.before?.digest ?? null,
            afterDigest: entry.after?.digest ?? null,
          }
        : { size: entry.size, beforeDigest: entry.beforeDigest, afterDigest: entry.afterDigest };
    return [Object.freeze({ path: entry.path, from: entry.from ?? null, classes, ...images })];
  });
}

/** Null when the apply may go on. */
export async function askVisibleReview(
  record: ReviewedLease,
  entries: readonly (AgentChange | ContainedReviewEntry)[],
  changeSetDigest: string,
  prompt: VisibleReviewPrompt | null,
): Promise<ReviewRefusal | null> {
  const items = visibleReviewItems(entries);
  // Comes before the test for a prompt, so changes of plain text alone pass even where nobody can
  // be asked.
  if (items.length === 0) return null;
  // Without a way to ask, the apply is refused under a code of its own, which keeps it apart from
  // a person's no.
  if (!prompt) {
    return { code: 'workspace_review_required', detail: `${items.length} change(s) need a fresh review in Vorn` };
  }
  // The prompt gets a frozen copy. Its items are cut to the first few while `total` counts them
  // all, so it can say how many aren't listed.
  const facts: ReviewFacts = Object.freeze({
    pluginId: record.owner.pluginId,
    leaseId: record.leaseId,
    changeSetDigest,
    revision: record.revision,
    automation: record.automation,
    items: Object.freeze(items.slice(0, VISIBLE_REVIEW_ITEMS)),
    total: items.length,
  });
  let answer: unknown;
  try {
    // The prompt may answer directly or by a promise. If it throws or rejects, that counts as a
    // no.
    answer = await prompt(facts);
  } catch {
    answer = false;
  }
  // Only the value true confirms. Any other answer, such as 1, 'yes' or undefined from a closed
  // dialog, declines.
  return answer === true ? null : { code: 'workspace_review_declined', detail: 'the review was not confirmed' };
}
