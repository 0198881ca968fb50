import { isPlainRecord } from '../channels/checks.ts';

export const MAX_PLUGIN_CONFIG_KEYS = 256;
export const MAX_PLUGIN_CONFIG_VALUE_BYTES = 256 * 1024;
export const MAX_PLUGIN_CONFIG_VALUE_NODES = 10_000;
export const MAX_PLUGIN_CONFIG_VALUE_ITEMS = 10_000;
export const MAX_PLUGIN_CONFIG_VALUE_DEPTH = 12;

export interface StructuredValueBounds {
  /** UTF-8 bytes of all texts and member names together. */
  readonly maxTextBytes: number;
  /** Lists and records. */
  readonly maxNodes: number;
  /** Elements and members of all of them together. */
  readonly maxItems: number;
  readonly maxDepth: number;
}

/**
 * Whether a value from outside is plain data within bounds, found out without recursion and without
 * ever doing more work than the bounds allow.
 */
export function boundedStructuredValue(value: unknown, bounds: StructuredValueBounds): boolean {
  const stack: { value: unknown; depth: number }[] = [{ value, depth: 0 }];
  const met = new Set<object>();
  let items = 0;
  let textLeft = bounds.maxTextBytes;
  const countText = (text: string): boolean => {
    const bytes = boundedUtf8Length(text, textLeft);
    textLeft -= bytes ?? 0;
    return bytes !== null;
  };
  for (let entry = stack.pop(); entry !== undefined; entry = stack.pop()) {
    const { value: current, depth } = entry;
    if (current === null || typeof current === 'boolean') continue;
    if (typeof current === 'number' && Number.isFinite(current)) continue;
    if (typeof current === 'string' && countText(current)) continue;
    if (typeof current !== 'object' || depth >= bounds.maxDepth || met.has(current)) return false;
    met.add(current);
    if (met.size > bounds.maxNodes) return false;
    if (Array.isArray(current)) {
      items += current.length;
      if (items > bounds.maxItems) return false;
      for (const item of current as readonly unknown[]) stack.push({ value: item, depth: depth + 1 });
    } else {
      if (!isPlainRecord(current)) return false;
      const members = Object.entries(current);
      items += members.length;
      if (items > bounds.maxItems || !members.every(([key]) => countText(key))) return false;
      for (const [, member] of members) stack.push({ value: member, depth: depth + 1 });
    }
  }
  return true;
}

/** UTF-8 length of a text without NUL, or null as soon as it is over the limit. */
function boundedUtf8Length(text: string, limit: number): number | null {
  if (text.length > limit) return null;
  let bytes = 0;
  for (let index = 0; index < text.length; index += 1) {
    const unit = text.charCodeAt(index);
    if (unit === 0) return null;
    if (unit < 0x80) bytes += 1;
    else if (unit < 0x800) bytes += 2;
    else if (isSurrogatePair(unit, text.charCodeAt(index + 1))) {
      bytes += 4;
      index += 1;
    } else bytes += 3;
    if (bytes > limit) return null;
  }
  return bytes;
}

function isSurrogatePair(first: number, second: number): boolean {
  return first >= 0xd800 && first < 0xdc00 && second >= 0xdc00 && second < 0xe000;
}

/** Whether a plugin may store the value under one of its configuration keys; absent removes the key. */
export function isPluginSettingValue(value: unknown): boolean {
  if (value === undefined) return true;
  const within = boundedStructuredValue(value, {
    maxTextBytes: MAX_PLUGIN_CONFIG_VALUE_BYTES,
    maxNodes: MAX_PLUGIN_CONFIG_VALUE_NODES,
    maxItems: MAX_PLUGIN_CONFIG_VALUE_ITEMS,
    maxDepth: MAX_PLUGIN_CONFIG_VALUE_DEPTH,
  });
  return within && boundedUtf8Length(JSON.stringify(value), MAX_PLUGIN_CONFIG_VALUE_BYTES) !== null;
}
