/** A request whose JSON body names stored resources by placeholders, which the host fills. */
import { parseJsonKeepingNumbers } from '../../shared/json/kept-numbers.ts';
import { hasOnlyKeys, isRecord } from '../workers/argument-primitives/primitives.ts';
import { distinct, listOf, textLike, type AnyTest } from '../workers/argument-primitives/shapes.ts';
import { PLUGIN_HTTP_RESOURCE_PARTS_LIMITS } from './limits.ts';

/** Followed by the index of a part. */
export const PLUGIN_HTTP_RESOURCE_PLACEHOLDER_PREFIX = 'vorn-resource-part:';

const PART_INDEX = /^(?:0|[1-9][0-9]?)$/;

/** It goes into a data URL, so it has no parameters. */
const isMediaType = textLike(/^[a-z0-9][a-z0-9.+-]*\/[a-z0-9][a-z0-9.+-]*$/, 128);

export interface PluginHttpResourcePart {
  readonly ref: { readonly handle: string };
  readonly mime: string;
}

export function isPluginHttpResourcePart(value: unknown, isRef: AnyTest): value is PluginHttpResourcePart {
  if (!isRecord(value) || !hasOnlyKeys(value, ['ref', 'mime'])) return false;
  const { ref, mime } = value;
  return isRecord(ref) && isRef(ref) && isMediaType(mime);
}

export function isPluginHttpResourcePartList(
  value: unknown,
  isRef: AnyTest,
): value is readonly PluginHttpResourcePart[] {
  const isPart = (part: unknown): part is PluginHttpResourcePart => isPluginHttpResourcePart(part, isRef);
  return distinct(listOf(isPart, 1, PLUGIN_HTTP_RESOURCE_PARTS_LIMITS.maxParts), ({ ref }) => ref.handle)(value);
}

export type PluginHttpSubstitution =
  | { readonly ok: true; readonly body: string }
  | {
      readonly ok: false;
      readonly code: 'resource_body_not_json' | 'resource_placeholder_unknown' | 'resource_placeholder_mismatch';
    };

/** Each URL must be named exactly once, by a value and not by a key. Numbers keep the text that they had. */
export function substitutePluginHttpResourceParts(body: string, urls: readonly string[]): PluginHttpSubstitution {
  const named: number[] = [];
  function fill(_key: string, value: unknown): unknown {
    if (typeof value !== 'string' || !value.startsWith(PLUGIN_HTTP_RESOURCE_PLACEHOLDER_PREFIX)) return value;
    const rest = value.slice(PLUGIN_HTTP_RESOURCE_PLACEHOLDER_PREFIX.length);
    const index = PART_INDEX.test(rest) ? Number(rest) : Infinity;
    named.push(index);
    return urls[index] ?? value;
  }
  let filled: string;
  try {
    filled = JSON.stringify(parseJsonKeepingNumbers(body), fill);
  } catch {
    // Also for a body that is nested too deeply to be read or written.
    return { ok: false, code: 'resource_body_not_json' };
  }
  if (named.some((index) => index >= urls.length)) return { ok: false, code: 'resource_placeholder_unknown' };
  const eachOnce = named.length === urls.length && new Set(named).size === urls.length;
  return eachOnce ? { ok: true, body: filled } : { ok: false, code: 'resource_placeholder_mismatch' };
}
