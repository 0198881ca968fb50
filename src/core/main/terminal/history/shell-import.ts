/** The commands that a new history takes over from the person's shells. */
import type { TerminalHistoryEntry } from '#contracts/shared/terminal/history.ts';
import { storableCommand } from '#core/shared/terminal/history-list.ts';
import { TERMINAL_POLICY } from '#core/shared/terminal/policy.ts';
import type { HistorySource, readTerminalHistoryTail } from './history-files.ts';

export interface ShellHistoryRecord {
  readonly command: string;
  readonly order: number;
  at?: number;
}

const limits = TERMINAL_POLICY.history;
const FISH_COMMAND = /^- cmd:\s(.*)$/s;

export function usableImportedCommand(text: string): string | undefined {
  return /[\r\n]/.test(text) ? undefined : storableCommand(text);
}

/**
 * A missing capture becomes NaN and fails the check, as do zero and products beyond the safe
 * integers. "1700000000" gives 1700000000000.
 */
function millisecondsOf(seconds: string | undefined): number | undefined {
  const at = Number(seconds) * 1000;
  return Number.isSafeInteger(at) && at > 0 ? at : undefined;
}

/** Reads the formats of bash, zsh and fish. Commands of several lines are left out. */
export function parseShellHistoryRecords(content: string): ShellHistoryRecord[] {
  const lines = content.split(/\r?\n/);
  // A single line in fish's form makes the whole content count as fish.
  return lines.some((line) => FISH_COMMAND.test(line)) ? parseFish(lines) : parseLines(lines);
}

function parseFish(lines: readonly string[]): ShellHistoryRecord[] {
  const records: ShellHistoryRecord[] = [];
  let current: ShellHistoryRecord | undefined;
  for (const line of lines) {
    const text = FISH_COMMAND.exec(line)?.[1];
    if (text === undefined) {
      const at = millisecondsOf(/^\s+when:\s*(\d+)\s*$/.exec(line)?.[1]);
      if (current && at !== undefined) current.at = at;
      continue;
    }
    const command = text.includes('\\n') ? undefined : usableImportedCommand(text.replaceAll('\\\\', '\\'));
    // A left-out command also clears current, so the "when" line after it cannot overwrite the
    // time of the record before.
    current = command === undefined ? undefined : { command, order: records.length };
    if (current) records.push(current);
  }
  return records;
}

function parseLines(lines: readonly string[]): ShellHistoryRecord[] {
  const records: ShellHistoryRecord[] = [];
  let heldAt: number | undefined;
  let goesOn = false;
  for (const line of lines) {
    const isContinuation = goesOn;
    // A line ending in a backslash is skipped, and so is what follows, up to and including the
    // first line without one. Of the lines a\, b\, c and d, only d is read.
    goesOn = line.endsWith('\\');
    if (isContinuation || goesOn) continue;
    const stamp = /^#(\d+)$/.exec(line.trim());
    if (stamp) {
      // bash writes the time on a line of its own before the command, so it is held until the next
      // usable one.
      heldAt = millisecondsOf(stamp[1]);
      continue;
    }
    // The zsh line ": 1700000000:0;ls" gives the seconds and "ls". A line that does not match is
    // taken whole as the command.
    const [, seconds, text = line] = /^:\s*(\d+):\d+;(.*)$/s.exec(line) ?? [];
    const command = usableImportedCommand(text);
    if (command === undefined) continue;
    const at = millisecondsOf(seconds) ?? heldAt;
    heldAt = undefined;
    records.push({ command, order: records.length, ...(at !== undefined && { at }) });
  }
  return records;
}

/** Deals a budget out round by round, so that a long history does not crowd a short one out. */
function sharesOf(sizes: readonly number[], budget: number): number[] {
  const shares = sizes.map(() => 0);
  let left = budget;
  // Sizes 5, 1 and 3 with a budget of 6 get 1 each in the first round, then 2, 1 and 2, and the
  // last one goes to the first list: 3, 1 and 2. Without sizes the maximum is -Infinity, so no
  // round runs.
  for (let round = 1; left > 0 && round <= Math.max(...sizes); round++) {
    for (const [index, size] of sizes.entries()) {
      if (size < round || left === 0) continue;
      shares[index] = round;
      left -= 1;
    }
  }
  return shares;
}

export async function importFromShells(
  sources: readonly HistorySource[],
  readTail: typeof readTerminalHistoryTail,
): Promise<TerminalHistoryEntry[]> {
  const tails = await Promise.all(sources.map(({ file, isZsh }) => readTail(file, limits.importBytesPerSource, isZsh)));
  // Three commands without times in a file last written at 1000 get 997, 998 and 999.
  const lists = tails.map((tail) =>
    parseShellHistoryRecords(tail?.content ?? '').map(({ command, order, at }, _index, all) => ({
      command,
      // Without times they keep their order, and end just before the file was last written.
      at: at ?? Math.max(1, Math.floor(tail?.mtimeMs ?? 0) - (all.length - order)),
    })),
  );
  // Each share is cut from the end of its list, where the latest lines are. The cut counts from
  // the length because slice(-0) would take the whole list for a share of 0.
  const shares = sharesOf(
    lists.map(({ length }) => length),
    limits.importEntries,
  );
  // The sort is stable: equal times stay in the order of sources and lines.
  const taken = lists.flatMap((list, index) => list.slice(list.length - shares[index]!));
  taken.sort((one, other) => one.at - other.at);
  // A later entry replaces an earlier one in the Map, so after the sort the newest record of a
  // command wins. The filter then drops its older duplicates by identity.
  const newest = new Map(taken.map((record) => [record.command, record]));
  return taken
    .filter((record) => newest.get(record.command) === record)
    .slice(-limits.entries)
    .map(({ command, at }) => ({ command, cwd: '', exitCode: null, at, count: 1 }));
}
