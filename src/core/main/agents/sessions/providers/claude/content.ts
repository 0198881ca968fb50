/** What Claude says, in blocks that first stream in and then come once more as a whole. */
import { AI_TASK_GRAPH_LIMITS } from '#contracts/shared/ai-tasks/limits.ts';
import { agentSessionUtf8Bytes } from '#contracts/shared/ai-tasks/session-events.ts';
import { isRecord, isWholeNumber } from '#contracts/shared/records/members.ts';
import type { ProviderRecord } from '../contract.ts';
import { TOOL_INPUT_SNAPSHOT_BYTES } from '../limits.ts';
import { redactedJson, redactedPartialJson } from '../publishing/secrets.ts';
import type { SessionPublishing } from '../publishing/session-publishing.ts';
import { identifierIn, isProviderIdentifier, recordIn, toolPaths } from '../records.ts';
import { toolOutput } from '../tool-output.ts';

export interface ClaudeContentPorts {
  readonly now: () => number;
  readonly publishing: SessionPublishing;
  /** Tells the session, and answers false. Without a reason it is the general one. */
  readonly fail: (reason?: string) => false;
  /** When each tool call was first seen. */
  readonly started: Map<string, number>;
}

type Role = 'assistant' | 'user';

/**
 * The id and name are set only for a tool call that gave both. The input gathers the JSON pieces,
 * and publishedBytes is its size at the last snapshot.
 */
interface StreamedBlock {
  readonly type: string;
  readonly id?: string;
  readonly name?: string;
  input: string;
  publishedBytes: number;
}

export interface ClaudeContent {
  block(part: unknown, index: number, role: Role, messageId: string): boolean;
  frame(parts: readonly unknown[], role: Role, messageId: string, skip?: (part: unknown) => boolean): boolean;
  /** One event of a message that streams in. */
  stream(event: ProviderRecord): boolean;
  reset(): void;
}

/**
 * Streamed pieces and the whole frame that follows are published under the same part id, message
 * id and block index, so that they can be told as one block. For that, the stream side remembers
 * which blocks it opened and the frame side looks them up. The map of start times belongs to the
 * session, which clears it when a turn ends.
 */
