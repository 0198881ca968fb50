/** The smallest checks of the worker protocol. Like all of them they answer true or false and never throw. */
import { isRecord } from '../../../shared/records/members.ts';
import { utf8Length } from '../../../shared/json/utf8.ts';
import { PLUGIN_WORKER_LIMITS, PLUGIN_WORKER_PATH_LENGTH, PLUGIN_WORKER_PICK_LIMITS } from '../limits.ts';

const IDENTIFIER = /^[A-Za-z0-9_-][A-Za-z0-9_.:/@-]*$/;
export const LANGUAGE_CODE_RE = /^[a-z]{2,3}(?:-[A-Za-z0-9]{2,8}){0,3}$/;
const MAX_TEXT_LANGUAGES = 16;

/** A text that a running plugin hands over to be shown: itself, or one for each language with English among them. */
export type LocalizedTextValue = string | { readonly en: string; readonly [language: string]: string };

export {
  exactArrayValues,
  hasExactKeys,
  hasOnlyDataMembers,
  hasOnlyKeys,
  isBoolean,
  isRecord,
  isWholeNumber,
} from '../../../shared/records/members.ts';

/** A text of at most so many UTF-16 units; the empty one passes. */
export function isString(value: unknown, max: number): value is string {
  return typeof value === 'string' && value.length <= max;
}

export function isNonEmptyString(value: unknown, max: number): value is string {
  return isString(value, max) && value !== '';
}

/** A finite number. */
export function isNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

/** The id of a request, an item or a call. Ref handles, plugin ids and UUIDs are identifiers too. */
export function isIdentifier(value: unknown): value is string {
  return isString(value, PLUGIN_WORKER_LIMITS.idLength) && IDENTIFIER.test(value);
}

export function isErrorText(value: unknown): value is string {
  return isString(value, PLUGIN_WORKER_LIMITS.errorLength);
}

/** The form of a path alone. Whether the plugin may touch it is decided where the call is served. */
export function isPath(value: unknown): value is string {
  return isNonEmptyString(value, PLUGIN_WORKER_PATH_LENGTH) && !value.includes('\0');
}
export const isPluginViewPath = isPath;

/** Not the manifest's `isLocalizedText`: this one is bounded, takes blanks, and knows no catalogue keys. */
export function isLocalizedTextValue(
  value: unknown,
  max: number = PLUGIN_WORKER_PICK_LIMITS.textLength,
): value is LocalizedTextValue {
  if (!isRecord(value)) return isNonEmptyString(value, max);
  const texts = Object.entries(value);
  return (
    texts.length <= MAX_TEXT_LANGUAGES &&
    texts.some(([language]) => language === 'en') &&
    texts.every(([language, text]) => LANGUAGE_CODE_RE.test(language) && isNonEmptyString(text, max))
  );
}

export function utf8TextWithin(value: unknown, maxBytes: number): value is string {
  return isString(value, maxBytes) && utf8Length(value) <= maxBytes;
}

/** The record itself; anything else counts as an empty one. */
export function membersOf(value: unknown): Readonly<Record<string, unknown>> {
  return isRecord(value) ? value : {};
}
