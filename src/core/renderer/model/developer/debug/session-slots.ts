import type {
  DebugLaunchConfiguration,
  DebugSessionState,
  DebugStackFrame,
  DebugThread,
} from '#contracts/shared/debug/records.ts';
import type { DebugConsoleLine, VariableAssignment } from './contract.ts';
import { CONSOLE_LIMITS, MAX_DEBUG_SLOTS } from './limits.ts';

/** Up to so many whole lines, or what is left. */
const PARTS = new RegExp(`(?:[^\\n]*\\n){1,${CONSOLE_LIMITS.linesAtOnce}}|[^\\n]+`, 'g');

/** Lines keep their identity while they are here; the oldest go first. */
export class ConsoleLines {
  #lines: DebugConsoleLine[] = [];
  #chars = 0;
  /** The last line, while the program has yet to end it. */
  #unfinished: { readonly category: string; text: string } | undefined;

  get all(): readonly DebugConsoleLine[] {
    return this.#lines;
  }

  append(line: DebugConsoleLine): void {
    this.#push(line);
    this.#unfinished = undefined;
  }

  /** What a program prints comes in pieces of any length, which may end within a line. */
  appendOutput(category: string, text: string): void {
    const unfinished = this.#unfinished?.category === category ? this.#unfinished : undefined;
    const end = unfinished ? text.indexOf('\n') + 1 || text.length : 0;
    if (unfinished) {
      unfinished.text += text.slice(0, end);
      this.#chars += end;
    }
    let last = unfinished;
    for (const part of text.slice(end).match(PARTS) ?? []) {
      last = { category, text: part };
      this.#push(last);
    }
    const isOver = !last || last.text.endsWith('\n') || last.text.length > CONSOLE_LIMITS.unfinishedChars;
    this.#unfinished = isOver ? undefined : last;
  }

  #push(line: DebugConsoleLine): void {
    this.#lines.push(line);
    this.#chars += line.text.length;
    while (this.#lines.length > CONSOLE_LIMITS.lines || (this.#chars > CONSOLE_LIMITS.chars && this.#lines.length > 1))
      this.#chars -= this.#lines.shift()?.text.length ?? 0;
  }

  clear(): void {
    this.#lines = [];
    this.#chars = 0;
    this.#unfinished = undefined;
  }
}

/** One session that the window presents. */
export interface DebugSessionSlot {
  state: DebugSessionState;
  /** Moves with every state. Whoever waited for the host compares it before writing. */
  stateRevision: number;
  /** Only the answer to the latest request for a stack counts. */
  stackRequest: number;
  threads: readonly DebugThread[];
  selectedThreadId: number | null;
  frames: readonly DebugStackFrame[];
  selectedFrameId: number | null;
  configuration?: DebugLaunchConfiguration;
  workspaceRoot?: string;
  /** The compound that ends with this session, and so starts again with it. */
  compound?: DebugLaunchConfiguration | undefined;
  readonly startedAt: number;
  readonly console: ConsoleLines;
  /** The scopes and variables of this stop: every view and the editors share one answer. */
  readonly answers: Map<string, Promise<unknown>>;
  /** The variables that were set during this stop, by container and name. */
  readonly assignments: Map<string, VariableAssignment>;
}

export function selectedFrameOf(slot: DebugSessionSlot | undefined): DebugStackFrame | undefined {
  return slot?.frames.find(({ id }) => id === slot.selectedFrameId);
}

/** The presented sessions of a window, and the one that its views show. */
export class DebugSessionSlots {
  readonly #slots = new Map<string, DebugSessionSlot>();
  #activeId: string | undefined;
  /** What the console shows without a session: the last one's lines, or those of a start. */
  #leftLines = new ConsoleLines();

  get activeId(): string | undefined {
    return this.#activeId;
  }

  get active(): DebugSessionSlot | undefined {
    return this.#activeId === undefined ? undefined : this.#slots.get(this.#activeId);
  }

  get all(): readonly DebugSessionSlot[] {
    return [...this.#slots.values()];
  }

  get console(): ConsoleLines {
    return this.active?.console ?? this.#leftLines;
  }

  get(sessionId: string): DebugSessionSlot | undefined {
    return this.#slots.get(sessionId);
  }

  has(sessionId: string): boolean {
    return this.#slots.has(sessionId);
  }

  /** The new slot becomes the active one. Undefined for a known session, and when there are too many. */
  open(state: DebugSessionState): DebugSessionSlot | undefined {
    if (this.has(state.sessionId) || this.#slots.size >= MAX_DEBUG_SLOTS) return undefined;
    const slot: DebugSessionSlot = {
      state,
      stateRevision: 0,
      stackRequest: 0,
      threads: [],
      selectedThreadId: null,
      frames: [],
      selectedFrameId: null,
      startedAt: Date.now(),
      console: this.#leftLines,
      answers: new Map(),
      assignments: new Map(),
    };
    this.#leftLines = new ConsoleLines();
    this.#slots.set(state.sessionId, slot);
    this.#activeId = state.sessionId;
    return slot;
  }

  close(sessionId: string): DebugSessionSlot | undefined {
    const slot = this.#slots.get(sessionId);
    if (!slot) return undefined;
    this.#slots.delete(sessionId);
    if (this.#slots.size === 0) this.#leftLines = slot.console;
    if (this.#activeId === sessionId) this.#activeId = [...this.#slots.keys()].at(-1);
    return slot;
  }

  select(sessionId: string): boolean {
    if (this.has(sessionId)) this.#activeId = sessionId;
    return this.has(sessionId);
  }

  /** A new start begins with an empty console. */
  forgetLeftLines(): void {
    this.#leftLines.clear();
  }

  /** Answers the ids of the sessions that were presented. */
  clear(): readonly string[] {
    const ids = [...this.#slots.keys()];
    for (const id of ids) this.close(id);
    return ids;
  }
}
