import type { ReplaceAnswer, ReplaceOptions, SearchAnswer, SearchOptions } from '#contracts/shared/channels/search.ts';
import { currentLanguage } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { MAX_LISTED_FILES, SEARCH_DEADLINE_MS } from './limits.ts';
import { SEARCH_CANCELLED, SEARCH_TIMED_OUT, SearchThreads } from './search-threads.ts';
import { TaskControl } from './task-control.ts';
import type { WalkPolicy } from './walk-exclusions.ts';

export interface SearchControl {
  readonly deadlineMs?: number;
  readonly signal?: AbortSignal;
  /** Without it a fixed set of usual folders is left out. */
  readonly policy?: WalkPolicy | undefined;
}

/** Searches and replaces text in workspace folders, on threads of their own. */
export class FileSearch {
  readonly #threads: SearchThreads;

  /** `threadAddress` is the script that `search.worker.ts` is bundled into. */
  constructor(threadAddress: URL) {
    this.#threads = new SearchThreads(threadAddress);
  }

  /** Never fails: what goes wrong stands in the answer. */
  async searchInFilesGuarded(
    root: string,
    query: string,
    opts: SearchOptions,
    { deadlineMs = SEARCH_DEADLINE_MS, signal, policy }: SearchControl = {},
  ): Promise<SearchAnswer> {
    const { memory } = new TaskControl();
    try {
      const task = { kind: 'search', root, query, opts, policy, control: memory } as const;
      return await this.#threads.runInWorker(task, { deadlineMs, signal });
    } catch (error) {
      const answer = { hits: [], scannedFiles: 0, truncated: false, error: describeFailure(error, deadlineMs) };
      return { ...answer, errorCode: errorCodeOf(error) };
    }
  }

  /**
   * Never fails and can't be cancelled. What was changed before a failure or the deadline is told
   * together with it.
   */
  async replaceInFilesGuarded(
    root: string,
    query: string,
    replacement: string,
    opts: ReplaceOptions,
    { deadlineMs = SEARCH_DEADLINE_MS, policy }: Omit<SearchControl, 'signal'> = {},
  ): Promise<ReplaceAnswer> {
    const { memory } = new TaskControl();
    const failures: ReplaceAnswer['failures'][number][] = [];
    const done = { changedFiles: 0, replacements: 0, failures };
    let unseen: Pick<ReplaceAnswer, 'skippedLargeFiles' | 'truncated'> = {};
    const progress = ({ changedFiles, replacements, failures: failed, ...others }: ReplaceAnswer): void => {
      done.changedFiles += changedFiles;
      done.replacements += replacements;
      failures.push(...failed);
      unseen = { ...unseen, ...others };
    };
    try {
      const request = { root, query, replacement, opts, policy, language: currentLanguage() };
      const task = { kind: 'replace', ...request, control: memory } as const;
      await this.#threads.runInWorker(task, { deadlineMs, progress });
    } catch (error) {
      failures.push({ path: root, error: describeFailure(error, deadlineMs) });
    }
    return { ...done, ...unseen };
  }

  /** The paths of a folder's files, the last changed first. Fails when it is cancelled or too slow. */
  listWorkspaceFiles(root: string, limit = MAX_LISTED_FILES, control: SearchControl = {}): Promise<string[]> {
    return this.#list('list', root, limit, control);
  }

  /** As `listWorkspaceFiles`, but without links and what the policy's ignore rules leave out, by path. */
  listSourceFiles(root: string, control: SearchControl, limit = MAX_LISTED_FILES): Promise<string[]> {
    return this.#list('list-sources', root, limit, control);
  }

  async #list(
    kind: 'list' | 'list-sources',
    root: string,
    limit: number,
    { deadlineMs = SEARCH_DEADLINE_MS, signal, policy }: SearchControl,
  ): Promise<string[]> {
    const { memory } = new TaskControl();
    const task = { kind, root, limit, policy, control: memory } as const;
    return [...(await this.#threads.runInWorker(task, { deadlineMs, signal }))];
  }

  async dispose(): Promise<void> {
    await this.#threads.dispose();
  }
}

function errorCodeOf(error: unknown): NonNullable<SearchAnswer['errorCode']> {
  const message = error instanceof Error ? error.message : '';
  if (message === SEARCH_CANCELLED) return 'cancelled';
  return message === SEARCH_TIMED_OUT ? 'timed_out' : 'failed';
}

function describeFailure(error: unknown, deadlineMs: number): string {
  const message = failureText(error);
  if (message === SEARCH_CANCELLED) return 'search cancelled';
  if (message !== SEARCH_TIMED_OUT) return message;
  return `search stopped after ${Math.round(deadlineMs / 1000)}s: the pattern is too expensive`;
}
