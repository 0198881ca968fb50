/** What one worker session's window is asked for: the person's gesture, invocation scopes, and plugins that wait. */
import { randomUUID } from 'node:crypto';
import type { PluginServiceControlRequest } from '#contracts/plugin-api/services/control-requests.ts';
import type {
  PluginServiceControlIdentity,
  PluginServiceControlResponse,
} from '#contracts/plugin-api/services/control.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { WorkerServiceDispatchLease } from '#core/shared/plugin-api/lanes/dispatch-turn.ts';
import { PluginServiceCallGraph } from '#core/shared/plugin-api/services/call-graph.ts';
import type { TunnelServiceProof } from '#core/shared/plugin-api/services/calls/plan.ts';
import { assertPluginCallCurrent } from '../../runtime/broker/contract.ts';
import { codedError } from '../contract.ts';
import { DOCUMENT_CHILD_CAPACITY } from '../limits.ts';
import type {
  PluginServiceCaller,
  PluginServiceControl,
  PluginServiceOwner,
  ServiceDispatchRequest,
} from '../plugin-services/contract.ts';
import { documentCapacityReached } from './document-delegation.ts';
import { createPluginServiceDocumentSession, type PluginServiceDocumentSession } from './document-session.ts';

export type ControlIdentity = PluginServiceControlIdentity;

/**
 * Resolves only with a positive answer. A refusal by the window, a passed deadline and an ended
 * caller all reject, so callers need no check of their own for a missing answer.
 */
export type AskControl = (
  actor: PluginServiceCaller,
  deadline: number,
  request: PluginServiceControlRequest,
) => Promise<PluginServiceControlResponse>;

export interface ControlSessionPorts {
  readonly owner: PluginServiceOwner;
  readonly page: Page;
  readonly sessionId: string;
  readonly lifetime: AbortController;
  readonly clock: Clock;
  readonly send: (page: Page, request: PluginServiceControlRequest) => void;
}

/**
 * One question under way, filed under its ticket. `complete` may still reject, if the answer is
 * negative or late or the caller is no longer current; `stop` rejects it as cancelled.
 */
interface PendingAsk {
  readonly page: Page;
  readonly phase: string;
  readonly complete: (answer: PluginServiceControlResponse) => void;
  readonly stop: () => void;
}

/**
 * Starts with `held` false and `expiresAt` 0, so it pays for nothing until the window has answered
 * the hold. Once `spent` is true it stays so.
 */
interface GestureLease {
  readonly ticket: string;
  held: boolean;
  spent: boolean;
  expiresAt: number;
  close(): void;
}

const refused = pluginMainServiceRefused;
/**
 * This bound is applied twice and separately: to the asks that are pending, and to gestures and
 * scopes taken together.
 */
const { maxLive } = PluginServiceCallGraph;

export class PluginServiceControlSession implements PluginServiceControl {
  readonly documents: PluginServiceDocumentSession;
  readonly #ports: ControlSessionPorts;
  readonly #pending = new Map<string, PendingAsk>();
  /** By the record of the very call whose gesture is held. */
  readonly #gestures = new Map<PluginServiceCaller, GestureLease>();
  /**
   * Contains the `abandon` function of each open scope. Being in the set is what makes a scope
   * count as open.
   */
  readonly #scopes = new Set<() => void>();
  readonly #documentCloses = new Set<() => void>();

  constructor(ports: ControlSessionPorts) {
    this.#ports = ports;
    const { owner, page: sender, sessionId, clock } = ports;
    this.documents = createPluginServiceDocumentSession({
      owner,
      sender,
      sessionId,
      clock,
      ask: (...question) => this.ask(...question),
      base: (ticket) => this.#base(ticket),
      release: (ticket) => this.#release(ticket),
      retain: (close) => this.#retain(close),
    });
  }

  /** Everything that the session still waits for, holds or has open. */
  get held(): number {
    return this.#pending.size + this.#gestures.size + this.#scopes.size + this.#documentCloses.size;
  }

