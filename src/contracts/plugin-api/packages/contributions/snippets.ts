/** A plugin's editor snippets, in groups by language. */
import type { LocalizedText } from '../../../shared/i18n/localized-text.ts';
import { isLocalizedText } from '../../contracts/localized-text.ts';
import { isNonEmptyString, isRecord } from '../../workers/argument-primitives/primitives.ts';
import { manifestIssue, unknownFieldIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import { isRepeat, listIssue, optionalListIssue } from './rows.ts';
import { parseSnippetTemplate } from './snippet-template.ts';

export const MAX_PLUGIN_SNIPPET_LANGUAGES = 32;
export const MAX_SNIPPETS_PER_LANGUAGE = 256;
export const MAX_SNIPPET_PREFIX_CHARS = 64;
/**
 * Begins with a small letter and has at most 64 characters: "c++" passes, "C" does not.
 */
export const PLUGIN_SNIPPET_LANGUAGE_RE = /^[a-z][A-Za-z0-9+#._-]{0,63}$/;

export interface PluginSnippetDeclaration {
  readonly prefix: string;
  readonly body: string;
  readonly description?: LocalizedText;
}

export interface PluginSnippetGroupDeclaration {
  readonly language: string;
  readonly snippets: readonly PluginSnippetDeclaration[];
}

export function pluginSnippetContributionIssue(groups: unknown): PluginManifestIssue | null {
  const rule = { invalid: 'snippetsArray', tooLong: 'snippetsLimit', max: MAX_PLUGIN_SNIPPET_LANGUAGES } as const;
  // The walk stops at the first fault, and a fault inside a group's own list ends the walk over
  // the groups as well.
  return optionalListIssue(groups, rule, (group) => {
    if (!isRecord(group)) return manifestIssue('snippetShape');
    const unknown = unknownFieldIssue(group, ['language', 'snippets'], 'contributes.snippets[]');
    if (unknown) return unknown;
    const { language, snippets } = group;
    // The type is tested first because RegExp.test turns its argument into text: the list ['css']
    // would otherwise match as "css".
    const isLanguage = typeof language === 'string' && PLUGIN_SNIPPET_LANGUAGE_RE.test(language);
    return isLanguage ? snippetsIssue(language, snippets) : manifestIssue('snippetLanguage', { language });
  });
}

function snippetsIssue(language: string, snippets: unknown): PluginManifestIssue | null {
  // One set for each call, so a prefix must be unique within its group, while another group may
  // use it again.
  const prefixes = new Set<string>();
  const max = MAX_SNIPPETS_PER_LANGUAGE;
  // "as const" keeps the issue keys as literal types, which ListRule asks for.
  const rule = { invalid: 'snippetsList', tooLong: 'snippetsListLimit', max, nonEmpty: true } as const;
  return listIssue(snippets, { ...rule, vars: { language } }, (snippet) => {
    if (!isRecord(snippet)) return manifestIssue('snippetShape');
    const unknown = unknownFieldIssue(snippet, ['prefix', 'body', 'description'], 'contributes.snippets[].snippets[]');
    if (unknown) return unknown;
    const { prefix, body, description } = snippet;
    // The prefix is tested before it is noted, and this issue names only the language. Later ones
    // can add the prefix, which is valid by then.
    if (!isNonEmptyString(prefix, MAX_SNIPPET_PREFIX_CHARS)) return manifestIssue('snippetPrefix', { language });
    if (isRepeat(prefixes, prefix)) return manifestIssue('snippetDuplicate', { language, prefix });
    // The parser would answer "empty" for a body that is no text. Tested here, such a body is
    // reported without a reason, and "empty" is left for ''.
    if (typeof body !== 'string') return manifestIssue('snippetBody', { language, prefix });
    // Only the verdict is used and the parsed template is dropped. A body such as "for (${1:i" has
    // no closing brace, so the issue carries the reason "brace".
    const parsed = parseSnippetTemplate(body);
    if (!parsed.ok) return manifestIssue('snippetBody', { language, prefix, reason: parsed.reason });
    if (description === undefined || isLocalizedText(description)) return null;
    return manifestIssue('snippetDescription', { language, prefix });
  });
}
