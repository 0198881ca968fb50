import { PLUGIN_CONFIG_CST_LIMITS as LIMITS } from '#contracts/plugin-api/configuration/formats.ts';
import type { ScannedFormat } from './document.ts';
import { refuse } from './refusal.ts';

/** Also what only some readers take for a line break, or refuse. */
// eslint-disable-next-line no-control-regex -- these are what it finds
const CONTROL_RE = /[\u0000-\u001f\u007f-\u009f\u2028\u2029\ufffe\uffff]/;

/** A value as the format writes it, on one line. */
export function encode(format: ScannedFormat, value: unknown): string {
  if (typeof value === 'boolean') return String(value);
  if (typeof value === 'number' && Number.isFinite(value)) {
    const written = String(value);
    // TOML's integers have 64 bits.
    return format === 'toml' && /^-?[0-9]{17,}$/.test(written) ? refuse('value-unencodable') : written;
  }
  if (typeof value !== 'string' || value.length > LIMITS.valueLength || CONTROL_RE.test(value)) {
    return refuse('value-unencodable');
  }
  if (format === 'json') return JSON.stringify(value);
  // Only JSON can write half of a surrogate pair.
  if (!value.isWellFormed()) refuse('value-unencodable');
  if (format === 'toml') return JSON.stringify(value);
  if (format === 'yaml') return `'${value.replaceAll("'", "''")}'`;
  // Some readers take the backslash before the closing quote for its escape.
  return /'|\\$/.test(value) ? refuse('value-unencodable') : `'${value}'`;
}
