import type { EditSource, TouchedFile, WorkspaceEffect } from './contract.ts';
import { MAX_REFACTORING_HISTORY_BYTES, MAX_REFACTORING_RECORDS } from './limits.ts';

export interface HistoryEntry {
  readonly label: string;
  readonly source: EditSource;
  /** Milliseconds since the epoch. */
  readonly time: number;
  readonly files: readonly TouchedFile[];
  readonly effects: readonly WorkspaceEffect[];
  /** A further step of the undo, until it has run. */
  readonly undoOperation?: (() => Promise<void>) | undefined;
}

export interface HistoryRecord extends HistoryEntry {
  readonly id: number;
  /** What the record weighs in the window's memory. */
  readonly bytes: number;
}

export interface HistoryCaps {
  readonly records: number;
  readonly bytes: number;
}

/** The latest edits that this window can take back. The oldest make room for new ones. */
export class RefactoringHistory {
  readonly #caps: HistoryCaps;
  /** The oldest first. */
  #records: readonly HistoryRecord[] = [];
  #nextId = 1;

  constructor(caps: HistoryCaps = { records: MAX_REFACTORING_RECORDS, bytes: MAX_REFACTORING_HISTORY_BYTES }) {
    this.#caps = caps;
  }

  /** Answers null for an edit too large to keep. */
  add(entry: HistoryEntry): HistoryRecord | null {
    const bytes = weigh(entry.effects);
    if (bytes > this.#caps.bytes) return null;
    const record = { ...entry, bytes, id: this.#nextId++ };
    this.#records = [...this.#records, record];
    while (this.#records.length > this.#caps.records || this.totalBytes() > this.#caps.bytes) {
      this.#records = this.#records.slice(1);
    }
    return record;
  }

  /** The newest first. */
  list(): readonly HistoryRecord[] {
    return this.#records.toReversed();
  }

  latest(): HistoryRecord | null {
    return this.#records.at(-1) ?? null;
  }

  get(id: number): HistoryRecord | null {
    return this.#records.find((record) => record.id === id) ?? null;
  }

  remove(id: number): void {
    this.#records = this.#records.filter((record) => record.id !== id);
  }

  /** Keeps of a record only what is still in force. */
  retain(id: number, rest: Pick<HistoryEntry, 'effects' | 'files' | 'undoOperation'>): void {
    this.#records = this.#records.map((record) =>
      record.id === id ? { ...record, ...rest, bytes: weigh(rest.effects) } : record,
    );
  }

  totalBytes(): number {
    return this.#records.reduce((sum, { bytes }) => sum + bytes, 0);
  }

  clear(): void {
    this.#records = [];
  }
}

/** Two bytes for each character of the texts that an undo needs. */
function weigh(effects: readonly WorkspaceEffect[]): number {
  let characters = 0;
  for (const effect of effects) {
    if (effect.kind === 'text') characters += effect.file.before.length + effect.file.after.length;
    if (effect.kind !== 'resource') continue;
    for (const file of [effect.source, effect.target, effect.after]) characters += file?.content.length ?? 0;
  }
  return 2 * characters;
}
