/*
 * Runs one dispatch in steps: ask for a lease, check the deadline, post, and later close the
 * lease. `run` starts the work and reports trouble through its `fail` callback, while `close` or
 * `abandon` ends the turn from outside. The two may cross, because the lease can arrive after the
 * end; the shared ended flag decides who closes it.
 */
import { asText } from '#contracts/plugin-api/contracts/own.ts';
import { systemClock, type Clock } from '../../lifecycle/clock.ts';

export interface WorkerServiceDispatchLease {
  close(): void | Promise<void>;
}

export interface WorkerServiceDispatchPorts<Request> {
  readonly prepareDispatch?:
    | ((request: Request, signal: AbortSignal) => WorkerServiceDispatchLease | PromiseLike<WorkerServiceDispatchLease>)
    | undefined;
  readonly reportDispatchFailure?: ((error: unknown) => void) | undefined;
  readonly clock?: Pick<Clock, 'now'> | undefined;
}

/** One dispatch to a providing worker. It is posted only if its lease comes in time, and the lease is closed once. */
export class WorkerServiceDispatchTurn<Request extends { readonly deadlineAt: number }> {
  readonly #ports: WorkerServiceDispatchPorts<Request>;
  readonly #request: Request;
  readonly #lifetime = new AbortController();
  #lease: WorkerServiceDispatchLease | null = null;
  #ended = false;
  #closing: Promise<void> | undefined;

  constructor(ports: WorkerServiceDispatchPorts<Request>, request: Request) {
    this.#ports = ports;
    this.#request = request;
  }

  /**
   * Without `prepareDispatch` the post happens within this call, with no lease and no look at the
   * deadline. Otherwise it waits for the lease, even one that is returned directly.
   */
  run(post: () => void, fail: (error: Error) => void): void {
    const failWith = (error: unknown): void => fail(error instanceof Error ? error : new Error(asText(error)));
    const postWithLease = (lease: WorkerServiceDispatchLease): void => {
      // The turn ended while the lease was being prepared, so `close` had none to close. It is
      // closed here, and nothing is posted.
      if (this.#ended) return this.#report(closeLease(lease));
      // Kept before the deadline check and the post, so that a later `close` still finds the lease
      // when either throws. The deadline itself is already too late: at 500 a request due at 500
      // fails.
      this.#lease = lease;
      try {
        const now = (this.#ports.clock ?? systemClock).now();
        if (now >= this.#request.deadlineAt) throw new Error('Service dispatch deadline expired');
        post();
      } catch (error) {
        failWith(error);
      }
    };
    try {
      if (!this.#ports.prepareDispatch) return post();
      const preparing = this.#ports.prepareDispatch(this.#request, this.#lifetime.signal);
      Promise.resolve(preparing).then(postWithLease, (error: unknown) => this.#ended || failWith(error));
    } catch (error) {
      failWith(error);
    }
  }

  /** Admits nothing from now on. Unless `aborted`, the signal stays live until the lease has closed. */
  close(aborted = false): Promise<void> | undefined {
    const abort = (): void => this.#lifetime.abort();
    const [wasEnded, lease] = [this.#ended, this.#lease];
    this.#ended = true;
    this.#lease = null;
    if (aborted) abort();
    // A second call gets the same promise and closes nothing again, but with `aborted` it has
    // still cut the signal short.
    if (wasEnded) return this.#closing;
    this.#closing = lease ? closeLease(lease)?.finally(abort) : undefined;
    // There was no lease, or it closed synchronously, so no promise is left that could abort the
    // signal later.
    if (!this.#closing) abort();
    return this.#closing;
  }

  abandon(): void {
    this.#report(this.close(true));
  }

  #report(closing: Promise<void> | undefined): void {
    // A report that fails has nobody left to tell.
    closing?.catch((error: unknown) => this.#ports.reportDispatchFailure?.(error)).catch(() => undefined);
  }
}

/**
 * Turns a synchronous throw into a rejection, so that callers handle failure in one form.
 * Undefined means that closing is already done.
 */
function closeLease(lease: WorkerServiceDispatchLease): Promise<void> | undefined {
  try {
    const closing = lease.close();
    return closing ? Promise.resolve(closing) : undefined;
  } catch (error) {
    return Promise.reject(error as Error);
  }
}
