import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PtyCreateOptions } from '#contracts/shared/channels/terminal.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import type { TerminalHistoryRun } from '#contracts/shared/terminal/history.ts';
import type { RemoteTextLink } from '#contracts/shared/terminal/locations.ts';
import type { Event } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import type { Theme } from '#core/shared/themes/theme.ts';
import type { DevServerPreviewOffers } from '../../ui/web-preview/dev-server-offers.ts';
import type { TerminalAssistance } from './hints/contract.ts';

/** The host's side of a terminal's process. */
export type PtyHost = Pick<
  HostApi,
  | 'ptyCreate'
  | 'ptyAttach'
  | 'ptyWrite'
  | 'ptyWriteBytes'
  | 'ptyResize'
  | 'ptyAck'
  | 'ptyIsBusy'
  | 'ptyKill'
  | 'ptyResolveLink'
  | 'onPtyData'
  | 'onPtyControl'
  | 'onPtyExit'
  | 'onPtyInputFailed'
>;

export type TerminalHost = PtyHost &
  Pick<HostApi, 'platform' | 'automation' | 'clipboardReadText' | 'clipboardWriteText' | 'analyticsTrack'>;

/** The settings that a terminal follows. */
export type TerminalSettings = Pick<
  SettingsSnapshot,
  | 'fontFamily'
  | 'fontSize'
  | 'terminalFontFamily'
  | 'terminalFontSize'
  | 'terminalCursorStyle'
  | 'terminalCursorBlink'
  | 'terminalScrollback'
  | 'terminalCopyOnSelect'
  | 'terminalShellIntegration'
  | 'terminalHistoryMode'
  | 'terminalAi'
  | 'terminalAiSendsOutput'
  | 'terminalAgentAutoRun'
  | 'terminalAgentAutoRunGrants'
  | 'ai.runtimeContext'
>;

/** What a terminal starts. Without any of it the person's shell, in the window's folder. */
export type TerminalLaunch = Omit<PtyCreateOptions, 'cols' | 'rows'>;

/**
 * Where a session's title comes from: the running program, a typed "/rename", or the first line of several words that
 * somebody typed.
 */
export type SessionTitleSource = 'terminal-title' | 'user-rename' | 'submitted-prompt';

/** Follows the life of a terminal, for whoever opened it. */
export interface TerminalLifecycle {
  /** The shell or program runs; `program` is its name without a folder. */
  running?(program: string): void;
  /** A piece of what it wrote, escape sequences and all. */
  output?(data: string): void;
  /** It has ended, and all its output is shown. The code is -1 when it is not known. */
  exited?(exitCode: number): void;
  failed?(): void;
  disposed?(): void;
  sessionTitle?(title: string, source: SessionTitleSource): void;
}

/** All states but "starting" and "running" are final; "disposed" is a terminal that was closed over its program. */
export interface TerminalLaunchSnapshot {
  readonly state: 'starting' | 'running' | 'exited' | 'failed' | 'disposed';
  readonly exitCode: number | null;
  readonly reason?: 'stopped' | 'stop_failed';
}

export interface TerminalLaunchMetadata {
  readonly title: string;
  readonly source: SessionTitleSource;
}

/** What the one who opened a terminal holds of its program. */
export interface TerminalLaunchHandle {
  readonly snapshot: () => TerminalLaunchSnapshot;
  readonly onDidChange: Event<TerminalLaunchSnapshot>;
  readonly onDidMetadata: Event<TerminalLaunchMetadata>;
  /** All that the program writes, escape sequences included, before its final state is told. */
  readonly onDidOutput: Event<string>;
  /**
   * Brings the terminal to the front; false when it is gone. Unless the person has asked for it, it comes without the
   * keyboard, and not in the place of what has that.
   */
  readonly reveal: (isAsked?: boolean) => boolean;
  /** Ends the program and answers its final state. Never rejects. */
  readonly stop: () => Promise<TerminalLaunchSnapshot>;
  /** Ends the subscriptions. The program goes on. */
  readonly release: () => void;
}

export interface TerminalMenuItem {
  readonly label: string;
  readonly action: () => void;
  readonly disabled?: boolean | undefined;
  /** Why it is off. */
  readonly title?: string | undefined;
  readonly keybinding?: string | undefined;
}

/** The commands that a window remembers. */
export interface CommandHistory {
  /** Command lines that begin with a text or hold it, best first. */
  suggest(prefix: string, cwd: string): string[];
  /** The best command lines for a folder, without those whose program was not found. */
  known(cwd: string): string[];
  /** Without `persist` the command never leaves the window. */
  record(run: TerminalHistoryRun, options: { readonly persist: boolean }): void;
}

/** What a terminal asks of its window. */
export interface TerminalWindow {
  readonly host: TerminalHost;
  readonly settings: () => TerminalSettings;
  readonly theme: () => Theme;
  readonly showMenu: (x: number, y: number, items: readonly (TerminalMenuItem | 'sep')[]) => void;
  /** Asks before text of several lines goes to a program that would run each line at once. */
  readonly confirmPaste: (text: string) => Promise<boolean>;
  readonly openLink: (address: string) => void;
  /** Tells whether a screen reader is active, now and after each change. Answers the end of it. */
  readonly onScreenReader: (listener: (isActive: boolean) => void) => () => void;
  /** Tells the person that the clipboard could not be read or written. */
  readonly reportClipboard: (error: unknown) => void;
  /** Hears each command's output, or a whole session's where the shell tells of no commands. */
  readonly serverOffers?: Pick<DevServerPreviewOffers, 'start' | 'output' | 'exit'>;
  /** The first call starts its load. */
  readonly history?: () => CommandHistory;
  /** Lets the person choose a command of the history. */
  readonly pickCommand?: (cwd: string) => Promise<string | undefined>;
  readonly assistance?: TerminalAssistance;
  /** Both count lines from 0. */
  readonly openFile?: ((path: string, line: number | undefined, column: number | undefined) => void) | undefined;
  readonly openRemoteFile?: ((file: RemoteTextLink, line: number | undefined) => void) | undefined;
}
