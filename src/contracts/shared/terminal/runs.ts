import type { TerminalLocationRef } from './locations.ts';

/** What is known of a command's output. */
export interface OutputSnapshot {
  /** The last bytes as the program wrote them; the first may be the rest of a character. */
  readonly rawTail: Uint8Array;
  /** What a person would read in a log. */
  readonly text: string;
  readonly truncatedBytes: number;
  readonly truncatedTextUnits: number;
  /** Characters that stand for bytes which were no UTF-8. */
  readonly invalidUtf8: number;
  /** Whether a full-screen program ran. Its output is not in the text. */
  readonly alternateScreen: boolean;
}

/** How a command ended: by itself, by a signal, or together with its terminal. */
export type TerminalExit =
  | { readonly kind: 'code'; readonly code: number }
  | { readonly kind: 'signal'; readonly signal: string }
  | { readonly kind: 'pty_exit'; readonly code: number | null };

/** What the shell wants done with a command line: remember it, keep it secret, or just leave it out. */
export type TerminalHistoryDecision = 'persist' | 'private' | 'skip';

/** One command of a shell, as the host has followed it. */
export interface TerminalRun {
  readonly id: string;
  readonly sessionId: string;
  readonly sequence: number;
  /** Absent when the shell did not tell it. */
  readonly command?: string;
  readonly location: TerminalLocationRef;
  readonly startedAt: number;
  readonly historyDecision?: { readonly mode: TerminalHistoryDecision; readonly reason: string };
  /** "truncated" whenever output was dropped; `exit` then tells how it ended. */
  readonly state: 'running' | 'completed' | 'interrupted' | 'truncated';
  readonly finishedAt?: number;
  readonly exit?: TerminalExit;
  /** Not redacted. */
  readonly output: OutputSnapshot;
}
