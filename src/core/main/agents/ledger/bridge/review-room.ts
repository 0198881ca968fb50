/** Reviewed turns never fill a ledger for good: the oldest make room for new ones. */
import type { TaskLedgerDocument } from '#contracts/shared/ai-tasks/ledger/records.ts';
import type { AgentReviewGroup } from '#contracts/shared/ai-tasks/ledger/reviews.ts';
import { LEDGER_REVIEW_LIMITS as LIMITS } from '../limits.ts';
import { contentFor } from './content-rows.ts';

/** What a file or a hunk takes in the ledger beside its name. */
const MEMBER_CHARS = 32;

export function reviewChars({ files }: Pick<AgentReviewGroup, 'files'>): number {
  let chars = 0;
  for (const { path, hunks } of files) {
    chars += path.length + MEMBER_CHARS;
    for (const { id } of hunks) chars += id.length + MEMBER_CHARS;
  }
  return chars;
}

/** Such a turn can't be taken back, or was. The others are taken back from the last one on, so the first may go. */
function isOver({ status }: AgentReviewGroup): boolean {
  return status === 'unavailable' || status === 'restored';
}

/** What is `fresh` stays. */
export function withRoomForReviews(document: TaskLedgerDocument, fresh: ReadonlySet<string>): TaskLedgerDocument {
  const { records } = document;
  const turns = new Map(records.map(({ task, reviews }) => [task.id, reviews.length]));
  const all = records.flatMap(({ reviews }) => reviews);
  let chars = all.reduce((sum, group) => sum + reviewChars(group), 0);
  const isFull = (taskId: string): boolean => chars > LIMITS.chars || turns.get(taskId)! > LIMITS.turnsPerTask;
  if (!records.some(({ task }) => isFull(task.id))) return document;

  const oldest = all
    .filter(({ id }) => !fresh.has(id))
    .toSorted(
      (left, right) =>
        Number(isOver(right)) - Number(isOver(left)) || Date.parse(left.observedAt) - Date.parse(right.observedAt),
    );
  const gone = new Set<AgentReviewGroup>();
  for (const group of oldest) {
    if (!isFull(group.taskId)) continue;
    gone.add(group);
    chars -= reviewChars(group);
    turns.set(group.taskId, turns.get(group.taskId)! - 1);
  }
  const withoutGone = (entry: TaskLedgerDocument['records'][number]) => {
    const reviews = entry.reviews.filter((group) => !gone.has(group));
    const isSame = reviews.length === entry.reviews.length;
    return isSame ? entry : { ...entry, reviews, content: contentFor(entry, entry.session, reviews) };
  };
  return { ...document, records: records.map(withoutGone) };
}
