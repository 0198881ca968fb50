import type { ConsoleLevel, PagePreferences } from './page.ts';
import type { Port, PortReceiver } from './ports.ts';
import type { Session } from './sessions.ts';
import type { Clone, Rect, Remove, Size } from './values.ts';

/** What runs in an isolated page beside its own scripts. Its bridge finds an `IsolatedBridgeSide`. */
export interface IsolatedPreferences extends PagePreferences {
  /** A built script that runs in the page's own world once the document is parsed, such as a loader. */
  readonly script?: string;
}

/** The page's end for the bridge script of an isolated page: it has ports, and no channel of the host. */
export interface IsolatedBridgeSide<PagePort = unknown> {
  readonly arguments: readonly string[];
  /** The one listener for what `sendPorts` brings; to be added in the script's first turn. `PagePort` is `MessagePort`. */
  onPorts(channel: string, listener: (value: unknown, ports: readonly PagePort[]) => void): void;
  /** As `BridgeSide.expose`; a record is frozen. */
  expose(name: string, value: unknown): void;
}

/** A page for foreign code or content. It reaches no channel of the host. */
export interface IsolatedPage extends PortReceiver {
  /** At least 1, never used again in this process, and never that of a window's page. */
  readonly id: number;
  readonly destroyed: boolean;
  /** Whether the browser's sandbox holds the page's process. As root there is none. */
  readonly sandboxed: boolean;
  /** The page's operating-system process, or null while it has none. Read once for each document. */
  processId(): Promise<number | null>;
  /** Hands ports to the bridge's listener of this channel. Without one they are closed. */
  sendPorts(channel: string, value: unknown, ports: readonly Port[]): void;
  /** Answers a script's value, awaited, as JSON has it. It runs in the page's own world, or in a named isolated one. */
  run(script: string, world?: string): Promise<Clone>;
  /** Ends the page without asking it. */
  close(): void;
  /** Exactly once: the page is gone for good. */
  on(event: 'destroyed', listener: () => void): Remove;
  /** The page's process, or its connection, is lost by itself. The reason contains "oom" after an out-of-memory end. */
  onGone(listener: (reason: string, exitCode: number) => void): Remove;
  onConsole(listener: (level: ConsoleLevel, text: string) => void): Remove;
}

export interface HiddenPageOptions {
  readonly session: Session;
  readonly preferences?: IsolatedPreferences;
}

/**
 * A page that nobody sees, alone in its process, with no road to the network from its workers. It gets timers at full
 * speed but no animation frames, shows no dialog and can't navigate. "destroyed" comes when its process is gone. A page
 * that is gone must still be closed.
 */
export interface HiddenPage extends IsolatedPage {
  /**
   * Loads the page's one document, an address of an own scheme. Answers when its scripts have started and its process
   * is known. Ports that were posted earlier arrive then.
   */
  load(url: string): Promise<void>;
  /** A round trip that needs the page's main thread. Rejects when there is no page to ask. */
  ping(): Promise<void>;
  /** Opens the browser's developer tools on the page, in a window of their own. The answer closes them. */
  inspect(): Promise<Remove>;
  /** Ends the page's process by force. */
  crash(): void;
}

export interface ViewOptions {
  /** Names the view to a screen reader. */
  readonly label: string;
  /**
   * With a session the view gets only what that serves, under origins and in a process of its own, has no WebRTC, and
   * takes `preferences` and ports. Without one it shows pages of the network, and F5, Control+R and Alt with an arrow
   * key move it.
   */
  readonly session?: Session;
  readonly preferences?: IsolatedPreferences;
  /** What the page may do besides running scripts under its own origin. It never gets dialogs, windows or downloads. */
  readonly sandbox?: readonly ('allow-forms' | 'allow-pointer-lock')[];
  /** The page gets no cookies or storage but empty ones, which end with the window's document. */
  readonly credentialless?: boolean;
  /**
   * Asked in the same turn about every document that is requested: those of `load`, redirects, and frames inside the
   * page, for which `isTop` is false. A refusal leaves the page as it is.
   */
  mayNavigate(url: string, isTop: boolean): boolean;
  /** The page asked for a new window, which it never gets. */
  popup?(url: string): void;
  /**
   * A server of the network wants a login, which no dialog of the browser asks for; `isRefused`: the one that `signIn`
   * brought was wrong. Told of each answer that says so.
   */
  loginWanted?(origin: string, isRefused: boolean): void;
  /** The person has opened a file field of the page, which gets this path; null, or no such function, for none. */
  chooseFile?(): Promise<string | null>;
}

export interface ViewLogin {
  readonly name: string;
  readonly password: string;
}

export interface ViewState {
  /** Empty before the first document; after a failed load, the address that failed. */
  readonly url: string;
  readonly title: string;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
}

export interface ViewPicture extends Size {
  readonly png: Uint8Array;
}

/**
 * - `loading`: a new document was requested, by the host or by the page
 * - `loaded`, `failed`: how that ended. One that brought no document, such as a refused redirect, ends as the last did
 * - `changed`: `state()` answers something else
 * - `focus`: the keyboard went into the view
 */
export type ViewEvent = 'loading' | 'loaded' | 'failed' | 'changed' | 'focus' | 'destroyed';

/**
 * Another process's page above a window's own, below its menus and dialogs. It is created out of sight, and shows nothing
 * while its load has failed or its process is gone. It is destroyed with the window's document.
 */
export interface ChildView extends IsolatedPage {
  /** Answers when the page has loaded; rejects when it fails, is refused, or another load takes its place. */
  load(url: string): Promise<void>;
  /** Also brings back a page that failed, hangs or lost its process. */
  reload(): void;
  /** A step in the view's own history, settled as `load`; nothing at its end. */
  history(step: -1 | 1): Promise<void>;
  state(): ViewState;
  /** Has all requests to an origin carry a login while the view is there, and loads the page anew. */
  signIn(origin: string, login: ViewLogin): void;
  /** In CSS pixels of the window's page. */
  setBounds(bounds: Rect, visible: boolean): void;
  focus(): void;
  /** What the view's place in the window shows, a pixel for each CSS pixel; null while the view is out of sight. */
  capture(): Promise<ViewPicture | null>;
  /** The form in which this view's page can load an address of an own scheme. */
  servedUrl(url: string): string;
  on(event: ViewEvent, listener: () => void): Remove;
}

export interface ProcessMetrics {
  readonly pid: number;
  /** The resident memory that is the process's own, without the program's code, which all of them share. */
  readonly workingSetKiB: number;
  /** All that it has used so far. */
  readonly cpuSeconds: number;
  /** Only to be compared: another value means that the id has gone to another process. */
  readonly createdAt: number;
}
