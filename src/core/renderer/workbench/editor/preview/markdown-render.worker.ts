import { serveOneJob, type JobReply, type JobWorkerScope } from '../jobs/one-job-worker.ts';
import { MAX_ERROR_UNITS } from './limits.ts';
import { renderMarkdownProgram } from './render-program.ts';

serveOneJob(self as unknown as JobWorkerScope, answerRender);

async function answerRender(input: unknown): Promise<JobReply> {
  try {
    return { message: { ok: true, markup: await renderMarkdownProgram(input) } };
  } catch (error) {
    return { message: { ok: false, error: String(error).slice(0, MAX_ERROR_UNITS) } };
  }
}
