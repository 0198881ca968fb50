/** Knows which loopback ports plugins' processes listen on, and which of them were never seen closed. */
import { randomUUID } from 'node:crypto';
import { connect } from 'node:net';
import type { PluginNativeListener } from '#contracts/plugin-api/native/listeners.ts';
import { codedError } from '../../services/contract.ts';
import { declaresEndpoint, privateListenerDescriptorIssue, type ListenerEndpoint } from './descriptor.ts';
import { CEILINGS, DEFAULT_PROBE_TIMEOUT_MS, MAX_LISTENER_CLOSURE_RECORDS, TERMINAL_TTL_MS } from './limits.ts';

/**
 * Typed as plain strings so that `includes` accepts whatever scope a descriptor carries.
 */
const RESERVABLE_SCOPES: readonly string[] = ['plugin-generation'];

/**
 * Ceilings count by package and window together, while closure records go by package alone.
 */
export interface ListenerOwner {
  readonly packageId: string;
  readonly windowId: string | number;
}

/**
 * The usual path is `starting`, `ready`, `closed`. A `failed` listener can still become
 * `closure-unknown` if it is then closed without its tree joined, and an acknowledgement turns
 * `closure-unknown` into `closed`.
 */
export type ListenerState = 'starting' | 'ready' | 'closed' | 'failed' | 'closure-unknown';

export interface ListenerRefusal {
  readonly ok: false;
  readonly code: `listener_${string}`;
  readonly message: string;
}

export interface PrivateListenerReservation {
  readonly generation: number;
  readonly state: ListenerState;
  /** Once the handshake has proved whose endpoint it is. */
  ready(endpoint: ListenerEndpoint): { readonly ok: true } | ListenerRefusal;
  fail(): void;
  /** `joined`: the whole process tree is known to be gone. */
  close(joined: boolean): Promise<ListenerState>;
}

/**
 * Its object identity matters as well as its id, because the function that looks again is stored
 * under the object itself.
 */
export interface ListenerClosureRecord {
  readonly id: string;
  readonly packageId: string;
  /** 0 for a tunnel. */
  readonly generation: number;
  readonly cause: 'tree-not-joined' | 'socket-still-accepting' | 'tunnel-not-closed';
  readonly at: number;
}

interface ListenerRecord {
  readonly owner: ListenerOwner;
  readonly generation: number;
  readonly descriptor: PluginNativeListener;
  state: ListenerState;
  endpoint?: ListenerEndpoint;
  terminalAt?: number;
}

export interface ListenerPorts {
  readonly now?: () => number;
  readonly accepts?: typeof loopbackListenerAccepts;
  readonly probeTimeoutMs?: number;
}

/**
 * Resolves true on a connection, and false on a timeout or any socket error. It never rejects for
 * those, and the socket is destroyed whichever comes first.
 */
export function loopbackListenerAccepts({ host, port }: ListenerEndpoint, timeoutMs: number): Promise<boolean> {
  const socket = connect({ host, port, timeout: timeoutMs });
  return new Promise<boolean>((resolve) => {
    socket.once('connect', () => resolve(true)).once('timeout', () => resolve(false));
    // Stays attached with `on`, since an `error` event without a listener would be thrown.
    socket.on('error', () => resolve(false));
  }).finally(() => socket.destroy());
}

const refusal = (code: ListenerRefusal['code'], message: string): ListenerRefusal => ({ ok: false, code, message });
const isLive = ({ state }: ListenerRecord): boolean => state === 'starting' || state === 'ready';
const isTerminal = ({ state }: ListenerRecord): boolean => state === 'closed' || state === 'failed';
/**
 * Leaves out `failed`, so that closing a failed listener still records a process tree that was not
 * joined.
 */
const isSettled = ({ state }: ListenerRecord): boolean => state === 'closed' || state === 'closure-unknown';
/**
 * The NUL keeps the two parts apart: package `a` with window `b1` differs from `ab` with `1`. A
 * window id of 1 and one of `'1'` give the same key.
 */
const keyOf = ({ packageId, windowId }: ListenerOwner): string => `${packageId}\0${windowId}`;

export class PluginPrivateListenerSupervisor {
  readonly #ports: Required<ListenerPorts>;
  /**
   * Iterates in order of reservation, which `#collect` relies on to find the newest.
   */
  readonly #records = new Set<ListenerRecord>();
  /**
   * Kept beside the frozen records rather than in them. An entry can go once its record is
   * dropped.
   */
  readonly #looks = new WeakMap<ListenerClosureRecord, () => Promise<boolean>>();
  /**
   * Replaced and never changed in place, with the newest last.
   */
  #audits: readonly ListenerClosureRecord[] = [];
  /**
   * Raised before use, so the first listener gets 1 and 0 stays free for tunnels.
   */
  #generation = 0;

