import { isNonBlankText } from '../../contracts/localized-text.ts';
import { oneOf, type Members } from '../../workers/argument-primitives/shapes.ts';
import { manifestIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import { manifestProperty } from '../manifest-reading.ts';
import { isRepeat, optionalListIssue } from './rows.ts';

const MAX_PLUGIN_THEMES = 16;

const THEME: Members = { id: isNonBlankText, name: isNonBlankText, type: oneOf('dark', 'light') };

/** A theme is written as a theme file is: its colours, and whatever else it holds, are for the window to take or leave. */
export function pluginThemeContributionIssue(themes: unknown): PluginManifestIssue | null {
  const ids = new Set<unknown>();
  const list = 'contributes.themes';
  const rule = { invalid: 'rowsArray', tooLong: 'rowsLimit', max: MAX_PLUGIN_THEMES, vars: { list } } as const;
  return optionalListIssue(themes, rule, (theme) => {
    const id = manifestProperty(theme, 'id') ?? '';
    const [field] = Object.entries(THEME).find(([name, test]) => !test(manifestProperty(theme, name))) ?? [];
    if (field !== undefined) return manifestIssue('rowField', { list, id, field });
    return isRepeat(ids, id) ? manifestIssue('rowDuplicate', { list, id }) : null;
  });
}
