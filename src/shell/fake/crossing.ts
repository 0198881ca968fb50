import { BulkText, type Clone } from '#contracts/shared/shell/index.ts';
import { LONG_TEXT_LENGTH } from '../wire/limits.ts';

/** Copies values as on their way between host and page; what can't travel throws here as it does there. */
export function copyValues(values: readonly Clone[]): Clone[] {
  return values.map((value) => mapTexts(value, (text) => text));
}

/** On the way to the host the long texts of a bulk request become pieces. */
export function copyBulk(values: readonly Clone[]): Clone[] {
  const encoder = new TextEncoder();
  return values.map((value) =>
    mapTexts(value, (text) =>
      typeof text === 'string' && text.length > LONG_TEXT_LENGTH ? new BulkText([encoder.encode(text)]) : text,
    ),
  );
}

/** The page knows ordinary strings only. */
export function copyAnswer(values: readonly Clone[]): Clone[] {
  return values.map((value) => mapTexts(value, (text) => (typeof text === 'string' ? text : wholeOf(text))));
}

/** An event's long texts arrive in pieces. */
export function copyEvent(values: readonly Clone[]): Clone[] {
  return values.map((value) => mapTexts(value, (text) => (typeof text === 'string' ? text : [wholeOf(text)])));
}

function wholeOf({ pieces }: BulkText): string {
  return Buffer.concat(pieces).toString();
}

function mapTexts(value: Clone, map: (text: string | BulkText) => Clone): Clone {
  if (typeof value === 'string' || value instanceof BulkText) return map(value);
  if (Array.isArray(value)) return value.map((item: Clone) => mapTexts(item, map));
  if (value === null || typeof value !== 'object' || value instanceof Uint8Array) return structuredClone(value);
  const entries = Object.entries(value) as [string, Clone][];
  return Object.fromEntries(entries.map(([name, member]) => [name, mapTexts(member, map)]));
}