export function createClaudeContent({ now, publishing, fail, started }: ClaudeContentPorts): ClaudeContent {
  const { publish, message, reasoning, opaque } = publishing;
  let streamedId: string | null = null;
  let latestIndex = -1;
  const streamed = new Map<number, StreamedBlock>();

  /** When the call began; null when there are too many. */
  function startOf(callId: string): number | null {
    const known = started.get(callId);
    // Looked up before the limit is checked, so that a call which is already known still gets its
    // time when the map is full. The whole frame thus keeps the start that its streamed block was
    // given.
    if (known !== undefined) return known;
    if (started.size >= AI_TASK_GRAPH_LIMITS.maxArrayItems) return null;
    const at = now();
    started.set(callId, at);
    return at;
  }

  function toolUse(part: ProviderRecord): boolean {
    const { id: callId, name, input } = part;
    if (!isProviderIdentifier(callId) || !isProviderIdentifier(name) || !isRecord(input)) return fail();
    const startedAt = startOf(callId);
    if (startedAt === null) return fail('tool_capacity');
    return publish('tool-call', {
      callId,
      name,
      inputText: redactedJson(input).text,
      paths: toolPaths(input),
      startedAt,
    });
  }

  function toolResult(part: ProviderRecord): boolean {
    // The default stands in only for missing content; null is neither text nor an array and fails
    // below.
    const { tool_use_id: callId, is_error: isError, content = '' } = part;
    const isText = typeof content === 'string';
    if (!isProviderIdentifier(callId) || (!isText && !Array.isArray(content))) return fail();
    if (isError !== undefined && typeof isError !== 'boolean') return fail();
    const startedAt = started.get(callId);
    // Frees the call's place in the map, which counts towards the limit in startOf.
    started.delete(callId);
    // A result whose call was never seen has no duration. A clock that was set back gives 0 rather
    // than a negative time.
    const duration = startedAt === undefined ? null : Math.max(0, now() - startedAt);
    const output = isText ? content : redactedJson(content).text;
    return publish('tool-result', toolOutput(callId, output, isError === true, duration));
  }

  function block(part: unknown, index: number, role: Role, messageId: string): boolean {
    if (!isRecord(part) || !isProviderIdentifier(part['type'])) return fail();
    const partId = `${messageId}:${index}`;
    switch (part['type']) {
      case 'text': {
        const { text } = part;
        return typeof text === 'string' ? message({ messageId: partId, role, text, delta: false }) : fail();
      }
      case 'thinking': {
        const { thinking } = part;
        return typeof thinking === 'string' ? reasoning({ messageId: partId, text: thinking, delta: false }) : fail();
      }
      case 'image':
        return publish('opaque', {
          providerType: 'image',
          text: 'Image attachment',
          truncated: false,
          originalBytes: 0,
        });
      case 'tool_use':
        return toolUse(part);
      case 'tool_result':
        return toolResult(part);
      default:
        return opaque(part['type'], JSON.stringify(part));
    }
  }

  /** The frame's last block is the one that streamed last. */
  function indexOf(part: unknown, position: number, count: number, role: Role, messageId: string): number {
    if (role !== 'assistant' || !isRecord(part) || messageId !== streamedId || latestIndex < 0) return position;
    // Counted back from the newest block. With latestIndex 2, a frame of one part gets index 2,
    // and a frame of two parts gets 1 and 2. If the block streamed there is of another type, or
    // there is none, the part's own position in the frame is used.
    const index = latestIndex - (count - 1) + position;
    return streamed.get(index)?.type === part['type'] ? index : position;
  }

  /** The input as far as it has come. Each time it has at least doubled, so that a long one is not told all over. */
  function snapshot(entry: StreamedBlock): boolean {
    const { id: callId, name } = entry;
    if (callId === undefined || name === undefined) return true;
    entry.publishedBytes = agentSessionUtf8Bytes(entry.input);
    const inputText = entry.input === '' ? '' : redactedPartialJson(entry.input);
    // Paths stay empty here because the input may still be incomplete JSON; the whole block brings
    // them later through toolUse.
    return publish('tool-call', { callId, name, inputText, paths: [], startedAt: started.get(callId) ?? 0 });
  }

  function openBlock(index: number, part: ProviderRecord): boolean {
    const type = identifierIn(part, 'type');
    if (type === null) return fail();
    const [id, name] = [identifierIn(part, 'id'), identifierIn(part, 'name')];
    const isCall = type === 'tool_use' && id !== null && name !== null;
    const entry: StreamedBlock = { type, ...(isCall && { id, name }), input: '', publishedBytes: 0 };
    streamed.set(index, entry);
    latestIndex = index;
    if (!isCall) return true;
    // The start is recorded before the snapshot, which reads it from the map.
    return startOf(id) === null ? fail('tool_capacity') : snapshot(entry);
  }

  function growBlock(index: number, delta: ProviderRecord): boolean {
    const partId = `${streamedId}:${index}`;
    const { text, thinking, partial_json: json } = delta;
    if (typeof text === 'string') return message({ messageId: partId, role: 'assistant', text, delta: true });
    if (typeof thinking === 'string') return reasoning({ messageId: partId, text: thinking, delta: true });
    const entry = streamed.get(index);
    // Other kinds of delta, and JSON for a block that was never opened, are passed over without
    // failing the session.
    if (typeof json !== 'string' || !entry) return true;
    entry.input += json;
    const step = Math.max(TOOL_INPUT_SNAPSHOT_BYTES, entry.publishedBytes);
    // With a snapshot step of S, plain ASCII input is told again at about S, then 2S, then 4S. The
    // number of snapshots so grows far slower than the number of pieces. What is left after the
    // last one comes with the whole block.
    return entry.input.length < entry.publishedBytes + step || snapshot(entry);
  }

  return {
    block,
    frame(parts, role, messageId, skip = () => false) {
      // Mapped in full before the answers are judged, so that one part which fails does not keep
      // the later ones from being handled.
      const answers = parts.map((part, position) => {
        if (skip(part)) return true;
        return block(part, indexOf(part, position, parts.length, role, messageId), role, messageId);
      });
      return answers.every(Boolean);
    },
    stream(event) {
      const { type, index } = event;
      // A new message numbers its blocks afresh, so entries of the last one must go or indexOf
      // would match against them.
      if (type === 'message_start') {
        streamedId = identifierIn(event['message'], 'id');
        latestIndex = -1;
        streamed.clear();
        return true;
      }
      // Events before the first message_start have no message id to be published under, so they
      // are skipped.
      if (streamedId === null || !isWholeNumber(index)) return true;
      // A missing content_block becomes an empty record, which openBlock fails for want of a type.
      // A missing delta below is merely ignored.
      if (type === 'content_block_start') return openBlock(index, recordIn(event, 'content_block') ?? {});
      if (type === 'content_block_delta') return growBlock(index, recordIn(event, 'delta') ?? {});
      return true;
    },
    // Called when a turn ends. Until the next message_start, whole frames are then numbered by
    // their own positions.
    reset() {
      streamedId = null;
      latestIndex = -1;
      streamed.clear();
    },
  };
}
