/*
 * Keeps two lists of commands, one that mirrors the host's and one for this window, and draws
 * suggestions from both. A command to be persisted enters the host's list at once and moves to the
 * window's list if storing fails. Loading subscribes to the host's changes first and then asks for
 * the current entries, so no change is missed in between.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { TerminalHistoryEntry, TerminalHistoryRun } from '#contracts/shared/terminal/history.ts';
import { NOT_FOUND_CODE } from '#core/shared/terminal/diagnosis/rules.ts';
import { record, storableRun, suggestions } from '#core/shared/terminal/history-list.ts';
import type { CommandHistory } from '../contract.ts';

type Entries = readonly TerminalHistoryEntry[];
type Persist = (run: TerminalHistoryRun) => Promise<void>;

/** The commands that the host stores, and beside them those that never leave this window. */
export class TerminalHistory implements CommandHistory {
  readonly #persist: Persist;
  readonly #now: () => number;
  #durableEntries: Entries;
  #sessionEntries: Entries = [];

  constructor(entries: Entries, persist: Persist, now: () => number = Date.now) {
    this.#durableEntries = [...entries];
    this.#persist = persist;
    this.#now = now;
  }

  suggest(prefix: string, cwd: string): string[] {
    return suggestions([...this.#durableEntries, ...this.#sessionEntries], prefix, cwd, this.#now());
  }

  known(cwd: string): string[] {
    const all = [...this.#durableEntries, ...this.#sessionEntries];
    // A command that the shell could not find is not known, though it can still be suggested for a
    // typed prefix.
    const found = all.filter(({ exitCode }) => exitCode !== NOT_FOUND_CODE);
    return suggestions(found, '', cwd, this.#now());
  }

  /**
   * Does not wait for the host, so the command can be suggested at once. A run that may not be
   * stored is dropped from both lists.
   */
  record(run: TerminalHistoryRun, { persist }: { readonly persist: boolean }): void {
    const kept = storableRun(run);
    if (!kept) return;
    if (!persist) {
      this.#sessionEntries = record(this.#sessionEntries, run, this.#now());
      return;
    }
    // The entry that the new one may replace, kept so that a refusal can bring it back.
    const before = this.#durableEntries.find(({ command }) => command === kept.command);
    this.#durableEntries = record(this.#durableEntries, run, this.#now());
    // Taken as the entry just recorded, and later found again by identity.
    const assumed = this.#durableEntries.at(-1);
    this.#persist(run).catch((error: unknown) => {
      console.error('[terminal] a command could not be stored, and is kept for this window only:', error);
      // Puts the earlier entry back in place of the refused one, or removes it if there was none,
      // since flatMap drops an empty array. If the list has been replaced meanwhile and the entry
      // is no longer in it, nothing changes.
      this.#durableEntries = this.#durableEntries.flatMap((entry) => (entry === assumed ? (before ?? []) : entry));
      this.record(run, { persist: false });
    });
  }

  /**
   * Leaves the window's own entries untouched.
   */
  replaceDurable(entries: Entries): void {
    this.#durableEntries = [...entries];
  }
}

/** The window's history, which follows the host's until the signal aborts. */
export async function loadTerminalHistory(
  host: Pick<HostApi, 'terminalHistory' | 'terminalRecord' | 'onTerminalHistoryChanged'>,
  signal: AbortSignal,
): Promise<TerminalHistory> {
  signal.throwIfAborted();
  const history = new TerminalHistory([], ({ command, cwd, exitCode }) => host.terminalRecord(command, cwd, exitCode));
  // Tells whether a change came in before the answer to the first question.
  let hasHeard = false;
  // Before asking: the first import may end while the answer is on its way.
  const unsubscribe = host.onTerminalHistoryChanged((entries) => {
    hasHeard = true;
    history.replaceDurable(entries);
  });
  // The host takes no event.
  signal.addEventListener('abort', () => unsubscribe());
  try {
    const entries = await host.terminalHistory();
    // A change heard during the wait is the one to keep; the answer could be older and must not
    // overwrite it.
    if (!hasHeard) history.replaceDurable(entries);
  } catch (error) {
    // The history is still returned, empty but subscribed, so a later change can fill it.
    console.error('[terminal] history unavailable, suggestions will be empty:', error);
  }
  return history;
}
