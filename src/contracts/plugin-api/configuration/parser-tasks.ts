/** How the host asks the configuration parser, which runs in a process of its own, about one text. */
import { isByteArray } from '../media/image-headers.ts';
import { hasExactKeys, isRecord } from '../workers/argument-primitives/primitives.ts';
import {
  isPluginConfigCstOperation,
  isPluginConfigOwner,
  isPluginConfigPathSegment,
  MAX_PLUGIN_CONFIG_OWNER_LENGTH,
  MAX_PLUGIN_CONFIG_SEGMENT_LENGTH,
  PLUGIN_CONFIG_CST_LIMITS as LIMITS,
  PLUGIN_CONFIG_TARGET_FORMATS,
  type PluginConfigCstOperation,
  type PluginConfigTargetFormat,
} from './formats.ts';

export const PLUGIN_CONFIG_PARSER_OPERATION = 'config-target.inspect-cst';
export const PLUGIN_CONFIG_CST_PLANNER_OPERATION = 'config-target.plan-cst';
/** A text of the largest size takes less than a second. The process may have to start first. */
export const PLUGIN_CONFIG_PARSER_DEADLINE_MS = 10_000;
/** JSON spells a character in up to six bytes. */
export const PLUGIN_CONFIG_PARSER_MAX_TASK_BYTES = 6 * LIMITS.bytes + 64 * 1024;
/**
 * Encoder and decoder of a plan both add this to the inspection bound, and have to keep doing so
 * alike.
 */
const CST_PLAN_OVERHEAD_BYTES = 8192;

const MAGIC = new TextEncoder().encode('VCT1');
/**
 * Four bytes of magic, then the format's index, the number of segments, the owner's length and a
 * zero.
 */
const HEADER_BYTES = 8;
const MAX_OWNER_BYTES = MAX_PLUGIN_CONFIG_OWNER_LENGTH;
/**
 * A valid segment is ASCII, so its limit in characters is also its limit in bytes, and each length
 * fits one byte.
 */
const MAX_SEGMENT_BYTES = MAX_PLUGIN_CONFIG_SEGMENT_LENGTH;

export interface PluginConfigInspectionTask {
  readonly format: PluginConfigTargetFormat;
  readonly owner: string;
  readonly path: readonly string[];
  readonly text: string;
}

export interface PluginConfigCstPlanTask extends PluginConfigInspectionTask {
  readonly operation: PluginConfigCstOperation;
  /**
   * Undefined stands for no value; in the encoded task it is null.
   */
  readonly value: string | number | boolean | undefined;
  readonly secret: boolean;
}

export function bytesOf(value: unknown, maxBytes: number, label: string): Uint8Array<ArrayBuffer> {
  // Anything but a string becomes empty and fails the length check. A UTF-16 unit takes at least
  // one byte, so cutting at `maxBytes + 1` units bounds the work and still leaves an overlong text
  // too long.
  const bytes = new TextEncoder().encode(typeof value === 'string' ? value.slice(0, maxBytes + 1) : '');
  if (bytes.length === 0 || bytes.length > maxBytes) throw new Error(`${label} must have 1 to ${maxBytes} bytes`);
  return bytes;
}

export function snapshotBytes(text: unknown): Uint8Array<ArrayBuffer> {
  if (typeof text !== 'string') throw new Error('config snapshot must be text');
  // The length in units is a lower bound for the bytes, so an oversized text is refused without
  // being encoded. Text within that bound can still be too large once encoded, hence the second
  // check. Empty text is allowed.
  const bytes = text.length > LIMITS.bytes ? null : new TextEncoder().encode(text);
  if (!bytes || bytes.length > LIMITS.bytes) throw new Error('config snapshot is too large');
  return bytes;
}

/** Strict, and a byte-order mark stays in the text. */
export function decodeConfigText(bytes: Uint8Array): string {
  return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
}

/** The parts back to back. The parts themselves are wiped. */
export function joinAndWipe(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const joined = new Uint8Array(parts.reduce((size, part) => size + part.length, 0));
  let offset = 0;
  for (const part of parts) {
    joined.set(part, offset);
    offset += part.length;
    // Callers must pass arrays that they no longer need, never a shared constant.
    part.fill(0);
  }
  return joined;
}

/**
 * The layout is header, one length byte per segment, owner, segments, text. The text has no length
 * of its own and runs to the end. For the path a, b and the owner my.tool it starts at 8 + 2 + 7 +
 * 2 = 19.
 */
export function encodePluginConfigInspectionTask(
  text: unknown,
  format: unknown,
  path: unknown,
  owner: unknown,
): Uint8Array<ArrayBuffer> {
  if (typeof text !== 'string') throw new Error('config snapshot must be text');
  const formatIndex = PLUGIN_CONFIG_TARGET_FORMATS.indexOf(format as PluginConfigTargetFormat);
  if (formatIndex < 0) throw new Error('config format is unsupported');
  if (!Array.isArray(path) || path.length === 0 || path.length > LIMITS.pathSegments) {
    throw new Error('config selector exceeds its segment bound');
  }
  const ownerBytes = bytesOf(owner, MAX_OWNER_BYTES, 'config owner');
  // Array.from visits holes as undefined, which bytesOf refuses; `map` would skip them.
  const segments = Array.from(path, (segment) => bytesOf(segment, MAX_SEGMENT_BYTES, 'config selector segment'));
  // Spreading copies the magic, so wiping the header afterwards leaves MAGIC intact.
  const header = Uint8Array.of(...MAGIC, formatIndex, segments.length, ownerBytes.length, 0);
  const lengths = Uint8Array.from(segments, ({ length }) => length);
  return joinAndWipe([header, lengths, ownerBytes, ...segments, snapshotBytes(text)]);
}

