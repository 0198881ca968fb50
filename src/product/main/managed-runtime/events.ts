/** The runtime tells a text in pieces, so a secret may begin in one event and end in the next. */
import { parseJsonObject } from '#contracts/plugin-api/sidecars/json-object.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import type { ServiceRedactionSet } from '#core/main/plugin-host/runtime/sidecars/output/redaction.ts';

const DATA = 'data: ';

/** Texts are redacted before they are escaped, since one may hold JSON of its own, and then the whole for its names. */
function writtenWithout(patterns: ServiceRedactionSet, value: unknown): string {
  const redacted = (_name: string, member: unknown): unknown =>
    typeof member === 'string' ? patterns.redact(member) : member;
  return patterns.redact(JSON.stringify(value, redacted));
}

/** An answer of the runtime without the secrets. */
export function redactAnswer(patterns: ServiceRedactionSet, text: string): string {
  let answer: unknown;
  try {
    answer = JSON.parse(text);
  } catch {
    return patterns.redact(text);
  }
  return writtenWithout(patterns, answer);
}

interface GrowingText {
  readonly redactor: ReturnType<ServiceRedactionSet['textRedactor']>;
  readonly sessionId: unknown;
  readonly partId: unknown;
  /** The latest event of this text, with another piece. */
  readonly eventWith: (delta: string) => string;
}

/**
 * Hides secrets in a stream of events, which it takes as whole lines in their order. What may be the beginning of a
 * secret waits for the next piece of its text, or for the text's end.
 */
export function createEventRedactor(patterns: ServiceRedactionSet): (lines: string) => string {
  const texts = new Map<string, GrowingText>();
  const written = (event: object): string => DATA + writtenWithout(patterns, event);

  function grow(event: object, properties: Record<string, unknown>, delta: string): string {
    const { sessionID: sessionId, partID: partId, field } = properties;
    const key = JSON.stringify([partId, field]);
    const redactor = texts.get(key)?.redactor ?? patterns.textRedactor();
    const eventWith = (piece: string): string => written({ ...event, properties: { ...properties, delta: piece } });
    texts.set(key, { redactor, sessionId, partId, eventWith });
    return eventWith(redactor.push(delta));
  }

  /** The events that still owe the ends of texts. */
  function end(isOver: (text: GrowingText) => boolean): string {
    let events = '';
    for (const [key, text] of texts) {
      if (!isOver(text)) continue;
      texts.delete(key);
      const rest = text.redactor.flush();
      if (rest !== '') events += `${text.eventWith(rest)}\n\n`;
    }
    return events;
  }

  /** A command that still runs tells all of its output each time. */
  function withoutOpenEnd(part: Record<string, unknown>): object {
    const { state } = part;
    if (!isRecord(state) || state['status'] !== 'running' || !isRecord(state['metadata'])) return part;
    const { output } = state['metadata'];
    if (typeof output !== 'string') return part;
    const metadata = { ...state['metadata'], output: patterns.textRedactor().push(output) };
    return { ...part, state: { ...state, metadata } };
  }

  function redactLine(line: string): string {
    const event = line.startsWith(DATA) ? parseJsonObject(line.slice(DATA.length)) : null;
    const properties = event?.['properties'];
    if (!event || !isRecord(properties)) return patterns.redact(line);
    const { delta, part, sessionID } = properties;
    if (event['type'] === 'message.part.delta' && typeof delta === 'string') return grow(event, properties, delta);
    if (event['type'] === 'message.part.updated' && isRecord(part)) {
      const ends = end(({ partId }) => partId === part['id']);
      return ends + written({ ...event, properties: { ...properties, part: withoutOpenEnd(part) } });
    }
    const ends = event['type'] === 'session.idle' ? end(({ sessionId }) => sessionId === sessionID) : '';
    return ends + written(event);
  }

  return (lines) => lines.split('\n').map(redactLine).join('\n');
}
