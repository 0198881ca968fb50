/** The time and the right that one start of a tunnel has. */
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import { TunnelError } from './errors.ts';
import type { TunnelLaunch } from './launcher.ts';
import type { TunnelReady } from './readiness.ts';

/** Of the service call that pays for a tunnel. */
export interface TunnelServiceContext {
  /** Milliseconds since the epoch. */
  readonly deadlineAt: number;
  readonly signal: AbortSignal;
  /** Throws when the call has ended or its parties have changed. */
  assertCurrent(): void;
}

const timedOut = (): TunnelError => new TunnelError('tunnel_start_timeout');
const aborted = (): TunnelError => new TunnelError('tunnel_start_aborted');

/** A direct start waits for the person as long as it takes; one in a service call ends with the call. */
export class TunnelStartTurn {
  readonly deadlineAt: number | undefined;
  readonly #service: TunnelServiceContext | undefined;
  readonly #clock: Clock;
  readonly #controller = new AbortController();
  readonly #detach: (() => void)[] = [];

  /** `abandoned` aborts when nobody holds the tunnel's handle any more. */
  constructor(
    service: TunnelServiceContext | undefined,
    ceilingMs: number,
    clock: Clock = systemClock,
    abandoned?: AbortSignal,
  ) {
    this.#service = service;
    this.#clock = clock;
    if (abandoned) this.#follow(abandoned);
    if (!service) return;
    if (!Number.isSafeInteger(service.deadlineAt)) throw timedOut();
    this.deadlineAt = Math.min(service.deadlineAt, clock.now() + ceilingMs);
    this.#follow(service.signal);
    const left = this.deadlineAt - clock.now();
    if (left <= 0) this.#controller.abort(timedOut());
    else this.#detach.push(clock.after(left, () => this.#controller.abort(timedOut())));
  }

  get signal(): AbortSignal {
    return this.#controller.signal;
  }

  assertCurrent(): void {
    this.#assertInTime();
    this.#service?.assertCurrent();
    this.#assertInTime();
  }

  /** Ends the controller's work with this turn. */
  bind(controller: AbortController): void {
    const end = (): void => controller.abort(this.signal.reason);
    if (this.signal.aborted) end();
    this.signal.addEventListener('abort', end, { once: true });
    this.#detach.push(() => this.signal.removeEventListener('abort', end));
  }

  /** Rejects as soon as the turn ends. The task sees the signal, and may have to clean up after that. */
  async run<Value>(task: () => Promise<Value>): Promise<Value> {
    const { promise: ended, reject } = Promise.withResolvers<never>();
    const end = (): void => reject(this.signal.reason as Error);
    this.signal.addEventListener('abort', end, { once: true });
    if (this.signal.aborted) end();
    const running = Promise.resolve()
      .then(() => {
        this.assertCurrent();
        return task();
      })
      .finally(() => {
        this.signal.removeEventListener('abort', end);
        for (const detach of this.#detach.splice(0)) detach();
      });
    return Promise.race([running, ended]);
  }

  #assertInTime(): void {
    this.signal.throwIfAborted();
    if (this.deadlineAt !== undefined && this.#clock.now() >= this.deadlineAt) throw timedOut();
  }

  #follow(signal: AbortSignal): void {
    const end = (): void => this.#controller.abort(aborted());
    if (signal.aborted) end();
    signal.addEventListener('abort', end, { once: true });
    this.#detach.push(() => signal.removeEventListener('abort', end));
  }
}

/** The route, if it comes before the deadline. */
export function waitTunnelReadiness(
  launch: Pick<TunnelLaunch, 'ready'>,
  signal: AbortSignal,
  deadlineAt: number,
  clock: Clock = systemClock,
): Promise<TunnelReady> {
  return new Promise((resolve, reject) => {
    const abort = (): void => {
      const reason: unknown = signal.reason;
      settle(() =>
        reject(reason instanceof TunnelError && reason.code === 'tunnel_start_timeout' ? reason : aborted()),
      );
    };
    const cancel = clock.after(Math.max(0, deadlineAt - clock.now()), () => settle(() => reject(timedOut())));
    function settle(how: () => void): void {
      cancel();
      signal.removeEventListener('abort', abort);
      how();
    }
    signal.addEventListener('abort', abort, { once: true });
    if (signal.aborted) abort();
    launch.ready.then(
      (ready) => settle(() => (clock.now() >= deadlineAt ? reject(timedOut()) : resolve(ready))),
      (error: Error) => settle(() => reject(error)),
    );
  });
}
