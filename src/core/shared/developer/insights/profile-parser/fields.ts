/** The only way in which parsers read what a profile file holds. */
import { PROFILE_VIEW_LIMITS } from '../limits.ts';
import type { ProfileFrame } from '../profile-document.ts';

export function profileLimit(condition: boolean, reason: string): asserts condition {
  if (!condition) throw new Error(`Invalid or oversized profile: ${reason}`);
}

export function checkProfileInputSize(bytes: number): void {
  profileLimit(bytes <= PROFILE_VIEW_LIMITS.bytes, `input byte limit ${PROFILE_VIEW_LIMITS.bytes}`);
}

export function profileRecord(value: unknown): Readonly<Record<string, unknown>> {
  profileLimit(typeof value === 'object' && value !== null && !Array.isArray(value), 'a record was expected');
  return value as Record<string, unknown>;
}

export function profileArray(value: unknown, max: number): readonly unknown[] {
  profileLimit(Array.isArray(value), 'a list was expected');
  if (value.length > max) profileLimit(false, `list length limit ${max}`);
  return value;
}

export function profileText(value: unknown): string {
  profileLimit(typeof value === 'string', 'a text was expected');
  return value;
}

export function profileNumber(value: unknown): number {
  profileLimit(typeof value === 'number' && Number.isFinite(value), 'a number was expected');
  return value;
}

/** A weight or a size. One below zero would draw outside its parent. */
export function profileAmount(value: unknown): number {
  const amount = profileNumber(value);
  profileLimit(amount >= 0, 'negative amount');
  return amount;
}

/** Reads a frame of speedscope, or a call frame of DevTools, which counts from zero. */
export function profileFrame(value: unknown): ProfileFrame {
  const frame = profileRecord(value);
  const fromOne = (place: unknown): number => (typeof place === 'number' ? place + 1 : 0);
  return {
    name: profileText(frame['name'] ?? frame['functionName'] ?? '(anonymous)'),
    file: profileText(frame['file'] ?? frame['url'] ?? ''),
    line: profileNumber(frame['line'] ?? fromOne(frame['lineNumber'])),
    column: profileNumber(frame['col'] ?? fromOne(frame['columnNumber'])),
  };
}

/** Gives equal frames one number: a function stands in a call tree once for every way that leads to it. */
export class FrameTable {
  readonly frames: ProfileFrame[] = [];
  readonly #indexes = new Map<string, number>();

  indexOf(frame: ProfileFrame): number {
    const key = JSON.stringify([frame.name, frame.file, frame.line, frame.column]);
    const known = this.#indexes.get(key);
    if (known !== undefined) return known;
    profileLimit(this.frames.length < PROFILE_VIEW_LIMITS.nodes, 'frame limit');
    this.#indexes.set(key, this.frames.length);
    return this.frames.push(frame) - 1;
  }
}
