/** What a plugin may read of reviews and workstreams: admitted against its ledger before, and cut to what it may see. */
import { inspectAiTaskGraph } from '#contracts/shared/ai-tasks/graph.ts';
import type { TaskLedgerDocument } from '#contracts/shared/ai-tasks/ledger/records.ts';
import { isAgentReviewGroup } from '#contracts/shared/ai-tasks/ledger/reviews.ts';
import { validateAgentWorkstreams } from '#contracts/shared/ai-tasks/ledger/workstreams.ts';
import { AI_GATEWAY_SESSION_LIMITS } from '#contracts/shared/ai-tasks/limits.ts';
import { isAgentSourceId, isAgentTaskId, isAgentToken } from '#contracts/shared/ai-tasks/values.ts';
import { isRecord, isWholeNumber } from '#contracts/shared/records/members.ts';
import type { LedgerOwner } from '../../ledger/bridge/contract.ts';
import type { SessionRequest } from './contract.ts';

export type OrchestrationRead = 'reviewRead' | 'workstreamReview';

const isProviderId = (value: unknown): boolean => typeof value === 'string' && value !== '' && value.length <= 1024;
/** Of a review, by which turn it is. */
const TURN = ['taskId', 'attemptId', 'generation', 'turnId', 'sessionId'] as const;

/**
 * Compares strictly, and a name missing on both sides counts as the same. Whoever calls this must
 * therefore check the form of the values where that matters.
 */
function hasSame(one: object, other: object, names: readonly string[]): boolean {
  return names.every((name) => Reflect.get(one, name) === Reflect.get(other, name));
}

const isOwn = (record: object, owner: LedgerOwner): boolean => hasSame(record, owner, ['ownerId', 'projectKey']);

/**
 * Throws or returns nothing. The id and revision are checked for both operations; after that a
 * workstream needs an active entry, and a review needs the exact turn as well.
 */
export function admitOrchestrationRead(
  operation: OrchestrationRead,
  request: SessionRequest,
  caller: LedgerOwner,
  { workstreams, records }: Pick<TaskLedgerDocument, 'workstreams' | 'records'>,
): void {
  const { id, revision, taskId, attemptId, turnId, generation, sessionId } = request;
  if (!isAgentToken(id) || !Number.isSafeInteger(revision)) throw new Error('agent_orchestration_read_invalid');
  if (operation === 'workstreamReview') {
    // The revision must be equal, not just recent: a request for revision 3 is stale once the
    // ledger holds 4.
    const stream = workstreams.find((each) => each.id === id && each.revision === revision && isOwn(each, caller));
    if (stream?.state !== 'active') throw new Error('workstream_stale');
    return;
  }
  // `sessionId` may be null, for a turn whose session has no id, but it may not be missing. This
  // check also keeps `hasSame` below from matching two absent values.
  const isTurn =
    isAgentTaskId(taskId) &&
    isAgentToken(attemptId) &&
    isProviderId(turnId) &&
    isWholeNumber(generation, 1) &&
    (sessionId === null || isProviderId(sessionId));
  // Reviews hang on task records, so those of other plugins' tasks are left out before any id is
  // compared.
  const groups = records.filter(({ task }) => task.ownerPlugin === caller.ownerId).flatMap(({ reviews }) => reviews);
  const group = groups.find((each) => each.id === id && each.revision === revision && isOwn(each, caller));
  // A malformed turn, an unknown group and a group of another turn all give the same error.
  if (!isTurn || !group || !hasSame(group, request, TURN)) throw new Error('agent_review_stale');
}

function projectedWorkstream(reply: SessionRequest, request: SessionRequest, caller: LedgerOwner): unknown {
  const stale = (): Error => new Error('workstream_review_stale');
  const { stream, review, branchProposal } = reply;
  // The reply is checked as strictly as a stored workstream, because its `stream` is passed on
  // whole.
  if (!validateAgentWorkstreams([stream]) || !isRecord(stream) || !isRecord(review)) throw stale();
  // Checked against the request once more, since the workstream may have changed or closed after
  // it was admitted.
  const isAsked = hasSame(stream, request, ['id', 'revision']) && isOwn(stream, caller) && stream['state'] === 'active';
  const { leaseRevision, digest, files, added, deleted } = review;
  const areCounts = [leaseRevision, files, added, deleted].every((count) => Number.isSafeInteger(count));
  if (!isAsked || !areCounts || !isAgentSourceId(digest)) throw stale();
  // The proposal may be absent, but if the reply has one, it needs a valid digest. Null counts as
  // present and is refused.
  const proposalDigest = isRecord(branchProposal) ? branchProposal['proposalDigest'] : undefined;
  if (branchProposal !== undefined && !isAgentSourceId(proposalDigest)) throw stale();
  // The review is rebuilt from five named members and the proposal from its digest, so anything
  // else that the reply holds there stays behind.
  return {
    stream,
    review: { leaseRevision, digest, files, added, deleted },
    ...(branchProposal !== undefined && { branchProposal: { proposalDigest } }),
  };
}

export function projectOrchestrationRead(
  operation: OrchestrationRead,
  request: SessionRequest,
  caller: LedgerOwner,
  reply: unknown,
): unknown {
  // The bound on size and form comes first, before either branch looks into the reply.
  if (!isRecord(reply) || !inspectAiTaskGraph(reply, AI_GATEWAY_SESSION_LIMITS.eventBytes).ok) {
    throw new Error('agent_orchestration_reply_invalid');
  }
  if (operation === 'workstreamReview') return projectedWorkstream(reply, request, caller);
  const { group, changeSet } = reply;
  const isAsked =
    isAgentReviewGroup(group) && hasSame(group, request, ['id', 'revision', ...TURN]) && isOwn(group, caller);
  // A null `changeSet` is a valid answer, and a missing one is not.
  if (!isAsked || !(changeSet === null || isRecord(changeSet))) throw new Error('agent_review_stale');
  // Both go out whole; other members of the reply are dropped.
  return { group, changeSet };
}
