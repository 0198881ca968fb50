/*
 * Small helpers that the update rules share: refusals, digests, value checks and orderings, none
 * of which keeps state.
 */
import { createHash } from 'node:crypto';

/** How every rule of an update says no. */
export type UpdateRefusal<Details = object> = { readonly ok: false; readonly code: string } & Readonly<Details>;

/**
 * `ok` and `code` come after the spread, so details that carry the same names can't replace them.
 */
export function refusal<const Details extends object>(code: string, details: Details): UpdateRefusal<Details> {
  return Object.freeze({ ...details, ok: false, code });
}

export function digestOf(text: string): string {
  return createHash('sha256').update(text).digest('hex');
}

/** The first line names the format. */
export function shortDigest(lines: readonly string[]): string {
  // Keeps 32 of the 64 hex digits, which is 128 bits. The order of the lines counts.
  return digestOf(lines.join('\n')).slice(0, 32);
}

export function isName(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

/** Milliseconds since the epoch. */
export function isTime(value: unknown): value is number {
  // `Number.isFinite` doesn't convert, so the text '5' is no time; zero is one.
  return Number.isFinite(value) && (value as number) >= 0;
}

export function sortedDistinct(names: Iterable<string>): string[] {
  return [...new Set(names)].toSorted();
}

export function byPluginId(one: { readonly pluginId: string }, other: { readonly pluginId: string }): number {
  return one.pluginId.localeCompare(other.pluginId);
}
