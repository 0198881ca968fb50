/** The texts of a manifest that a person reads. A running plugin's texts have `isLocalizedTextValue`. */
import type { LocalizedText } from '../../shared/i18n/localized-text.ts';
import { isPluginLocaleKey, PLUGIN_LOCALE_LIMITS } from '../packages/locales/limits.ts';
import { hasOnlyKeys, isRecord } from '../workers/argument-primitives/primitives.ts';

export type PluginTextRef = { readonly literal: string } | { readonly key: string; readonly fallback: string };

export function isNonBlankText(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

/** A literal alone, or a catalogue key with the text to show where no catalogue has it. */
export function isPluginTextRef(value: unknown): value is PluginTextRef {
  if (!isRecord(value)) return false;
  const { literal, key, fallback } = value;
  if (hasOnlyKeys(value, ['literal'])) return isNonBlankText(literal);
  return (
    hasOnlyKeys(value, ['key', 'fallback']) &&
    isPluginLocaleKey(key) &&
    isNonBlankText(fallback) &&
    fallback.length <= PLUGIN_LOCALE_LIMITS.maxValueLength
  );
}

export function isLocalizedText(value: unknown): value is LocalizedText {
  if (!isRecord(value)) return isNonBlankText(value);
  if (['key', 'fallback', 'literal'].some((name) => Object.hasOwn(value, name))) return isPluginTextRef(value);
  return Object.hasOwn(value, 'en') && Object.values(value).every(isNonBlankText);
}
