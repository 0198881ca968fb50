/*
 * Runs the transcript against a test content store, with a plain object in place of the session's
 * ledger. A helper builds the transcript and an `add` that appends an event and, on success, swaps
 * the object's segment list for the published one. The tests then compare three things: the list,
 * the blobs in the store and the rows read back. They cover merging under a low segment limit,
 * eviction under a low byte limit, and what is left after a refused publish.
 */
import { expect, test } from 'vitest';
import type { AgentTranscriptSegment } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import type { AgentSessionEvent } from '#contracts/shared/ai-tasks/session-events.ts';
import { ledgerSession } from '#contracts/shared/ai-tasks/ledger/testing.ts';
import { ALWAYS_CURRENT as current } from '../../content/currency.ts';
import { taskContentNamespace } from '../../content/namespace.ts';
import { testContent } from '../../content/testing.ts';
import { SESSION_TRANSCRIPT_LIMITS } from './limits.ts';
import { SessionTranscript } from './transcript.ts';

const NAMESPACE = taskContentNamespace('acme.agents', 'task', 'project');

/**
 * Gives a message, or a completed tool result if `isOutput` is set. Only the second kind can lose
 * its text to eviction.
 */
function event(seq: number, text: string, isOutput = false): AgentSessionEvent {
  const identity = { schemaVersion: 1, taskId: 'task', attemptId: 'task-attempt', generation: 1 } as const;
  const base = { ...identity, eventId: `e${seq}`, seq, providerId: 'claude' };
  if (!isOutput) {
    return { ...base, type: 'message', payload: { messageId: `m${seq}`, role: 'assistant', text, delta: false } };
  }
  const payload = { callId: 'c', status: 'completed', text, truncated: false, failed: false, durationMs: null };
  return { ...base, type: 'tool-result', payload };
}

function journal(limits?: ConstructorParameters<typeof SessionTranscript>[1]) {
  const { store } = testContent();
  const transcript = new SessionTranscript(store, limits);
  const state = { segments: [] as readonly AgentTranscriptSegment[] };
  // Publishing here is a mere assignment, so it can't conflict. The test of a refused list passes
  // its own `publish` instead.
  const add = (next: AgentSessionEvent) =>
    transcript.append(NAMESPACE, state.segments, next, async (segments) => void (state.segments = segments), current);
  // Payloads without a text count as empty, which keeps one entry for each row.
  const texts = async () =>
    (await transcript.readAsync(NAMESPACE, state.segments, current)).map(({ event: { payload } }) =>
      'text' in payload ? payload.text : '',
    );
  const blobs = () => Object.keys(store.readIndex().tasks[NAMESPACE] ?? {});
  return { store, transcript, state, add, texts, blobs };
}

test('each event adds a segment until there are too many; merged ones are released once the new list stands', async () => {
  const { state, add, texts, blobs, transcript } = journal({ segments: 4 });
  const said: string[] = [];
  for (let seq = 1; seq <= 25; seq += 1) {
    said.push(`text ${seq}`);
    await add(event(seq, said.at(-1)!));
    expect(state.segments.length).toBeLessThanOrEqual(4);
    // Checked after every append: the store holds just the blobs that the list names, so merged
    // segments are gone and no staged one is left over.
    expect(blobs().toSorted()).toEqual(state.segments.map(({ blobId }) => blobId).toSorted());
  }
  expect(await texts()).toEqual(said);
  expect(state.segments.some(({ compaction }) => compaction > 0)).toBe(true);
  const session = ledgerSession('task', { transcript: state.segments });
  // No event is a tool call or result, so the search for a tool goes back through all segments and
  // ends with null.
  expect(await transcript.recent(NAMESPACE, session, 3, current)).toEqual({
    message: 'text 25',
    tool: null,
    changeCount: 3,
  });
  const page = await transcript.projectRead(NAMESPACE, session, 24, current);
  // The cursor is the last `seq` already seen: after 24 only event 25 is left. A cursor of 26 lies
  // past the end and is refused.
  expect([page.events.length, page.cursor, page.more]).toEqual([1, 25, false]);
  await expect(transcript.projectRead(NAMESPACE, session, 26, current)).rejects.toThrow('agent_session_cursor_invalid');
});

test('a full transcript loses its oldest tool output and no other word', async () => {
  // Ten outputs of 1,000 characters and ten short messages, each with its envelope, come to more
  // than 12,000 bytes, so eviction sets in before the last event.
  const { state, add, transcript, texts } = journal({ bytes: 12_000 });
  for (let seq = 1; seq <= 20; seq += 1)
    await add(event(seq, seq % 2 ? `said ${seq}` : 'o'.repeat(1000), seq % 2 === 0));
  const rows = await transcript.readAsync(NAMESPACE, state.segments, current);
  const evicted = rows.map(({ toolOutputEvicted }) => toolOutputEvicted === true);
  // Index 1 is event 2, the oldest tool output. The newest output, event 20, must still be whole.
  expect(evicted.indexOf(true)).toBe(1);
  expect(evicted.at(-1)).toBe(false);
  expect((await texts()).filter((text) => text.startsWith('said'))).toHaveLength(10);
  const before = state.segments;
  // A message can't be evicted, so 17,000 characters do not fit even in an otherwise emptied
  // transcript. The append fails before it publishes, hence the very same list.
  await expect(add(event(21, 'x'.repeat(17_000)))).rejects.toThrow('agent_transcript_budget_exceeded');
  expect(state.segments).toBe(before);
});

test('a refused list leaves no content behind, and a segment is only read as it was recorded', async () => {
  const { transcript, state, add, blobs } = journal();
  await add(event(1, 'kept'));
  const refuse = () => Promise.reject(new Error('agent_session_ledger_conflict'));
  await expect(transcript.append(NAMESPACE, state.segments, event(2, 'lost'), refuse, current)).rejects.toThrow(
    'agent_session_ledger_conflict',
  );
  expect(blobs()).toHaveLength(1);
  // The blob is unchanged and only the recorded length is off by one, which is enough to refuse
  // the read.
  const longer = state.segments.map((segment) => ({ ...segment, bytes: segment.bytes + 1 }));
  await expect(transcript.readAsync(NAMESPACE, longer, current)).rejects.toThrow('agent_transcript_integrity');
  expect(() => new SessionTranscript(testContent().store, { bytes: SESSION_TRANSCRIPT_LIMITS.bytes + 1 })).toThrow(
    'agent_transcript_budget_invalid',
  );
});
