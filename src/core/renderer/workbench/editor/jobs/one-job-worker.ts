import { JobReceiver, type JobInput, type JobMessage } from './job-messages.ts';

/** What a worker that serves one job needs of its global scope. */
export interface JobWorkerScope {
  onmessage: ((event: { readonly data: JobMessage }) => void) | null;
  postMessage(message: unknown, transfer: ArrayBuffer[]): void;
  close(): void;
}

export interface JobReply {
  readonly message: unknown;
  /** Buffers handed over with the message rather than copied. */
  readonly transfer?: ArrayBuffer[];
}

/** Serves the first job that the worker gets, answers it once and closes the worker. */
export function serveOneJob(scope: JobWorkerScope, run: (input: JobInput) => JobReply | Promise<JobReply>): void {
  const receiver = new JobReceiver();
  scope.onmessage = async (event) => {
    const input = receiver.receive(event.data);
    if (!input) return;
    scope.onmessage = null;
    try {
      const { message, transfer = [] } = await run(input);
      scope.postMessage(message, transfer);
    } finally {
      scope.close();
    }
  };
}
