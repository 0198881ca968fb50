/** A plugin's message catalogue as a flat record of bounded texts. Whether its messages parse is a check of its own. */
import { isRecord, isString } from '../workers/argument-primitives/primitives.ts';
import { WIRE_FORBIDDEN_KEYS } from '../workers/limits.ts';

/** A whole chain of catalogues travels in the message that starts the plugin's worker. */
export const PLUGIN_LOCALE_LIMITS = Object.freeze({
  maxTags: 32,
  maxEntries: 4096,
  maxValueLength: 4096,
  maxChain: 4,
  maxBytes: 1024 * 1024,
});

const LOCALE_TAG = /^[A-Za-z]{2,3}(?:-[A-Za-z0-9]{2,8}){0,3}$/;
const CATALOGUE_KEY = /^[A-Za-z0-9_][A-Za-z0-9_.-]{0,127}$/;

export function isPluginLocaleTag(value: unknown): value is string {
  return typeof value === 'string' && LOCALE_TAG.test(value);
}

export function isPluginLocaleKey(value: unknown): value is string {
  return typeof value === 'string' && CATALOGUE_KEY.test(value) && !WIRE_FORBIDDEN_KEYS.has(value);
}

export function pluginLocaleCatalogueIssue(value: unknown): 'shape' | 'entries' | 'key' | 'value' | null {
  if (!isRecord(value)) return 'shape';
  const entries = Object.entries(value);
  if (entries.length > PLUGIN_LOCALE_LIMITS.maxEntries) return 'entries';
  for (const [key, text] of entries) {
    if (!isPluginLocaleKey(key)) return 'key';
    if (!isString(text, PLUGIN_LOCALE_LIMITS.maxValueLength)) return 'value';
  }
  return null;
}

/** A record with a locale's `tag` and its `entries`. Further members are for the caller to judge. */
export function isPluginLocaleCatalogue(
  value: unknown,
): value is { readonly tag: string; readonly entries: Readonly<Record<string, string>> } {
  return isRecord(value) && isPluginLocaleTag(value['tag']) && pluginLocaleCatalogueIssue(value['entries']) === null;
}
