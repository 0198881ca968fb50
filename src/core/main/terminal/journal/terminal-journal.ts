/*
 * Records what one shell runs. A command passes through three places: accept makes it pending,
 * start turns it into the active one with its own output normalizer, and finish or interrupt turns
 * that into a completed run. Completed runs stay in the order of their end until the limits push
 * the oldest out. Callers get deep copies, so nothing they change reaches the journal.
 */
import type { TerminalLocationRef } from '#contracts/shared/terminal/locations.ts';
import type { TerminalExit, TerminalHistoryDecision, TerminalRun } from '#contracts/shared/terminal/runs.ts';
import { TerminalOutputNormalizer } from '#core/shared/terminal/output-normalizer.ts';
import { TERMINAL_POLICY, type TerminalPolicy } from '#core/shared/terminal/policy.ts';

type PendingCommand = Pick<TerminalRun, 'id' | 'command' | 'historyDecision'>;

interface ActiveCommand {
  readonly run: Omit<TerminalRun, 'state' | 'output'>;
  readonly normalizer: TerminalOutputNormalizer;
}

/**
 * A raw byte counts one and a UTF-16 unit of text two: 20 bytes with 20 units weigh 60.
 */
const weightOf = ({ output }: TerminalRun): number => output.rawTail.length + 2 * output.text.length;

/** The commands of one shell with their output, within bounds. Events out of order are refused, never thrown at. */
export class TerminalJournal {
  readonly #sessionId: string;
  readonly #now: () => number;
  readonly #limits: TerminalPolicy['journal'];
  readonly #completed: TerminalRun[] = [];
  /**
   * The sum of weightOf over the completed runs; the active one isn't counted.
   */
  #totalRetainedBytes = 0;
  #pending: PendingCommand | undefined;
  #active: ActiveCommand | undefined;

  constructor(sessionId: string, now: () => number = Date.now, limits = TERMINAL_POLICY.journal) {
    this.#sessionId = sessionId;
    this.#now = now;
    this.#limits = limits;
  }

  /**
   * A second accept replaces the pending command together with its decision. An empty command
   * leaves the property out.
   */
  accept(commandId: string, command?: string): void {
    this.#pending = { id: commandId, ...(command && { command }) };
  }

  decide(commandId: string, { decision, reason }: { decision: TerminalHistoryDecision; reason: string }): boolean {
    if (this.#pending?.id !== commandId) return false;
    this.#pending = { ...this.#pending, historyDecision: { mode: decision, reason } };
    return true;
  }

  start(commandId: string, sequence: number, location: TerminalLocationRef): boolean {
    // A refused start leaves the pending command in place, so it can start once the active one has
    // ended.
    if (this.#pending?.id !== commandId || this.#active) return false;
    this.#active = {
      run: {
        ...this.#pending,
        sessionId: this.#sessionId,
        sequence,
        location: { ...location },
        startedAt: this.#now(),
      },
      normalizer: new TerminalOutputNormalizer(this.#limits),
    };
    this.#pending = undefined;
    return true;
  }

  /** Output between commands is not kept. */
  append(data: string): void {
    this.#active?.normalizer.push(data);
  }

  finish(commandId: string, exit: TerminalExit): TerminalRun | undefined {
    return this.#active?.run.id === commandId ? this.#complete(this.#active, exit, 'completed') : undefined;
  }

  /** The terminal ends under a command. */
  interrupt(exit: TerminalExit): TerminalRun | undefined {
    return this.#active && this.#complete(this.#active, exit, 'interrupted');
  }

  /** Oldest first; the last may still run. */
  snapshot(): TerminalRun[] {
    return structuredClone([...this.#completed, ...(this.#active ? [project(this.#active, 'running')] : [])]);
  }

  #complete(active: ActiveCommand, exit: TerminalExit, state: TerminalRun['state']): TerminalRun {
    this.#active = undefined;
    const run = { ...project(active, state), finishedAt: this.#now(), exit: { ...exit } };
    this.#completed.push(run);
    this.#totalRetainedBytes += weightOf(run);
    // The run just added goes too if it is over the weight by itself; the list is then empty and
    // the total back at 0. The caller still gets its copy.
    while (this.#completed.length > this.#limits.runs || this.#totalRetainedBytes > this.#limits.sessionTextUnits) {
      const oldest = this.#completed.shift();
      if (oldest) this.#totalRetainedBytes -= weightOf(oldest);
    }
    return structuredClone(run);
  }
}

function project({ run, normalizer }: ActiveCommand, state: TerminalRun['state']): TerminalRun {
  const output = normalizer.snapshot();
  // Lost output outranks the state asked for, so a cut run reads as truncated even while it runs
  // or after an interrupt.
  return { ...run, output, state: output.truncatedBytes > 0 || output.truncatedTextUnits > 0 ? 'truncated' : state };
}
