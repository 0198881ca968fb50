/*
 * Keeps the requests sent to one worker and settles each by whichever comes first: its answer, its
 * deadline, the caller's abort, a failed send or the end of the worker. `call` files a row before
 * it posts, and `completeRequest` finds it again by id. All ends go through `take`, which removes
 * the row and stops its timer, so the first to take it settles it and the others find nothing. The
 * token ledger remembers requests that were given up, which lets a late answer be told from an
 * invented one. Deactivation has its own path, as its time can be extended.
 */
import type { PluginWorkerValue } from '#contracts/plugin-api/workers/values.ts';
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginCircuitTrip } from '#core/shared/plugin-api/failures/circuit-breaker.ts';
import type { PluginCallTokenLedger } from '#core/shared/plugin-api/failures/token-ledger.ts';
import { InvocationWorkDeadline } from '#core/shared/plugin-api/activation/invocation-work-deadline.ts';
import { ProviderAnsweredFailure } from '#core/shared/plugin-api/services/calls/refusals.ts';
import { overrun } from './failures.ts';
import { MAX_DEACTIVATE_TOTAL_MS, MAX_PENDING_COMMANDS } from './limits.ts';

export type PluginCallKind = 'command' | 'schedule' | 'agent' | 'service' | 'callback' | 'ready' | 'deactivate';

/** The row's kind chooses, not its id: commands and agent contributions number from one family. */
const CANCELS: Partial<Record<PluginCallKind, string>> = {
  command: 'cancel-command',
  schedule: 'cancel-schedule',
  agent: 'cancel-agent-contribution',
  service: 'cancel-service',
  callback: 'cancel-callback',
};

export interface PendingRow {
  readonly kind: PluginCallKind;
  resolve(value: PluginWorkerValue): void;
  reject(error: Error): void;
  /**
   * Calling it cancels the timer. It can be replaced, since `deactivate` puts in a new one at each
   * progress note.
   */
  timer: CancelTimer;
  /** Stops the row's time while a person is in a dialog of this call. */
  readonly deadline?: InvocationWorkDeadline;
}

export interface PendingCallPorts {
  readonly clock: Clock;
  readonly tokens: PluginCallTokenLedger;
  /** Throws when the message can't be sent. */
  post(message: object): void;
  retire(type: string, requestId: string): void;
  openCircuit(trip: PluginCircuitTrip): void;
  protocolFailure(error: Error): void;
  lateServiceAnswer(value: PluginWorkerValue): void;
}

export interface PendingCall {
  readonly kind: PluginCallKind;
  /** What a time-out names. */
  readonly subject: string;
  readonly timeoutMs: number;
  readonly signal?: AbortSignal | undefined;
  /** Without `protocol` and `requestId`. */
  readonly message: { readonly type: string } & Readonly<Record<string, unknown>>;
  /** The call's invocation scope: opened before the message leaves, and closed before the caller hears of the end. */
  readonly scope?: { bind(requestId: string): unknown; end(requestId: string): unknown } | undefined;
}

/** The requests that a window has sent to one worker and still waits for. Each has a deadline, and settles once. */
export class PluginPendingCalls {
  readonly #ports: PendingCallPorts;
  readonly #rows = new Map<string, PendingRow>();
  /**
   * The function that ends a row's dialog wait, present only while the wait lasts. Weak keys let
   * it go with the row if the call ends during a dialog.
   */
  readonly #dialogWaits = new WeakMap<PendingRow, () => void>();
  #sequence = 0;
  #deactivateProgress: ((requestId: string) => void) | null = null;

  constructor(ports: PendingCallPorts) {
    this.#ports = ports;
  }

  get size(): number {
    return this.#rows.size;
  }

  get sequence(): number {
    return this.#sequence;
  }

  /**
   * One counter serves both prefixes, so no number repeats: a service call first and a command
   * next get `t:1` and `h:2`.
   */
  nextId(kind: PluginCallKind): string {
    return `${kind === 'service' || kind === 'callback' ? 't' : 'h'}:${++this.#sequence}`;
  }

  track(requestId: string, row: PendingRow): void {
    this.#rows.set(requestId, row);
  }

  /**
   * Whoever gets the row has the sole right to settle it; null means that someone else was first.
   */
  take(requestId: string): PendingRow | null {
    const row = this.#rows.get(requestId);
    this.#rows.delete(requestId);
    row?.timer();
    return row ?? null;
  }

