/** How a changed text falls into parts that the person takes or leaves one by one. */
import { type DiffRow, diffLines } from '#contracts/shared/diff/line-diff.ts';
import { reviewError } from './contract.ts';
import { REVIEW_LIMITS } from './limits.ts';

export interface ReviewHunk {
  readonly id: string;
  readonly rows: readonly DiffRow[];
}

const hunkId = (path: string, number: number): string => `${path}:hunk:${number}`;

/** The only hunk of a file that is reviewed as one piece. */
export function wholeFileHunk(path: string): string {
  return `file:${path}`;
}

/** Every line of either text once, with the number of the hunk that it belongs to, or null where both are alike. */
function* numberedRows(before: string, after: string): Generator<readonly [row: DiffRow, hunk: number | null]> {
  let count = 0;
  let isOpen = false;
  for (const row of diffLines(before, after)) {
    const isEqual = row.kind === 'equal';
    if (!isEqual && !isOpen) count += 1;
    isOpen = !isEqual;
    yield [row, isEqual ? null : count - 1];
  }
}

export function reviewHunks(path: string, before: string, after: string): ReviewHunk[] {
  const hunks: DiffRow[][] = [];
  for (const [row, hunk] of numberedRows(before, after)) {
    if (hunk !== null) (hunks[hunk] ??= []).push(row);
  }
  return hunks.map((rows, number) => ({ id: hunkId(path, number), rows }));
}

function hasMixedLineEnds(text: string): boolean {
  return text.includes('\r\n') && /(?:^|[^\r])\n/.test(text);
}

/** The text after the change, with the lines of the rejected hunks as they were before it. */
export function hunkText(path: string, before: string, after: string, rejected: ReadonlySet<string>): string {
  if (hasMixedLineEnds(before) || hasMixedLineEnds(after)) throw reviewError('agent_review_mixed_line_endings');
  const lines: string[] = [];
  for (const [row, hunk] of numberedRows(before, after)) {
    const isRejected = hunk !== null && rejected.has(hunkId(path, hunk));
    if (isRejected ? row.leftLine !== null : row.rightLine !== null) {
      lines.push(isRejected ? row.leftText : row.rightText);
    }
  }
  return lines.join(after.includes('\r\n') ? '\r\n' : '\n');
}

/** Null for bytes that are no strict UTF-8. A byte-order mark stays part of the text. */
export function strictText(bytes: Uint8Array): string | null {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    return null;
  }
}

interface ComparedFile {
  readonly path: string;
  readonly before: Uint8Array;
  readonly after: Uint8Array;
}

/**
 * The ids of a file's hunks. Null when it can only be reviewed as one piece: its parts must give back both sides to
 * the last byte.
 */
export function readReviewHunks({ path, before, after }: ComparedFile): readonly string[] | null {
  const [left, right] = [strictText(before), strictText(after)];
  if (left === null || right === null || hasMixedLineEnds(left) || hasMixedLineEnds(right)) return null;
  const ids = reviewHunks(path, left, right).map(({ id }) => id);
  if (ids.length === 0 || ids.length > REVIEW_LIMITS.hunksPerFile) return null;
  const isExact =
    hunkText(path, left, right, new Set()) === right && hunkText(path, left, right, new Set(ids)) === left;
  return isExact ? ids : null;
}

export function writeReviewText(input: ComparedFile & { readonly rejected: readonly string[] }): Uint8Array {
  const { path, before, after, rejected } = input;
  const [left, right] = [strictText(before), strictText(after)];
  if (left === null || right === null) throw reviewError('agent_review_opaque_hunk');
  return new TextEncoder().encode(hunkText(path, left, right, new Set(rejected)));
}
