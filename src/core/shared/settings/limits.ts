/** Bounds of the numeric preferences. Settings screens, validators and the file search share them. */
export const PREFERENCE_LIMITS = {
  /** A ruler past column 1000 is never seen; twenty are more than anyone can tell apart. */
  rulers: { maxCount: 20, maxColumn: 1000 },
  /** More hits than this are no answer to a question but a reason to ask a narrower one. */
  searchMaxResults: { min: 1, max: 20_000 },
  recentFoldersLimit: { min: 1, max: 100 },
  localHistoryRetentionDays: { min: 1, max: 3650 },
  notificationDurationMs: { min: 1000, max: 60_000 },
  /** 0 is allowed beside these and keeps idle servers running. */
  lspIdleShutdownMinutes: { min: 1, max: 1440 },
} as const;

export const AUTO_SAVE_DELAY_MS = { min: 200, max: 60_000 } as const;
export const LARGE_FILE_THRESHOLD_MB = { min: 1, max: 1024 } as const;
export const LOCAL_HISTORY_LIMIT = { min: 1, max: 500 } as const;
export const FONT_SIZE = { min: 6, max: 100 } as const;
export const TAB_SIZE = { min: 1, max: 16 } as const;
/** Lines that a terminal or an output view keeps; each costs memory for as long as it is open. */
export const SCROLLBACK_LINES = { min: 0, max: 1_000_000 } as const;
export const PANEL_PIXELS = { min: 0, max: 10_000 } as const;

/** Largest settings file in UTF-8 bytes, for reading and writing alike. */
export const MAX_SETTINGS_FILE_BYTES = 8 * 1024 * 1024;

/** Words such as a theme id or a choice; anything longer did not come from a person. */
export const MAX_NAME_LENGTH = 256;
export const MAX_PATH_LENGTH = 4096;
export const MAX_LIST_ITEMS = 1000;

/** Language servers, debug adapters and terminal profiles: each starts programs. */
export const MAX_CONFIGURED_PROGRAMS = 50;

export const MAX_PLUGIN_STATE_ENTRIES = 512;

export const MAX_KEYBINDING_OVERRIDES = 1000;
export const MAX_KEYBINDING_KEY_LENGTH = 256;
export const MAX_KEYBINDING_ACCELERATOR_LENGTH = 128;

export const MAX_MARKDOWN_BINDINGS = 32;
