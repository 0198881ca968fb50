/*
 * Runs one Markdown structure job in a worker and answers with its arrays, whose buffers are moved
 * and not copied, or with an error text cut to length.
 */
import { serveOneJob, type JobWorkerScope } from '../../jobs/one-job-worker.ts';
import { MAX_ERROR_UNITS } from '../limits.ts';
import { prepareMarkdownStructure } from './structure-program.ts';

serveOneJob(self as unknown as JobWorkerScope, async (input) => {
  try {
    const data = await prepareMarkdownStructure(input);
    return { message: { ok: true, data }, transfer: [data.blocks.buffer, data.regions.buffer, data.offsets.buffer] };
  } catch (error) {
    return { message: { ok: false, error: String(error).slice(0, MAX_ERROR_UNITS) } };
  }
});
