import type { JobInput } from '../jobs/job-messages.ts';
import { serveOneJob, type JobReply, type JobWorkerScope } from '../jobs/one-job-worker.ts';
import type { PatternTrial } from './held-patterns.ts';
import { spansLines } from './matches.ts';

serveOneJob(self as unknown as JobWorkerScope, tryPattern);

/** Looks for a pattern as the editor component would, which nobody could end in the window. Answers how long it took. */
function tryPattern(input: JobInput): JobReply {
  const { text, pattern, caseSensitive } = input as unknown as PatternTrial & { readonly text: string };
  const expression = new RegExp(pattern, caseSensitive ? 'gmu' : 'gimu');
  const parts = spansLines(pattern) ? [text] : text.split('\n');
  const start = performance.now();
  for (const part of parts) part.match(expression);
  return { message: performance.now() - start };
}
