/*
 * Makes a bounded copy of a failure's details that holds no secrets known to the scrubber. The
 * whole record is scrubbed first, and a second walk then limits depth, keys, list items and text
 * length. Each walk gets its own set of objects already met.
 */
import {
  DETAIL_KEY_PATTERN,
  MAX_DETAIL_ARRAY,
  MAX_DETAIL_DEPTH,
  MAX_DETAIL_KEYS,
  MAX_DETAIL_STRING,
} from './limits.ts';
import { REDACTED, scrubToLength, scrubValue, type ScrubContext } from './scrub.ts';

/** A few facts about a failure, safe to show. */
export type BoundaryDetails = Readonly<Record<string, unknown>>;

function boundDetail(value: unknown, depth: number, seen: WeakSet<object>, context: ScrubContext): unknown {
  if (value === null || typeof value === 'boolean') return value;
  if (typeof value === 'number') return Number.isFinite(value) ? value : REDACTED;
  if (typeof value === 'string') return scrubToLength(value, MAX_DETAIL_STRING, context);
  // Nothing leaves `seen`, so an object met twice is redacted the second time, even without a
  // cycle.
  if (typeof value !== 'object' || seen.has(value) || depth >= MAX_DETAIL_DEPTH) return REDACTED;
  seen.add(value);
  if (Array.isArray(value)) {
    return value.slice(0, MAX_DETAIL_ARRAY).map((item: unknown) => boundDetail(item, depth + 1, seen, context));
  }
  // Filtering comes before the cut, so unusable keys take no places.
  const kept = Object.entries(value)
    .filter(([key]) => DETAIL_KEY_PATTERN.test(key))
    .slice(0, MAX_DETAIL_KEYS);
  return Object.fromEntries(kept.map(([key, member]) => [key, boundDetail(member, depth + 1, seen, context)]));
}

/** The details as they may leave the process. Doing it again changes nothing. */
export function sanitizeBoundaryDetails(details: unknown, context: ScrubContext): BoundaryDetails {
  if (typeof details !== 'object' || details === null || Array.isArray(details)) {
    throw new TypeError('details must be a record');
  }
  // This step must come first: `boundDetail` passes on a text without its key, so it can't tell
  // that `password` names a secret.
  const scrubbed = scrubValue(details, context, 0, new WeakSet());
  return boundDetail(scrubbed, 0, new WeakSet(), context) as BoundaryDetails;
}
