import type { MenuAction } from '#core/shared/settings/commands.ts';

/** What the title bar puts into a menu; the window's context menus take the same entries. */
export type MenuEntry =
  | 'sep'
  | {
      readonly label: string;
      readonly action: () => void;
      readonly disabled?: boolean | undefined;
      /** Keys as people read them. */
      readonly keybinding?: string | undefined;
    }
  | { readonly label: string; readonly submenu: readonly MenuEntry[] };

/** The workbench's own commands as menus and hints see them. */
export interface CommandPorts {
  /** Whether this window has the command at all: menus leave out what it has not. */
  isOffered(action: MenuAction): boolean;
  /** Whether it would apply now. */
  isEnabled(action: MenuAction): boolean;
  run(action: MenuAction): void;
  /** The keys in force as people read them; empty for none. */
  keybinding(action: MenuAction): string;
}

export interface FolderPorts {
  readonly homeDir: string;
  /** The first folder of the window's project; null without one. */
  currentFolder(): string | null;
  /** The most recent first. */
  recentFolders(): Promise<readonly string[]>;
  openRecentFolder(path: string): void;
}

export interface TitleBarPorts {
  readonly commands: CommandPorts;
  readonly folders: FolderPorts;
  /** Shows a menu with its corner at the point, its first entry focused when it was opened from the keyboard. */
  showMenu(x: number, y: number, entries: readonly MenuEntry[]): void;
}
