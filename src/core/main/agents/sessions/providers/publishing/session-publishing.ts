/** What a protocol publishes with: events at once, and the pieces of a text joined for a moment. */
import type { AgentSessionPayload } from '#contracts/shared/ai-tasks/session-events.ts';
import { agentSessionUtf8Bytes } from '#contracts/shared/ai-tasks/session-events.ts';
import { redactionSettledLength } from '#core/shared/terminal/redaction.ts';
import type { SessionProtocolOptions } from '../contract.ts';
import { MAX_HELD_TEXT, TEXT_JOIN_MS } from '../limits.ts';
import { createSessionPublisher, type PublishEvent } from './publisher.ts';
import { createSessionTextPublisher, type SessionTextPublisher } from './text-publisher.ts';

export interface SessionPublishing extends SessionTextPublisher {
  readonly publish: PublishEvent;
  /** Something outside the vocabulary, as the tool said it. */
  opaque(providerType: string, text: string): boolean;
  flush(): void;
  dispose(): void;
}

type Piece =
  | { readonly type: 'message'; readonly payload: AgentSessionPayload<'message'> }
  | { readonly type: 'reasoning'; readonly payload: AgentSessionPayload<'reasoning'> };

const withText = (piece: Piece, text: string): Piece => ({ ...piece, payload: { ...piece.payload, text } }) as Piece;

/**
 * How much of a text may go out while more of it comes. The beginning of a secret is none that anybody could
 * recognise, so a last word waits for its end. Secrets are plain ASCII; other scripts need not wait for a blank.
 */
function readyLength(text: string): number {
  const length = redactionSettledLength(text.replace(/[^\0-\x7F]/g, ' '), 0);
  return text.length - length > MAX_HELD_TEXT ? text.length : length;
}

export function createSessionPublishing(options: SessionProtocolOptions): SessionPublishing {
  const publishNow = createSessionPublisher(options.providerId, options, options);
  const texts = createSessionTextPublisher(publishNow, options);
  let waiting: Piece | undefined;
  let timer: NodeJS.Timeout | undefined;
  let isDisposed = false;

  const publishPiece = (piece: Piece): boolean =>
    piece.type === 'message' ? texts.message(piece.payload) : texts.reasoning(piece.payload);

  /** Whatever comes next must find the text before it published. */
  function flush(): boolean {
    clearTimeout(timer);
    timer = undefined;
    const piece = waiting;
    waiting = undefined;
    return piece === undefined || publishPiece(piece);
  }

  function publishReady(): void {
    timer = undefined;
    if (!waiting) return;
    const piece = waiting;
    const { text } = piece.payload;
    const length = readyLength(text);
    if (length === 0) return;
    waiting = length < text.length ? withText(piece, text.slice(length)) : undefined;
    publishPiece(withText(piece, text.slice(0, length)));
  }

  function publishSoon(): void {
    timer ??= setTimeout(() => {
      try {
        publishReady();
      } catch {
        // The session that was to hear it has ended, or is full.
        options.failed('agent_session_protocol_failed');
      }
    }, TEXT_JOIN_MS);
  }

  function add(piece: Piece): boolean {
    if (isDisposed) return false;
    const continues = waiting?.type === piece.type && waiting.payload.messageId === piece.payload.messageId;
    if (!piece.payload.delta) {
      // It replaces what waits of the same message.
      if (continues) waiting = undefined;
      flush();
      return publishPiece(piece);
    }
    if (continues && waiting) waiting = withText(piece, waiting.payload.text + piece.payload.text);
    else {
      flush();
      waiting = piece;
    }
    publishSoon();
    return true;
  }

  const publish: PublishEvent = (type, payload) => {
    if (isDisposed) return false;
    flush();
    return publishNow(type, payload);
  };

  return {
    publish,
    message: (payload) => add({ type: 'message', payload }),
    reasoning: (payload) => add({ type: 'reasoning', payload }),
    opaque: (providerType, text) =>
      publish('opaque', { providerType, text, truncated: false, originalBytes: agentSessionUtf8Bytes(text) }),
    clear() {
      flush();
      texts.clear();
    },
    flush,
    dispose() {
      clearTimeout(timer);
      waiting = undefined;
      isDisposed = true;
    },
  };
}
