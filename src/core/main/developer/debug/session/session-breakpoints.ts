/*
 * Keeps, for each file, the requested breakpoints and what each debug connection answered about
 * them, and folds both into one list of states. Setting a file replaces its whole record, sending
 * fills the record's verdicts, and later adapter events or a lost connection change them. A file
 * has to be set before it is sent. States go out through the announce callback given at
 * construction.
 */
import { basename } from 'node:path';
import type { DebugBreakpointRequest, DebugBreakpointState } from '#contracts/shared/debug/records.ts';
import { MAX_REQUESTED_BREAKPOINTS } from '#contracts/shared/debug/limits.ts';
import { MAX_LISTED_TEXT_CHARS } from '../limits.ts';
import type { DapConnection } from '../protocol/connection.ts';
import { integerIn, recordIn, textIn, type DapRecord } from '../protocol/untrusted.ts';

type Entries = readonly DebugBreakpointRequest[];

interface Verdict {
  readonly id: number | undefined;
  readonly line: number | undefined;
  readonly verified: boolean;
  readonly message: string;
}

interface FileBreakpoints {
  readonly entries: Entries;
  /** Each list in the order of the entries. */
  readonly verdicts: Map<DapConnection, Verdict[]>;
}

/** A session's breakpoints, and what its connections say of them. One that any connection verifies is verified. */
export class SessionBreakpoints {
  readonly #files = new Map<string, FileBreakpoints>();
  readonly #announce: (states: DebugBreakpointState[]) => void;

  constructor(announce: (states: DebugBreakpointState[]) => void) {
    this.#announce = announce;
  }

  /** Also the files that are set while it is being walked. */
  *files(): Iterable<string> {
    // A file whose breakpoints were all removed keeps its record but is skipped here.
    for (const [filePath, { entries }] of this.#files) if (entries.length > 0) yield filePath;
  }

  set(filePath: string, entries: Entries): void {
    // A new record instead of a changed one: answers still under way for the old entries land in
    // the old record, where they can't be matched with the new entries by position.
    this.#files.set(filePath, { entries: entries.map(withoutEmptyTexts), verdicts: new Map() });
  }

  /** The verdicts are announced when all have answered: one alone would take back what another has verified. */
  async send(filePath: string, connections: readonly DapConnection[]): Promise<DebugBreakpointState[]> {
    const file = this.#files.get(filePath)!;
    const args = {
      source: { path: filePath, name: basename(filePath) },
      breakpoints: file.entries,
      sourceModified: false,
    };
    // Waits for every connection even if one fails, so one refusal doesn't discard what the others
    // verified.
    const outcomes = await Promise.allSettled(
      connections.map((connection) =>
        connection.requests.request('setBreakpoints', args, undefined, (body) => {
          const { breakpoints } = recordIn(body);
          const answered: unknown[] = Array.isArray(breakpoints) ? breakpoints.slice(0, MAX_REQUESTED_BREAKPOINTS) : [];
          file.verdicts.set(connection, answered.map(recordIn).map(verdictOf));
        }),
      ),
    );
    const [first] = outcomes;
    // Fails when every connection refused, with the first one's reason. With no connections
    // nothing is thrown or announced, and the states come from the verdicts already held.
    if (first?.status === 'rejected' && outcomes.every(({ status }) => status === 'rejected')) throw first.reason;
    const states = statesOf(filePath, file);
    // If the file was set again in the meantime, these states are outdated: the caller still gets
    // them, but they are not announced.
    if (first && this.#files.get(filePath) === file) this.#announce(states);
    return states;
  }

  /** The adapter has changed its mind, as js-debug does when a script is loaded. */
  applyEvent(connection: DapConnection, { reason, breakpoint }: DapRecord): void {
    const changed = verdictOf(recordIn(breakpoint));
    // Verdicts are matched by id, so an event without one can't be placed.
    if (changed.id === undefined) return;
    // A removed breakpoint becomes unverified but stays in the list, because dropping it would
    // shift the later verdicts onto the wrong entries. An event without a line keeps the line
    // known before.
    this.#change(connection, (verdicts) =>
      verdicts.map((verdict) =>
        verdict.id === changed.id
          ? { ...changed, line: changed.line ?? verdict.line, verified: changed.verified && reason !== 'removed' }
          : verdict,
      ),
    );
  }

  forget(connection: DapConnection): void {
    this.#change(connection, () => []);
  }

  #change(connection: DapConnection, change: (verdicts: Verdict[]) => Verdict[]): void {
    for (const [filePath, file] of this.#files) {
      const verdicts = file.verdicts.get(connection);
      if (!verdicts) continue;
      // Compares the merged states, not the verdicts: a change that another connection's verified
      // verdict hides causes no announcement.
      const before = JSON.stringify(statesOf(filePath, file));
      const changed = change(verdicts);
      if (changed.length > 0) file.verdicts.set(connection, changed);
      else file.verdicts.delete(connection);
      const states = statesOf(filePath, file);
      if (JSON.stringify(states) !== before) this.#announce(states);
    }
  }
}

function withoutEmptyTexts({
  line,
  condition,
  hitCondition,
  logMessage,
}: DebugBreakpointRequest): DebugBreakpointRequest {
  return {
    line,
    ...(condition ? { condition } : {}),
    ...(hitCondition ? { hitCondition } : {}),
    ...(logMessage ? { logMessage } : {}),
  };
}

function verdictOf({ id, line, verified, message }: DapRecord): Verdict {
  return {
    id: integerIn(id),
    line: integerIn(line),
    verified: verified === true,
    message: textIn(message, MAX_LISTED_TEXT_CHARS),
  };
}

function statesOf(filePath: string, { entries, verdicts }: FileBreakpoints): DebugBreakpointState[] {
  const lists = [...verdicts.values()];
  return Array.from({ length: Math.max(0, ...lists.map((list) => list.length)) }, (_, index) => {
    const said = lists.map((list) => list[index]).filter((verdict) => verdict !== undefined);
    const { line, verified, message } = said.find((verdict) => verdict.verified) ?? said.at(-1)!;
    return {
      filePath,
      ...(entries[index] ?? { line: line ?? 0 }),
      ...(line !== undefined && { verifiedLine: line }),
      verified,
      ...(message !== '' && { message }),
      enabled: true,
    };
  });
}
