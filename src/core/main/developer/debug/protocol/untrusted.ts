/** Readers for what an adapter sends, which may be anything. */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { wholeCharacters } from '#core/shared/text/whole-characters.ts';

export type DapRecord = Readonly<Record<string, unknown>>;

/**
 * Anything but a plain record becomes an empty one, so callers can read nested fields without
 * checking each level.
 */
export function recordIn(value: unknown): DapRecord {
  return isPlainRecord(value) ? value : {};
}

/**
 * The cut comes before the filter: with `max` 2, `[1, {}, {}]` gives one record.
 */
export function recordsIn(value: unknown, max: number): DapRecord[] {
  return Array.isArray(value) ? value.slice(0, max).filter(isPlainRecord) : [];
}

export function textIn(value: unknown, maxChars = Infinity): string {
  return typeof value === 'string' ? wholeCharacters(value.slice(0, maxChars), value.length) : '';
}

/**
 * 1.5, "1" and 2 ** 53 all give undefined.
 */
export function integerIn(value: unknown): number | undefined {
  return Number.isSafeInteger(value) ? (value as number) : undefined;
}
