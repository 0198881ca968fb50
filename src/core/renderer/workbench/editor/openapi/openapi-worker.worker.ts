/*
 * Parses one description inside the worker and answers with either the model or a shortened error
 * text, in the form that the pool's `readReply` expects.
 */
import { serveOneJob, type JobWorkerScope } from '../jobs/one-job-worker.ts';
import { parseApiSpec } from './api-model.ts';
import { MAX_API_ERROR_UNITS, MAX_API_FILE_NAME_UNITS, MAX_API_SOURCE_UNITS } from './limits.ts';

serveOneJob(self as unknown as JobWorkerScope, ({ source, fileName }) => {
  try {
    if (!isText(source, MAX_API_SOURCE_UNITS) || !isText(fileName, MAX_API_FILE_NAME_UNITS)) {
      throw new Error('Invalid API preview input');
    }
    // A null model still goes out as `ok`, since an unsuitable text is no failure.
    return { message: { ok: true, model: parseApiSpec(source, fileName) } };
  } catch (error) {
    return { message: { ok: false, error: String(error).slice(0, MAX_API_ERROR_UNITS) } };
  }
});

function isText(value: unknown, maxUnits: number): value is string {
  return typeof value === 'string' && value.length <= maxUnits;
}
