import path from 'node:path';
import type { PluginStateMap, SettingKey } from '#contracts/shared/settings/snapshot.ts';
import { SETTING_SCOPES } from '#core/shared/settings/scopes.ts';
import { type PluginMachineKeys, pluginState } from '#core/shared/settings/plugin-states.ts';
import type { SettingsLayer } from './layer-filter.ts';

/** The settings that a project carries for everyone who works on it. */
export function repositorySettingsPath(folder: string): string {
  return path.join(folder, '.vorn', 'settings.json');
}

/** How text looks and is written, and how the window is laid out: all that a cloned repository has a say in. */
const REPOSITORY_KEYS: ReadonlySet<string> = new Set<SettingKey>([
  'theme',
  'islands',
  'lineNumbers',
  'wordWrap',
  'minimap',
  'folding',
  'rulers',
  'renderWhitespace',
  'renderLineHighlight',
  'occurrencesHighlight',
  'bracketPairColorization',
  'guidesBracketPairs',
  'guidesIndentation',
  'stickyScroll',
  'breadcrumbs',
  'colorDecorators',
  'codeLens',
  'inlayHints',
  'parameterHints',
  'semanticHighlighting',
  'largeFileThresholdMB',
  'tabSize',
  'detectIndentation',
  'trimTrailingWhitespace',
  'insertFinalNewline',
  'defaultEol',
  'autoClosingBrackets',
  'linkedEditing',
  'emmetTriggerExpansionOnTab',
  'emmetExcludeLanguages',
  'diff.renderSideBySide',
  'diff.ignoreTrimWhitespace',
  'markdown.preview.scrollSync',
  'files.exclude',
  'search.exclude',
  'search.useIgnoreFiles',
  'explorer.autoReveal',
  'explorer.sortOrder',
  'sidebarWidth',
  'leftPanelWidth',
  'rightPanelWidth',
  'bottomPanelHeight',
  'panelOrder',
  'leftPanelOrder',
  'outlineCollapsed',
  'outlineHeight',
  'outlineFollowCursor',
  'terminalScrollback',
  'plugins',
]);

/**
 * All other settings, new ones too: which programs run, what is touched, saved or run unasked, where texts and secrets
 * go, and whether unsaved and earlier texts are kept. Opening a folder must never do what its person did not choose.
 */
export const REPOSITORY_WITHHELD_KEYS: ReadonlySet<SettingKey> = new Set(
  (Object.keys(SETTING_SCOPES) as SettingKey[]).filter((key) => !REPOSITORY_KEYS.has(key)),
);

/** The part of a repository's settings that is allowed to count. */
export function allowedRepositoryLayer(layer: SettingsLayer, machineKeys: PluginMachineKeys): SettingsLayer {
  const allowed = Object.fromEntries(
    Object.entries(layer).filter(([key]) => !REPOSITORY_WITHHELD_KEYS.has(key as SettingKey)),
  ) as SettingsLayer;
  return allowed.plugins ? { ...allowed, plugins: allowedPluginStates(allowed.plugins, machineKeys) } : allowed;
}

/** A repository may switch a plugin off and set its project options, but not switch one on. */
function allowedPluginStates(plugins: PluginStateMap, machineKeys: PluginMachineKeys): PluginStateMap {
  return Object.fromEntries(
    Object.entries(plugins).map(([id, { enabled, config }]) => {
      const withheld = machineKeys(id);
      const options = Object.entries(config).filter(([key]) => withheld !== 'all' && !withheld.includes(key));
      return [id, pluginState(enabled === false ? false : undefined, Object.fromEntries(options))];
    }),
  );
}
