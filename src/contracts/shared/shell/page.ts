import type { PortReceiver } from './ports.ts';
import type { Clone, Remove } from './values.ts';

/** What runs in a page beside its own scripts. Every page is sandboxed and refused all permissions. */
export interface PagePreferences {
  /** The built bridge script: runs on every load, in a world of its own, before any script of the page. */
  readonly bridge?: string;
  /** Texts that the bridge can read, in this order. */
  readonly bridgeArguments?: readonly string[];
}

export type Modifier = 'control' | 'meta' | 'shift' | 'alt';

export interface KeyInput {
  /** The key as the page would see it, for example "R" or "F5". */
  readonly key: string;
  /** The key's place on the keyboard, as `KeyboardEvent.code` has it: the same in every script. */
  readonly code?: string;
  readonly control: boolean;
  readonly meta: boolean;
  readonly shift: boolean;
  readonly alt: boolean;
}

/**
 * A key press, told by data, since it is judged inside the page's process. Keys compare without case.
 * Of each group in `held` at least one modifier is held; other modifiers don't matter.
 */
export interface KeyPattern {
  readonly key: string;
  readonly held?: readonly (readonly Modifier[])[];
}

/** The host's rules for what a page does on its own. A later guard replaces the earlier one whole. */
export interface PageGuard {
  /** The page wants to go to another address; true lets it. Decided in the same turn. */
  navigate(url: string): boolean;
  /** The page asked for a new window, which it never gets. */
  popup(url: string): void;
  /** Key presses that the page never sees. */
  readonly stoppedKeys?: readonly KeyPattern[];
  /** A CSS selector. While the keyboard is in such an element the page sees them after all; the browser never acts on them. */
  readonly stoppedKeyTakers?: string;
  /** Told of each stopped key press. */
  keyStopped?(input: KeyInput): void;
}

export type ConsoleLevel = 'debug' | 'info' | 'warning' | 'error';

/** One page of a window. The object outlives reloads and losses of the page's process. */
export interface Page extends PortReceiver {
  /** At least 1, never used again in this process. */
  readonly id: number;
  readonly destroyed: boolean;
  /** Names the document that is loaded now: another text after every load, a reload included. */
  readonly documentId: string;
  /** The page's own operating-system process, or null while it has none. Read once for each document. */
  processId(): Promise<number | null>;
  /** What `processId` has answered for the present document; null before. */
  readonly knownProcessId: number | null;
  /**
   * Loads a document. Of a file address the whole folder is served under one secure origin, so that
   * module scripts and workers load; guards see file addresses all the same. A policy in the document must have a
   * `connect-src`, to which the shell adds its own port.
   */
  load(url: string): Promise<void>;
  reload(): void;
  /**
   * An event to the page's bridge. Events arrive in the order sent. Only those that carry a `BulkText` may be overtaken
   * by others that carry none. The page gets a `BulkText` of an event as the list of strings in which it travelled:
   * joining them would copy them.
   */
  send(channel: string, ...values: Clone[]): void;
  guard(guard: PageGuard): void;
  /**
   * - `ready-to-show`: the first frame of the first document is painted
   * - `reloaded`: a new document took the place of the old one; whatever belonged to that ends
   * - `destroyed`: exactly once, the page is gone for good
   */
  on(event: 'ready-to-show' | 'reloaded' | 'destroyed', listener: () => void): Remove;
  /** The page's process is lost. The reason contains "oom" after an out-of-memory end. */
  onGone(listener: (reason: string, exitCode: number) => void): Remove;
  /** Told the path of each file that the person gave to the page, by a drop or a file field, before the page knows it. */
  onFileGiven(listener: (path: string) => void): Remove;
  onConsole(listener: (level: ConsoleLevel, text: string) => void): Remove;
}
