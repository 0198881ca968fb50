/** Whole messages, however they were streamed: as a turn goes on, and again from a transcript. */
import type { AgentSessionEvent } from '#contracts/shared/ai-tasks/session-events.ts';
import type { SessionMessage } from '../host/contract.ts';
import { MAX_TURN_TEXT } from './limits.ts';
import type { SearchedText } from './search-index.ts';

type MessageEvent = Extract<AgentSessionEvent, { type: 'message' }>;

export function collectMessage(
  messages: Map<string, SessionMessage>,
  { seq, payload }: MessageEvent,
  turnId: string | null,
): void {
  const { messageId, text, delta } = payload;
  const before = delta ? (messages.get(messageId)?.text ?? '') : '';
  if (before.length + text.length > MAX_TURN_TEXT) return;
  messages.set(messageId, { turnId, seq, text: before + text });
}

/** Reads a transcript in order, piece by piece. What it has of a turn is whole once the turn has ended. */
export class TranscriptMessages {
  readonly #messages = new Map<string, SessionMessage>();
  #turnId: string | null = null;
  #last: AgentSessionEvent | undefined;
  /** The number of the event up to which all messages were handed out. */
  seen: number;

  constructor(seen: number) {
    this.seen = seen;
  }

  read(events: Iterable<AgentSessionEvent>): SearchedText[] {
    const texts: SearchedText[] = [];
    for (const event of events) {
      if (event.seq <= this.seen) continue;
      const isNextAttempt =
        this.#last && (this.#last.attemptId !== event.attemptId || this.#last.generation !== event.generation);
      if (isNextAttempt) texts.push(...this.rest());
      this.#last = event;
      if (event.type === 'turn-start') this.#turnId = event.payload.turnId;
      else if (event.type === 'message') collectMessage(this.#messages, event, this.#turnId);
      else if (event.type === 'turn-end') texts.push(...this.rest());
    }
    return texts;
  }

  /** Of a turn that nobody goes on with. */
  rest(): SearchedText[] {
    if (!this.#last) return [];
    const { attemptId, generation, seq } = this.#last;
    const texts = [...this.#messages.values()].map((message) => ({ ...message, attemptId, generation }));
    this.#messages.clear();
    this.#turnId = null;
    this.seen = seq;
    return texts;
  }
}
