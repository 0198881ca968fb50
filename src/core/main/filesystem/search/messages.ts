import type { ReplaceAnswer, ReplaceOptions, SearchAnswer, SearchOptions } from '#contracts/shared/channels/search.ts';
import type { LanguageCode } from '#contracts/shared/i18n/languages.ts';
import type { ScanResult } from './scan.ts';
import type { DirectoryFiles } from './walk.ts';
import type { WalkPolicy } from './walk-exclusions.ts';

interface TaskBasis {
  readonly root: string;
  readonly policy?: WalkPolicy | undefined;
  /** The memory of the task's `TaskControl`. */
  readonly control: SharedArrayBuffer;
}

/** What the host asks of a search thread, one at a time. */
export type SearchTask =
  | (TaskBasis & { readonly kind: 'search'; readonly query: string; readonly opts: SearchOptions })
  | (TaskBasis & {
      readonly kind: 'replace';
      readonly query: string;
      readonly replacement: string;
      readonly opts: ReplaceOptions;
      /** Of the reasons why a file stays as it is. */
      readonly language: LanguageCode;
    })
  | (TaskBasis & { readonly kind: 'list' | 'list-sources'; readonly limit: number });

export type TaskOf<Kind extends SearchTask['kind']> = Extract<SearchTask, { readonly kind: Kind }>;
export type ListTask = Exclude<SearchTask, { readonly kind: 'search' | 'replace' }>;

export interface TaskResults {
  readonly search: SearchAnswer;
  /** It has reported all that it did. */
  readonly replace: null;
  readonly list: readonly string[];
  readonly 'list-sources': readonly string[];
}

/** A replacement reports what became of each file as it goes, and what it did not look at; every task ends with one answer or failure. */
export type SearchReport =
  | { readonly kind: 'progress'; readonly answer: ReplaceAnswer }
  | { readonly kind: 'answer'; readonly result: TaskResults[SearchTask['kind']] }
  | { readonly kind: 'failure'; readonly error: string };

/** What a search asks of a thread that scans for it: first the query, then batches of files. */
export type ScanRequest =
  | {
      readonly kind: 'query';
      readonly query: string;
      readonly opts: SearchOptions;
      readonly maxHits: number;
      readonly control: SharedArrayBuffer;
    }
  | { readonly kind: 'batch'; readonly id: number; readonly batch: readonly DirectoryFiles[] };

export interface ScanReport extends ScanResult {
  readonly id: number;
}
