import { utf8Length } from '../../shared/json/utf8.ts';

/** Far above every budget of a view. A small value that names one part many times can write gigabytes of text. */
const MAX_MEASURED_VALUES = 1_000_000;
const MAX_MEASURED_CHARACTERS = 64 * 1024 * 1024;

/** A value's JSON text, an absent one counting as null; nothing for one that has none or is absurdly large. */
export function boundedJsonText(value: unknown): string | undefined {
  let values = 0;
  let characters = 0;
  try {
    return JSON.stringify(value ?? null, (key, member: unknown) => {
      characters += key.length + (typeof member === 'string' ? member.length : 0);
      if (++values > MAX_MEASURED_VALUES || characters > MAX_MEASURED_CHARACTERS) throw new RangeError('Too large');
      return member;
    });
  } catch {
    return undefined;
  }
}

/** UTF-8 bytes of the JSON text. What can't be measured is infinite, and so beyond every budget. */
export function bytesOf(value: unknown): number {
  const text = boundedJsonText(value);
  return text === undefined ? Infinity : utf8Length(text);
}
