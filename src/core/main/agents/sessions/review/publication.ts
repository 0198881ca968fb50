/** Receipts that tie a change of review groups to a change of files, so that a crash between the two can be judged. */
import { hash } from 'node:crypto';
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import type { AgentReviewGroup } from '#contracts/shared/ai-tasks/ledger/reviews.ts';
import {
  APPLY_PUBLICATION_FORMAT,
  type ApplyPublication,
  validateApplyPublication,
} from '../../containment/apply/publication.ts';
import { reviewError, type ReviewLedger } from './contract.ts';

export type PublicationOutcome = 'committed' | 'unchanged' | 'conflict';

/** Of the whole record, as the ledger keeps it. */
function groupDigest(group: AgentReviewGroup): string {
  return `sha256:${hash('sha256', canonicalJson(group), 'hex')}`;
}

/** The receipt for replacing some review groups of one task by their next revisions, in the same order. */
export function reviewPublication(
  previous: readonly AgentReviewGroup[],
  next: readonly AgentReviewGroup[],
): ApplyPublication {
  const invalid = (): Error => reviewError('agent_review_publication_invalid');
  const [first] = previous;
  if (!first || previous.length !== next.length) throw invalid();
  const { ownerId, projectKey, taskId } = first;
  const areOfTask = [...previous, ...next].every(
    (group) => group.ownerId === ownerId && group.projectKey === projectKey && group.taskId === taskId,
  );
  if (!areOfTask || next.some(({ id }, index) => id !== previous[index]!.id)) throw invalid();
  const entries = previous.map((group, index) => ({
    id: group.id,
    before: groupDigest(group),
    after: groupDigest(next[index]!),
  }));
  const receipt = { format: APPLY_PUBLICATION_FORMAT, ownerId, projectKey, taskId, entries } as const;
  if (!validateApplyPublication(receipt)) throw invalid();
  return receipt;
}

/** What became of a change, as the ledger tells it. */
export async function resolveReviewPublication(
  receipt: ApplyPublication,
  ledger: Pick<ReviewLedger, 'list'>,
): Promise<PublicationOutcome> {
  if (!validateApplyPublication(receipt)) return 'conflict';
  const { ownerId, projectKey, taskId, entries } = receipt;
  let groups: readonly AgentReviewGroup[];
  try {
    groups = ledger.list(ownerId, projectKey);
  } catch {
    return 'conflict';
  }
  const digests = entries.map(({ id }) => {
    const found = groups.filter(
      (group) =>
        group.id === id && group.ownerId === ownerId && group.projectKey === projectKey && group.taskId === taskId,
    );
    return found.length === 1 ? groupDigest(found[0]!) : null;
  });
  if (entries.every(({ after }, index) => digests[index] === after)) return 'committed';
  return entries.every(({ before }, index) => digests[index] === before) ? 'unchanged' : 'conflict';
}
