/*
 * Maps each settings key to the check that decides whether its stored value can be used. A caller
 * looks the check up by key and gets true or false; values are neither converted nor clamped. The
 * Record type over SettingKey makes a key without a check a type error. Simple settings combine
 * the helpers of value-checks, while structured ones hand over to a check of their own. The table
 * is built when the module loads, so the constants it uses must stand above it; isRulers may stand
 * below, being a hoisted function.
 */
import { isDeveloperProfilerSelections } from '#contracts/shared/developer/profiling/plans.ts';
import { isLanguageCode } from '#contracts/shared/i18n/languages.ts';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { isDeveloperEnvironmentSelections } from '#contracts/shared/developer/environment.ts';
import type { SettingKey } from '#contracts/shared/settings/snapshot.ts';
import { TERMINAL_HISTORY_RETENTION_OPTIONS } from '#contracts/shared/terminal/history.ts';
import { isGlobToggleMap } from '../files/exclusions.ts';
import { isEmbeddingConfiguration } from './embedding.ts';
import { isKeybindingOverrides } from './keybindings.ts';
import {
  AUTO_SAVE_DELAY_MS,
  FONT_SIZE,
  LARGE_FILE_THRESHOLD_MB,
  LOCAL_HISTORY_LIMIT,
  MAX_MARKDOWN_BINDINGS,
  PANEL_PIXELS,
  PREFERENCE_LIMITS,
  SCROLLBACK_LINES,
  TAB_SIZE,
} from './limits.ts';
import { isPluginStateMap } from './plugin-states.ts';
import { isValidDebugAdapters, isValidLanguageServers, isValidTerminalProfiles } from './program-lists.ts';
import {
  type Check,
  either,
  isBoolean,
  isName,
  isPath,
  listOf,
  numberWithin,
  oneOf,
  textUpTo,
  wholeWithin,
} from './value-checks.ts';

/**
 * Up to a minute, both ends included and whole numbers only: 60000 passes, 60001 and 0.5 do not.
 * Only hoverDelay uses it; autoSaveDelayMs and notificationDurationMs take their ranges from the
 * limits.
 */
const isMilliseconds = wholeWithin({ min: 0, max: 60_000 });
/**
 * Each entry needs 1 to 512 characters without a NUL. An empty list passes, and so does a repeated
 * entry, since listOf looks at the items one at a time.
 */
const isPanelOrder = listOf(textUpTo(512, 1));
/**
 * Fractions are accepted, unlike in the wholeWithin checks around it. The four panel sizes and
 * outlineHeight share this range, so changing it affects all five.
 */
const isPixels = numberWithin(PANEL_PIXELS);
/**
 * Shared by outputScrollback and terminalScrollback, so a change of the bounds reaches both.
 */
const isScrollback = wholeWithin(SCROLLBACK_LINES);
/**
 * For the local history only. The retention of terminal history is a choice from a fixed list
 * instead of a range.
 */
const isDays = wholeWithin(PREFERENCE_LIMITS.localHistoryRetentionDays);

