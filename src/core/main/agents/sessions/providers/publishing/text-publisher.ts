/** Publishes texts that arrive in pieces, without ever cutting a secret in two. */
import { AI_GATEWAY_SESSION_LIMITS, AI_TASK_GRAPH_LIMITS } from '#contracts/shared/ai-tasks/limits.ts';
import { agentSessionUtf8Bytes, type AgentSessionPayload } from '#contracts/shared/ai-tasks/session-events.ts';
import { redact, redactionSettledLength } from '#core/shared/terminal/redaction.ts';
import { wholeCharacters } from '#core/shared/text/whole-characters.ts';
import { MAX_TEXT_PIECE, REDACTION_WINDOW_TAIL } from '../limits.ts';
import type { PublishEvent } from './publisher.ts';

type TextType = 'message' | 'reasoning';

export interface SessionTextPublisher {
  message(payload: AgentSessionPayload<'message'>): boolean;
  reasoning(payload: AgentSessionPayload<'reasoning'>): boolean;
  /** At the end of a turn: its messages can't go on. */
  clear(): void;
}

interface TextStream {
  /** Redacted, published, and never to change. */
  readonly settled: string;
  /** What came after it, as it came. */
  readonly raw: string;
  /** `raw` as it was last published. */
  readonly safe: string;
  readonly bytes: number;
}

const FRESH: TextStream = { settled: '', raw: '', safe: '', bytes: 0 };

/** Moves what can't become part of a secret any more to the settled text, so that it is never redacted again. */
function settle({ settled, raw, safe, bytes }: TextStream): TextStream {
  const length = redactionSettledLength(raw, REDACTION_WINDOW_TAIL);
  const prefix = length > 0 ? redact(raw.slice(0, length)).text : '';
  if (length <= 0 || !safe.startsWith(prefix)) return { settled, raw, safe, bytes };
  return { settled: settled + prefix, raw: raw.slice(length), safe: safe.slice(prefix.length), bytes };
}

/** A long text takes several events, each with room for whatever must be escaped in it. */
function piecesOf(text: string): string[] {
  const pieces: string[] = [];
  for (let start = 0; start < text.length;) {
    const piece = wholeCharacters(text.slice(start, start + MAX_TEXT_PIECE), text.length - start);
    pieces.push(piece);
    start += piece.length;
  }
  return pieces;
}

export function createSessionTextPublisher(
  publish: PublishEvent,
  { degraded }: { readonly degraded: (reason: string) => void },
): SessionTextPublisher {
  const streams = new Map<string, TextStream>();
  let retained = 0;

  function add<Type extends TextType>(type: Type, payload: AgentSessionPayload<Type>): boolean {
    const key = `${type}:${payload.messageId}`;
    const open = streams.get(key);
    const previous = (payload.delta ? open : undefined) ?? FRESH;
    const bytes = previous.bytes + agentSessionUtf8Bytes(payload.text);
    const total = retained - (open?.bytes ?? 0) + bytes;
    if (total > AI_GATEWAY_SESSION_LIMITS.eventBytes || (!open && streams.size >= AI_TASK_GRAPH_LIMITS.maxArrayItems)) {
      degraded('session_stream_text_bytes');
      return false;
    }
    const raw = previous.raw + payload.text;
    const safe = redact(raw).text;
    // Otherwise the piece completed a secret whose beginning is out: the whole message is told anew.
    const appends = payload.delta && safe.startsWith(previous.safe);
    const text = appends ? safe.slice(previous.safe.length) : previous.settled + safe;
    streams.set(key, settle({ settled: previous.settled, raw, safe, bytes }));
    retained = total;
    const [first = '', ...rest] = piecesOf(text);
    const areOut = [
      publish(type, { ...payload, text: first, delta: appends }),
      ...rest.map((piece) => publish(type, { ...payload, text: piece, delta: true })),
    ];
    return areOut.every(Boolean);
  }

  return {
    message: (payload) => add('message', payload),
    reasoning: (payload) => add('reasoning', payload),
    clear() {
      streams.clear();
      retained = 0;
    },
  };
}
