/** The rules of a plugin's commands with their buttons, and of what a person may set: its settings and themes. */
import { pluginActivityActionContributionIssue, pluginToolbarContributionIssue } from '../contributions/buttons.ts';
import { actionSlotAuthorities, pluginCommandContributionIssue } from '../contributions/commands.ts';
import { pluginSettingContributionIssue } from '../contributions/settings.ts';
import { pluginThemeContributionIssue } from '../contributions/themes.ts';
import { manifestContribution, manifestIds } from '../manifest-reading.ts';
import { ruleOf } from './rule.ts';

/**
 * Slots are judged against authorities read from the whole manifest, so an edit elsewhere in it
 * can make an unchanged command fail.
 */
export const commandsRule = ruleOf('commands', (commands, manifest) =>
  pluginCommandContributionIssue(commands, actionSlotAuthorities(manifest)),
);

export const toolbarRule = ruleOf('toolbar', (buttons, manifest) =>
  pluginToolbarContributionIssue(buttons, manifestIds(manifestContribution(manifest, 'commands'))),
);

/**
 * The ids in chromeIds come from the caller's context, not from the manifest.
 */
export const activityActionsRule = ruleOf('activityActions', (actions, manifest, { chromeIds }) =>
  pluginActivityActionContributionIssue(actions, manifestIds(manifestContribution(manifest, 'commands')), chromeIds),
);

/**
 * This rule has to stay for "settings" to be admitted as a kind, since settingPresentationRule,
 * which checks defaults and bounds, names none.
 */
export const settingsRule = ruleOf('settings', pluginSettingContributionIssue);

export const themesRule = ruleOf('themes', pluginThemeContributionIssue);
