import type { SearchAnswer, SearchHit, SearchOptions } from '#contracts/shared/channels/search.ts';
import { compilePathFilter } from '#core/shared/files/path-filter.ts';
import { relativeWithin } from '#core/shared/files/path-relation.ts';
import { runWorkerJob, type CreateWorker } from '../jobs/worker-job.ts';
import { EXPRESSION_TIMEOUT_MS } from './limits.ts';

export interface UnsavedText {
  readonly path: string;
  readonly text: string;
}

/** Texts of several files as one, which a worker cuts again by their lengths. */
export interface UnsavedSearchJob {
  readonly texts: string;
  readonly files: readonly { readonly path: string; readonly length: number }[];
  readonly query: string;
  readonly options: SearchOptions;
}

/**
 * Puts the hits in unsaved texts in the place of those that the disk has in the same files, so that a person finds what
 * they see. Without an answer in time the disk's hits stay.
 */
export async function withUnsavedTexts(
  createWorker: CreateWorker,
  folder: string,
  texts: readonly UnsavedText[],
  answer: SearchAnswer,
  query: string,
  options: SearchOptions,
): Promise<SearchAnswer> {
  if (answer.errorCode !== undefined || query === '') return answer;
  const filter = compilePathFilter(options.include, options.exclude);
  const searched = texts.filter(({ path }) => {
    const relative = relativeWithin(folder, path);
    return relative !== null && filter.acceptsFile(relative);
  });
  if (searched.length === 0) return answer;
  const job: UnsavedSearchJob = {
    texts: searched.map(({ text }) => text).join(''),
    files: searched.map(({ path, text }) => ({ path, length: text.length })),
    query,
    options,
  };
  const found = await runWorkerJob(createWorker, { ...job }, AbortSignal.timeout(EXPRESSION_TIMEOUT_MS)).then(
    (reply) => reply as readonly SearchHit[],
    (error: unknown) => console.warn('[find] unsaved texts could not be searched:', error),
  );
  if (!found) return answer;
  const unsaved = new Set(searched.map(({ path }) => path));
  const hits = [...found, ...answer.hits.filter(({ path }) => !unsaved.has(path))];
  const { maxHits = hits.length } = options;
  return { ...answer, hits: hits.slice(0, maxHits), truncated: answer.truncated || hits.length > maxHits };
}
