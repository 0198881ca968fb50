import { isRecord } from '../workers/argument-primitives/primitives.ts';

/** The object that a text holds; null for anything else. For reading only: long numbers come out rounded. */
export function parseJsonObject(text: unknown): Record<string, unknown> | null {
  if (typeof text !== 'string') return null;
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}
