/*
 * Answers one highlight job in a worker, turning a failure into a reply with a shortened error
 * text.
 */
import { serveOneJob, type JobReply, type JobWorkerScope } from '../jobs/one-job-worker.ts';
import { runCodeHighlight } from './highlight-job.ts';
import { MAX_ERROR_UNITS } from './limits.ts';

serveOneJob(self as unknown as JobWorkerScope, answerHighlight);

async function answerHighlight(input: unknown): Promise<JobReply> {
  try {
    const value = await runCodeHighlight(input);
    // The buffers are moved to the receiver, not copied; a value that is no object has none.
    const transfer = typeof value === 'object' ? [value.starts.buffer, value.spans.buffer] : [];
    return { message: { ok: true, value }, transfer };
  } catch (error) {
    return { message: { ok: false, error: String(error).slice(0, MAX_ERROR_UNITS) } };
  }
}
