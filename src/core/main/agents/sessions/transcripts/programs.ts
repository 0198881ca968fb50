/** The work on a transcript's bytes: one JSON row a line. The content thread runs it where there is much of it. */
import { isAgentSessionEvent } from '#contracts/shared/ai-tasks/session-events.ts';
import type { AgentSessionRecord } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { hasOnlyKeys, isRecord } from '#contracts/shared/records/members.ts';
import {
  projectSessionRead,
  projectSessionRecent,
  type SessionReadPage,
  type TranscriptRow,
} from '../reads/projection.ts';
import { KEPT_AFTER_EVICTION } from './limits.ts';

/** Each segment as the pieces of its bytes. */
export type SegmentBytes = readonly (readonly Uint8Array[])[];

/**
 * The range is taken from the first and last row as given and not searched for, so rows must come
 * in the order of their `seq`.
 */
export interface WrittenSegment {
  readonly bytes: Uint8Array;
  readonly firstSeq: number;
  readonly lastSeq: number;
}

/**
 * `maxBytes` counts only together with `evict`. Without it the result may be larger, and the
 * caller has to check its length.
 */
interface Budget {
  readonly maxBytes: number;
  readonly evict: boolean;
}

const broken = (): Error => new Error('agent_transcript_integrity');

function isRow(value: unknown): value is TranscriptRow {
  return (
    isRecord(value) &&
    hasOnlyKeys(value, ['event', 'toolOutputEvicted']) &&
    (!Object.hasOwn(value, 'toolOutputEvicted') || value['toolOutputEvicted'] === true) &&
    isAgentSessionEvent(value['event'])
  );
}

/**
 * Anything that fails here, be it the UTF-8, the JSON or the shape of a row, comes out as the same
 * integrity error. An empty segment fails too, since an empty line is no JSON.
 */
function rowsOf(pieces: readonly Uint8Array[]): TranscriptRow[] {
  const decoder = new TextDecoder('utf-8', { fatal: true });
  try {
    // Streaming keeps a character whole whose bytes are split over two pieces. The last `decode()`
    // throws if the final character is cut off.
    const text = pieces.map((piece) => decoder.decode(piece, { stream: true })).join('') + decoder.decode();
    // `written` ends each segment with a newline. Left in place, it would yield an empty last line
    // that does not parse.
    return text
      .trimEnd()
      .split('\n')
      .map((line) => {
        const row: unknown = JSON.parse(line);
        if (!isRow(row)) throw broken();
        return row;
      });
  } catch {
    throw broken();
  }
}

/**
 * Gives back the same object when there is nothing to take, which `evicted` relies on to skip the
 * row. A row that lost its output earlier has an empty text and so keeps its marker.
 */
function withoutOutput(row: TranscriptRow): TranscriptRow {
  const { event } = row;
  if (event.type !== 'tool-result' || event.payload.text === '') return row;
  return { event: { ...event, payload: { ...event.payload, text: '', truncated: true } }, toolOutputEvicted: true };
}

/** The rows with as much tool output as fits, of which the oldest goes first. */
function evicted(rows: readonly TranscriptRow[], maxBytes: number): string[] {
  const lines = rows.map((row) => JSON.stringify(row));
  // The one added per line is its newline, so the sum equals the length that `written` will
  // encode.
  let bytes = lines.reduce((sum, line) => sum + utf8Length(line) + 1, 0);
  // With `maxBytes` 12,000 the goal is 9,000. Messages stay whatever the size, so the result can
  // still lie above the goal, or even above `maxBytes`.
  const goal = Math.floor(maxBytes * KEPT_AFTER_EVICTION);
  for (const [index, row] of rows.entries()) {
    if (bytes <= goal) break;
    const shorter = withoutOutput(row);
    if (shorter === row) continue;
    const line = JSON.stringify(shorter);
    bytes += utf8Length(line) - utf8Length(lines[index]!);
    lines[index] = line;
  }
  return lines;
}

function written(rows: readonly TranscriptRow[], { maxBytes, evict }: Budget): WrittenSegment {
  const lines = evict ? evicted(rows, maxBytes) : rows.map((row) => JSON.stringify(row));
  const [first, last] = [rows[0], rows.at(-1)];
  // A segment without rows would have no range.
  if (!first || !last) throw broken();
  return {
    bytes: new TextEncoder().encode(`${lines.join('\n')}\n`),
    firstSeq: first.event.seq,
    lastSeq: last.event.seq,
  };
}

export function writeTranscript({ rows, ...budget }: { readonly rows: readonly TranscriptRow[] } & Budget) {
  return written(rows, budget);
}

export function compactTranscript({
  segments,
  event,
  ...budget
}: { readonly segments: SegmentBytes; readonly event: TranscriptRow } & Budget): WrittenSegment {
  // The new event goes last, so it gives `lastSeq` and is the last whose output would be evicted.
  return written([...segments.flatMap(rowsOf), event], budget);
}

export function readTranscript({ segments }: { readonly segments: SegmentBytes }): TranscriptRow[] {
  return segments.flatMap(rowsOf);
}

export function readSessionPage({
  segments,
  session,
  cursor,
}: {
  readonly segments: SegmentBytes;
  readonly session: AgentSessionRecord;
  readonly cursor?: unknown;
}): SessionReadPage {
  return projectSessionRead(session, segments.flatMap(rowsOf), cursor);
}

export function readSessionRecent({
  segments,
  changeCount,
  ...attempt
}: {
  readonly segments: SegmentBytes;
  readonly taskId: string;
  readonly attemptId: string;
  readonly generation: number;
  readonly changeCount: number;
}): { readonly message: string | null; readonly tool: string | null } {
  const { message, tool } = projectSessionRecent(attempt, segments.flatMap(rowsOf), changeCount);
  return { message, tool };
}
