import * as commands from './commands.ts';
import * as contributions from './contributions.ts';
import { identityRule } from './identity.ts';
import * as native from './native.ts';
import * as packaged from './package.ts';
import * as relationships from './relationships.ts';
import type { PluginManifestRule } from './rule.ts';

/** Every rule of a manifest, in the order in which they are asked: one that relates blocks stands after their own. */
export const PLUGIN_MANIFEST_RULES: readonly PluginManifestRule[] = [
  // The package itself
  identityRule,
  packaged.enginesRule,
  packaged.namesRule,
  packaged.modulesRule,
  packaged.assetsRule,
  packaged.buildRule,
  packaged.capabilitiesRule,
  packaged.homePathsRule,
  packaged.dataRule,
  // What it reaches outside itself
  relationships.processBoundaryRule,
  relationships.secretsAndOriginsRule,
  relationships.servicesRule,
  relationships.dependenciesRule,
  native.nativeProfilesRule,
  native.nativeOperationsRule,
  native.sidecarsRule,
  native.nativeChildrenRule,
  native.graphRule,
  relationships.backgroundTasksRule,
  relationships.agentContributionsRule,
  relationships.agentRequirementsRule,
  relationships.agentTaskAccessRule,
  // What it puts into the workbench
  commands.commandsRule,
  commands.toolbarRule,
  commands.activityActionsRule,
  commands.settingsRule,
  commands.themesRule,
  contributions.localesRule,
  contributions.viewsRule,
  contributions.sidePanelsRule,
  contributions.fileHandlersRule,
  contributions.notebooksRule,
  contributions.markdownRule,
  contributions.markdownRequirementsRule,
  contributions.terminalAdvisorsRule,
  contributions.terminalLocationsRule,
  contributions.visualsRule,
  contributions.languagesRule,
  contributions.snippetsRule,
  contributions.statusBarRule,
  contributions.titleBarRule,
  contributions.keybindingsRule,
  contributions.menusRule,
  contributions.settingPresentationRule,
  contributions.languageServersRule,
  contributions.debugAdaptersRule,
  // When it starts, which may depend on any of the above
  relationships.activationRule,
];
