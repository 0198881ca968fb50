import type { Page } from './page.ts';
import type { Clone, Remove } from './values.ts';

/** Which page sent a message. Its identity comes from the connection, never from the message. */
export interface MessageEvent {
  readonly sender: Page;
  /** The sender's `documentId` when it sent the message. */
  readonly documentId: string;
}

/**
 * The host's end of all messages. Handlers begin in the order in which a page sent its messages.
 * A handler's error rejects the page's call with its message and code unchanged.
 */
export interface HostMessages {
  /** The one handler of a request channel. Its answer may hold a `BulkText`, which the page gets as a string. */
  handle(channel: string, handler: (event: MessageEvent, ...values: Clone[]) => unknown): Remove;
  on(channel: string, listener: (event: MessageEvent, ...values: Clone[]) => void): Remove;
}

/**
 * The page's end, for the bridge script alone. A long text that the page gives or gets never lies in the
 * bridge's own world: there it is a value that can only be passed on.
 */
export interface BridgeSide {
  /** The texts of the window's `bridgeArguments`. */
  readonly arguments: readonly string[];
  invoke(channel: string, ...values: Clone[]): Promise<Clone>;
  /**
   * As `invoke`, for channels marked `bulk`: long texts among the values travel in pieces between other
   * messages and reach the handler as `BulkText` once complete, so later messages may overtake them.
   * The page may also give one as a record with its strings as `textPieces`.
   */
  invokeBulk(channel: string, ...values: Clone[]): Promise<Clone>;
  send(channel: string, ...values: Clone[]): void;
  /** What the host sent as `BulkText` can be handed to the page until the listener returns. */
  on(channel: string, listener: (...values: Clone[]) => void): Remove;
  /**
   * Sets a global of the page's own world. Functions, also inside records and in what functions answer,
   * can be called from there, take the page's callbacks and may answer promises. The page reaches
   * nothing else of the bridge.
   */
  expose(name: string, value: unknown): void;
  /** The absolute path of a `File` that the person dropped or chose; null for one without a path. */
  pathOf(file: object): Promise<string | null>;
}

/** Where the shell leaves the page's end for the bridge script, in the world that only those two share. */
export const BRIDGE_SIDE_GLOBAL = 'shellBridgeSide';
