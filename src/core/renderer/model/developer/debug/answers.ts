/** Reading what adapters answer, which nobody has checked. */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';

export type AnswerRecord = Readonly<Record<string, unknown>>;

export function recordsOf(list: unknown): readonly AnswerRecord[] {
  return Array.isArray(list) ? list.filter(isPlainRecord) : [];
}

/** Empty for anything but a text or a number. */
export function textOf(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
}
