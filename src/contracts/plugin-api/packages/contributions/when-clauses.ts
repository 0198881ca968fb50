/** What a plugin's when-clause may say. */
import { parseWhenClause, whenClauseContextKeys } from '../../../shared/when-clause.ts';
import { manifestIssue, type PluginManifestIssue } from '../manifest-issue.ts';

/** The keys that the window answers. Any other would read false for ever, so it is refused. */
export const PLUGIN_WHEN_CONTEXT_KEYS: readonly string[] = Object.freeze([
  'active-target-present',
  'active-target-file',
  'active-target-document',
  'editor-focus',
  'terminal-focus',
]);

export function pluginWhenClauseIssue(when: unknown): PluginManifestIssue | null {
  if (when === undefined) return null;
  if (typeof when !== 'string') return manifestIssue('whenClauseShape');
  const clause = parseWhenClause(when);
  if (!clause) return manifestIssue('whenClauseSyntax', { when });
  const key = whenClauseContextKeys(clause).find((name) => !PLUGIN_WHEN_CONTEXT_KEYS.includes(name));
  return key === undefined ? null : manifestIssue('whenClauseUnknownKey', { key });
}
