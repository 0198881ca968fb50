/** What a turn changed, as the task's content keeps it. */
import { AI_TASK_CONTENT_LIMITS } from '#contracts/shared/ai-tasks/content.ts';
import {
  type AgentChange,
  type AgentChangeSet,
  isAgentChangeSet,
} from '#contracts/shared/ai-tasks/changes/change-set.ts';
import { isAgentTaskId, isAgentToken } from '#contracts/shared/ai-tasks/values.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { nullable, oneOf, shape, text, wholeNumber, type Tested } from '#contracts/shared/records/shapes.ts';
import { isSnapshotBaseline } from './baseline.ts';
import { reviewError } from './contract.ts';

/**
 * Stored with each document, and the reader accepts no other value: changing it makes documents
 * that are already stored unreadable.
 */
export const TURN_CHANGES_FORMAT = 'agent-turn-changes@1';

const isTurnIdentity = shape({
  ownerId: isAgentToken,
  projectKey: isAgentToken,
  taskId: isAgentTaskId,
  attemptId: isAgentToken,
  generation: wholeNumber(1),
  sessionId: nullable(text(1, 1024)),
  turnId: text(1, 1024),
});

const isTurnChangeDocument = shape({
  format: oneOf(TURN_CHANGES_FORMAT),
  identity: isTurnIdentity,
  baseline: isSnapshotBaseline,
  changeSet: isAgentChangeSet,
});
export type TurnChangeDocument = Tested<typeof isTurnChangeDocument>;

/**
 * One code for whatever is wrong with stored content: too large, not UTF-8, not JSON or of another
 * shape.
 */
const broken = (cause?: unknown): Error => reviewError('agent_review_integrity', cause);

export function assertTurnChangeDocument(value: unknown): asserts value is TurnChangeDocument {
  if (!isRecord(value) || !isTurnChangeDocument(value)) throw broken();
}

export function readTurnDocument({ chunks }: { readonly chunks: readonly Uint8Array[] }): TurnChangeDocument {
  // The limit is for all chunks together and is tested before any of them is decoded.
  if (chunks.reduce((sum, { length }) => sum + length, 0) > AI_TASK_CONTENT_LIMITS.blobBytes) throw broken();
  let document: unknown;
  try {
    const decoder = new TextDecoder('utf-8', { fatal: true });
    // One decoder goes through all chunks, since a character may be cut between two: "é" as C3 and
    // A9 gives nothing for the first chunk and "é" for the second. The last call, without
    // `stream`, throws if a character was left unfinished.
    document = JSON.parse(chunks.map((chunk) => decoder.decode(chunk, { stream: true })).join('') + decoder.decode());
  } catch (error) {
    throw broken(error);
  }
  assertTurnChangeDocument(document);
  return document;
}

export function writeTurnDocument({ document }: { readonly document: TurnChangeDocument }): Uint8Array {
  return new TextEncoder().encode(JSON.stringify(document));
}

/** A move as a new file and a deleted one, so that each path's way back is its own. */
export function withoutRenames(entries: AgentChangeSet['entries']): AgentChange[] {
  const changes = entries.flatMap((entry): AgentChange[] => {
    const { kind, path, from, content, before, after } = entry;
    if (kind !== 'rename' || typeof from !== 'string') return [entry];
    const plain = { from: null, modeChanged: false } as const;
    // A move from a.ts to b.ts becomes the creation of b.ts with no image before, and the deletion
    // of a.ts with none after. Undoing one then doesn't need the other.
    return [
      { ...plain, kind: 'create', path, content, before: null, after },
      { ...plain, kind: 'delete', path: from, content: 'none', before, after: null },
    ];
  });
  // Sorts the new array from `flatMap`, so the caller's entries keep their order.
  return changes.sort((left, right) => (left.path < right.path ? -1 : 1));
}
