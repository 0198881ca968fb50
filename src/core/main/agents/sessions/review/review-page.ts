import type { AgentReviewFile, AgentReviewGroup } from '#contracts/shared/ai-tasks/ledger/reviews.ts';
import { isWholeNumber } from '#contracts/shared/records/members.ts';
import { reviewError } from './contract.ts';
import { REVIEW_LIMITS } from './limits.ts';

export interface ReviewPage {
  readonly id: string;
  readonly revision: number;
  readonly path: string;
  readonly hunks: AgentReviewFile['hunks'];
  readonly changeSetDigest: string;
  /** Null for what is too large or no text. A file that isn't there has an empty one. */
  readonly before: string | null;
  /** What the agent proposes. Its hunks are counted between it and `before`. */
  readonly proposed: string | null;
  /** What the file is after the decisions so far. */
  readonly after: string | null;
  /** A part of the texts. The next one begins at `cursor`, or there is none. */
  readonly partial?: true;
  readonly cursor: number | null;
}

interface ReviewTexts {
  readonly before: string | null;
  readonly proposed: string | null;
  readonly after: string | null;
}

/** Never between the two halves of one character. */
function part(text: string | null, from: number, to: number): string | null {
  const place = (offset: number): number => (/[\uD800-\uDBFF]/.test(text!.charAt(offset - 1)) ? offset - 1 : offset);
  return text === null ? null : text.slice(place(from), place(to));
}

export function reviewPage(
  group: AgentReviewGroup,
  path: string,
  changeSetDigest: string,
  texts: ReviewTexts,
  cursor: unknown = 0,
): ReviewPage {
  const { before, proposed, after } = texts;
  const length = Math.max(...[before, proposed, after].map((text) => text?.length ?? 0));
  if (!isWholeNumber(cursor, 0, length)) throw reviewError('agent_review_cursor_invalid');
  const end = cursor + REVIEW_LIMITS.pageChars;
  const cut = (text: string | null): string | null => part(text, cursor, end);
  return {
    id: group.id,
    revision: group.revision,
    path,
    hunks: group.files.find((file) => file.path === path)?.hunks ?? [],
    changeSetDigest,
    before: cut(before),
    proposed: cut(proposed),
    after: cut(after),
    ...((cursor > 0 || end < length) && { partial: true }),
    cursor: end < length ? end : null,
  };
}
