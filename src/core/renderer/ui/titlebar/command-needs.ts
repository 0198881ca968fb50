/*
 * Gives the translated hint for a command that cannot run at present. A table names the need of
 * particular commands, and a command without an entry falls back on its category. The main menu
 * asks for the hint only where an entry is disabled and shows it as that entry's title.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { COMMAND_CATEGORIES, type MenuAction } from '#core/shared/settings/commands.ts';

/**
 * Partial on purpose of its type: a command missing here compiles and gets the general hint of
 * `commandNeeds`, whereas a key that is no `MenuAction` is a type error.
 */
const NEEDS: { readonly [Action in MenuAction]?: MessageKey } = {
  'close-project': 'commands.needs.folder',
  'open-project-config': 'commands.needs.folder',
  'create-launch-file': 'commands.needs.folder',
  'run-task': 'commands.needs.folder',
  'run-build-task': 'commands.needs.folder',
  'configure-task': 'commands.needs.folder',
  'run-npm-script': 'commands.needs.folder',
  'run-configuration': 'commands.needs.folder',
  'import-coverage': 'commands.needs.folder',
  'profile-current-file': 'commands.needs.folder',
  'split-right': 'commands.needs.tab',
  'split-down': 'commands.needs.tab',
  'close-tab': 'commands.needs.tab',
  'close-all-tabs': 'commands.needs.tab',
  undo: 'commands.needs.tab',
  redo: 'commands.needs.tab',
  'save-all': 'commands.needs.unsaved',
  'toggle-preview': 'commands.needs.preview',
  'show-type-hierarchy': 'commands.needs.typeHierarchy',
  'debug-stop': 'commands.needs.debugging',
  'debug-restart': 'commands.needs.debugging',
  'debug-pause': 'commands.needs.running',
  'debug-step-over': 'commands.needs.stopped',
  'debug-step-into': 'commands.needs.stopped',
  'debug-step-out': 'commands.needs.stopped',
  'debug-profile-cpu': 'commands.needs.node',
  'debug-profile-heap': 'commands.needs.node',
  'debug-profile-finish': 'commands.needs.profiling',
  'debug-record-statements': 'commands.needs.node',
  'debug-investigate-here': 'commands.needs.investigation',
  'repeat-failed-test': 'commands.needs.failedTest',
  'run-tests-in-file': 'commands.needs.projectFile',
  'run-test-at-cursor': 'commands.needs.projectFile',
  'debug-test-at-cursor': 'commands.needs.projectFile',
  'profile-stop': 'commands.needs.profiling',
  'profile-reveal': 'commands.needs.profile',
  'profile-open': 'commands.needs.profile',
};

/** What a command that is off now waits for. Most of them act on the text in front. */
export function commandNeeds(action: MenuAction): string {
  // The table wins over the category: `undo` gives 'commands.needs.tab' whatever its category is.
  // Without an entry, category 'file' gives 'commands.needs.file' and any other
  // 'commands.needs.text'. The text is translated at each call, so it must not be kept across a
  // change of language.
  return t(NEEDS[action] ?? (COMMAND_CATEGORIES[action] === 'file' ? 'commands.needs.file' : 'commands.needs.text'));
}
