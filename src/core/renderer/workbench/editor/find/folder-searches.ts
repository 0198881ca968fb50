import type { SearchAnswer, SearchOptions } from '#contracts/shared/channels/search.ts';
import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { STEPS_PER_SLICE } from './limits.ts';
import { prepareFindResults, type FindResultModel, type MergedSearchAnswer } from './result-model.ts';

/** How find in files reaches the folders of its window. */
export interface FolderSearchPorts {
  workspaceFolders(): readonly string[];
  /** Changes whenever the files behind earlier results may be others. */
  workspaceRevision?(): number;
  search(folder: string, query: string, options: SearchOptions): Promise<SearchAnswer>;
  cancel(folder: string): void;
}

/** A finished search: what was asked, and what was found. */
export interface FindResult {
  readonly query: string;
  readonly options: SearchOptions;
  readonly merged: MergedSearchAnswer;
  readonly model: FindResultModel;
}

export type FindOutcome =
  | { readonly kind: 'found'; readonly result: FindResult }
  | { readonly kind: 'failed'; readonly error: string }
  /** Another view searched the same folder meanwhile: the host keeps one search for each. */
  | { readonly kind: 'interrupted' };

/** Searches all folders of the window, one query at a time: a newer one ends the older. */
export class FolderSearches {
  readonly #ports: FolderSearchPorts;
  #generation = 0;
  #searching: readonly string[] = [];
  #grouping: CooperativeTask | undefined;
  /** The workspace of the latest result. */
  #searched = '';

  constructor(ports: FolderSearchPorts) {
    this.#ports = ports;
  }

  /** Ends the running search; its outcome is dropped. */
  cancel(): void {
    this.#generation++;
    this.#grouping?.close();
    for (const folder of this.#searching) this.#ports.cancel(folder);
    this.#searching = [];
  }

  /** Whether the folders are still those of the latest search, and their files the same. */
  isCurrent(): boolean {
    return this.#searched === this.#workspace();
  }

  /** Answers nothing when a newer search began, or the folders changed meanwhile. */
  async run(query: string, options: SearchOptions, collapsed: ReadonlySet<string>): Promise<FindOutcome | undefined> {
    this.cancel();
    const generation = this.#generation;
    const workspace = this.#workspace();
    const isCurrent = () => generation === this.#generation && workspace === this.#workspace();
    const folders = this.#ports.workspaceFolders();
    this.#searching = folders;
    let answers: readonly SearchAnswer[];
    try {
      answers = await Promise.all(folders.map((folder) => this.#ports.search(folder, query, options)));
    } catch (error) {
      if (!isCurrent()) return undefined;
      return { kind: 'failed', error: failureText(error) };
    } finally {
      if (this.#searching === folders) this.#searching = [];
    }
    if (!isCurrent()) return undefined;
    if (answers.some((answer) => answer.errorCode === 'cancelled')) return { kind: 'interrupted' };
    const task = new CooperativeTask(STEPS_PER_SLICE, MessageChannel);
    this.#grouping = task;
    const found = await runSteps(prepareFindResults(answers, collapsed), task, isCurrent);
    if (!found) return undefined;
    this.#searched = workspace;
    return { kind: 'found', result: { query, options, ...found } };
  }

  /** Folders in their order and the revision, as one comparable text. */
  #workspace(): string {
    return JSON.stringify([this.#ports.workspaceFolders(), this.#ports.workspaceRevision?.()]);
  }
}
