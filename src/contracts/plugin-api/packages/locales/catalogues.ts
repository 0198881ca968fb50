/** A plugin's catalogue files and their declaration. A file is kept only when both of its tests answer null. */
import { isRecord, isString } from '../../workers/argument-primitives/primitives.ts';
import { manifestIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import { manifestValues } from '../manifest-reading.ts';
import {
  isPluginLocaleKey,
  isPluginLocaleTag,
  LOCALE_KEY,
  MAX_LOCALE_TAG_LENGTH,
  PLUGIN_LOCALE_LIMITS as LIMITS,
  RESERVED_KEYS,
} from './limits.ts';
import { pluginMessageVariables, type PluginMessageFault } from './messages.ts';

export interface PluginLocaleCatalogue {
  readonly tag: string;
  readonly entries: Readonly<Record<string, string>>;
}

/**
 * `key` is absent for "shape" and "keys", `count` comes with "keys" alone, and `at` with the
 * faults that `pluginMessageVariables` finds.
 */
export interface PluginLocaleBundleIssue {
  readonly reason: 'shape' | 'keys' | 'reservedKey' | 'keyLength' | 'key' | 'depth' | 'message' | PluginMessageFault;
  readonly key?: string;
  readonly at?: number;
  readonly count?: number;
}

/** The first test of a file: a flat map of bounded texts. */
export function pluginLocaleCatalogueIssue(value: unknown): 'shape' | 'entries' | 'key' | 'value' | null {
  if (!isRecord(value)) return 'shape';
  const keys = Object.keys(value);
  if (keys.length > LIMITS.maxEntries) return 'entries';
  for (const key of keys) {
    if (!isPluginLocaleKey(key)) return 'key';
    if (!isString(value[key], LIMITS.maxValueLength)) return 'value';
  }
  return null;
}

/** The second: every message parses. */
export function pluginLocaleBundleIssue(bundle: unknown): PluginLocaleBundleIssue | null {
  if (!isRecord(bundle)) return { reason: 'shape' };
  const entries = Object.entries(bundle);
  if (entries.length > LIMITS.maxKeys) return { reason: 'keys', count: entries.length };
  for (const [key, message] of entries) {
    // Must be tested by name: "__proto__" fits the pattern of `LOCALE_KEY` and would otherwise
    // pass.
    if (RESERVED_KEYS.has(key)) return { reason: 'reservedKey', key };
    if (key.length > LIMITS.maxKeyLength) return { reason: 'keyLength', key };
    if (!LOCALE_KEY.test(key)) return { reason: 'key', key };
    // Arrays count as nesting too. Null is excluded here and is refused as "message" on the next
    // line.
    if (typeof message === 'object' && message !== null) return { reason: 'depth', key };
    if (typeof message !== 'string') return { reason: 'message', key };
    const variables = pluginMessageVariables(message);
    if (!variables.ok) return { reason: variables.reason, key, at: variables.at };
  }
  return null;
}

/** A catalogue on its way to a worker. Which other members the record may have is for its message to say. */
export function isPluginLocaleCatalogue(value: unknown): value is PluginLocaleCatalogue {
  return isRecord(value) && isPluginLocaleTag(value['tag']) && pluginLocaleCatalogueIssue(value['entries']) === null;
}

/**
 * Answers with the first fault. What counts as a relative path is left to the caller's test.
 */
export function pluginLocaleContributionIssue(
  locales: unknown,
  isRelativePath: (path: unknown) => boolean,
): PluginManifestIssue | null {
  if (locales === undefined) return null;
  if (!isRecord(locales)) return manifestIssue('localesObject');
  const entries = Object.entries(locales);
  if (entries.length > LIMITS.maxTags) return manifestIssue('localesLimit', { max: LIMITS.maxTags });
  const seen = new Set<string>();
  for (const [tag, path] of entries) {
    if (!isPluginLocaleTag(tag)) return manifestIssue('localeTag', { tag });
    // Tags that differ only in case are the same tag, as "pt-BR" and "pt-br".
    // `resolvePluginLocaleTags` looks them up in lower case, where the later one would replace the
    // earlier.
    if (seen.has(tag.toLowerCase())) return manifestIssue('localeTagDuplicate', { tag });
    seen.add(tag.toLowerCase());
    if (!isRelativePath(path)) return manifestIssue('localePath', { tag });
  }
  return null;
}

export function pluginDefaultLocaleIssue(tag: unknown, locales: unknown): PluginManifestIssue | null {
  if (tag === undefined) return null;
  if (!isPluginLocaleTag(tag)) return manifestIssue('localeDefaultTag', { tag });
  // The default may differ in case from the declared tag. With no `locales` at all, any default is
  // undeclared.
  const declared = isRecord(locales) && Object.keys(locales).some((name) => name.toLowerCase() === tag.toLowerCase());
  return declared ? null : manifestIssue('localeDefaultUndeclared', { tag });
}

/** The declared tags to consult, as they are spelled there: the most specific first, the fallback's last. */
export function resolvePluginLocaleTags(declared: unknown, language: unknown, fallback: unknown): string[] {
  const tags = manifestValues(declared).filter(isPluginLocaleTag);
  // Leads from the lower-case form back to the declared spelling, which is what the answer must
  // hold.
  const byLowerCase = new Map(tags.map((tag) => [tag.toLowerCase(), tag]));
  // A set keeps the first place of a tag, so one that the language and the fallback share is
  // listed once, with the language's.
  const chain = new Set<string>();
  for (const wanted of [language, fallback]) {
    // A wanted tag that is no text or is too long is skipped, and the other one is still
    // consulted.
    if (!isString(wanted, MAX_LOCALE_TAG_LENGTH)) continue;
    const pieces = wanted.toLowerCase().split('-').filter(Boolean);
    // Drops the last piece after each look-up: "pt-br-aa" is tried as itself, then as "pt-br",
    // then as "pt". Tags that are not declared leave no gap.
    for (; pieces.length > 0; pieces.pop()) {
      const tag = byLowerCase.get(pieces.join('-'));
      if (tag !== undefined) chain.add(tag);
    }
  }
  // The cut falls on the end of the fallback: if pt-BR-aa, pt-BR, pt, en-GB and en are all found,
  // en is dropped.
  return [...chain].slice(0, LIMITS.maxChain);
}
