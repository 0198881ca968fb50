/*
 * Sends a description's source to a worker through a compute pool and gives back the model with a
 * lease. Replies arrive untyped, so they are checked before anyone sees them, and a failure
 * reported by the worker becomes a rejected promise. Callers hold the lease while they show the
 * model and then release it.
 */
import { MAX_TEXT_FILE_BYTES } from '#contracts/shared/files/limits.ts';
import type { CreateWorker } from '../jobs/worker-job.ts';
import { BrowserComputePool } from '../preview/render/compute-pool.ts';
import type { ApiModel } from './api-types.ts';
import { API_PARSE_JOBS, API_PARSE_TIMEOUT_MS, MAX_API_ERROR_UNITS, MAX_API_FILE_NAME_UNITS } from './limits.ts';

export interface ApiModelLease {
  /** Null for a text that is no API description. */
  readonly model: ApiModel | null;
  /** When the model is no longer shown. */
  release(): void;
}

/** Parses API descriptions off the page's thread, each in a worker of its own. */
export class ApiModelPool {
  readonly #pool: BrowserComputePool<ApiModel | null>;

  constructor(create: CreateWorker = () => new Worker('workers/openapi-worker.js', { type: 'module' })) {
    this.#pool = new BrowserComputePool({
      create,
      name: 'API preview',
      jobs: API_PARSE_JOBS,
      bytes: MAX_TEXT_FILE_BYTES,
      timeoutMs: API_PARSE_TIMEOUT_MS,
      receive: readReply,
    });
  }

  /**
   * An aborted signal or an overlong name is turned down before the pool is asked for anything.
   */
  async parse(source: string, fileName: string, signal: AbortSignal): Promise<ApiModelLease> {
    if (signal.aborted) throw new DOMException('API preview cancelled', 'AbortError');
    if (fileName.length > MAX_API_FILE_NAME_UNITS) throw new Error('API preview exceeds its source limit');
    // The pool counts bytes, and a code unit takes two: 1,000 units are announced as 2,000 bytes.
    const { value, release } = await this.#pool.compute(Object.freeze({ source, fileName }), source.length * 2, signal);
    return { model: value, release };
  }
}

/** The pool that all previews of the window share. */
export const apiModelPool = new ApiModelPool();

function readReply(reply: unknown): ApiModel | null {
  const { ok, model, error } = (reply ?? {}) as Readonly<Record<string, unknown>>;
  // A null model is a valid answer, meaning that the text was read but is no API description.
  if (ok === true && (model === null || isModel(model))) return model;
  throw new Error(typeof error === 'string' ? error.slice(0, MAX_API_ERROR_UNITS) : 'Invalid API preview reply');
}

/**
 * Looks only at the outer form; the operations and schemas inside are not checked.
 */
function isModel(value: unknown): value is ApiModel {
  const { title, groups, schemas } = (value ?? {}) as Readonly<Record<string, unknown>>;
  return typeof title === 'string' && Array.isArray(groups) && Array.isArray(schemas);
}
