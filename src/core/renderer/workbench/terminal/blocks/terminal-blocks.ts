import type { TerminalConsumerPolicy } from '#contracts/shared/terminal/control-messages.ts';
import type { TerminalLocationRef } from '#contracts/shared/terminal/locations.ts';
import type { TerminalHistoryDecision } from '#contracts/shared/terminal/runs.ts';
import { TERMINAL_POLICY } from '#core/shared/terminal/policy.ts';
import type { TerminalMark } from '../marks.ts';

export const MAX_TERMINAL_BLOCKS = TERMINAL_POLICY.blocks.retained;

/** What the shell tells of a command before it starts. */
interface PendingCommand {
  /** Redacted; empty when the shell did not tell it. */
  readonly command: string;
  readonly commandConsumerPolicy?: TerminalConsumerPolicy;
  /** There when secrets were taken out of the command. */
  readonly commandRedactions?: number;
  readonly historyDecision?: TerminalHistoryDecision;
  readonly historyReason?: string;
}

/** One command of a shell, from the start of its output to its end. */
export interface TerminalBlock extends PendingCommand {
  readonly id: number;
  readonly cwd: string;
  readonly location?: TerminalLocationRef;
  /** Null while it runs, and when it is not known. */
  readonly exitCode: number | null;
  readonly startedAt: number;
  readonly finishedAt: number | null;
  readonly runId?: string;
}

/** "alternate" is any of the others while a full-screen program has the screen. */
export type BlockState = 'raw' | 'prompt' | 'running' | 'alternate';

export interface BlockChange {
  readonly state: BlockState;
  readonly stateChanged: boolean;
  readonly started?: TerminalBlock;
  readonly finished?: TerminalBlock;
  readonly cwdChanged?: boolean;
  readonly promptReady?: boolean;
}

const NO_COMMAND: PendingCommand = { command: '' };

/** Cuts one process of a terminal into commands, by its shell's marks alone. */
export class TerminalBlocks {
  readonly #integrated: boolean;
  readonly #finished: TerminalBlock[] = [];
  #currentCwd: string;
  #currentLocation: TerminalLocationRef | undefined;
  #pending = NO_COMMAND;
  #current: TerminalBlock | undefined;
  #nextId: number;
  #phase: Exclude<BlockState, 'alternate'> = 'raw';
  #isAlternate = false;
  #told: BlockState = 'raw';

  /** `firstId` lets a pane's ids go on rising after a restart. */
  constructor(integrated: boolean, cwd: string, location?: TerminalLocationRef, firstId = 1) {
    this.#integrated = integrated;
    this.#currentCwd = cwd;
    this.#currentLocation = location;
    this.#nextId = firstId;
  }

  get currentCwd(): string {
    return this.#currentCwd;
  }

  get nextId(): number {
    return this.#nextId;
  }

  /** Oldest first. */
  get finished(): readonly TerminalBlock[] {
    return this.#finished;
  }

  apply(mark: TerminalMark, now: number): BlockChange {
    if (!this.#integrated) return this.#settle();
    switch (mark.kind) {
      case 'cwd':
        this.#currentCwd = mark.cwd;
        this.#currentLocation = { ...mark.location };
        return { ...this.#settle(), cwdChanged: true };
      case 'prompt-start':
        return this.#settle();
      case 'prompt-end':
        this.#pending = NO_COMMAND;
        this.#phase = 'prompt';
        return { ...this.#settle(), promptReady: true };
      case 'command': {
        const { command, commandConsumerPolicy, commandRedactions } = mark;
        this.#pending = {
          command,
          ...(commandConsumerPolicy && { commandConsumerPolicy }),
          ...(commandRedactions > 0 && { commandRedactions }),
        };
        return this.#settle();
      }
      case 'history-decision': {
        const { commandConsumerPolicy, decision, reason } = mark;
        this.#pending = { ...this.#pending, commandConsumerPolicy, historyDecision: decision, historyReason: reason };
        return this.#settle();
      }
      case 'output-start':
        return this.#start(now);
      case 'command-end':
        this.#current &&= { ...this.#current, runId: mark.runId };
        return { ...this.#close(mark.exitCode, now), ...this.#settle() };
    }
  }

  /** No more marks will come, perhaps in the middle of a command. */
  end(exitCode: number | null, now: number): BlockChange {
    this.#pending = NO_COMMAND;
    this.#phase = 'raw';
    this.#isAlternate = false;
    return { ...this.#close(exitCode, now), ...this.#settle() };
  }

  setAlternateScreen(isOn: boolean): BlockChange {
    this.#isAlternate = isOn;
    return this.#settle();
  }

  #start(now: number): BlockChange {
    const abandoned = this.#close(null, now);
    const location = this.#currentLocation;
    const started: TerminalBlock = {
      ...this.#pending,
      id: this.#nextId++,
      cwd: this.#currentCwd,
      ...(location && { location: { ...location } }),
      exitCode: null,
      startedAt: now,
      finishedAt: null,
    };
    this.#pending = NO_COMMAND;
    this.#current = started;
    this.#phase = 'running';
    return { ...abandoned, ...this.#settle(), started };
  }

  #close(exitCode: number | null, now: number): Pick<BlockChange, 'finished'> {
    if (!this.#current) return {};
    const finished = { ...this.#current, exitCode, finishedAt: now };
    this.#current = undefined;
    if (this.#finished.push(finished) > MAX_TERMINAL_BLOCKS) this.#finished.shift();
    return { finished };
  }

  #settle(): BlockChange {
    const state = this.#isAlternate ? 'alternate' : this.#phase;
    const stateChanged = state !== this.#told;
    this.#told = state;
    return { state, stateChanged };
  }
}
