/** What a worker that serves one job needs of its global scope. */
export interface JobWorkerScope {
  onmessage: ((event: { readonly data: unknown }) => void) | null;
  postMessage(message: unknown, transfer: ArrayBuffer[]): void;
  close(): void;
}

export interface JobReply {
  readonly message: unknown;
  /** Buffers handed over with the message rather than copied. */
  readonly transfer?: ArrayBuffer[];
}

/** Serves the first message that the worker gets, answers it once and closes the worker. */
export function serveOneJob(scope: JobWorkerScope, run: (input: unknown) => JobReply | Promise<JobReply>): void {
  scope.onmessage = async (event) => {
    scope.onmessage = null;
    try {
      const { message, transfer = [] } = await run(event.data);
      scope.postMessage(message, transfer);
    } finally {
      scope.close();
    }
  };
}
