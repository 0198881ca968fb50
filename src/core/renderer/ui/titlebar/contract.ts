import type { MenuAction } from '#core/shared/settings/commands.ts';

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
  /** Takes a folder off the list; the folder itself stays. */
  forgetRecentFolder(path: string): Promise<void>;
}

export interface TitleBarPorts {
  readonly commands: CommandPorts;
  readonly folders: FolderPorts;
}
