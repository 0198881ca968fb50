import type { LanguageCode } from '../i18n/languages.ts';

/**
 * The settings as every process sees them: one member for each key, plain data only. The host
 * merges them from the settings files; a window holds the last snapshot it received.
 */
export interface SettingsSnapshot extends PreferenceSettings {
  readonly version: number;
  readonly language: LanguageCode;
  readonly developerMode: boolean;
  readonly pluginNotifications: boolean;
  readonly fontFamily: string;
  readonly fontSize: number;
  readonly keybindings: KeybindingOverrides;
  readonly recentDirectories: readonly string[];
  readonly telemetry: boolean;
  readonly terminalHistoryRetentionDays: number;
  readonly developerProfilers: Readonly<Record<string, string>>;

  readonly theme: string;
  readonly tabSize: number;
  readonly lineNumbers: boolean;
  readonly wordWrap: boolean;
  readonly largeFileThresholdMB: number;
  readonly sidebarWidth: number;
  readonly rightPanelWidth: number;
  readonly leftPanelWidth: number;
  readonly bottomPanelHeight: number;
  readonly panelOrder: readonly string[];
  readonly leftPanelOrder: readonly string[];
  readonly plugins: PluginStateMap;
  readonly autoSave: boolean;
  readonly autoSaveDelayMs: number;
  readonly formatOnSave: boolean;
  readonly minimap: boolean;
  readonly bracketPairColorization: boolean;
  readonly guidesBracketPairs: boolean;
  readonly guidesIndentation: boolean;
  readonly stickyScroll: boolean;
  readonly breadcrumbs: boolean;
  readonly colorDecorators: boolean;
  readonly formatOnType: boolean;
  readonly linkedEditing: boolean;
  readonly emmetTriggerExpansionOnTab: boolean;
  readonly outlineFollowCursor: boolean;
  readonly codeLens: boolean;
  readonly outlineCollapsed: boolean;
  readonly outlineHeight: number;
  readonly emmetExcludeLanguages: readonly string[];
  readonly islands: boolean;
  readonly renderWhitespace: 'none' | 'trailing' | 'all';
  readonly trimTrailingWhitespace: boolean;
  readonly insertFinalNewline: boolean;
  readonly detectIndentation: boolean;
  readonly updateImportsOnRename: 'prompt' | 'always' | 'never';
  readonly allowExternalFiles: boolean;
  /** Whether the project's own linter, build scripts, formatter and the like may run without being started. */
  readonly allowProjectCode: boolean;
  readonly defaultEol: 'lf' | 'crlf';
  readonly localHistory: boolean;
  readonly localHistoryLimit: number;
  readonly restoreSession: boolean;
  readonly terminalProfiles: readonly TerminalProfile[];
  /** Id of a member of `terminalProfiles`; empty for the system's own shell. */
  readonly defaultTerminalProfile: string;
  /** 'off' switches it off; every other value leaves it on. */
  readonly terminalShellIntegration: string;
  readonly terminalControlProtocol: boolean;
  /** 'persist' stores the history; every other value is private, and 'off' keeps none at all. */
  readonly terminalHistoryMode: string;
  readonly terminalScrollback: number;
  /** 'off', 'auto' (offers help unasked) or 'ask' (offers it on request). */
  readonly terminalAi: 'off' | 'ask' | 'auto';
  readonly 'ai.runtimeContext': 'ask' | 'always' | 'never';
  /** The plugin that runs agents where several could; empty when none was chosen. */
  readonly 'ai.agentPlugin': string;
  readonly 'workbench.webPreview': boolean;
  readonly 'ai.debug.anomalies': boolean;
  readonly 'ai.codeLens.facts': boolean;
  readonly 'ai.semanticIndex': EmbeddingConfiguration | null;
  /** Ids of the outside embedding providers that the person allowed for this project. */
  readonly 'ai.semanticIndex.externalConsent': readonly string[];
  readonly 'files.exclude': GlobSwitches;
  readonly terminalAiSendsOutput: boolean;
  readonly terminalAgentAutoRun: boolean;
  readonly terminalAgentAutoRunGrants: readonly string[];
  readonly markdownTransformBindings: readonly Readonly<Record<string, unknown>>[];
  readonly debugAdapters: readonly ConfiguredDebugAdapter[];
  readonly debugMultiSession: boolean;
  readonly developerEnvironments: Readonly<Record<string, string>>;
  readonly languageServers: readonly ConfiguredLanguageServer[];
}

/** The plain preferences among the settings, which have defaults and limits of their own. */
export interface PreferenceSettings {
  /** 0 leaves the editor's own line height. */
  readonly lineHeight: number;
  readonly fontLigatures: boolean;
  /** 'block' or 'underline'; every other value draws a line. */
  readonly cursorStyle: string;
  readonly cursorBlinking: boolean;
  readonly hoverDelay: number;
  /** Blank for the editor's font. */
  readonly terminalFontFamily: string;
  /** 0 for the editor's size. */
  readonly terminalFontSize: number;
  readonly terminalCursorStyle: 'block' | 'underline' | 'bar';
  readonly terminalCursorBlink: boolean;
  readonly terminalCopyOnSelect: boolean;
  readonly terminalConfirmOnClose: boolean;
  readonly 'explorer.confirmDelete': boolean;
  readonly localHistoryRetentionDays: number;
  readonly 'search.maxResults': number;
  readonly 'window.restoreLastFolder': boolean;
  readonly recentFoldersLimit: number;
  readonly 'update.checkOnStartup': boolean;
  readonly notificationDurationMs: number;
  readonly outputScrollback: number;
  /** 0 never stops an idle language server. */
  readonly lspIdleShutdownMinutes: number;

