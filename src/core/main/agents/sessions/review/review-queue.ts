/** The reviews that wait for the person, and what the person decides on them. */
import type { AgentReviewFile, AgentReviewGroup } from '#contracts/shared/ai-tasks/ledger/reviews.ts';
import type { SessionCheckpoints, HunkSelection } from './checkpoints.ts';
import { ReviewRefusedError } from './checkpoints.ts';
import { reviewError, type ReviewLedger, type TurnIdentity, turnKey } from './contract.ts';
import { elementDecision } from './element-review.ts';
import { readReviewHunks, wholeFileHunk } from './hunks.ts';
import { reviewPublication } from './publication.ts';
import { withSessionReviewLock } from './review-lock.ts';

export type HunkDecision = 'accept' | 'reject';

/**
 * The revision is the one the caller last saw. `#exact` compares it with the ledger, so a decision
 * made on an older view is refused.
 */
export interface ReviewedTurn {
  readonly identity: TurnIdentity;
  readonly id: string;
  readonly revision: number;
}

export interface FileSession {
  readonly reviewId: string;
  readonly taskId: string;
  readonly attemptId: string;
  readonly turnId: string;
}

const STATUS = { accept: 'accepted', reject: 'rejected' } as const;

/** A turn is decided with the last of its hunks. */
function statusOf(files: readonly AgentReviewFile[]): AgentReviewGroup['status'] {
  // One pending hunk keeps the whole turn pending, and one accepted hunk outweighs any number of
  // rejected ones: accepted, rejected, rejected gives accepted. With no hunks at all the answer is
  // rejected.
  const statuses = new Set(files.flatMap(({ hunks }) => hunks.map(({ status }) => status)));
  if (statuses.has('pending')) return 'pending';
  return statuses.has('accepted') ? 'accepted' : 'rejected';
}

/**
 * Derives the status anew and raises the revision by one, so neither can drift from the files. The
 * old group stays as it was, because the swap and the receipt still need it.
 */
function withFiles(group: AgentReviewGroup, files: readonly AgentReviewFile[]): AgentReviewGroup {
  return { ...group, revision: group.revision + 1, files, status: statusOf(files) };
}

export class SessionReviewQueue {
  readonly #ledger: ReviewLedger;
  readonly #checkpoints: Pick<SessionCheckpoints, 'reject' | 'reverseElements'>;

  constructor(ledger: ReviewLedger, checkpoints: Pick<SessionCheckpoints, 'reject' | 'reverseElements'>) {
    this.#ledger = ledger;
    this.#checkpoints = checkpoints;
  }

  list(ownerId: string, projectKey: string): readonly AgentReviewGroup[] {
    return this.#ledger.list(ownerId, projectKey);
  }

  /** The turns that changed a file. */
  fileSessions(ownerId: string, projectKey: string, path: string): readonly FileSession[] {
    // A turn is matched by its files alone, so those already decided or restored are listed too.
    return this.#ledger
      .list(ownerId, projectKey)
      .filter(({ files }) => files.some((file) => file.path === path))
      .map(({ id, taskId, attemptId, turnId }) => ({ reviewId: id, taskId, attemptId, turnId }));
  }

  /** Answers the next revision of the turn. Hunks that are rejected already can't be taken back. */
  decide(turn: ReviewedTurn, selections: readonly HunkSelection[], decision: HunkDecision): Promise<AgentReviewGroup> {
    // The group is read inside the lock. A decision that waited behind another one of the same
    // task therefore meets the revision that one left.
    return withSessionReviewLock(turn.identity, async () => {
      const group = this.#exact(turn);
      const chosen = new Map<string, Set<string>>();
      for (const { path, hunkIds } of selections) {
        // Accepted hunks count as open, so they can still be rejected later. An unknown path
        // leaves this undefined, which fails any id asked for.
        const open = group.files.find((file) => file.path === path)?.hunks.filter((hunk) => hunk.status !== 'rejected');
        const areOpen = hunkIds.every((id) => open?.some((hunk) => hunk.id === id));
        // `every` holds for an empty list, hence the check of the length. A path named twice would
        // overwrite its first set here, while `selections` would still carry both to the
        // checkpoints.
        if (!areOpen || hunkIds.length === 0 || chosen.has(path)) throw reviewError('agent_review_selection_invalid');
        chosen.set(path, new Set(hunkIds));
      }
      if (chosen.size === 0) throw reviewError('agent_review_selection_invalid');
      const files = group.files.map((file) => {
        const ids = chosen.get(file.path);
        const hunks = file.hunks.map((hunk) => (ids?.has(hunk.id) ? { ...hunk, status: STATUS[decision] } : hunk));
        return ids ? { ...file, hunks } : file;
      });
      const next = withFiles(group, files);
      const publish = (): Promise<void> => this.#replace(group, next);
      // Accepting only changes the ledger. Rejecting also changes files, so the checkpoints get
      // the swap as a callback, with a receipt of both digests by which `resolveReviewPublication`
      // can later tell whether it happened.
      if (decision === 'accept') await publish();
      else await this.#checkpoints.reject(group, selections, publish, reviewPublication([group], [next]));
      return next;
    });
  }

  decideElements(
    turn: ReviewedTurn,
    path: string,
    expectedDigest: string,
    decision: unknown,
  ): Promise<AgentReviewGroup> {
    // Read before the lock is taken, so an error thrown here leaves the call at once and not
    // through the promise.
    const input = elementDecision(decision);
    return withSessionReviewLock(turn.identity, async () => {
      const group = this.#exact(turn);
      if (input.reviewId !== group.id) throw reviewError('agent_review_stale');
      // Set by the callback below, since the next revision depends on the bytes that the
      // checkpoints work out.
      let next = group;
      await this.#checkpoints.reverseElements(group, path, input, expectedDigest, async (result, before) => {
        const { review, bytes, isDecided, isRejected } = result;
        const status = !isDecided ? 'pending' : isRejected ? 'rejected' : 'accepted';
        // The hunks are those of the file as it is proposed now.
        const ids = isRejected ? null : readReviewHunks({ path, before, after: bytes });
        // The hunks of the file share one status here. A rejected file, or one without readable
        // hunks, gets a single hunk for the whole.
        const hunks = (ids ?? [wholeFileHunk(path)]).map((id) => ({ id, status }) as const);
        const files = group.files.map((file) => (file.path === path ? { path, hunks, elementReview: review } : file));
        next = withFiles(group, files);
        // Nothing is written yet: the ledger changes only when `commit` is called.
        return { next, commit: () => this.#replace(group, next) };
      });
      return next;
    });
  }

  #exact({ identity, id, revision }: ReviewedTurn): AgentReviewGroup {
    const group = this.#ledger.read(identity, id);
    // A group that isn't found has no revision and fails the first comparison, so `turnKey` is
    // never given undefined.
    const isAsked = group?.revision === revision && turnKey(group) === turnKey(identity);
    if (!isAsked || group.status === 'restored' || group.status === 'unavailable') {
      throw reviewError('agent_review_stale');
    }
    return group;
  }

  /**
   * Turns a swap that didn't succeed into an error, so that accepting can't answer with a revision
   * the ledger didn't take.
   */
  async #replace(group: AgentReviewGroup, next: AgentReviewGroup): Promise<void> {
    if (!(await this.#ledger.compareAndSwap(group, group.revision, next))) throw new ReviewRefusedError();
  }
}
