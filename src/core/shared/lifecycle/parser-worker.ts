import { settleAll } from './settle-all.ts';

/** What a run needs of a worker thread; the host's `Worker` has it. */
export interface ParserWorker {
  on(event: 'message', listener: (reply: unknown) => void): unknown;
  on(event: 'error', listener: (error: unknown) => void): unknown;
  on(event: 'exit', listener: (code: number) => void): unknown;
  removeAllListeners(): unknown;
  postMessage(task: unknown, transfer?: readonly ArrayBuffer[]): void;
  terminate(): Promise<unknown>;
}

export interface ParserRun<Reply> {
  readonly create: () => ParserWorker;
  readonly task: unknown;
  /** Buffers that belong to the worker from then on. */
  readonly transfer?: readonly ArrayBuffer[];
  readonly signal: AbortSignal;
  /** In milliseconds since the epoch. */
  readonly deadlineAt: number;
  /** Tells a proper reply from a broken one. */
  readonly accepts: (reply: unknown) => reply is Reply;
}

type Outcome<Reply> = { readonly reply: Reply } | { readonly failure: unknown };

/**
 * Runs one task on a worker thread of its own and answers its first reply. The thread is gone before
 * the caller hears anything. Fails with "parser_cancelled", "parser_timed_out",
 * "parser_invalid_reply", "parser_exit:<code>" or the worker's own error.
 */
export async function runParserWorker<Reply>(run: ParserRun<Reply>): Promise<Reply> {
  const isOver = (): boolean => run.signal.aborted || Date.now() >= run.deadlineAt;
  if (isOver()) throw new Error('parser_cancelled');
  const worker = run.create();
  const exit = Promise.withResolvers<void>();
  const ending = Promise.withResolvers<Outcome<Reply>>();
  const fail = (failure: unknown): void => ending.resolve({ failure });
  const cancel = (): void => fail(new Error('parser_cancelled'));
  const timer = setTimeout(() => fail(new Error('parser_timed_out')), Math.max(0, run.deadlineAt - Date.now()));
  run.signal.addEventListener('abort', cancel);

  worker.on('message', (reply) => {
    try {
      if (Date.now() >= run.deadlineAt) fail(new Error('parser_timed_out'));
      else if (run.accepts(reply)) ending.resolve({ reply });
      else fail(new Error('parser_invalid_reply'));
    } catch (error) {
      fail(error);
    }
  });
  worker.on('error', fail);
  worker.on('exit', (code) => {
    exit.resolve();
    fail(new Error(`parser_exit:${code}`));
  });
  try {
    if (isOver()) cancel();
    else worker.postMessage(run.task, run.transfer);
  } catch (error) {
    fail(error);
  }

  const outcome = await ending.promise;
  clearTimeout(timer);
  run.signal.removeEventListener('abort', cancel);
  try {
    await joinParserWorkerTermination(worker, exit.promise);
  } catch (error) {
    const failures = (error as AggregateError).errors as unknown[];
    throw new AggregateError('failure' in outcome ? [outcome.failure, ...failures] : failures, CLEANUP_FAILED);
  }
  if ('failure' in outcome) throw outcome.failure;
  return outcome.reply;
}

/** Ends a worker and waits until its thread is gone. */
export async function joinParserWorkerTermination(worker: ParserWorker, exit: Promise<unknown>): Promise<void> {
  try {
    await settleAll(CLEANUP_FAILED, [worker.terminate(), exit]);
  } finally {
    worker.removeAllListeners();
  }
}

const CLEANUP_FAILED = 'Parser cleanup failed';
