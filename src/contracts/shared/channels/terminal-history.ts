import type { TerminalHistoryEntry } from '../terminal/history.ts';
import { event, request } from './channel.ts';
import { finiteNumber, nullable, text } from './checks.ts';

/** More than a shell ever reports; what the history keeps is shorter. */
const line = text({ max: 65_536 });
const windowBound = { binding: 'window' } as const;

/** The stored commands, which all windows and all processes of a profile share. */
export const terminalHistoryChannels = {
  /** The window hears of every change from this call on. */
  terminalHistory: request<() => readonly TerminalHistoryEntry[]>('terminal:history', [], windowBound),
  /** A private, empty or overlong command is left out without a word. */
  terminalRecord: request<(command: string, cwd: string, exitCode: number | null) => void>(
    'terminal:record',
    [line, line, nullable(finiteNumber())],
    windowBound,
  ),
  /** Answers how many runs were deleted. */
  terminalHistoryClear: request<() => number>('terminal:history-clear', [], windowBound),
  onTerminalHistoryChanged: event<readonly TerminalHistoryEntry[]>('terminal:history-changed'),
};
