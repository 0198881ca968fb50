/** The smallest checks of the worker protocol. Like all of them they answer true or false and never throw. */
import { isPlainRecord } from '../../../shared/channels/checks.ts';
import { utf8Length } from '../../../shared/json/utf8.ts';
import { PLUGIN_WORKER_LIMITS, PLUGIN_WORKER_PATH_LENGTH, PLUGIN_WORKER_PICK_LIMITS } from '../limits.ts';

const IDENTIFIER = /^[A-Za-z0-9_-][A-Za-z0-9_.:/@-]*$/;
export const LANGUAGE_CODE_RE = /^[a-z]{2,3}(?:-[A-Za-z0-9]{2,8}){0,3}$/;
const MAX_TEXT_LANGUAGES = 16;

/** A text that a running plugin hands over to be shown: itself, or one for each language with English among them. */
export type LocalizedTextValue = string | { readonly en: string; readonly [language: string]: string };

export const isRecord = isPlainRecord;

/** No own key outside the list. It requires none of them: that is for each member's own rule. */
export function hasOnlyKeys(record: object, keys: readonly string[]): boolean {
  return Reflect.ownKeys(record).every((key) => typeof key === 'string' && keys.includes(key));
}

/** No member is computed, so that what a check has read is what its caller reads. */
export function hasOnlyDataMembers(record: object): boolean {
  return Object.values(Object.getOwnPropertyDescriptors(record)).every((member) => 'value' in member);
}

/** A text of at most so many UTF-16 units; the empty one passes. */
export function isString(value: unknown, max: number): value is string {
  return typeof value === 'string' && value.length <= max;
}

export function isNonEmptyString(value: unknown, max: number): value is string {
  return isString(value, max) && value !== '';
}

export function isBoolean(value: unknown): value is boolean {
  return typeof value === 'boolean';
}

/** A finite number. */
export function isNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

/** A safe integer within the bounds, both included. */
export function isWholeNumber(value: unknown, min = 0, max = Number.MAX_SAFE_INTEGER): value is number {
  return Number.isSafeInteger(value) && (value as number) >= min && (value as number) <= max;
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

/** Its own keys, symbols among them, are exactly these, and each is an enumerable member that isn't computed. */
export function hasExactKeys(value: object, keys: readonly string[]): boolean {
  return Reflect.ownKeys(value).length === keys.length && keys.every((key) => isPlainMember(value, key));
}

/** The elements of a list of at most so many that has no hole, no computed element and no other member. */
export function exactArrayValues(value: unknown, max: number): readonly unknown[] | null {
  if (!Array.isArray(value) || value.length > max || Reflect.ownKeys(value).length !== value.length + 1) return null;
  return [...value.keys()].every((index) => isPlainMember(value, index)) ? [...value] : null;
}

function isPlainMember(container: object, key: PropertyKey): boolean {
  const member = Object.getOwnPropertyDescriptor(container, key);
  return member?.enumerable === true && 'value' in member;
}

/** The record itself; anything else counts as an empty one. */
export function membersOf(value: unknown): Readonly<Record<string, unknown>> {
  return isRecord(value) ? value : {};
}