export function decodePluginConfigInspectionTask(bytes: unknown): PluginConfigInspectionTask {
  if (!isByteArray(bytes) || bytes.length < HEADER_BYTES || bytes.length > PLUGIN_CONFIG_PARSER_MAX_TASK_BYTES) {
    throw new Error('config parser task is malformed');
  }
  if (MAGIC.some((byte, index) => bytes[index] !== byte) || bytes[7] !== 0) {
    throw new Error('config parser task version is unsupported');
  }
  // An index beyond the list gives undefined, which the header check refuses.
  const format = PLUGIN_CONFIG_TARGET_FORMATS[bytes[4]!];
  const count = bytes[5]!;
  const ownerLength = bytes[6]!;
  if (!format || count === 0 || count > LIMITS.pathSegments || ownerLength === 0) {
    throw new Error('config parser task header is invalid');
  }
  // `subarray` stops at the end of the bytes, so a short task yields fewer lengths than `count`
  // and is caught below.
  const lengths = [...bytes.subarray(HEADER_BYTES, HEADER_BYTES + count)];
  if (lengths.length < count || lengths.some((length) => length === 0 || length > MAX_SEGMENT_BYTES)) {
    throw new Error('config selector length is invalid');
  }
  const textStart = lengths.reduce((sum, length) => sum + length, HEADER_BYTES + count + ownerLength);
  // A start equal to the whole length is valid and means empty text.
  if (ownerLength > MAX_OWNER_BYTES || textStart > bytes.length) {
    throw new Error('config parser task payload is truncated');
  }
  if (bytes.length - textStart > LIMITS.bytes) throw new Error('config snapshot is too large');
  let offset = HEADER_BYTES + count;
  // The old `offset` is read as the start before the second argument moves it on. The calls
  // therefore have to follow the byte order: the owner first, then the segments.
  const next = (length: number): string => decodeConfigText(bytes.subarray(offset, (offset += length)));
  const owner = next(ownerLength);
  const path = Object.freeze(lengths.map(next));
  // The encoder checks only sizes. A segment such as "a b" can be encoded and is refused here.
  if (!isPluginConfigOwner(owner) || !path.every(isPluginConfigPathSegment)) {
    throw new Error('config parser task identity is invalid');
  }
  return Object.freeze({ format, owner, path, text: decodeConfigText(bytes.subarray(textStart)) });
}

/**
 * Encoding and decoding again puts loose arguments through the rules of both directions and
 * returns a frozen task. The bytes in between are wiped in either case.
 */
function checkedInspection(text: unknown, format: unknown, path: unknown, owner: unknown): PluginConfigInspectionTask {
  const bytes = encodePluginConfigInspectionTask(text, format, path, owner);
  try {
    return decodePluginConfigInspectionTask(bytes);
  } finally {
    bytes.fill(0);
  }
}

function isCstValue(value: unknown): value is string | number | boolean {
  // NaN and the infinities are refused, since JSON would turn them into null, which here means no
  // value.
  return typeof value === 'string' || typeof value === 'boolean' || Number.isFinite(value);
}

export function encodePluginConfigCstPlanTask(
  text: unknown,
  format: unknown,
  path: unknown,
  owner: unknown,
  operation: unknown,
  value?: unknown,
  secret?: unknown,
): Uint8Array<ArrayBuffer> {
  const checked = checkedInspection(text, format, path, owner);
  if (!isPluginConfigCstOperation(operation)) throw new Error('config CST operation is invalid');
  if (value !== undefined && value !== null && !isCstValue(value)) throw new Error('config CST value is invalid');
  // `value` is written as null when missing, because JSON.stringify drops undefined and the
  // decoder demands all seven keys. Any `secret` other than true itself becomes false.
  const bytes = new TextEncoder().encode(
    JSON.stringify({
      text: checked.text,
      format: checked.format,
      path: checked.path,
      owner: checked.owner,
      operation,
      value: value ?? null,
      secret: secret === true,
    }),
  );
  // A text of control characters grows sixfold, to 6 MiB for the largest. That leaves 72 KiB for
  // the other fields, the value among them.
  if (bytes.length <= PLUGIN_CONFIG_PARSER_MAX_TASK_BYTES + CST_PLAN_OVERHEAD_BYTES) return bytes;
  bytes.fill(0);
  throw new Error('config CST plan is too large');
}

export function decodePluginConfigCstPlanTask(bytes: unknown): PluginConfigCstPlanTask {
  const max = PLUGIN_CONFIG_PARSER_MAX_TASK_BYTES + CST_PLAN_OVERHEAD_BYTES;
  if (!isByteArray(bytes) || bytes.length > max) throw new Error('config CST plan task is malformed');
  const task: unknown = JSON.parse(decodeConfigText(bytes));
  if (!isRecord(task)) throw new Error('config CST plan task is malformed');
  if (!hasExactKeys(task, ['text', 'format', 'path', 'owner', 'operation', 'value', 'secret'])) {
    throw new Error('config CST plan task fields are invalid');
  }
  const { operation, value, secret } = task;
  // The four inspection fields meet the same checks as in a plain inspection, and before the
  // operation is looked at, so an unknown format is reported first.
  const checked = checkedInspection(task['text'], task['format'], task['path'], task['owner']);
  if (!isPluginConfigCstOperation(operation) || typeof secret !== 'boolean') {
    throw new Error('config CST plan operation is invalid');
  }
  if (value !== null && !isCstValue(value)) throw new Error('config CST plan value is invalid');
  // `??` replaces null alone: false, 0 and an empty string stay values.
  return Object.freeze({ ...checked, operation, value: value ?? undefined, secret });
}
