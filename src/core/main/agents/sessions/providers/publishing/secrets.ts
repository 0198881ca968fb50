/** Takes secrets out of what a tool was given, also where JSON's own escapes would hide them from the rules. */
import { isRecord } from '#contracts/shared/records/members.ts';
import { redact, redactionSettledLength } from '#core/shared/terminal/redaction.ts';
import { REDACTION_WINDOW_TAIL } from '../limits.ts';

/** A copy with every text redacted, at any depth. Names stay. */
export function redactedValue(value: unknown): unknown {
  if (typeof value === 'string') return redact(value).text;
  if (Array.isArray(value)) return value.map(redactedValue);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, redactedValue(member)]));
}

export interface RedactedJson {
  readonly text: string;
  /** Something was hidden. */
  readonly redacted: boolean;
}

/** A value as JSON. Its texts are redacted before they are escaped, and then the whole, for secrets under their name. */
export function redactedJson(value: unknown): RedactedJson {
  const plain = JSON.stringify(value) ?? 'null';
  const { text } = redact(JSON.stringify(redactedValue(value)) ?? 'null');
  return { text, redacted: text !== plain };
}

/** The last one may be open, and end within an escape. */
const JSON_STRING = /"((?:[^"\\]|\\.)*)("|\\?$)/gs;

/** The same for JSON that is still being written. The end of a text that goes on is held back. */
export function redactedPartialJson(json: string): string {
  const strings = json.replace(JSON_STRING, (whole: string, escaped: string, end: string) => {
    const text = unescaped(escaped);
    if (text === null) return whole;
    const isOpen = end !== '"';
    const shown = isOpen ? text.slice(0, redactionSettledLength(text, REDACTION_WINDOW_TAIL)) : text;
    const written = JSON.stringify(redact(shown).text);
    return isOpen ? written.slice(0, -1) : written;
  });
  return redact(strings).text;
}

/** An escape that is cut off at the end is left out. */
function unescaped(escaped: string): string | null {
  try {
    return JSON.parse(`"${escaped.replace(/\\(?:u[\da-fA-F]{0,3})?$/, '')}"`) as string;
  } catch {
    return null;
  }
}
