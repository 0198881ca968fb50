import { failureText } from '#core/shared/text/failure-text.ts';
import type { TextEdit } from '#core/shared/text/text-edits.ts';
import type { JobInput } from '../jobs/job-messages.ts';
import { serveOneJob, type JobReply, type JobWorkerScope } from '../jobs/one-job-worker.ts';
import { replacementEdits, type ReplacementRules } from './replacement-edits.ts';
import type { ReplacementJob } from './replacement-jobs.ts';

serveOneJob(self as unknown as JobWorkerScope, answerReplacement);

/** Expressions of a person can run for ever: here they hold nobody up and can be ended. */
function answerReplacement(input: JobInput): JobReply {
  const { texts, lengths, rules } = input as unknown as ReplacementJob;
  try {
    const edits: (readonly TextEdit[] | null)[] = [];
    let start = 0;
    for (const length of lengths) {
      edits.push(editsUnlessTooLarge(texts.slice(start, start + length), rules));
      start += length;
    }
    return { message: { ok: true, edits } };
  } catch (error) {
    return { message: { ok: false, error: failureText(error) } };
  }
}

/** Null for a text that would grow beyond what a file may hold; the others are replaced all the same. */
function editsUnlessTooLarge(text: string, rules: ReplacementRules): readonly TextEdit[] | null {
  try {
    return replacementEdits(text, rules);
  } catch (error) {
    if (error instanceof RangeError) return null;
    throw error;
  }
}
