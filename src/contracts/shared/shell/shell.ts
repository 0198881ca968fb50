import type { Appearance } from './appearance.ts';
import type { MessageBoxOptions, OpenDialogOptions, PrintOptions, SaveDialogOptions } from './dialogs.ts';
import type { HiddenPage, HiddenPageOptions, ProcessMetrics } from './isolated-pages.ts';
import type { MenuItem } from './menu.ts';
import type { HostMessages } from './messages.ts';
import type { Port } from './ports.ts';
import type { Session } from './sessions.ts';
import type { ForkOptions, UtilityProcess } from './utility-processes.ts';
import type { Rect, Remove, Veto } from './values.ts';
import type { ShellWindow, WindowOptions } from './window.ts';

/** Directories that can be moved as long as nobody has asked for them. */
export type MovablePath = 'userData' | 'home';
export type PathName = MovablePath | 'appData' | 'temp' | 'resources' | 'app' | 'exe';

export interface ShellInfo {
  readonly packaged: boolean;
  readonly name: string;
  readonly version: string;
  /** The browser that draws the windows, with its version; empty before the shell is ready. */
  readonly engine: string;
  /** The version of the host's script runtime. */
  readonly runtime: string;
}

export interface Clipboard {
  readText(): Promise<string>;
  writeText(text: string): Promise<void>;
  /** Rejects for bytes that are no PNG image, and leaves the clipboard as it was. */
  writePng(png: Uint8Array): Promise<void>;
  hasImage(): Promise<boolean>;
}

/** Encrypts texts so that only this person on this machine can read them again. Everything answers at once. */
export interface Vault {
  available(): boolean;
  /** What keeps the key: "keyring", or "file" for a key file that only this person may read. */
  backend(): string;
  encrypt(text: string): Uint8Array;
  /** Throws for bytes that this vault did not make or whose key is gone. */
  decrypt(bytes: Uint8Array): string;
}

export interface Notice {
  readonly title: string;
  readonly body: string;
  /** The person has clicked it, which also closes it. */
  click(): void;
}

/**
 * The desktop as the host sees it: windows, messages with their pages, dialogs and services of the
 * operating system. There is one per process.
 */
export interface Shell {
  readonly info: ShellInfo;
  readonly ipc: HostMessages;
  readonly clipboard: Clipboard;
  readonly vault: Vault;

  /** Throws once the path has been read. */
  setPath(name: MovablePath, directory: string): void;
  getPath(name: PathName): string;

  /** Windows, displays and dialogs work only after this. */
  ready(): Promise<void>;
  /**
   * Asks to end the application: `before-quit`, then a close of every window, then `will-quit`, then exit.
   * Any veto stops this quit. The last window's close asks for it as well.
   */
  quit(): void;
  on(event: 'before-quit' | 'will-quit', listener: (quit: Veto) => void): Remove;

  /** Answers a hidden window at once; the system's window follows. */
  createWindow(options: WindowOptions): ShellWindow;
  /** The live windows in the order of their creation. */
  windows(): readonly ShellWindow[];
  focusedWindow(): ShellWindow | null;
  /** The part of a display that windows may cover, of the display that holds most of `bounds`. */
  workArea(bounds: Rect): Rect;
  /** Settles when `workArea` knows the displays, or can't know them before the first window is open. */
  displaysKnown(): Promise<void>;

  /** Names the schemes that sessions may serve: each host of theirs is a secure origin. Throws once the shell is ready. */
  registerSchemes(names: readonly string[]): void;
  /** The same name answers the same session until that is released. */
  session(partition: string): Session;
  /** Answers at once; the page's process follows with its load. Pages live only as long as a window is open. */
  createPage(options: HiddenPageOptions): HiddenPage;
  /** The script must be one file. Throws when it is not there. */
  fork(script: string, options: ForkOptions): UtilityProcess;
  /** Two connected ports. */
  channel(): [Port, Port];
  /**
   * A row for each process of the browser that can be measured, among them every page whose process id was read. Whoever
   * asks again and again names those that it wants.
   */
  metrics(processIds?: readonly number[]): readonly ProcessMetrics[];

  /** Replaces the application menu. Its shortcuts work although no menu bar is shown. */
  setMenu(items: readonly MenuItem[]): void;
  menu(): readonly MenuItem[];
  /** Shows the application menu at a point of the window's page. */
  popupMenu(window: ShellWindow, x: number, y: number): void;

  /** For dialogs and menus opened from now on. Their language is the process's current one. */
  setAppearance(appearance: Appearance): void;
  /** The index of the button pressed. There is no time limit, and pages can neither draw nor answer it. */
  messageBox(options: MessageBoxOptions, window?: ShellWindow): Promise<number>;
  /** The chosen paths, or null when the person chose none. */
  openDialog(options: OpenDialogOptions, window?: ShellWindow): Promise<readonly string[] | null>;
  saveDialog(options: SaveDialogOptions, window?: ShellWindow): Promise<string | null>;
  /**
   * Opens the print dialog for pictures, a sheet for each, and answers when it has closed. False when its window was
   * closed instead. The browser does not tell Print from Cancel: both answer true.
   */
  print(job: PrintOptions, window?: ShellWindow): Promise<boolean>;

  /** Shows a notice of the operating system's. Nothing happens where that can't show any, or no window is open. */
  notify(notice: Notice): { close(): void };
  /** A number on the application's icon, where the system shows one; none for zero. */
  setBadge(count: number): void;

  /** Rejects with a text that can be shown. */
  trash(path: string): Promise<void>;
  /** Shows a file in the system's file manager. */
  reveal(path: string): Promise<void>;
  /** Opens a file or folder with the system's program for it. Answers the error text, empty on success. */
  openPath(path: string): Promise<string>;
  /** Opens an address in the system's browser. */
  openExternal(url: string): Promise<void>;
  /** Whether a screen reader runs now. */
  hasScreenReader(): Promise<boolean>;

  /** Where an outside driver of end-to-end runs can join the windows; null in every other run. */
  automationEndpoint(): string | null;
}
