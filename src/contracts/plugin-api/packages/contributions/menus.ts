/** A plugin's commands in the workbench's menus. */
import { isNumber, isRecord } from '../../workers/argument-primitives/primitives.ts';
import { manifestIssue, unknownFieldIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import { isDeclaredCommand, optionalListIssue } from './rows.ts';
import { pluginWhenClauseIssue } from './when-clauses.ts';

export const MAX_PLUGIN_MENU_ENTRIES = 64;
/**
 * Bounds the order on both sides of zero: -10000 and 10000 pass, 10001 and -10001 don't.
 */
export const MAX_PLUGIN_MENU_ORDER = 10_000;
/**
 * `as const` keeps the three literals, from which `PluginMenuPlacement` is derived. A new
 * placement is added here alone.
 */
export const PLUGIN_MENU_PLACEMENTS = Object.freeze(['editor', 'tab', 'explorer'] as const);
export type PluginMenuPlacement = (typeof PLUGIN_MENU_PLACEMENTS)[number];

const MENU_ENTRY_FIELDS = ['placement', 'command', 'order', 'when'];

export interface PluginMenuDeclaration {
  readonly placement: PluginMenuPlacement;
  readonly command: string;
  readonly order?: number;
  readonly when?: string;
}

export function pluginMenuContributionIssue(
  menus: unknown,
  commandIds: ReadonlySet<string> = new Set(),
): PluginManifestIssue | null {
  const rule = { invalid: 'menusArray', tooLong: 'menusLimit', max: MAX_PLUGIN_MENU_ENTRIES } as const;
  return optionalListIssue(menus, rule, (entry) => {
    if (!isRecord(entry)) return manifestIssue('menuShape');
    const unknown = unknownFieldIssue(entry, MENU_ENTRY_FIELDS, 'contributes.menus[]');
    if (unknown) return unknown;
    // A missing order counts as 0 and so passes the range test below; the entry itself isn't
    // changed.
    const { placement, command, order = 0, when } = entry;
    // `some` compares with a value of unknown type, which `includes` on this typed list would not
    // accept.
    if (!PLUGIN_MENU_PLACEMENTS.some((known) => known === placement)) {
      return manifestIssue('menuPlacement', { placement, placements: PLUGIN_MENU_PLACEMENTS.join(', ') });
    }
    if (!isDeclaredCommand(command, commandIds)) return manifestIssue('menuUnknownCommand', { command });
    if (!isNumber(order) || Math.abs(order) > MAX_PLUGIN_MENU_ORDER) return manifestIssue('menuOrder', { command });
    // The clause comes last, and its result is the entry's. Entries aren't compared with one
    // another, so a command may stand in several menus.
    return pluginWhenClauseIssue(when);
  });
}
