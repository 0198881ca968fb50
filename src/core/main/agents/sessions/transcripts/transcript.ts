/** Every event of a session, kept in segments of the task's content, which the session's record lists in order. */
import { AI_TASK_CONTENT_LIMITS } from '#contracts/shared/ai-tasks/content.ts';
import { inspectAiTaskGraph } from '#contracts/shared/ai-tasks/graph.ts';
import type { AgentSessionRecord, AgentTranscriptSegment } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import type { AgentSessionEvent } from '#contracts/shared/ai-tasks/session-events.ts';
import { isWholeNumber } from '#contracts/shared/records/members.ts';
import { checkContent, type ContentCurrency } from '../../content/currency.ts';
import { SMALL_CONTENT_BYTES } from '../../content/limits.ts';
import { runTaskContentProgram } from '../../content/programs/run.ts';
import type { ContentRelease } from '../../content/quotas.ts';
import type { TaskContentSnapshot } from '../../content/reader.ts';
import type { AgentTaskContentStore } from '../../content/store.ts';
import type { SessionReadPage, SessionRecent, TranscriptRow } from '../reads/projection.ts';
import { SESSION_TRANSCRIPT_LIMITS } from './limits.ts';
import { readTranscript, type SegmentBytes } from './programs.ts';

type Segments = readonly AgentTranscriptSegment[];
type Store = Pick<AgentTaskContentStore, 'readMany' | 'readManyAsync' | 'stageTransferred' | 'release'>;

/**
 * What `prepared` hands on: bytes whose lengths match the record, and their sum, by which callers
 * judge whether the work is small.
 */
interface ProvenSegments {
  readonly segments: SegmentBytes;
  readonly bytes: number;
  /** Gives back the memory that the bytes take. */
  readonly credit?: ContentRelease;
}

const FACTS = { mediaType: 'application/x-ndjson', displayName: null } as const;
/** Beside one segment there is little room left for the rest of the work. */
const SMALL_RECENT_BYTES = 61_440;

const broken = (): Error => new Error('agent_transcript_integrity');

/** The segments that are merged begin here: those that are not much larger than all that is newer. */
function mergePoint(segments: Segments): number {
  // Walks back from the newest segment. With sizes 900, 100, 100, 100, `newer` grows to 300, then
  // 900 is more than 600 and the walk stops at 1: the large segment stays and the three small ones
  // are merged. Four of equal size would all be merged. So a large old segment is not rewritten
  // for every few new events.
  let newer = 0;
  let point = segments.length;
  while (point > 0) {
    const { bytes } = segments[point - 1]!;
    // While `newer` is 0 nothing stops the walk, so the newest segment is taken whatever its size.
    // At least one is therefore merged, and the list does not grow when it is at its limit.
    if (newer > 0 && bytes > 2 * newer) break;
    newer += bytes;
    point -= 1;
  }
  return point;
}

/**
 * Keeps no list of its own: callers pass in the segments that the session's record names, and
 * `append` hands the new list to `publish`. Reads first go through `prepared`, which fetches the
 * bytes and checks their lengths, and then to a content program that parses them. The synchronous
 * `read` does both steps itself.
 */
export class SessionTranscript {
  readonly #store: Store;
  readonly #limits: { readonly bytes: number; readonly segments: number };

  /** The limits can only be lowered. */
  constructor(store: Store, limits: Partial<Record<keyof typeof SESSION_TRANSCRIPT_LIMITS, number>> = {}) {
    this.#store = store;
    this.#limits = { ...SESSION_TRANSCRIPT_LIMITS, ...limits };
    const { bytes, segments } = this.#limits;
    // Checked after the merge with the defaults, so a limit that is passed as undefined, zero or a
    // fraction is refused as well as one that is too high.
    const areSound =
      isWholeNumber(bytes, 1, SESSION_TRANSCRIPT_LIMITS.bytes) &&
      isWholeNumber(segments, 1, SESSION_TRANSCRIPT_LIMITS.segments);
    if (!areSound) throw new Error('agent_transcript_budget_invalid');
  }

