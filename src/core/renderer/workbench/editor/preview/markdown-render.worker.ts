import { serveOneJob, type JobReply, type JobWorkerScope } from '../jobs/one-job-worker.ts';
import { MAX_ERROR_UNITS } from './limits.ts';
import { renderMarkdownProgram } from './render-program.ts';

serveOneJob(self as unknown as JobWorkerScope, answerRender);

/** The markup goes as bytes: the page takes a tenth of a second to receive a long text that is not all Latin. */
async function answerRender(input: unknown): Promise<JobReply> {
  try {
    const encoder = new TextEncoder();
    const markup = (await renderMarkdownProgram(input)).map((part) => encoder.encode(part));
    return { message: { ok: true, markup }, transfer: markup.map(({ buffer }) => buffer) };
  } catch (error) {
    return { message: { ok: false, error: String(error).slice(0, MAX_ERROR_UNITS) } };
  }
}