  constructor(ports: ListenerPorts = {}) {
    this.#ports = {
      now: Date.now,
      accepts: loopbackListenerAccepts,
      probeTimeoutMs: DEFAULT_PROBE_TIMEOUT_MS,
      ...ports,
    };
  }

  /** Before anything is spawned. */
  reserve(
    owner: ListenerOwner,
    descriptor: PluginNativeListener,
  ): { readonly ok: true; readonly reservation: PrivateListenerReservation } | ListenerRefusal {
    const [own, all] = [this.snapshot(owner), this.snapshot()];
    const issue = privateListenerDescriptorIssue(descriptor);
    if (issue !== null) return refusal('listener_descriptor_invalid', issue);
    if (!RESERVABLE_SCOPES.includes(descriptor.ownerScope)) {
      return refusal('listener_descriptor_invalid', 'an application-service listener is started only by its election');
    }
    // Counts are taken before the new record is added, hence `>=`: with a ceiling of 4, the fourth
    // reservation sees 3 and passes, the fifth sees 4 and is refused. A starting listener counts
    // towards both kinds.
    const isFull = (kind: 'live' | 'starting'): boolean =>
      own[kind] >= CEILINGS[kind].perOwner || all[kind] >= CEILINGS[kind].perApplication;
    if (isFull('live') || isFull('starting')) {
      return refusal('listener_capacity', 'the private listener ceiling for this owner or application is reached');
    }
    const generation = (this.#generation += 1);
    // The owner is copied and frozen, because a later change by the caller would move the record
    // to another key.
    const record: ListenerRecord = { owner: Object.freeze({ ...owner }), generation, descriptor, state: 'starting' };
    this.#records.add(record);
    const reservation: PrivateListenerReservation = {
      generation,
      // Reads the record each time, so a holder sees changes made by `close` or by an
      // acknowledgement.
      get state() {
        return record.state;
      },
      ready: (endpoint) => this.#ready(record, endpoint),
      // Does nothing once the listener has ended, so a late failure can't overwrite `closed` or
      // `closure-unknown`.
      fail: () => {
        if (isLive(record)) this.#end(record, 'failed');
      },
      close: (joined) => this.#close(record, joined),
    };
    return { ok: true, reservation };
  }

  /** `isClosed` looks at it again. */
  recordTunnelClosureUnknown(packageId: string, isClosed?: () => Promise<boolean>): ListenerClosureRecord {
    return this.#audit(packageId, 0, 'tunnel-not-closed', isClosed);
  }

  /** Somebody has seen the socket gone. */
  acknowledgeClosureUnknown(packageId: string, id: string): boolean {
    // Searches only that package's records, so the id of another package's record answers false.
    const audit = this.closureUnknown(packageId).find((one) => one.id === id);
    if (!audit) return false;
    this.#audits = this.#audits.filter((one) => one !== audit);
    // The generation ties the record of doubt to its listener, and ending that as `closed` frees
    // its endpoint. A tunnel's 0 matches no listener.
    for (const record of this.#records) {
      if (record.state === 'closure-unknown' && record.generation === audit.generation) this.#end(record, 'closed');
    }
    return true;
  }

  /** Forgets those that are closed by now. One that can't be looked at stays until somebody acknowledges it. */
  async recheckClosures(packageId: string): Promise<void> {
    const looks = this.closureUnknown(packageId).map(async (audit) => {
      // Without a function to look with, the result is undefined and the record stays. A rejected
      // look counts as not closed.
      const isClosed = await this.#looks
        .get(audit)?.()
        .catch(() => false);
      if (isClosed) this.acknowledgeClosureUnknown(packageId, audit.id);
    });
    await Promise.all(looks);
  }

  closureUnknown(packageId: string): readonly ListenerClosureRecord[] {
    return this.#audits.filter((audit) => audit.packageId === packageId);
  }

  assertUnattendedMutationAllowed(packageId: string): void {
    const { length } = this.closureUnknown(packageId);
    const code = 'listener_closure_unknown';
    if (length === 0) return;
    throw codedError(code, `${code}: ${length} private listener(s) of ${packageId} were not confirmed closed`);
  }

  /** Counts only: no endpoint or generation leaves the supervisor. */
  snapshot(owner?: ListenerOwner): Readonly<Record<'live' | 'starting' | 'terminal' | 'closureUnknown', number>> {
    this.#collect();
    const records = [...this.#records].filter((record) => !owner || keyOf(record.owner) === keyOf(owner));
    // Closure records carry no window, so a snapshot for one window counts those of its whole
    // package.
    return {
      live: records.filter(isLive).length,
      starting: records.filter(({ state }) => state === 'starting').length,
      terminal: records.filter(isTerminal).length,
      closureUnknown: (owner ? this.closureUnknown(owner.packageId) : this.#audits).length,
    };
  }

  /**
   * A bad or reused endpoint ends the listener as `failed`, so the caller needs a new reservation
   * to try again. A call in the wrong state is refused without changing that state.
   */
  #ready(record: ListenerRecord, { host, port }: ListenerEndpoint): { readonly ok: true } | ListenerRefusal {
    if (record.state !== 'starting') return refusal('listener_state_invalid', 'the listener is not starting');
    if (!declaresEndpoint(record.descriptor.port, { host, port })) {
      this.#end(record, 'failed');
      return refusal('listener_endpoint_invalid', 'the listener endpoint is not a numeric loopback port it declared');
    }
    // A listener of unknown closure keeps its endpoint as firmly as a ready one. The record being
    // checked is still `starting`, so it can't match itself.
    const holds = ({ state, endpoint }: ListenerRecord): boolean =>
      (state === 'ready' || state === 'closure-unknown') && endpoint?.host === host && endpoint.port === port;
    if (this.#records.values().some(holds)) {
      this.#end(record, 'failed');
      return refusal('listener_endpoint_reused', 'the endpoint still belongs to an earlier listener generation');
    }
    record.endpoint = Object.freeze({ host, port });
    record.state = 'ready';
    return { ok: true };
  }

  /**
   * A joined tree whose port no longer accepts gives `closed`, and a joined one that never became
   * ready gives `failed`. Without a join no probe is made, and the answer is `closure-unknown`.
   */
  async #close(record: ListenerRecord, joined: boolean): Promise<ListenerState> {
    const endpoint = record.state === 'ready' ? record.endpoint : undefined;
    const stillAccepts = joined && endpoint && (await this.#stillAccepts(endpoint));
    // Another close or an acknowledgement may have finished during the probe. Without this check,
    // two simultaneous closes would leave two records for one listener.
    if (isSettled(record)) return record.state;
    if (joined && !stillAccepts) return this.#end(record, endpoint ? 'closed' : 'failed');
    const cause = joined ? 'socket-still-accepting' : 'tree-not-joined';
    // Tests only the socket, even where the cause is an unjoined tree. A listener that was not
    // ready has no endpoint to look at, so its record waits for an acknowledgement.
    const isClosed = endpoint && (async () => !(await this.#stillAccepts(endpoint)));
    this.#audit(record.owner.packageId, record.generation, cause, isClosed);
    return this.#end(record, 'closure-unknown');
  }

  /** A look that fails proves nothing. */
  #stillAccepts(endpoint: ListenerEndpoint): Promise<boolean> {
    const { accepts, probeTimeoutMs } = this.#ports;
    // `Promise.try` also turns a synchronous throw into a rejection. Either counts as still
    // accepting, so an error can't pass for a closed port.
    return Promise.try(accepts, endpoint, probeTimeoutMs).catch(() => true);
  }

  #end(record: ListenerRecord, state: ListenerState): ListenerState {
    record.state = state;
    record.terminalAt = this.#ports.now();
    this.#collect();
    return state;
  }

  #audit(
    packageId: string,
    generation: number,
    cause: ListenerClosureRecord['cause'],
    isClosed?: () => Promise<boolean>,
  ): ListenerClosureRecord {
    const audit = Object.freeze({ id: randomUUID(), packageId, generation, cause, at: this.#ports.now() });
    if (isClosed) this.#looks.set(audit, isClosed);
    // Keeps the newest records and lets the oldest drop off at the ceiling.
    this.#audits = [...this.#audits, audit].slice(-MAX_LISTENER_CLOSURE_RECORDS);
    return audit;
  }

  /**
   * Removes only `closed` and `failed` listeners that are too old or over a ceiling. Live ones and
   * those of unknown closure stay whatever their age.
   */
  #collect(): void {
    const { perOwner, perApplication } = CEILINGS.terminal;
    const keptByOwner = new Map<string, number>();
    let kept = 0;
    // Goes from the latest reservation back. If an owner could keep 2 and had 3 ended, the one
    // reserved first would go. The array is a copy, so deleting from the set is no problem.
    for (const record of [...this.#records].filter(isTerminal).toReversed()) {
      const ofOwner = keptByOwner.get(keyOf(record.owner)) ?? 0;
      const isOld = this.#ports.now() - (record.terminalAt ?? 0) > TERMINAL_TTL_MS;
      if (isOld || ofOwner >= perOwner || kept >= perApplication) {
        this.#records.delete(record);
      } else {
        keptByOwner.set(keyOf(record.owner), ofOwner + 1);
        kept += 1;
      }
    }
  }
}
