/** How the host names what it keeps in a plugin's task ledger. */
import type { AgentReviewGroup, ReviewFileImage } from '#contracts/shared/ai-tasks/ledger/reviews.ts';
import type { CommitAttribution } from '#contracts/shared/ai-tasks/ledger/workstreams.ts';

export interface LedgerOwner {
  readonly ownerId: string;
  readonly projectKey: string;
}

export interface AttemptIdentity extends LedgerOwner {
  readonly taskId: string;
  readonly attemptId: string;
  readonly generation: number;
}

export interface WorkstreamIdentity extends LedgerOwner {
  /** Of the workstream. */
  readonly id: string;
}

/** A lost race answers false; nothing is ever written over. Null expects that there is no such record yet. */
export interface ExpectedGroup {
  readonly id: string;
  readonly revision: number | null;
}

/** As far as commits are concerned, what a turn changed. */
export interface TurnChangesDocument {
  readonly changeSet: {
    readonly entries: readonly { readonly path: string; readonly after: ReviewFileImage | null }[];
  };
}

/**
 * Answers for each path the image that the review of a group accepted, or null. The service that reads the turns'
 * changes is behind it.
 */
export type CommitImageSource = (
  group: AgentReviewGroup,
  paths: readonly string[],
) => Promise<readonly (ReviewFileImage | null)[]>;

/** What a commit is about to contain, or contains. */
export interface CommitReview {
  readonly entries: readonly { readonly path: string; readonly afterDigest: string | null; readonly size: number }[];
  /** There were more, so nothing can be told. */
  readonly truncated: boolean;
}

export type CommitAttributionRow = Omit<CommitAttribution, 'sha'>;
