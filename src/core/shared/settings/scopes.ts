import type { PreferenceSettings, SettingKey } from '#contracts/shared/settings/snapshot.ts';

/**
 * 'machine' keys belong to the person and this computer; 'project' keys may differ from project to
 * project, and the person's own file then holds what applies where a project says nothing.
 */
export type SettingScope = 'machine' | 'project';

export const PREFERENCE_SCOPES: Readonly<Record<keyof PreferenceSettings, SettingScope>> = {
  lineHeight: 'machine',
  fontLigatures: 'machine',
  cursorStyle: 'machine',
  cursorBlinking: 'machine',
  hoverDelay: 'machine',
  terminalFontFamily: 'machine',
  terminalFontSize: 'machine',
  terminalCursorStyle: 'machine',
  terminalCursorBlink: 'machine',
  terminalCopyOnSelect: 'machine',
  terminalConfirmOnClose: 'machine',
  'explorer.confirmDelete': 'machine',
  localHistoryRetentionDays: 'machine',
  'search.maxResults': 'machine',
  'window.restoreLastFolder': 'machine',
  recentFoldersLimit: 'machine',
  'update.checkOnStartup': 'machine',
  notificationDurationMs: 'machine',
  outputScrollback: 'machine',
  lspIdleShutdownMinutes: 'machine',
  autoClosingBrackets: 'project',
  folding: 'project',
  occurrencesHighlight: 'project',
  renderLineHighlight: 'project',
  rulers: 'project',
  inlayHints: 'project',
  semanticHighlighting: 'project',
  parameterHints: 'project',
  'diff.renderSideBySide': 'project',
  'diff.ignoreTrimWhitespace': 'project',
  'markdown.preview.scrollSync': 'project',
  autoSaveMode: 'project',
  'explorer.autoReveal': 'project',
  'explorer.sortOrder': 'project',
  'search.exclude': 'project',
  'search.useIgnoreFiles': 'project',
};

/** Every settings key there is. A name that is missing here is no setting. */
export const SETTING_SCOPES: Readonly<Record<SettingKey, SettingScope>> = {
  version: 'machine',
  language: 'machine',
  developerMode: 'machine',
  pluginNotifications: 'machine',
  fontFamily: 'machine',
  fontSize: 'machine',
  keybindings: 'machine',
  recentDirectories: 'machine',
  telemetry: 'machine',
  terminalHistoryRetentionDays: 'machine',
  developerProfilers: 'machine',
  ...PREFERENCE_SCOPES,
  'ai.agentPlugin': 'machine',
  theme: 'project',
  tabSize: 'project',
  lineNumbers: 'project',
  wordWrap: 'project',
  largeFileThresholdMB: 'project',
  sidebarWidth: 'project',
  rightPanelWidth: 'project',
  leftPanelWidth: 'project',
  bottomPanelHeight: 'project',
  panelOrder: 'project',
  leftPanelOrder: 'project',
  plugins: 'project',
  autoSave: 'project',
  autoSaveDelayMs: 'project',
  formatOnSave: 'project',
  minimap: 'project',
  bracketPairColorization: 'project',
  guidesBracketPairs: 'project',
  guidesIndentation: 'project',
  stickyScroll: 'project',
  breadcrumbs: 'project',
  colorDecorators: 'project',
  formatOnType: 'project',
  linkedEditing: 'project',
  emmetTriggerExpansionOnTab: 'project',
  outlineFollowCursor: 'project',
  codeLens: 'project',
  outlineCollapsed: 'project',
  outlineHeight: 'project',
  emmetExcludeLanguages: 'project',
  islands: 'project',
  renderWhitespace: 'project',
  trimTrailingWhitespace: 'project',
  insertFinalNewline: 'project',
  detectIndentation: 'project',
  updateImportsOnRename: 'project',
  allowExternalFiles: 'project',
  allowProjectCode: 'project',
  defaultEol: 'project',
  localHistory: 'project',
  localHistoryLimit: 'project',
  restoreSession: 'project',
  terminalProfiles: 'project',
  defaultTerminalProfile: 'project',
  terminalShellIntegration: 'project',
  terminalControlProtocol: 'project',
  terminalHistoryMode: 'project',
  terminalScrollback: 'project',
  terminalAi: 'project',
  'ai.runtimeContext': 'project',
  'workbench.webPreview': 'project',
  'ai.debug.anomalies': 'project',
  'ai.codeLens.facts': 'project',
  'ai.semanticIndex': 'project',
  'ai.semanticIndex.externalConsent': 'project',
  'files.exclude': 'project',
  terminalAiSendsOutput: 'project',
  terminalAgentAutoRun: 'project',
  terminalAgentAutoRunGrants: 'project',
  markdownTransformBindings: 'project',
  debugAdapters: 'project',
  debugMultiSession: 'project',
  developerEnvironments: 'project',
  languageServers: 'project',
};

/** Keys written into two files at once: a plugin's options sit where its manifest puts each. */
export const SHARED_KEYS: ReadonlySet<SettingKey> = new Set<SettingKey>(['plugins']);

/** Consents hold for the one project they were given in; the person's own file never has them. */
export const CONSENT_KEYS: ReadonlySet<SettingKey> = new Set<SettingKey>([
  'ai.runtimeContext',
  'ai.semanticIndex.externalConsent',
]);

/**
 * Permissions that a person gives while working in one project. Changing one stays in that project,
 * and none can be promoted to a default for all: a standing grant must not spread by itself.
 */
export const GRANT_KEYS: ReadonlySet<SettingKey> = new Set<SettingKey>([
  ...CONSENT_KEYS,
  'allowExternalFiles',
  'allowProjectCode',
  'terminalAgentAutoRun',
  'terminalAgentAutoRunGrants',
]);

/** Measures and orders of a project's window. They follow the project, not the person. */
const LAYOUT_KEYS: readonly SettingKey[] = [
  'sidebarWidth',
  'leftPanelWidth',
  'rightPanelWidth',
  'bottomPanelHeight',
  'panelOrder',
  'leftPanelOrder',
  'outlineCollapsed',
  'outlineHeight',
];

/** Choices about one project's own tools and bindings. */
const PROJECT_TOOL_KEYS: readonly SettingKey[] = ['developerEnvironments', 'markdownTransformBindings'];

const PROJECT_TARGET_KEYS: ReadonlySet<SettingKey> = new Set([...GRANT_KEYS, ...LAYOUT_KEYS, ...PROJECT_TOOL_KEYS]);

export function isSettingKey(value: string): value is SettingKey {
  return Object.hasOwn(SETTING_SCOPES, value);
}

/** Which file a change goes to when neither the project nor its repository states the key. */
export function settingWriteTarget(key: SettingKey): SettingScope {
  return PROJECT_TARGET_KEYS.has(key) ? 'project' : 'machine';
}
