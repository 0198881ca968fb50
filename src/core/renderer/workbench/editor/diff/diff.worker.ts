/*
 * Answers one diff job: it checks the message, computes the packed columns and replies with them.
 * A thrown error becomes a reply too, with its own code or plain 'failed'.
 */
import type { JobInput } from '../jobs/job-messages.ts';
import { serveOneJob, type JobReply, type JobWorkerScope } from '../jobs/one-job-worker.ts';
import { computePackedDiff } from './compute.ts';
import { DiffComputeError, type DiffInput } from './packed-diff.ts';

serveOneJob(self as unknown as JobWorkerScope, answerDiff);

function answerDiff(input: JobInput): JobReply {
  try {
    if (!isDiffInput(input)) throw new DiffComputeError('failed');
    const data = computePackedDiff(input);
    const columns = [data.rows, data.inline, data.blocks, data.inlineBlocks];
    // The four buffers are moved, not copied: they must be distinct, and cannot be read here
    // afterwards.
    return { message: { ok: true, data }, transfer: columns.map((column) => column.buffer) };
  } catch (error) {
    const code = error instanceof DiffComputeError ? error.code : 'failed';
    return { message: { ok: false, code } };
  }
}

function isDiffInput(input: JobInput): input is JobInput & DiffInput {
  return (
    typeof input['leftText'] === 'string' &&
    typeof input['rightText'] === 'string' &&
    typeof input['ignoreTrimWhitespace'] === 'boolean'
  );
}
