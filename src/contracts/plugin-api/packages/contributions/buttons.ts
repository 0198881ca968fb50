/** Buttons that run a plugin's command: above each group of editors, and in the activity bars. */
import { isContributionId } from '../../contracts/identity.ts';
import { isLocalizedText } from '../../contracts/localized-text.ts';
import { isPluginIconId, pluginIconIssue } from '../../views/icons.ts';
import { isRecord } from '../../workers/argument-primitives/primitives.ts';
import { oneOf, optional, type Members, type Shaped } from '../../workers/argument-primitives/shapes.ts';
import { manifestIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import { manifestProperty } from '../manifest-reading.ts';
import { isPluginCommandId } from './commands.ts';
import { faultyField, isRepeat, optionalListIssue } from './rows.ts';

const MAX_TOOLBAR_BUTTONS = 8;
const MAX_ACTIVITY_ACTIONS = 16;

/**
 * The one table both checks a button and gives its type, so a field changed here changes the two
 * together.
 */
const TOOLBAR_BUTTON = { command: isPluginCommandId, title: isLocalizedText, icon: optional(isPluginIconId) };
export type PluginToolbarButton = Shaped<typeof TOOLBAR_BUTTON>;

/**
 * The icon is required here, while a toolbar button may go without. `placement` may be absent or
 * "bottom-left".
 */
const ACTIVITY_ACTION = {
  id: isContributionId,
  command: isPluginCommandId,
  title: isLocalizedText,
  icon: isPluginIconId,
  placement: optional(oneOf('bottom-left')),
};
export type PluginActivityAction = Shaped<typeof ACTIVITY_ACTION>;

/** A toolbar button is known by its command. */
export function pluginToolbarContributionIssue(
  buttons: unknown,
  commandIds: ReadonlySet<string>,
): PluginManifestIssue | null {
  // The fresh set below means that a command can't stand twice in the toolbar but may also be that
  // of an activity action.
  const list = { name: 'toolbar', max: MAX_TOOLBAR_BUTTONS, members: TOOLBAR_BUTTON, key: 'command' };
  return buttonsIssue(buttons, list, commandIds, new Set());
}

/** Adds each action's id to `chromeIds`: the docks know actions and panels by one key. */
export function pluginActivityActionContributionIssue(
  actions: unknown,
  commandIds: ReadonlySet<string>,
  chromeIds: Set<string>,
): PluginManifestIssue | null {
  // Known by `id`, so two actions may run the same command.
  const list = { name: 'activityActions', max: MAX_ACTIVITY_ACTIONS, members: ACTIVITY_ACTION, key: 'id' };
  return buttonsIssue(actions, list, commandIds, chromeIds);
}

function buttonsIssue(
  buttons: unknown,
  { name, max, members, key }: { name: string; max: number; members: Members; key: string },
  commandIds: ReadonlySet<unknown>,
  taken: Set<unknown>,
): PluginManifestIssue | null {
  const list = `contributes.${name}`;
  return optionalListIssue(buttons, { invalid: 'rowsArray', tooLong: 'rowsLimit', max, vars: { list } }, (button) => {
    // Read before the button is checked, because the issues name it; a button without the key is
    // reported with an empty id.
    const id = manifestProperty(button, key) ?? '';
    // For a button that is no record, the key itself is named as the faulty field.
    const field = isRecord(button) ? faultyField(button, members) : key;
    if (field === 'icon') return pluginIconIssue(manifestProperty(button, 'icon'), { ids: true });
    if (field !== null) return manifestIssue('rowField', { list, id, field });
    // Only a button whose fields are all valid gets this far. Its id is taken before the command
    // is checked, so `chromeIds` may hold ids from a list that is then refused.
    if (isRepeat(taken, id)) return manifestIssue('rowDuplicate', { list, id });
    const command = manifestProperty(button, 'command');
    return commandIds.has(command) ? null : manifestIssue('rowUnknownCommand', { list, command });
  });
}
