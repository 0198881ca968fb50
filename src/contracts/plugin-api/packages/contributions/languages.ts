/** Languages that a plugin adds to the editor: a name, the files it claims, and a small grammar. */
import type { LocalizedText } from '../../../shared/i18n/localized-text.ts';
import { isContributionId } from '../../contracts/identity.ts';
import { isLocalizedText } from '../../contracts/localized-text.ts';
import { asText } from '../../contracts/own.ts';
import { isPluginViewEditorGrammar, type PluginViewEditorGrammar } from '../../views/editor-grammar.ts';
import { isRecord } from '../../workers/argument-primitives/primitives.ts';
import { either, type AnyTest } from '../../workers/argument-primitives/shapes.ts';
import { manifestIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import { manifestContribution, manifestRows, manifestValues } from '../manifest-reading.ts';
import { isFileNameSuffix, isWholeFileName } from './file-types.ts';
import { isRepeat, listIssue, optionalListIssue } from './rows.ts';

export const MAX_PLUGIN_LANGUAGES = 32;
export const MAX_PLUGIN_LANGUAGE_EXTENSIONS = 32;

/** A suffix such as ".d.ts", or a whole name such as "Justfile". */
export const isPluginLanguageExtension = either(isFileNameSuffix, isWholeFileName);

/**
 * The declaration as the manifest writes it. `pluginLanguageClaims` turns it into a claim by
 * adding the plugin's id and lowering the extensions.
 */
export interface PluginLanguageDeclaration {
  readonly id: string;
  readonly name: LocalizedText;
  readonly extensions: readonly string[];
  readonly grammar?: PluginViewEditorGrammar;
}

/** Its extensions are in lower case. */
export interface PluginLanguageClaim extends PluginLanguageDeclaration {
  readonly pluginId: string;
}

/**
 * Returns the first issue found, or null. The caller may replace the three tests, but must then
 * pass all of them, since the defaults stand in for the whole object and not for single members.
 */
export function pluginLanguageContributionIssue(
  languages: unknown,
  tests: Readonly<Record<'isGrammar' | 'isLocalizedText' | 'isContributionId', AnyTest>> = {
    isGrammar: isPluginViewEditorGrammar,
    isLocalizedText,
    isContributionId,
  },
): PluginManifestIssue | null {
  const ids = new Set<unknown>();
  // Lives as long as the whole check, so an extension may occur once among all the languages of
  // the plugin, not just once in each.
  const claimed = new Set<string>();
  const rule = { invalid: 'languagesArray', tooLong: 'languagesLimit', max: MAX_PLUGIN_LANGUAGES } as const;
  return optionalListIssue(languages, rule, (language) => {
    if (!isRecord(language)) return manifestIssue('languageShape');
    const { id, name, extensions, grammar } = language;
    if (!tests.isContributionId(id)) return manifestIssue('languageId');
    if (isRepeat(ids, id)) return manifestIssue('languageDuplicate', { id });
    if (!tests.isLocalizedText(name)) return manifestIssue('languageName', { id });
    // Runs only once the id has passed, because the issues about extensions name the language by
    // it.
    const issue = extensionsIssue(id, extensions, claimed);
    // The grammar comes last and is tested only if the extensions raised no issue. It may be left
    // out, but a `null` is not the same as leaving it out and goes through the test.
    return (
      issue ?? (grammar === undefined || tests.isGrammar(grammar) ? null : manifestIssue('languageGrammar', { id }))
    );
  });
}

/**
 * Adds each accepted extension to the caller's `claimed`. With ".q" in one language and ".q" again
 * in the next, the second is refused. That issue names the extension without an id, as the earlier
 * claim may belong to another language.
 */
function extensionsIssue(id: unknown, extensions: unknown, claimed: Set<string>): PluginManifestIssue | null {
  const max = MAX_PLUGIN_LANGUAGE_EXTENSIONS;
  const rule = { invalid: 'languageExtensions', tooLong: 'languageExtensionsLimit', max, nonEmpty: true } as const;
  return listIssue(extensions, { ...rule, vars: { id } }, (extension) => {
    if (!isPluginLanguageExtension(extension)) return manifestIssue('languageExtension', { id, extension });
    return isRepeat(claimed, extension) ? manifestIssue('languageExtensionDuplicate', { extension }) : null;
  });
}

/** For an admitted manifest: nothing is checked again. */
export function pluginLanguageClaims(manifest: unknown, pluginId: string): PluginLanguageClaim[] {
  // The casts rest on the earlier admission, so call this only after
  // `pluginLanguageContributionIssue` found nothing. Extensions are lowered here and not by the
  // check: "Queryfile" in a manifest is claimed as "queryfile". `grammar` is spread in only when
  // it was given, so a claim without one has no such key at all, rather than one that holds
  // undefined.
  return manifestRows(manifestContribution(manifest, 'languages')).map(({ id, name, extensions, grammar }) => ({
    pluginId,
    id: id as string,
    name: name as LocalizedText,
    extensions: manifestValues(extensions).map((extension) => asText(extension).toLowerCase()),
    ...(grammar !== undefined && { grammar: grammar as PluginViewEditorGrammar }),
  }));
}
