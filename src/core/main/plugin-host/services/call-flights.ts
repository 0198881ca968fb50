/**
 * The slot that a host-service call holds while it runs. Flights bound how many run at once, let the others wait until
 * their own deadline, and end all calls of an installation or a consent at once.
 */
import { systemClock, type CancelTimer, type Clock } from '#core/shared/lifecycle/clock.ts';
import { HOST_SERVICE_CALL_FLIGHT_LIMITS as LIMITS } from './limits.ts';

export interface HostServiceFlightSubject {
  readonly installationId: string;
  /** The consent scope of a call with another application's credential. */
  readonly scopeKey?: string | null | undefined;
  readonly background?: boolean | undefined;
  /** The call changes something. */
  readonly effect: boolean;
  /** Waiting included. */
  readonly timeoutMs: number;
}

export interface HostServiceFlight {
  readonly ok: true;
  /** Aborts on revocation only. The holder minds the deadline, and releases in either case. */
  readonly signal: AbortSignal;
  readonly remainingMs: () => number;
  readonly release: () => void;
}

type RefusalCode = 'host_service_queue_capacity' | 'deadline_exceeded' | 'host_service_revoked';
export type HostServiceFlightAnswer = HostServiceFlight | { readonly ok: false; readonly code: RefusalCode };

export interface HostServiceBudgetSource {
  subscribe(listener: () => void): () => void;
  snapshot(): { readonly serviceApplicationBackground?: number; readonly serviceBackground?: number };
}

interface Entry extends HostServiceFlightSubject {
  readonly remainingMs: () => number;
  readonly answer: (answer: HostServiceFlightAnswer) => void;
  cancelTimer?: CancelTimer;
}

const states = new WeakMap<object, FlightState>();
const waitingStates = new Set<FlightState>();
let budget: { readonly source: HostServiceBudgetSource; stopped: boolean } | undefined;

/** Entries of one key never overtake each other. */
function keyOf({ installationId, scopeKey, background }: HostServiceFlightSubject): string {
  return JSON.stringify([installationId, scopeKey ?? '', background === true]);
}

class FlightState {
  readonly #running = new Map<Entry, AbortController>();
  readonly #queue = new Set<Entry>();

  request(entry: Entry, clock: Clock): void {
    const waiting = [...this.#queue];
    if (!waiting.some((other) => keyOf(other) === keyOf(entry)) && this.#admits(entry)) return this.#start(entry);
    const own = waiting.filter(({ installationId }) => installationId === entry.installationId);
    if (waiting.length >= LIMITS.queuedApplication || own.length >= LIMITS.queuedInstallation) {
      return this.#refuse(entry, 'host_service_queue_capacity');
    }
    this.#queue.add(entry);
    waitingStates.add(this);
    // It refuses the entry itself, since a timer may fire a fraction before the clock reads its time.
    entry.cancelTimer = clock.after(entry.timeoutMs, () => {
      this.#refuse(entry, 'deadline_exceeded');
      this.pump();
    });
  }

  pump(): void {
    for (;;) {
      for (const entry of this.#queue) if (entry.remainingMs() <= 0) this.#refuse(entry, 'deadline_exceeded');
      const firstOfEachKey = [...Map.groupBy(this.#queue, keyOf).values()].flatMap(([first]) => first ?? []);
      const ready = firstOfEachKey.filter((entry) => this.#admits(entry));
      const next = ready.find(({ background }) => !background) ?? ready[0];
      if (!next) break;
      this.#start(next);
    }
    if (this.#queue.size === 0) waitingStates.delete(this);
  }

  revoke(installationId: string, scopeKey: string | undefined): number {
    const isMeant = (entry: Entry): boolean =>
      entry.installationId === installationId && (scopeKey === undefined || entry.scopeKey === scopeKey);
    const waiting = [...this.#queue].filter(isMeant);
    for (const entry of waiting) this.#refuse(entry, 'host_service_revoked');
    const running = [...this.#running].filter(([entry, { signal }]) => isMeant(entry) && !signal.aborted);
    for (const [, controller] of running) controller.abort('host-service-revoked');
    this.pump();
    return waiting.length + running.length;
  }

  #admits(entry: Entry): boolean {
    const running = [...this.#running.keys()];
    const hasRoom = (among: readonly Entry[], inAll: number, perInstallation: number): boolean =>
      among.length < inAll &&
      among.filter(({ installationId }) => installationId === entry.installationId).length < perInstallation;
    if (!hasRoom(running, LIMITS.application, LIMITS.installation)) return false;
    const background = running.filter((other) => other.background);
    if (entry.background && !hasRoom(background, ...backgroundCeilings())) return false;
    const effects = running.filter((other) => other.effect);
    return !entry.effect || hasRoom(effects, LIMITS.effectApplication, LIMITS.effectInstallation);
  }

  #start(entry: Entry): void {
    const controller = new AbortController();
    this.#running.set(entry, controller);
    const release = (): void => {
      if (this.#running.delete(entry)) this.pump();
    };
    this.#answer(entry, { ok: true, signal: controller.signal, remainingMs: entry.remainingMs, release });
  }

  #refuse(entry: Entry, code: RefusalCode): void {
    this.#answer(entry, { ok: false, code });
  }

  #answer(entry: Entry, answer: HostServiceFlightAnswer): void {
    this.#queue.delete(entry);
    entry.cancelTimer?.();
    entry.answer(Object.freeze(answer));
  }
}

function backgroundCeilings(): [application: number, installation: number] {
  if (budget?.stopped) return [0, 0];
  const { serviceApplicationBackground = Infinity, serviceBackground = Infinity } = budget?.source.snapshot() ?? {};
  return [
    Math.min(LIMITS.backgroundApplication, serviceApplicationBackground),
    Math.min(LIMITS.backgroundInstallation, serviceBackground),
  ];
}

/** Flights of one `owner` share its ceilings; the host's is its journal of effects. */
export function acquireHostServiceCallFlight(
  owner: object,
  subject: HostServiceFlightSubject,
  clock: Clock = systemClock,
): Promise<HostServiceFlightAnswer> {
  const state = states.get(owner) ?? new FlightState();
  states.set(owner, state);
  const deadline = clock.monotonic() + subject.timeoutMs;
  const remainingMs = (): number => Math.max(0, Math.floor(deadline - clock.monotonic()));
  return new Promise((answer) => state.request({ ...subject, remainingMs, answer }, clock));
}

/** Refuses the waiting calls and aborts the running ones. Answers how many there were. */
export function revokeHostServiceCallFlights(owner: object, installationId: string, scopeKey?: string | null): number {
  return states.get(owner)?.revoke(installationId, scopeKey ?? undefined) ?? 0;
}

/** Holds background calls to the runtime's budget. After the answer is called none starts, until another is bound. */
export function bindHostServiceRuntimeBudget(source: HostServiceBudgetSource): () => void {
  const binding = { source, stopped: false };
  const wake = (): void => {
    for (const state of waitingStates) state.pump();
  };
  budget = binding;
  const unsubscribe = source.subscribe(wake);
  wake();
  return () => {
    unsubscribe();
    binding.stopped = true;
  };
}