  readonly autoClosingBrackets: boolean;
  readonly folding: boolean;
  readonly occurrencesHighlight: boolean;
  readonly renderLineHighlight: boolean;
  /** Distinct columns in ascending order. */
  readonly rulers: readonly number[];
  readonly inlayHints: boolean;
  readonly semanticHighlighting: boolean;
  readonly parameterHints: boolean;
  readonly 'diff.renderSideBySide': boolean;
  readonly 'diff.ignoreTrimWhitespace': boolean;
  readonly 'markdown.preview.scrollSync': boolean;
  readonly autoSaveMode: 'afterDelay' | 'onFocusChange' | 'onWindowChange';
  readonly 'explorer.autoReveal': boolean;
  readonly 'explorer.sortOrder': 'default' | 'mixed' | 'filesFirst' | 'type';
  readonly 'search.exclude': GlobSwitches;
  readonly 'search.useIgnoreFiles': boolean;
}

export type SettingKey = keyof SettingsSnapshot;

/** Some settings with their new values; a key that is not there keeps its value. */
export type SettingsPatch = { readonly [Key in SettingKey]?: SettingsSnapshot[Key] };

/** Where the value in force comes from; a later one in this list wins over the earlier ones. */
export type SettingOrigin = 'default' | 'machine' | 'repository' | 'project';

/** Glob patterns, each switched on or off. */
export type GlobSwitches = Readonly<Record<string, boolean>>;

/** Command id to accelerator; the empty accelerator takes the keys away from the command. */
export type KeybindingOverrides = Readonly<Record<string, string>>;

export interface PluginState {
  /** Absent while nobody chose: then a plugin that comes with the product runs, and others don't. */
  readonly enabled?: boolean;
  readonly config: Readonly<Record<string, unknown>>;
}

/** Plugin id to its state. */
export type PluginStateMap = Readonly<Record<string, PluginState>>;

export interface ConfiguredLanguageServer {
  readonly id: string;
  readonly command: string;
  readonly args: readonly string[];
  readonly extensions: readonly string[];
  readonly languageIds?: Readonly<Record<string, string>>;
  readonly enabled: boolean;
  readonly capabilities?: readonly string[];
  readonly env?: Readonly<Record<string, string>>;
}

export interface ConfiguredDebugAdapter {
  readonly id: string;
  readonly label: string;
  readonly command: string;
  readonly args: readonly string[];
  readonly transport: 'stdio' | 'tcp';
  readonly extensions: readonly string[];
  readonly enabled: boolean;
  readonly env?: Readonly<Record<string, string>>;
}

export interface TerminalProfile {
  readonly id: string;
  readonly name: string;
  /** Empty for the system's own shell. */
  readonly command: string;
  readonly args: readonly string[];
  readonly env?: Readonly<Record<string, string>>;
}

/** The service that turns code into vectors for the semantic index. */
export interface EmbeddingConfiguration {
  readonly endpoint: string;
  readonly model: string;
  readonly dimensions: number;
  readonly maxIndexBytes: number;
  /** Name of the stored secret that the endpoint asks for. */
  readonly secretKey?: string;
}

/** Settings that a file states but that can't be used; the file keeps them. */
export interface RejectedSettings {
  readonly file: string;
  /** Null when nobody can make sense of the file as a whole. */
  readonly keys: readonly string[] | null;
}

/**
 * What the host tells a window about its settings. Answers and events can overtake each other in the
 * page: take one only when its revision is not lower than that of the last one taken.
 */
export interface SettingsState {
  readonly revision: number;
  readonly settings: SettingsSnapshot;
  /** Everything in the window's settings files that can't be used now, for the person to mend. */
  readonly rejected: readonly RejectedSettings[];
}

/** Editors whose keymaps can be taken over. */
export type KeymapSource = 'vscode' | 'jetbrains';

export interface KeymapImportStatistics {
  readonly imported: number;
  /** Bindings of commands that have no counterpart here. */
  readonly skippedUnknown: number;
  readonly skippedConditional: number;
  /** Bindings of two keystrokes in sequence. */
  readonly skippedChord: number;
  /** Commands whose new keys another command has. */
  readonly skippedConflict: number;
  readonly skippedInvalid: number;
  readonly skippedUnsupported: number;
}

export interface KeymapImport {
  readonly source: KeymapSource;
  readonly fileName: string;
  readonly stats: KeymapImportStatistics;
  /** All overrides after the import, those it didn't touch included. */
  readonly keybindings: KeybindingOverrides;
}
