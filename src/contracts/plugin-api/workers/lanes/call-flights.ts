import { isWholeNumber } from '../argument-primitives/primitives.ts';
import { BROKER_CALL_CODES, type BrokerCallCode } from '../broker-results.ts';

/** The latest of the deadlines that are positive whole epoch milliseconds, or null. */
export function latestPluginDeadline(...deadlines: readonly unknown[]): number | null {
  const valid = deadlines.filter((deadline) => isWholeNumber(deadline, 1));
  return valid.length === 0 ? null : Math.max(...valid);
}

/** How a flight ends without its work having ended. Its message is its code; it is also the signal's reason. */
export class BrokerCallError extends Error {
  override readonly name = 'BrokerCallError';
  readonly code: BrokerCallCode;

  constructor(code: BrokerCallCode) {
    super(code);
    this.code = code;
  }
}

/** What the work of one call is given. */
export interface BrokerCallEffect {
  readonly requestId: string;
  /** Aborted by the deadline, a cancel or the broker's end; never by the work's own end. */
  readonly signal: AbortSignal;
  readonly deadlineAt: number;
  remainingMs(): number;
}

export interface BrokerCallFlightPorts {
  /** A `Clock` fits. */
  readonly clock: { now(): number; after(delayMs: number, run: () => void): () => void };
  readonly createAbortController?: () => AbortController;
  /** A value that came after its flight had ended: nobody will get it, so what it holds must be released. */
  onLateResult(value: unknown): void;
  /** What `onLateResult` or an abort threw. */
  onCleanupError(error: unknown): void;
}

interface Flight {
  readonly deadlineAt: number;
  end(code: BrokerCallCode): void;
}

/** Runs broker calls under their deadlines. A flight settles at once when it is ended, whatever its work does. */
export class BrokerCallFlights {
  readonly #ports: BrokerCallFlightPorts;
  readonly #flights = new Map<string, Flight>();
  #disposed = false;

  constructor(ports: BrokerCallFlightPorts) {
    this.#ports = ports;
  }

  /** How long a liveness check should allow for the calls in flight, or null without any. */
  get livenessDeadlineAt(): number | null {
    return latestPluginDeadline(...Array.from(this.#flights.values(), ({ deadlineAt }) => deadlineAt));
  }

  /** Starts the work at once. Rejects with what the work threw, or with a `BrokerCallError`. */
  run<Value>(
    requestId: string,
    deadlineAt: number,
    work: (effect: BrokerCallEffect) => Value | PromiseLike<Value>,
  ): Promise<Value> {
    const { clock, createAbortController } = this.#ports;
    const remainingMs = (): number => Math.max(0, Math.floor(deadlineAt - clock.now()));
    return new Promise((resolve, reject) => {
      if (this.#disposed) throw new BrokerCallError(BROKER_CALL_CODES.stopped);
      if (this.#flights.has(requestId)) throw new Error(`Broker call ${requestId} is in flight already`);
      if (!(deadlineAt > clock.now())) throw new BrokerCallError(BROKER_CALL_CODES.timeout);
      const controller = createAbortController?.() ?? new AbortController();
      const land = (): boolean => {
        cancelTimer();
        return this.#flights.get(requestId) === flight && this.#flights.delete(requestId);
      };
      const flight: Flight = {
        deadlineAt,
        end: (code) => {
          if (!land()) return;
          const error = new BrokerCallError(code);
          reject(error);
          this.#cleanUp(() => controller.abort(error));
        },
      };
      const cancelTimer = clock.after(deadlineAt - clock.now(), () => flight.end(BROKER_CALL_CODES.timeout));
      this.#flights.set(requestId, flight);
      const effect = Object.freeze({ requestId, signal: controller.signal, deadlineAt, remainingMs });
      new Promise<Value>((done) => done(work(effect))).then(
        (value) => (land() ? resolve(value) : this.#cleanUp(() => this.#ports.onLateResult(value))),
        // A failure after the end is the work's answer to its aborted signal.
        (error: unknown) => land() && reject(error),
      );
    });
  }

  cancel(requestId: string): void {
    this.#flights.get(requestId)?.end(BROKER_CALL_CODES.cancelled);
  }

  /** Ends every flight, and refuses all later ones. */
  dispose(): void {
    this.#disposed = true;
    for (const flight of this.#flights.values()) flight.end(BROKER_CALL_CODES.stopped);
  }

  #cleanUp(step: () => void): void {
    try {
      step();
    } catch (error) {
      this.#ports.onCleanupError(error);
    }
  }
}
