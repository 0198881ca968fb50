import { serveOneJob, type JobReply, type JobWorkerScope } from '../../jobs/one-job-worker.ts';
import { MAX_ERROR_UNITS } from '../limits.ts';
import { loadMarkdownEngine } from './markdown-parser.ts';
import { renderMarkdownProgram } from './render-program.ts';
import { packDocument } from '../rendered-document.ts';

// The parser comes while the document is still on its way. A failure shows when it is rendered.
loadMarkdownEngine().catch(() => undefined);

serveOneJob(self as unknown as JobWorkerScope, answerRender);

/** The markup goes as bytes: the page takes a tenth of a second to receive a long text that is not all Latin. */
async function answerRender({ inBlocks, isDraft, ...input }: Readonly<Record<string, unknown>>): Promise<JobReply> {
  try {
    const markup = await renderMarkdownProgram(input, { isDraft: isDraft === true, marksLines: inBlocks === true });
    if (inBlocks === true) {
      const document = packDocument(markup.join(''));
      return { message: { ok: true, document }, transfer: [document.markup.buffer, document.index.buffer] };
    }
    const encoder = new TextEncoder();
    const packed = markup.map((part) => encoder.encode(part));
    return { message: { ok: true, markup: packed }, transfer: packed.map(({ buffer }) => buffer) };
  } catch (error) {
    return { message: { ok: false, error: String(error).slice(0, MAX_ERROR_UNITS) } };
  }
}
