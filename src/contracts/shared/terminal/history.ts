/** For how many days commands may be kept; 0 is for ever. */
export const TERMINAL_HISTORY_RETENTION_OPTIONS: readonly number[] = [0, 7, 30, 90, 365];

/** A finished command, as it was typed. */
export interface TerminalHistoryRun {
  readonly command: string;
  /** Empty when it is not known. */
  readonly cwd: string;
  readonly exitCode: number | null;
}

/** One distinct command with its last run. A list of them holds each command once, oldest first. */
export interface TerminalHistoryEntry extends TerminalHistoryRun {
  readonly at: number;
  /** How often it was run. */
  readonly count: number;
}