  async call({ kind, subject, timeoutMs, signal, message, scope }: PendingCall): Promise<PluginWorkerValue> {
    if (this.#rows.size >= MAX_PENDING_COMMANDS) throw new Error('Plugin worker has too many pending commands');
    // Written so that NaN is refused as well as zero, negative and infinite times. Like the other
    // checks up here, it comes before an id is used or a message sent.
    if (!(timeoutMs > 0 && Number.isFinite(timeoutMs))) throw overrun(subject, 0);
    signal?.throwIfAborted();
    const { clock, tokens } = this.#ports;
    const requestId = this.nextId(kind);
    const { promise, resolve, reject } = Promise.withResolvers<PluginWorkerValue>();

    // Gives up a request that the worker may still be working on: it is told to cancel, the
    // transport hears that nobody waits, and the caller gets the error.
    const refuse = (error: unknown, isStrike: boolean): void => {
      if (!this.take(requestId)) return;
      this.revokeCallToken(requestId, kind);
      this.#ports.retire(message.type, requestId);
      reject(error);
      // Only a time-out is a strike against the plugin, and enough of them open the circuit. An
      // abort was the caller's wish, so it is merely noted as abandoned.
      if (!isStrike) return tokens.abandon(requestId);
      const trip = tokens.strike(requestId);
      if (trip) this.#ports.openCircuit(trip);
    };
    const abort = (): void => refuse(signal?.reason, false);
    const deadline = new InvocationWorkDeadline(timeoutMs, () => refuse(overrun(subject, timeoutMs), true), clock);
    // Filed before the scope is bound and the message posted, so that an answer or a failure finds
    // its row however soon it comes.
    this.track(requestId, { kind, resolve, reject, deadline, timer: () => deadline.dispose() });
    signal?.addEventListener('abort', abort);
    try {
      scope?.bind(requestId);
      this.#ports.post({ protocol: 3, requestId, ...message });
    } catch (error) {
      // No cancel message and no strike here: the failure lies in binding the scope or in sending,
      // not in a slow worker.
      this.take(requestId);
      tokens.abandon(requestId);
      reject(error);
    }
    try {
      // The `await` matters: it makes the cleanup below run after the call has settled and before
      // the caller hears of it.
      return await promise;
    } finally {
      signal?.removeEventListener('abort', abort);
      // The scope reports its own leaks; they don't change what the call has done.
      if (scope) await Promise.try(() => scope.end(requestId)).catch(() => null);
    }
  }

  /** Each progress note buys the worker one more step, up to the total. */
  async deactivate(pluginId: string, timeoutMs: number): Promise<void> {
    const { clock } = this.#ports;
    const requestId = this.nextId('deactivate');
    const stepMs = Math.min(timeoutMs, MAX_DEACTIVATE_TOTAL_MS);
    const deadlineAt = clock.now() + MAX_DEACTIVATE_TOTAL_MS;
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    const expire = (): void => this.take(requestId)?.reject(overrun(`Deactivation of ${pluginId}`, stepMs));
    const row: PendingRow = { kind: 'deactivate', resolve, reject, timer: clock.after(stepMs, expire) };
    this.track(requestId, row);
    this.#deactivateProgress = (progressing) => {
      const leftMs = deadlineAt - clock.now();
      // Ignores a note that names another request or comes after the total has run out.
      if (this.#rows.get(progressing) !== row || leftMs <= 0) return;
      row.timer();
      // A step never reaches past the total: with steps of 3000 ms and 1200 ms left, the new timer
      // gets 1200.
      row.timer = clock.after(Math.min(stepMs, leftMs), expire);
    };
    try {
      this.#ports.post({ protocol: 3, type: 'deactivate', requestId });
      await promise;
    } finally {
      // Finds nothing after a normal answer; when the post has thrown, it removes the row and its
      // timer.
      this.take(requestId);
      this.#deactivateProgress = null;
    }
  }

  deactivateProgress(requestId: string): void {
    this.#deactivateProgress?.(requestId);
  }

  dialogWaiting(requestId: string, isWaiting: boolean): void {
    const row = this.#rows.get(requestId);
    // Rows without a deadline, such as a deactivation, have no time to stop. A repeated state is
    // ignored, or a second wait would overwrite the function that ends the first.
    if (!row?.deadline || isWaiting === this.#dialogWaits.has(row)) return;
    if (isWaiting) return void this.#dialogWaits.set(row, row.deadline.waitForDialog());
    this.#dialogWaits.get(row)?.();
    this.#dialogWaits.delete(row);
  }

  revokeCallToken(requestId: string, kind: PluginCallKind): void {
    // A kind without an entry falls back on its id's prefix: a `ready` call with id `h:5` is
    // cancelled as an agent contribution.
    const type = CANCELS[kind] ?? (requestId.startsWith('t:') ? CANCELS.service : CANCELS.agent);
    try {
      this.#ports.post({ protocol: 3, type, requestId });
    } catch {
      // A worker that can't be reached runs nothing for long.
    }
  }

  completeRequest(requestId: string, ok: boolean, value: PluginWorkerValue, expectedKind?: PluginCallKind): void {
    const ports = this.#ports;
    const kind = this.#rows.get(requestId)?.kind;
    // Only `ready` is held apart from the other kinds. The check comes before `take`, so a
    // mismatched answer doesn't settle the row.
    if (kind && (kind === 'ready') !== (expectedKind === 'ready')) {
      return ports.protocolFailure(new Error(`Plugin worker returned a mismatched onReady request id: ${requestId}`));
    }
    const row = this.take(requestId);
    if (row) {
      if (ok) return row.resolve(value);
      const text = typeof value === 'string' ? value : JSON.stringify(value);
      // A service's caller gets an error class of its own, which tells a provider's answer from a
      // failure to reach it.
      return row.reject(kind === 'service' ? new ProviderAnsweredFailure(text) : new Error(text));
    }
    // No row is left. An answer is acceptable only if the ledger knows the request as given up;
    // otherwise the worker has broken the protocol.
    if (!ports.tokens.settleLate(requestId)) {
      return ports.protocolFailure(new Error(`Plugin worker returned an unknown request id: ${requestId}`));
    }
    // Nobody waits for this result, but it may hold something open, so it is handed on to be
    // closed.
    if (ok && expectedKind === 'service') ports.lateServiceAnswer(value);
  }

  rejectAll(error: Error): void {
    // Taking rows out during the loop is fine for a Map, and it cancels each timer before its
    // caller is rejected.
    for (const requestId of this.#rows.keys()) this.take(requestId)?.reject(error);
  }
}
