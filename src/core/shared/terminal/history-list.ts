/** The rules of a list of remembered commands, the same in host and window. */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { TerminalHistoryEntry, TerminalHistoryRun } from '#contracts/shared/terminal/history.ts';
import { TERMINAL_POLICY } from './policy.ts';
import { isPrivateTerminalCommand } from './private-commands.ts';
import { redact } from './redaction.ts';

type Entries = readonly TerminalHistoryEntry[];

export const DAY_MS = 86_400_000;

const limits = TERMINAL_POLICY.history;

/** A command line as a history keeps it; nothing for one that is empty, too long or may hold a secret. */
export function storableCommand(typed: string): string | undefined {
  const command = typed.trim();
  if (command === '' || command.length > limits.commandChars) return undefined;
  return isPrivateTerminalCommand(typed) || redact(command).count > 0 ? undefined : command;
}

/** A run as a history keeps it, if it does. */
export function storableRun(run: TerminalHistoryRun): TerminalHistoryRun | undefined {
  const command = storableCommand(run.command);
  return command === undefined ? undefined : { command, cwd: keptFolder(run.cwd), exitCode: keptCode(run.exitCode) };
}

const keptFolder = (cwd: unknown): string => (typeof cwd === 'string' && cwd.length <= limits.cwdChars ? cwd : '');
const isWhole = (value: unknown): value is number => Number.isSafeInteger(value);
const keptCode = (exitCode: unknown): number | null => (isWhole(exitCode) ? exitCode : null);

/** Higher for what was run often, lately, in this folder and with success. */
export function score(entry: TerminalHistoryEntry, cwd: string, now: number): number {
  const { recencyHalfLifeDays, directoryMultiplier, failedMultiplier } = limits.ranking;
  const recency = 1 / (1 + Math.max(0, (now - entry.at) / DAY_MS) / recencyHalfLifeDays);
  const directory = cwd !== '' && cwd === entry.cwd ? directoryMultiplier : 1;
  const failure = entry.exitCode === null || entry.exitCode === 0 ? 1 : failedMultiplier;
  return entry.count * recency * directory * failure;
}

/** The list with the run at its end; an unchanged copy when the run may not be kept. */
export function record(entries: Entries, run: TerminalHistoryRun, now: number): TerminalHistoryEntry[] {
  const kept = storableRun(run);
  if (!kept) return [...entries];
  const count = (entries.find(({ command }) => command === kept.command)?.count ?? 0) + 1;
  return trim([...entries.filter(({ command }) => command !== kept.command), { ...kept, at: now, count }], now);
}

/** Drops the entries with the lowest scores from a list that is too long, but never the newest. */
export function trim(entries: Entries, now: number): TerminalHistoryEntry[] {
  const excess = entries.length - limits.entries;
  if (excess <= 0) return [...entries];
  const ranked = entries.slice(0, -1).toSorted((one, other) => score(one, '', now) - score(other, '', now));
  const dropped = new Set(ranked.slice(0, excess));
  return entries.filter((entry) => !dropped.has(entry));
}

/** A valid list from whatever a file held. */
export function sanitizeHistory(value: unknown): TerminalHistoryEntry[] {
  const entries: TerminalHistoryEntry[] = [];
  for (const item of Array.isArray(value) ? (value as unknown[]) : []) {
    if (entries.length === limits.entries) break;
    if (!isPlainRecord(item)) continue;
    const { command, cwd, exitCode, at, count } = item;
    if (typeof command !== 'string' || command.length > limits.commandChars || !storableCommand(command)) continue;
    entries.push({
      command,
      cwd: keptFolder(cwd),
      exitCode: keptCode(exitCode),
      at: typeof at === 'number' && Number.isFinite(at) ? at : 0,
      count: isWhole(count) && count > 0 ? count : 1,
    });
  }
  return entries;
}

/** Distinct command lines, best first: those that begin with the text, then those that hold it. */
export function suggestions(entries: Entries, prefix: string, cwd: string, now: number): string[] {
  const needle = prefix.toLowerCase();
  const found = entries.flatMap((entry) => {
    const place = entry.command === prefix ? -1 : entry.command.toLowerCase().indexOf(needle);
    return place < 0 ? [] : [{ command: entry.command, group: Math.min(place, 1), score: score(entry, cwd, now) }];
  });
  found.sort((one, other) => one.group - other.group || other.score - one.score);
  return [...new Set(found.map(({ command }) => command))].slice(0, limits.suggestions);
}
