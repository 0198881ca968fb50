/** What git tells of a piece of code. */
import type { FactSource } from './code-facts.ts';

export interface HistoryFact {
  readonly text: string;
  readonly source: Extract<FactSource, { readonly kind: 'commit' }>;
}

/** A run of lines that one recent commit wrote. Lines count from 0, the last one included. */
export interface ChurnedLines {
  readonly from: number;
  readonly to: number;
  readonly commit: string;
  readonly summary: string;
  /** In whole days. */
  readonly age: number;
}

/** How often and how recently a file changed. */
export interface FileChurn {
  /** How far back it looks. */
  readonly days: number;
  readonly commits: number;
  /** By the text on disk. */
  readonly lines: readonly ChurnedLines[];
}
