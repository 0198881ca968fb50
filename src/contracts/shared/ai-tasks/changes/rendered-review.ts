/** Changes as a person reads them before they reach the project. */
import type { AgentChange } from './change-set.ts';

export interface RenderedReviewEntry {
  readonly kind: AgentChange['kind'];
  readonly path: string;
  readonly from: string | null;
  readonly content: AgentChange['content'];
  /** After the change. */
  readonly size: number | null;
  readonly beforeDigest: string | null;
  readonly afterDigest: string | null;
  readonly modeChanged: boolean;
  readonly visibleReview: boolean;
  readonly added: number;
  readonly removed: number;
  readonly changed: number;
  readonly diff: string | null;
  readonly diffTruncated: boolean;
}

export interface RenderedReview {
  readonly entries: readonly RenderedReviewEntry[];
  /** Entries are left out, or a difference is cut. */
  readonly truncated: boolean;
}