  /** Holds the host while it reads; prefer `readAsync`. */
  read(namespace: string, segments: Segments): TranscriptRow[] {
    const blobs = this.#store.readMany(namespace, segments);
    if (blobs.some(({ length }, index) => length !== segments[index]!.bytes)) throw broken();
    return readTranscript({ segments: blobs.map((blob) => [blob]) });
  }

  async readAsync(namespace: string, segments: Segments, current: ContentCurrency): Promise<TranscriptRow[]> {
    const proven = await this.prepared(namespace, segments, current);
    const program = { kind: 'transcript-read', segments: proven.segments } as const;
    return await runTaskContentProgram(program, current, proven.bytes <= SMALL_CONTENT_BYTES, proven.credit);
  }

  /** The bytes of the segments, each as its record says. */
  async prepared(
    namespace: string,
    listed: Segments,
    current: ContentCurrency,
    snapshot?: TaskContentSnapshot,
  ): Promise<ProvenSegments> {
    if (!Array.isArray(listed) || listed.length > AI_TASK_CONTENT_LIMITS.referencesPerTask) throw broken();
    // Copied before the first await, so the lengths are later compared with the values that were
    // asked for, even if the caller's objects change meanwhile.
    const asked = listed.map(({ blobId, digest, bytes }) => ({ blobId, digest, bytes }));
    const references = asked.map(({ blobId, digest }) => ({ blobId, digest }));
    const owned = await snapshot?.readManyOwned(namespace, references);
    // A snapshot's bytes come with a release, those of the store without one. An empty list needs
    // no read from the store.
    const data =
      owned?.data ?? (asked.length === 0 ? [] : await this.#store.readManyAsync(namespace, references, current));
    if (data.some(({ length }, index) => length !== asked[index]!.bytes)) {
      // The caller gets no credit when this throws, so the memory has to be given back here.
      owned?.release();
      throw broken();
    }
    return {
      segments: data.map((blob) => [blob]),
      bytes: data.reduce((sum, { length }) => sum + length, 0),
      ...(owned && { credit: owned.release }),
    };
  }

  async projectRead(
    namespace: string,
    session: AgentSessionRecord,
    cursor: unknown,
    current: ContentCurrency,
    snapshot?: TaskContentSnapshot,
  ): Promise<SessionReadPage> {
    const { segments, bytes, credit } = await this.prepared(namespace, session.transcript, current, snapshot);
    // The session record travels with the bytes, so both together must stay within the small size.
    // With no room left the record isn't even inspected.
    const room = SMALL_CONTENT_BYTES - bytes;
    const isSmall = room > 0 && inspectAiTaskGraph(session, room).ok;
    return await runTaskContentProgram({ kind: 'session-read', segments, session, cursor }, current, isSmall, credit);
  }

  /** Reads no further back than it has to. */
  async recent(
    namespace: string,
    session: AgentSessionRecord,
    changeCount: number,
    current: ContentCurrency,
    snapshot?: TaskContentSnapshot,
  ): Promise<SessionRecent> {
    const { taskId, attemptId, generation } = session;
    let message: string | null = null;
    let tool: string | null = null;
    // From the newest segment back, one at a time. `??=` keeps what a newer segment gave: if the
    // last one holds a message but no tool, the one before it can only add the tool. Whatever is
    // found nowhere stays null.
    for (const segment of session.transcript.toReversed()) {
      const { segments, bytes, credit } = await this.prepared(namespace, [segment], current, snapshot);
      const program = { kind: 'session-recent', segments, taskId, attemptId, generation, changeCount } as const;
      const found = await runTaskContentProgram(program, current, bytes <= SMALL_RECENT_BYTES, credit);
      message ??= found.message;
      tool ??= found.tool;
      if (message !== null && tool !== null) break;
    }
    return { message, tool, changeCount };
  }

  /**
   * `publish` stores the new list in place of exactly `previous`, or fails. Only then do the segments go that it no
   * longer names.
   */
  async append(
    namespace: string,
    previous: Segments,
    event: AgentSessionEvent,
    publish: (segments: Segments) => Promise<void>,
    current: ContentCurrency,
  ): Promise<void> {
    checkContent(current);
    const { bytes: maxBytes, segments: maxSegments } = this.#limits;
    const row: TranscriptRow = { event };
    // The event is first written as a segment of its own, without eviction. Its length is needed
    // for the total, and it is already the result if nothing has to be merged.
    const isSmall = inspectAiTaskGraph(event, SMALL_CONTENT_BYTES).ok;
    let segment = await runTaskContentProgram(
      { kind: 'transcript-write', rows: [row], maxBytes, evict: false },
      current,
      isSmall,
    );
    // With a limit of 12,000, segments of 11,000 and a new one of 1,200 give 12,200, so eviction
    // is due.
    const total = previous.reduce((sum, { bytes }) => sum + bytes, segment.bytes.length);
    const evict = total > maxBytes;
    // Three cases: a full transcript is rewritten whole, since the oldest output may stand in any
    // segment; with a place free in the list nothing is merged; otherwise the tail from
    // `mergePoint` on becomes one segment.
    const keptCount = evict ? 0 : previous.length < maxSegments ? previous.length : mergePoint(previous);
    const kept = previous.slice(0, keptCount);
    const merged = previous.slice(keptCount);
    if (merged.length > 0) {
      const { segments, bytes, credit } = await this.prepared(namespace, merged, current);
      // Replaces the segment written above. The event goes in again as a row, behind the merged
      // ones, so it is not stored twice.
      segment = await runTaskContentProgram(
        { kind: 'transcript-compact', segments, event: row, maxBytes, evict },
        current,
        bytes + segment.bytes.length <= SMALL_CONTENT_BYTES,
        credit,
      );
    }
    // Still possible after eviction, as messages are never shortened. Nothing is staged yet, so
    // there is nothing to undo.
    if (segment.bytes.length > maxBytes) throw new Error('agent_transcript_budget_exceeded');
    const staged = await this.#store.stageTransferred(namespace, segment.bytes, FACTS, current);
    try {
      // Staging takes time in which the session may have ended. The check stands inside the `try`
      // so that the staged blob is released if it throws.
      checkContent(current);
      // One more than the highest among the merged: 0, 0 and 1 give 2. An unmerged segment has 0,
      // and that case is split off because `Math.max` of nothing is minus infinity.
      const compaction = merged.length === 0 ? 0 : Math.max(...merged.map((each) => each.compaction)) + 1;
      const { blobId, digest, bytes } = staged;
      const { firstSeq, lastSeq } = segment;
      await publish([...kept, { blobId, digest, bytes, ...FACTS, firstSeq, lastSeq, compaction }]);
    } catch (error) {
      // A failure to release is dropped here, so that the caller sees why the append failed.
      await this.#releaseAll(namespace, [staged]).catch(() => undefined);
      throw error;
    }
    // The old blobs had to last until now, since the previous list would still name them had
    // `publish` failed. An error from here on does not mean that the event is lost: the new list
    // already stands.
    await this.#releaseAll(namespace, merged);
  }

  /**
   * Goes on after a failure, so one blob that can't be released does not keep the others. The
   * failures are thrown together at the end.
   */
  async #releaseAll(namespace: string, blobs: readonly { readonly blobId: string }[]): Promise<void> {
    const failures: unknown[] = [];
    for (const { blobId } of blobs) {
      // Also when the session has ended meanwhile: nobody names them any more.
      await this.#store.release(namespace, blobId, () => undefined).catch((error: unknown) => failures.push(error));
    }
    if (failures.length > 0) throw new AggregateError(failures, 'agent_transcript_retirement_failed');
  }
}
