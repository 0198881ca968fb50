import { Worker } from 'node:worker_threads';
import { contentError } from '#contracts/shared/ai-tasks/content.ts';
import { checkContent, type ContentCurrency } from '../currency.ts';
import type { ContentRelease } from '../quotas.ts';
import type { ContentThreadReply, ContentThreadRequest } from './messages.ts';
import {
  performTaskContentProgram,
  type TaskContentProgram,
  type TaskContentProgramKind,
  type TaskContentResult,
} from './table.ts';

/** The one thread that works on large content documents, in their order. It starts with the first, and stays. */
class TaskContentThread {
  readonly #script: URL;
  readonly #waiting = new Map<number, PromiseWithResolvers<unknown>>();
  #worker: Worker | null = null;
  #nextId = 0;

  constructor(script: URL) {
    this.#script = script;
  }

  async run(program: TaskContentProgram): Promise<unknown> {
    const worker = (this.#worker ??= this.#start());
    const id = (this.#nextId += 1);
    const answer = Promise.withResolvers<unknown>();
    this.#waiting.set(id, answer);
    worker.ref();
    try {
      worker.postMessage({ id, program } satisfies ContentThreadRequest);
      return await answer.promise;
    } finally {
      this.#waiting.delete(id);
      if (this.#waiting.size === 0) worker.unref();
    }
  }

  async dispose(): Promise<void> {
    await this.#worker?.terminate();
  }

  #start(): Worker {
    const worker = new Worker(this.#script);
    worker.on('message', (reply: ContentThreadReply) => {
      const answer = this.#waiting.get(reply.id);
      if ('failure' in reply) answer?.reject(new Error(reply.failure));
      else answer?.resolve(reply.result);
    });
    const lose = (cause?: unknown): void => {
      if (this.#worker !== worker) return;
      this.#worker = null;
      const error = new Error('task_content_integrity_failure', { cause });
      for (const { reject } of this.#waiting.values()) reject(error);
    };
    worker.on('error', lose);
    worker.on('exit', () => lose());
    return worker;
  }
}

let thread: TaskContentThread | null = null;

/** Gives the process its content thread. Without one all programs run where they are called. Answers how to end it. */
export function useTaskContentThread(script: URL): () => Promise<void> {
  const used = new TaskContentThread(script);
  thread = used;
  return async () => {
    if (thread === used) thread = null;
    await used.dispose();
  };
}

/**
 * Runs a program on the content thread, or at once when the caller knows that its input is `small`. `credit` is the
 * memory that the input takes: it is given back when the program has ended, also when nobody waits for it any more.
 */
export async function runTaskContentProgram<Kind extends TaskContentProgramKind>(
  program: TaskContentProgram<Kind>,
  current: ContentCurrency,
  small: boolean,
  credit?: ContentRelease,
): Promise<TaskContentResult<Kind>> {
  const { signal } = current;
  let running: Promise<unknown>;
  try {
    checkContent(current);
    running =
      small || !thread ? Promise.try(performTaskContentProgram, program) : thread.run(program as TaskContentProgram);
  } catch (error) {
    credit?.();
    throw error;
  }
  if (credit) running.then(credit, credit);
  const cancelled = Promise.withResolvers<never>();
  const abort = (): void => cancelled.reject(signal?.reason);
  signal?.addEventListener('abort', abort, { once: true });
  try {
    const result = await Promise.race([running, cancelled.promise]);
    checkContent(current);
    return result as TaskContentResult<Kind>;
  } catch (error) {
    throw contentError(error);
  } finally {
    signal?.removeEventListener('abort', abort);
  }
}
