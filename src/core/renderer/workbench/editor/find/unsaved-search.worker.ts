/*
 * Searches the joined texts of one job and replies with the hits in the order of its files.
 */
import type { SearchHit } from '#contracts/shared/channels/search.ts';
import { buildSearchPlan, findHits } from '#core/shared/files/text-search.ts';
import type { JobInput } from '../jobs/job-messages.ts';
import { serveOneJob, type JobReply, type JobWorkerScope } from '../jobs/one-job-worker.ts';
import type { UnsavedSearchJob } from './unsaved-search.ts';

serveOneJob(self as unknown as JobWorkerScope, searchTexts);

/** Expressions of a person can run for ever: here they hold nobody up and can be ended. */
function searchTexts(input: JobInput): JobReply {
  const { texts, files, query, options } = input as unknown as UnsavedSearchJob;
  const plan = buildSearchPlan(query, options);
  const hits: SearchHit[] = [];
  let start = 0;
  for (const { path, length } of files) {
    // The lengths come from the same strings that were joined, so lengths 3 and 7 cut 0–3 and
    // 3–10.
    const text = texts.slice(start, start + length);
    // The limit shrinks by the hits already found, so maxHits counts across files.
    hits.push(...findHits({ path, text }, plan, (options.maxHits ?? Number.POSITIVE_INFINITY) - hits.length));
    start += length;
  }
  return { message: hits };
}