  /** Only the window that was asked can answer. */
  answer(page: Page, answer: PluginServiceControlResponse): void {
    // The entry is gone once the ask has settled, so a late or repeated answer finds nothing. The
    // phase is compared because one ticket serves several asks in turn: a stray answer to `hold`
    // must not settle the `spend` that follows.
    const ask = this.#pending.get(answer.ticket);
    const isAsked = ask?.page === page && ask.phase === answer.phase;
    if (isAsked && this.#isOwn(answer)) ask.complete(answer);
  }

  documentClosed(page: Page, document: ControlIdentity): void {
    if (page === this.#ports.page && this.#isOwn(document)) this.documents.closed(document.ticket);
  }

  /**
   * Sends one request to the window and waits for whichever comes first: the answer, the deadline,
   * or the abort of the caller, the owner or the session. The promise settles once, so whatever
   * comes later has no effect.
   */
  readonly ask: AskControl = async (actor, deadline, request) => {
    const { owner, lifetime, clock, page, send } = this.#ports;
    const { ticket, phase } = request;
    const expired = (): Error => refused('service_call_timeout', 'The control deadline expired');
    this.#assertCurrent(actor);
    // The deadline itself is already too late: with a deadline of 1000, a clock at 999 passes and
    // one at 1000 is refused.
    if (clock.now() >= deadline) throw expired();
    // A ticket can carry only one ask at a time, since answers are matched by ticket; a second
    // would overwrite the entry of the first.
    if (this.#pending.size >= maxLive || this.#pending.has(ticket)) {
      throw refused('service_call_capacity_exceeded', 'The UI control room is occupied');
    }
    const signals = new Set([actor.signal, owner.signal, lifetime.signal]);
    const { promise, resolve, reject } = Promise.withResolvers<PluginServiceControlResponse>();
    const stop = (): void => reject(refused('service_call_cancelled', 'The UI control caller ended'));
    // Everything is checked again here, because the caller may have ended or the deadline passed
    // while the window was answering. A negative answer becomes an error with the window's own
    // code.
    const complete = (answer: PluginServiceControlResponse): void => {
      try {
        this.#assertCurrent(actor);
        if (clock.now() >= deadline) throw expired();
        if (!answer.ok) throw codedError(answer.code);
        resolve(answer);
      } catch (error) {
        reject(error as Error);
      }
    };
    // Filed before sending, so that even an answer given during `send` finds its ask.
    this.#pending.set(ticket, { page, phase, complete, stop });
    const cancelTimer = clock.after(deadline - clock.now(), () => reject(expired()), { background: true });
    for (const signal of signals) signal.addEventListener('abort', stop, { once: true });
    try {
      // Inside the `try`, so that a throw here or in `send` still clears the timer, the entry and
      // the listeners.
      this.#assertCurrent(actor);
      send(page, request);
      return await promise;
    } finally {
      cancelTimer();
      this.#pending.delete(ticket);
      for (const signal of signals) signal.removeEventListener('abort', stop);
    }
  };

  /**
   * Opens an invocation scope in the window before a provider's request is dispatched, and answers
   * the lease that closes it. If opening fails, the scope is abandoned and the window told to
   * release the ticket before the error goes on.
   */
  async prepareDispatch(
    request: ServiceDispatchRequest,
    signal: AbortSignal,
    permission?: 'open-location',
    tunnel?: TunnelServiceProof,
  ): Promise<WorkerServiceDispatchLease> {
    const { owner } = this.#ports;
    const { type, requestId, deadlineAt } = request;
    const actor = { ...owner, signal };
    this.#assertCurrent(actor);
    const prefix = type === 'invoke-service' ? 'main-service:' : 'main-service-callback:';
    // The request must carry the generation of this session's owner. For generation `g1` an
    // `invoke-service` id has to start with `main-service:g1:`; the last colon keeps `g12` from
    // passing as `g1`.
    if (!requestId.startsWith(`${prefix}${owner.generation}:`)) {
      throw refused('service_scope_refused', 'The provider invocation is foreign');
    }
    this.#assertRoom('The provider preparation room is occupied');
    const ticket = randomUUID();
    const isOpen = (): boolean => this.#scopes.has(abandon);
    const abandon = (): void => {
      // The deletion doubles as a guard: only the first call gets past it, so the ask is stopped
      // and the release sent once.
      if (!this.#scopes.delete(abandon)) return;
      this.#pending.get(ticket)?.stop();
      this.#release(ticket);
    };
    this.#scopes.add(abandon);
    try {
      const more = { ...(permission && { permission }), ...(tunnel && { tunnel }) };
      const scope = { phase: 'scope-open', invocationId: requestId, deadlineAt, ...more } as const;
      await this.ask(actor, deadlineAt, { ...this.#base(ticket), ...scope });
      this.#assertCurrent(actor);
      if (!isOpen()) throw refused('service_call_cancelled', 'The provider preparation ended');
    } catch (error) {
      abandon();
      throw error;
    }
    return {
      close: async () => {
        if (!isOpen()) return;
        try {
          // Asked in the name of the owner, not of the request's actor. When the request was
          // aborted the question is left out, and the release in `finally` alone tells the window.
          if (!signal.aborted) await this.ask(owner, deadlineAt, { ...this.#base(ticket), phase: 'scope-close' });
        } finally {
          abandon();
        }
      },
    };
  }

  /**
   * Asks the window to hold the person's gesture for one call. The lease is bound to the `actor`
   * object itself, not to its contents, so `spend` and `assertGesture` must get that same object;
   * an equal copy has no gesture.
   */
  async prepare(actor: PluginServiceCaller, deadline: number, holdGesture = true): Promise<{ close(): void }> {
    this.#assertCurrent(actor);
    if (!holdGesture) return { close() {} };
    this.#assertRoom('The preparation room is occupied');
    if (this.#gestures.has(actor)) throw refused('service_scope_refused', 'This exact call is already prepared');
    const ticket = randomUUID();
    const lease: GestureLease = {
      ticket,
      held: false,
      spent: false,
      expiresAt: 0,
      close: () => {
        // Does nothing if this lease was closed before, even when the same actor has since been
        // given a new one.
        if (this.#gestures.get(actor) !== lease) return;
        this.#gestures.delete(actor);
        this.#pending.get(ticket)?.stop();
        this.#release(ticket);
      },
    };
    // Entered before the window is asked, so that a second preparation of the same call is refused
    // during the wait and the lease already takes up room.
    this.#gestures.set(actor, lease);
    try {
      const { invocationId } = actor;
      const hold = { phase: 'hold', ...(invocationId !== undefined && { invocationId }) } as const;
      const answer = await this.ask(actor, deadline, { ...this.#base(ticket), ...hold });
      this.#assertCurrent(actor);
      if (this.#gestures.get(actor) !== lease || answer.phase !== 'hold' || !answer.ok) throw preparationEnded();
      // A window without a gesture to hold isn't a failure: the lease is returned all the same,
      // and only a call that needs the gesture fails later, with `action_context_required`.
      lease.held = answer.held;
      lease.expiresAt = answer.held ? answer.expiresAt : 0;
      return lease;
    } catch (error) {
      lease.close();
      throw error;
    }
  }

  /**
   * Checks that the gesture could pay now, without spending it or asking the window.
   */
  assertGesture(actor: PluginServiceCaller): void {
    this.#payableGesture(actor);
  }

  async spend(actor: PluginServiceCaller, deadline: number): Promise<void> {
    const lease = this.#payableGesture(actor);
    // Before asking: a second call may not spend it while the first one waits.
    lease.spent = true;
    // The earlier limit counts: with a deadline of 1000 and a gesture that expires at 100, the ask
    // times out at 100. A spend that fails leaves the lease spent, so it can't be tried again on
    // the same lease.
    await this.ask(actor, Math.min(deadline, lease.expiresAt), { ...this.#base(lease.ticket), phase: 'spend' });
    this.#assertCurrent(actor);
    // Closing the lease cancels a spend that is still waiting; this check covers a closing that
    // falls between the answer and this continuation.
    if (this.#gestures.get(actor) !== lease) throw preparationEnded();
  }

  /**
   * Asks the window to activate the providers of a service. The ticket serves this single ask, so
   * it is released whether the ask succeeds or fails.
   */
  async ensure(
    actor: PluginServiceCaller,
    service: string,
    deadlineAt: number,
    providerIds: readonly string[],
  ): Promise<void> {
    const ticket = randomUUID();
    try {
      const activation = {
        phase: 'activate',
        service,
        providerIds: Object.freeze([...providerIds]),
        deadlineAt,
      } as const;
      await this.ask(actor, deadlineAt, { ...this.#base(ticket), ...activation });
      this.#assertCurrent(actor);
    } finally {
      this.#release(ticket);
    }
  }

  #payableGesture(actor: PluginServiceCaller): GestureLease {
    this.#assertCurrent(actor);
    const lease = this.#gestures.get(actor);
    if (!lease?.held) throw codedError('action_context_required');
    if (lease.spent) throw codedError('action_context_consumed');
    // The moment of expiry is already too late: a gesture that expires at 100 still pays at 99,
    // not at 100.
    if (this.#ports.clock.now() >= lease.expiresAt) throw codedError('action_context_expired');
    return lease;
  }

  #assertCurrent(actor: PluginServiceCaller): void {
    const { owner, lifetime, page } = this.#ports;
    // Comes first, so that after the session has closed callers get the reason it was aborted
    // with, whatever else has ended too.
    lifetime.signal.throwIfAborted();
    assertPluginCallCurrent(owner);
    assertPluginCallCurrent(actor);
    const isOwn =
      actor.ownerId === owner.ownerId &&
      actor.pluginId === owner.pluginId &&
      actor.installationId === owner.installationId &&
      actor.generation === owner.generation;
    if (page.destroyed || !isOwn) throw refused('plugin_revoked', 'The UI control caller is outside this session');
  }

  #assertRoom(message: string): void {
    // Gestures and scopes share one allowance: three gestures and two scopes count as five.
    if (this.#gestures.size + this.#scopes.size >= maxLive) throw refused('service_call_capacity_exceeded', message);
  }

  /**
   * Keeps the closing of a document child, which runs by itself when the owner's signal aborts.
   * The function returned takes back both the place and the listener; until it is called, the
   * child counts towards the capacity.
   */
  #retain(close: () => void): () => void {
    if (this.#documentCloses.size >= DOCUMENT_CHILD_CAPACITY) throw documentCapacityReached();
    const { signal } = this.#ports.owner;
    this.#documentCloses.add(close);
    signal.addEventListener('abort', close, { once: true });
    return () => {
      this.#documentCloses.delete(close);
      signal.removeEventListener('abort', close);
    };
  }

  /**
   * The ticket is merely passed through and proves nothing here; the callers look it up
   * themselves. What is compared is plugin, session and generation, so a message from an earlier
   * generation of the same plugin isn't taken.
   */
  #isOwn({ ticket, ...named }: ControlIdentity): boolean {
    const { pluginId, sessionId, generation } = this.#base(ticket);
    return named.pluginId === pluginId && named.sessionId === sessionId && named.generation === generation;
  }

  #base(ticket: string): ControlIdentity {
    const { owner, sessionId } = this.#ports;
    return { ticket, pluginId: owner.pluginId, sessionId, generation: owner.generation };
  }

  /** The window drops whatever it still holds for the ticket. */
  #release(ticket: string): void {
    const { page, send } = this.#ports;
    if (!page.destroyed) send(page, { ...this.#base(ticket), phase: 'release' });
  }
}

function preparationEnded(): Error {
  return refused('service_call_cancelled', 'The preparation ended');
}
