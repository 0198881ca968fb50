import { isSensitiveFieldName } from '../../shared/boundary/index.ts';
import { isPlainRecord } from '../../shared/channels/checks.ts';

/** An event is a few short facts to count and compare, never content. */
export const DIAG_MAX_KIND_LENGTH = 64;
export const DIAG_KIND_PATTERN = /^[a-z][a-z0-9_-]*(?:\.[a-z0-9][a-z0-9_-]*)*$/;
export const DIAG_MAX_CODE_LENGTH = 128;
export const DIAG_MAX_DURATION_MS = 24 * 60 * 60 * 1000;
export const DIAG_MAX_DIMS = 16;
export const DIAG_MAX_DIM_KEY_LENGTH = 64;
export const DIAG_MAX_DIM_VALUE_LENGTH = 200;

/** Names under which the person's own data would reach a support bundle. */
export const DIAG_FORBIDDEN_DIM_KEYS: readonly string[] = Object.freeze([
  'body',
  'content',
  'email',
  'headers',
  'path',
  'prompt',
  'query',
  'text',
  'url',
]);

export type PluginDiagnosticDimension = string | number | boolean;

/** What a plugin may tell about itself, for support bundles. */
export interface PluginDiagnosticEvent {
  readonly kind: string;
  readonly code: string;
  readonly durationMs?: number;
  readonly dims?: Readonly<Record<string, PluginDiagnosticDimension>>;
}

const FIELDS: ReadonlySet<string> = new Set(['kind', 'code', 'durationMs', 'dims']);

function isDimension(entry: [string, unknown]): entry is [string, PluginDiagnosticDimension] {
  const [name, value] = entry;
  if (name === '' || name.length > DIAG_MAX_DIM_KEY_LENGTH) return false;
  if (DIAG_FORBIDDEN_DIM_KEYS.includes(name.toLowerCase()) || isSensitiveFieldName(name)) return false;
  if (typeof value === 'string') return value.length <= DIAG_MAX_DIM_VALUE_LENGTH && !value.includes('\0');
  return typeof value === 'boolean' || Number.isFinite(value);
}

const isDuration = (value: unknown): value is number =>
  typeof value === 'number' && value >= 0 && value <= DIAG_MAX_DURATION_MS;

/** A fresh copy of the event, or null when it must be dropped. Nothing is shortened or repaired. */
export function sanitizePluginDiagnosticEvent(value: unknown): PluginDiagnosticEvent | null {
  if (!isPlainRecord(value) || Object.keys(value).some((key) => !FIELDS.has(key))) return null;
  const { kind, code, durationMs, dims } = value;
  if (typeof kind !== 'string' || kind.length > DIAG_MAX_KIND_LENGTH || !DIAG_KIND_PATTERN.test(kind)) return null;
  if (typeof code !== 'string' || code === '' || code.length > DIAG_MAX_CODE_LENGTH) return null;
  if (durationMs !== undefined && !isDuration(durationMs)) return null;
  const event = { kind, code, ...(durationMs === undefined ? {} : { durationMs }) };
  if (dims === undefined) return event;
  if (!isPlainRecord(dims)) return null;
  const dimensions = Object.entries(dims);
  if (dimensions.length > DIAG_MAX_DIMS || !dimensions.every(isDimension)) return null;
  return { ...event, dims: Object.fromEntries(dimensions) };
}
