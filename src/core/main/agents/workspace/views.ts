/*
 * Turns a lease's record into the frozen view that its owner is given. Most members are copied
 * from the record or derived from it; only the review takes work. For a contained lease it comes
 * from the injected function, otherwise from a local renderer that asks the caller for the pinned
 * snapshot. That renderer keeps finished reviews in memory, keyed by change set object.
 */
import type { AgentChangeSet } from '#contracts/shared/ai-tasks/changes/change-set.ts';
import type { LeaseView } from '#contracts/shared/ai-tasks/leases.ts';
import { renderChangeReview } from '../containment/review/change-review.ts';
import type { WorkspaceSnapshot } from '../containment/snapshot/contract.ts';
import type { LeaseRecord } from './contract.ts';

type Review = LeaseView['review'];

export interface LeaseViews {
  view(record: LeaseRecord, snapshot: () => Promise<WorkspaceSnapshot | null>): Promise<LeaseView>;
}

/** What a lease's owner learns of it. `containedReview` serves leases whose work is done in a sandbox. */
export function createLeaseViews(containedReview: (record: LeaseRecord) => Promise<Review>): LeaseViews {
  const reviewOf = createReviews();
  return {
    async view(record, snapshot) {
      const { leaseId, mode, backend, state, revision, outcome, resumeOperation, rejected, recovery, apply } = record;
      return Object.freeze({
        leaseId,
        mode,
        backend,
        state,
        revision,
        code: outcome?.code ?? null,
        detail: outcome?.detail ?? null,
        resumeOperation,
        review: backend === 'contained' ? await containedReview(record) : await reviewOf(record, snapshot),
        rejected: rejected && { code: rejected.code, items: rejected.items, count: rejected.count },
        recovery: recovery?.allowed ?? null,
        applied: apply?.outcome === 'applied',
      });
    },
  };
}

/** Rendering reads every changed file, and the owner asks again and again while the person reads. */
function createReviews(): (record: LeaseRecord, snapshot: () => Promise<WorkspaceSnapshot | null>) => Promise<Review> {
  const rendered = new WeakMap<AgentChangeSet, NonNullable<Review>>();
  return async ({ changeSet }, snapshot) => {
    // Nothing has been collected yet, so the snapshot isn't asked for either.
    if (!changeSet) return null;
    const pinned = await snapshot();
    const { digest: changeSetDigest } = changeSet;
    // Without the snapshot there are no files to render from. `truncated` tells this apart from a
    // change set with no entries. The answer isn't remembered, so a later call that does get a
    // snapshot renders in full.
    if (!pinned) return Object.freeze({ changeSetDigest, entries: [], truncated: true });
    // The key is the object and not its digest: an equal change set held in another object is
    // rendered again.
    const known = rendered.get(changeSet);
    if (known) return known;
    const review = Object.freeze({ changeSetDigest, ...(await renderChangeReview(pinned, changeSet)) });
    rendered.set(changeSet, review);
    return review;
  };
}