/** Whether the stored value of a setting can be used. Every default passes its own. */
export const SETTING_VALIDATORS: Readonly<Record<SettingKey, Check>> = {
  version: wholeWithin({ min: 0, max: Number.MAX_SAFE_INTEGER }),
  language: isLanguageCode,
  developerMode: isBoolean,
  pluginNotifications: isBoolean,
  fontFamily: textUpTo(1000),
  fontSize: numberWithin(FONT_SIZE),
  keybindings: isKeybindingOverrides,
  recentDirectories: listOf(isPath),
  telemetry: isBoolean,
  // Strict equality against each option: a number between two of them is refused, and nothing is
  // converted first.
  terminalHistoryRetentionDays: (value) => TERMINAL_HISTORY_RETENTION_OPTIONS.some((days) => days === value),
  developerProfilers: isDeveloperProfilerSelections,

  lineHeight: numberWithin({ min: 0, max: 10 }),
  fontLigatures: isBoolean,
  cursorStyle: isName,
  cursorBlinking: isBoolean,
  hoverDelay: isMilliseconds,
  terminalFontFamily: textUpTo(1000),
  terminalFontSize: numberWithin({ min: -FONT_SIZE.max, max: FONT_SIZE.max }),
  terminalCursorStyle: oneOf('block', 'underline', 'bar'),
  terminalCursorBlink: isBoolean,
  terminalCopyOnSelect: isBoolean,
  terminalConfirmOnClose: isBoolean,
  'explorer.confirmDelete': isBoolean,
  localHistoryRetentionDays: isDays,
  'search.maxResults': wholeWithin(PREFERENCE_LIMITS.searchMaxResults),
  'window.restoreLastFolder': isBoolean,
  recentFoldersLimit: wholeWithin(PREFERENCE_LIMITS.recentFoldersLimit),
  'update.checkOnStartup': isBoolean,
  notificationDurationMs: wholeWithin(PREFERENCE_LIMITS.notificationDurationMs),
  outputScrollback: isScrollback,
  lspIdleShutdownMinutes: either(wholeWithin(PREFERENCE_LIMITS.lspIdleShutdownMinutes), (value) => value === 0),
  autoClosingBrackets: isBoolean,
  folding: isBoolean,
  occurrencesHighlight: isBoolean,
  renderLineHighlight: isBoolean,
  rulers: isRulers,
  inlayHints: isBoolean,
  semanticHighlighting: isBoolean,
  parameterHints: isBoolean,
  'diff.renderSideBySide': isBoolean,
  'diff.ignoreTrimWhitespace': isBoolean,
  'markdown.preview.scrollSync': isBoolean,
  autoSaveMode: oneOf('afterDelay', 'onFocusChange', 'onWindowChange'),
  'explorer.autoReveal': isBoolean,
  'explorer.sortOrder': oneOf('default', 'mixed', 'filesFirst', 'type'),
  'search.exclude': isGlobToggleMap,
  'search.useIgnoreFiles': isBoolean,

  theme: textUpTo(256, 1),
  tabSize: wholeWithin(TAB_SIZE),
  lineNumbers: isBoolean,
  wordWrap: isBoolean,
  largeFileThresholdMB: numberWithin(LARGE_FILE_THRESHOLD_MB),
  sidebarWidth: isPixels,
  rightPanelWidth: isPixels,
  leftPanelWidth: isPixels,
  bottomPanelHeight: isPixels,
  panelOrder: isPanelOrder,
  leftPanelOrder: isPanelOrder,
  plugins: isPluginStateMap,
  autoSave: isBoolean,
  autoSaveDelayMs: wholeWithin(AUTO_SAVE_DELAY_MS),
  formatOnSave: isBoolean,
  minimap: isBoolean,
  bracketPairColorization: isBoolean,
  guidesBracketPairs: isBoolean,
  guidesIndentation: isBoolean,
  stickyScroll: isBoolean,
  breadcrumbs: isBoolean,
  colorDecorators: isBoolean,
  formatOnType: isBoolean,
  linkedEditing: isBoolean,
  emmetTriggerExpansionOnTab: isBoolean,
  outlineFollowCursor: isBoolean,
  codeLens: isBoolean,
  outlineCollapsed: isBoolean,
  outlineHeight: isPixels,
  emmetExcludeLanguages: listOf(isName),
  islands: isBoolean,
  renderWhitespace: oneOf('none', 'trailing', 'all'),
  trimTrailingWhitespace: isBoolean,
  insertFinalNewline: isBoolean,
  detectIndentation: isBoolean,
  updateImportsOnRename: oneOf('prompt', 'always', 'never'),
  allowExternalFiles: isBoolean,
  allowProjectCode: isBoolean,
  defaultEol: oneOf('lf', 'crlf'),
  localHistory: isBoolean,
  localHistoryLimit: wholeWithin(LOCAL_HISTORY_LIMIT),
  restoreSession: isBoolean,
  terminalProfiles: isValidTerminalProfiles,
  defaultTerminalProfile: isName,
  terminalShellIntegration: isName,
  terminalControlProtocol: isBoolean,
  terminalHistoryMode: isName,
  terminalScrollback: isScrollback,
  terminalAi: oneOf('off', 'ask', 'auto'),
  'ai.agentPlugin': textUpTo(200),
  'ai.runtimeContext': oneOf('ask', 'always', 'never'),
  'workbench.webPreview': isBoolean,
  'ai.debug.anomalies': isBoolean,
  'ai.codeLens.facts': isBoolean,
  'ai.semanticIndex': either((value) => value === null, isEmbeddingConfiguration),
  'ai.semanticIndex.externalConsent': listOf(isName),
  'files.exclude': isGlobToggleMap,
  terminalAiSendsOutput: isBoolean,
  terminalAgentAutoRun: isBoolean,
  terminalAgentAutoRunGrants: listOf(textUpTo(4096, 1)),
  markdownTransformBindings: listOf(isPlainRecord, MAX_MARKDOWN_BINDINGS),
  debugAdapters: isValidDebugAdapters,
  debugMultiSession: isBoolean,
  developerEnvironments: isDeveloperEnvironmentSelections,
  languageServers: isValidLanguageServers,
};

/** Distinct columns in ascending order. */
function isRulers(value: unknown): boolean {
  const { maxCount, maxColumn } = PREFERENCE_LIMITS.rulers;
  // Columns count from 1, so 0 is refused, as is a fraction.
  const isColumn = wholeWithin({ min: 1, max: maxColumn });
  // The order of the two tests matters: listOf proves that the value is an array of numbers, and
  // only then does the cast hold and every() exist to be called. [80, 120] passes as 120 > 80;
  // [120, 80] and [80, 80] fail. The first column has no predecessor and is let through, and an
  // empty list passes.
  return (
    listOf(isColumn, maxCount)(value) &&
    (value as readonly number[]).every((column, index, columns) => index === 0 || column > (columns[index - 1] ?? 0))
  );
}
