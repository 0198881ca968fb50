/** Whether a value is a bounded tree of plain JSON data, and how large it would be as text. */
import { utf8Length } from '../json/utf8.ts';
import { isRecord } from '../records/members.ts';
import { AGENT_ACTION_LIMITS, AI_TASK_GRAPH_LIMITS, type AiTaskGraphBounds } from './limits.ts';

export type AiTaskGraphReason = 'bytes' | 'depth' | 'nodes' | 'string' | 'array' | 'object' | 'value';
export type AiTaskGraphInspection =
  | { readonly ok: true; readonly bytes: number }
  | { readonly ok: false; readonly reason: AiTaskGraphReason };

export const rawUtf8Bytes = utf8Length;

const ESCAPED_OR_BEYOND_ASCII = /[^ !#-[\]-\x7f]/;

/** The UTF-8 size of a text written as a JSON string. */
export function jsonStringBytes(text: string): number {
  if (!ESCAPED_OR_BEYOND_ASCII.test(text)) return text.length + 2;
  let bytes = 2;
  for (let index = 0; index < text.length; index += 1) {
    const unit = text.charCodeAt(index);
    if (unit >= 0xd800 && unit < 0xe000) {
      const isPair = unit < 0xdc00 && (text.charCodeAt(index + 1) & 0xfc00) === 0xdc00;
      bytes += isPair ? 4 : 6;
      if (isPair) index += 1;
    } else bytes += unitBytes(unit);
  }
  return bytes;
}

function unitBytes(unit: number): number {
  if (unit >= 0x800) return 3;
  if (unit >= 0x80) return 2;
  if (unit >= 0x20) return unit === 0x22 || unit === 0x5c ? 2 : 1;
  return (unit >= 8 && unit <= 10) || unit === 12 || unit === 13 ? 2 : 6;
}

/**
 * Measures a value as its JSON text without making that text. It refuses whatever JSON would change or a reader could
 * find different a moment later: holes, hidden and computed members, class instances, and an object reached twice (so
 * copy a record that is to stand in two places).
 */
export function inspectAiTaskGraph(
  value: unknown,
  maxBytes = Infinity,
  bounds: AiTaskGraphBounds = AI_TASK_GRAPH_LIMITS,
): AiTaskGraphInspection {
  try {
    const outcome = measure(value, maxBytes, bounds);
    return typeof outcome === 'number' ? { ok: true, bytes: outcome } : { ok: false, reason: outcome };
  } catch {
    return { ok: false, reason: 'value' };
  }
}

/**
 * The same for what `JSON.parse` has just made: such a value can only be too large, so that a whole ledger is measured
 * in a fraction of the time.
 */
export function inspectParsedJson(
  value: unknown,
  maxBytes = Infinity,
  bounds: AiTaskGraphBounds = AI_TASK_GRAPH_LIMITS,
): AiTaskGraphInspection {
  const outcome = measure(value, maxBytes, bounds, true);
  return typeof outcome === 'number' ? { ok: true, bytes: outcome } : { ok: false, reason: outcome };
}

let isCheckingParsedJson = false;

/**
 * Runs a check of what `JSON.parse` has just made, or what was frozen since. All inspections within it are as quick as
 * `inspectParsedJson`: a large record's check inspects its parts one by one.
 */
export function checkParsedJson<Answer>(check: () => Answer): Answer {
  const before = isCheckingParsedJson;
  isCheckingParsedJson = true;
  try {
    return check();
  } finally {
    isCheckingParsedJson = before;
  }
}

function measure(
  root: unknown,
  maxBytes: number,
  bounds: AiTaskGraphBounds,
  isParsed = isCheckingParsedJson,
): number | AiTaskGraphReason {
  const values: unknown[] = [root];
  const depths = [0];
  const reached = new Set<object>();
  let nodes = 0;
  let bytes = 0;
  while (values.length > 0) {
    const value = values.pop();
    const depth = depths.pop()!;
    if (depth > bounds.maxDepth) return 'depth';
    if (++nodes > bounds.maxNodes) return 'nodes';
    if (typeof value !== 'object' || value === null) {
      if (typeof value === 'string' && isTooLong(value, bounds)) return 'string';
      const size = leafBytes(value);
      if (size === null) return 'value';
      bytes += size;
    } else {
      if (!isParsed) {
        if (reached.has(value) || !isPlainData(value)) return 'value';
        reached.add(value);
      }
      const isList = Array.isArray(value);
      const keys = isList ? null : Object.keys(value);
      const count = isList ? value.length : keys!.length;
      if (isList && count > bounds.maxArrayItems) return 'array';
      if (!isList && count > bounds.maxObjectFields) return 'object';
      // The brackets, and the commas between the members.
      bytes += 2 + Math.max(0, count - 1);
      for (let index = 0; index < count; index += 1) {
        if (isList) values.push(value[index]);
        else {
          const key = keys![index]!;
          if (isTooLong(key, bounds)) return 'string';
          bytes += jsonStringBytes(key) + 1;
          values.push((value as Readonly<Record<string, unknown>>)[key]);
        }
        depths.push(depth + 1);
      }
    }
    if (bytes > maxBytes) return 'bytes';
  }
  return bytes;
}

/** A list without holes, or a plain record, with no member that is hidden or computed. */
function isPlainData(value: object): boolean {
  const keys = Reflect.ownKeys(value);
  const count = Array.isArray(value) ? value.length : keys.length;
  if (Array.isArray(value) ? keys.length !== count + 1 : !isRecord(value)) return false;
  for (let index = 0; index < count; index += 1) {
    const key = keys[index]!;
    const member = typeof key === 'string' ? Object.getOwnPropertyDescriptor(value, key) : undefined;
    if (member?.enumerable !== true || !('value' in member)) return false;
  }
  return true;
}

function isTooLong(text: string, { maxStringBytes }: AiTaskGraphBounds): boolean {
  return text.length > maxStringBytes || (text.length * 3 > maxStringBytes && utf8Length(text) > maxStringBytes);
}

function leafBytes(value: unknown): number | null {
  if (typeof value === 'string') return jsonStringBytes(value);
  if (typeof value === 'number') return Number.isFinite(value) ? String(value).length : null;
  if (value === null || value === true) return 4;
  return value === false ? 5 : null;
}

/** The same inspection, within the bounds of agent actions. */
export function validateAgentActionGraph(value: unknown, maxBytes: number): boolean {
  return inspectAiTaskGraph(value, maxBytes, AGENT_ACTION_LIMITS.graph).ok;
}

/** Names under which a secret could travel, without their case and punctuation. */
export const SENSITIVE_KEYS: ReadonlySet<string> = new Set([
  'accesskey',
  'accesstoken',
  'apikey',
  'apitoken',
  'authorization',
  'authtoken',
  'bearertoken',
  'clientsecret',
  'cookie',
  'credential',
  'credentials',
  'idtoken',
  'passphrase',
  'passwd',
  'password',
  'privatekey',
  'refreshtoken',
  'secret',
  'secretkey',
  'secrets',
  'sessiontoken',
  'setcookie',
  'token',
]);

/** Whether to refuse the value for its members' names. Also true for what can't be read through once. */
export function agentActionHasSensitiveKeys(root: unknown): boolean {
  try {
    const values = [root];
    const reached = new Set<object>();
    while (values.length > 0) {
      const value = values.pop();
      if (typeof value !== 'object' || value === null) continue;
      if (reached.has(value)) return true;
      reached.add(value);
      for (const key of Reflect.ownKeys(value)) {
        if (typeof key !== 'string') return true;
        if (SENSITIVE_KEYS.has(key.replace(/[^A-Za-z0-9]/g, '').toLowerCase())) return true;
        const member = Object.getOwnPropertyDescriptor(value, key);
        if (!member || !('value' in member)) return true;
        values.push(member.value);
      }
    }
    return false;
  } catch {
    return true;
  }
}
