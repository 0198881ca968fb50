import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import type { PtyBackend, PtyLaunch, StartAttempt } from './contract.ts';
import type { StartControl } from './create-pty.ts';
import { PTY_STOP_DEADLINE_MS } from './limits.ts';

type BackendStarter = (launch: PtyLaunch, control: StartControl) => Promise<StartAttempt>;

const FAILED = 'PTY application retirement failed';

/** Every back end of the application, from its making until its program is gone. */
export class PtyBackendLifetime {
  readonly #starter: BackendStarter;
  readonly #clock: Clock;
  readonly #accepted = new Set<PtyBackend>();
  #disposal: Promise<void> | undefined;

  constructor(starter: BackendStarter, clock = systemClock) {
    this.#starter = starter;
    this.#clock = clock;
  }

  get closed(): boolean {
    return this.#disposal !== undefined;
  }

  readonly start = async (launch: PtyLaunch, signal: AbortSignal): Promise<StartAttempt> => {
    if (this.closed) throw new Error('pty_backend_owner_closed');
    return await this.#starter(launch, { accept: this.#accept, signal });
  };

  /** Ends every program within one deadline. Fails when any is not known to have gone. */
  dispose(): Promise<void> {
    this.#disposal ??= this.#retireAll();
    return this.#disposal;
  }

  readonly #accept = (pty: PtyBackend): void => {
    this.#accepted.add(pty);
    void pty.whenRetired().then(() => this.#accepted.delete(pty));
    // The launch was under way when the application began to end.
    if (this.closed) pty.kill();
  };

  async #retireAll(): Promise<void> {
    const deadline = this.#clock.monotonic() + PTY_STOP_DEADLINE_MS;
    const failures: unknown[] = [];
    const retire = async (pty: PtyBackend): Promise<void> => {
      const own: unknown[] = [];
      try {
        pty.kill();
      } catch (error) {
        own.push(error);
      }
      await pty.waitForExit(Math.max(0, deadline - this.#clock.monotonic())).catch((error: unknown) => own.push(error));
      if (own.length > 0) failures.push(new AggregateError(own, FAILED));
    };
    await Promise.all(Array.from(this.#accepted, retire));
    if (failures.length > 0) throw new AggregateError(failures, FAILED);
  }
}
