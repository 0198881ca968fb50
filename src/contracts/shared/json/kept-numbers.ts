/**
 * Reads JSON that is to be changed and written again for somebody else. A number that a double would write differently
 * (9007199254740993, 1.10, 1e3, -0) comes as a kept number, which `JSON.stringify` writes as it stood; all others are
 * plain. Whoever walks the value asks `isKeptNumber` before it takes an object for a record. A kept number can't be
 * cloned or sent: pass the text.
 */
export function parseJsonKeepingNumbers(text: string): unknown {
  return JSON.parse(text, (_key, value: unknown, { source }: { source?: string }) =>
    typeof value === 'number' && source !== undefined && source !== String(value) ? JSON.rawJSON(source) : value,
  );
}

export function isKeptNumber(value: unknown): value is RawJSON {
  return JSON.isRawJSON(value);
}

/** The nearest double of a plain or kept number, for checks and comparisons; null for any other value. */
export function numberOf(value: unknown): number | null {
  if (isKeptNumber(value)) return Number(value.rawJSON);
  return typeof value === 'number' ? value : null;
}
