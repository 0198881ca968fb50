/*
 * Keeps the state of one control channel and decides whether each hello, frame and barrier fits
 * it, without doing any input or output itself. The state goes from `requested` through `begin`
 * and `acceptHello` to `active`; after that, `acceptFrame` checks a frame's addressing, shape,
 * features, phase and barrier in that order. An event without a barrier is applied at once, and
 * one with a barrier changes the phase when `acceptBarrier` gets its token. A refusal goes through
 * `fail`, which ends the session, so the caller cannot retry with a better message.
 */
import { timingSafeEqual } from 'node:crypto';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { TerminalControlFailure, TerminalControlStatus } from '#contracts/shared/terminal/control-messages.ts';
import { MAX_REPLAY_BARRIERS } from './limits.ts';
import { parseFeatures, parseHello, parseTerminalControlEnvelope } from './messages.ts';
import {
  BARRIER_KINDS,
  CAPABILITY,
  type ControlEnvelope,
  type ControlWelcome,
  FEATURE_BY_KIND,
  OPAQUE_ID,
  TERMINAL_CONTROL_FEATURES,
  TERMINAL_CONTROL_PROTOCOL,
} from './protocol.ts';

/**
 * A command leads through `prompting`, `prompt`, `accepted`, `running` and `awaiting-prompt`, and
 * the next `prompt.started` begins the round again. Nothing leads back to `startup`.
 */
export type ShellPhase = 'startup' | 'prompting' | 'prompt' | 'accepted' | 'running' | 'awaiting-prompt';

export interface ControlRefusal {
  readonly ok: false;
  readonly code: TerminalControlFailure;
}

type Outcome<Status extends string, More = unknown> = { readonly ok: true; readonly status: Status } & More;
type WithEvent<Status extends string> = Outcome<Status, { readonly event: ControlEnvelope }>;

/** The rules of one shell's control channel: who may speak, what may follow on what. Its first failure is final. */
export class TerminalControlSession {
  readonly sessionId: string;
  readonly #supportedFeatures: readonly string[];
  #state: TerminalControlStatus['state'] = 'requested';
  #phase: ShellPhase = 'startup';
  #failureCode: TerminalControlFailure | null = null;
  #nextSequence = 1;
  #expectedCapability: string;
  #negotiatedFeatures: ReadonlySet<string> = new Set();
  /**
   * What the handshake agreed, kept as a ceiling. With `a` and `b` agreed, a `features.changed`
   * may drop `b` and later bring it back, but may not add `c`.
   */
  #initialFeatures: ReadonlySet<string> = new Set();
  #pending: ControlEnvelope | null = null;
  #currentCommandId: string | null = null;
  #historyDecisionReceived = false;
  /** Oldest first. */
  readonly #consumedBarriers = new Set<string>();

  constructor(sessionId: string, capability: string, supportedFeatures = TERMINAL_CONTROL_FEATURES) {
    if (!OPAQUE_ID.test(sessionId)) throw new TypeError('invalid terminal control session id');
    if (!CAPABILITY.test(capability)) throw new TypeError('invalid terminal control capability');
    if (!parseFeatures(supportedFeatures)) throw new TypeError('invalid terminal control features');
    this.sessionId = sessionId;
    this.#expectedCapability = capability;
    // Copied, so a later change to the caller's array does not alter what is supported.
    this.#supportedFeatures = [...supportedFeatures];
  }

  get state(): TerminalControlStatus['state'] {
    return this.#state;
  }

  get phase(): ShellPhase {
    return this.#phase;
  }

  get nextSequence(): number {
    return this.#nextSequence;
  }

  get features(): string[] {
    return [...this.#negotiatedFeatures];
  }

  get failureCode(): TerminalControlFailure | null {
    return this.#failureCode;
  }

  begin(): Outcome<'handshaking'> | ControlRefusal {
    if (this.#state !== 'requested') return this.fail('invalid_transition');
    this.#state = 'handshaking';
    return { ok: true, status: 'handshaking' };
  }

  acceptHello(value: unknown): Outcome<'active', { readonly welcome: ControlWelcome }> | ControlRefusal {
    if (this.#state !== 'handshaking') return this.fail('invalid_transition');
    const hello = parseHello(value);
    if (!hello) return this.fail('invalid_hello');
    // Both have the one length that a capability can have.
    const isExpected = timingSafeEqual(Buffer.from(hello.capability), Buffer.from(this.#expectedCapability));
    // Emptied whichever way the comparison went, so a capability is compared at most once.
    this.#expectedCapability = '';
    if (!isExpected) return this.fail('authentication_failed');
    if (!hello.protocols.includes(TERMINAL_CONTROL_PROTOCOL)) return this.fail('unsupported_protocol');
    // Keeps the shell's order and drops what the host does not support: an offer of `a`, `b`, `c`
    // against support for `c`, `a` gives `a`, `c`.
    const features = hello.features.filter((feature) => this.#supportedFeatures.includes(feature));
    this.#negotiatedFeatures = this.#initialFeatures = new Set(features);
    this.#state = 'active';
    return {
      ok: true,
      status: 'active',
      welcome: { protocol: TERMINAL_CONTROL_PROTOCOL, sessionId: this.sessionId, features },
    };
  }

  /** An event with a barrier is "pending" until its marker is accepted. */
  acceptFrame(value: unknown): WithEvent<'pending' | 'applied'> | ControlRefusal {
    if (this.#state !== 'active') return this.fail('invalid_transition');
    // A further frame during the wait fails the channel. The checks made on the pending event
    // therefore still hold when it is applied.
    if (this.#pending) return this.fail('pending_barrier');
    const mismatch = this.#mismatchOf(value);
    if (mismatch) return this.fail(mismatch);
    const event = parseTerminalControlEnvelope(value);
    if (!event) return this.fail('invalid_frame');
    const fault = this.#faultOf(event);
    if (fault) return this.fail(fault);
    // Counted on receipt, so an event that still waits for its marker has already used its number.
    this.#nextSequence += 1;
    if (event.barrier === undefined) return this.#apply(event);
    this.#pending = event;
    return { ok: true, status: 'pending', event };
  }

  canAcceptBarrier(token: string): boolean {
    return this.#pending?.barrier === token;
  }

  acceptBarrier(token: string): WithEvent<'applied'> | Outcome<'ordinary'> {
    const event = this.#pending;
    // A token that fits no pending event is no failure and changes nothing. The caller can treat
    // that marker as plain output.
    if (event?.barrier !== token) return { ok: true, status: 'ordinary' };
    this.#pending = null;
    this.#consumedBarriers.add(token);
    // A `Set` iterates in order of insertion, so the first entry is the oldest. One token is added
    // per call, so at most one has to go.
    for (const oldest of this.#consumedBarriers) {
      if (this.#consumedBarriers.size <= MAX_REPLAY_BARRIERS) break;
      this.#consumedBarriers.delete(oldest);
    }
    return this.#apply(event);
  }

  /**
   * Answers the refusal, so that callers can return it directly. A later failure keeps the first
   * code: `wrong_session` followed by `invalid_frame` still answers `wrong_session`. After `close`
   * nothing is recorded and the answer is `channel_closed`.
   */
  fail(code: TerminalControlFailure): ControlRefusal {
    if (this.#state === 'closed') return { ok: false, code: 'channel_closed' };
    this.#failureCode ??= code;
    this.#end('failed');
    return { ok: false, code: this.#failureCode };
  }

  close(): void {
    // A failed session stays `failed`, so its reason can still be read after the server has
    // disposed of the channel.
    if (this.#state !== 'failed') this.#end('closed');
  }

  #end(state: 'failed' | 'closed'): void {
    this.#state = state;
    // Without the pending event, a marker that comes later counts as ordinary and the event is not
    // applied.
    this.#pending = null;
    this.#expectedCapability = '';
  }

  /** What is well formed but meant for another version, session or moment gets a more exact code than a bad frame. */
  #mismatchOf(value: unknown): TerminalControlFailure | null {
    if (!isPlainRecord(value)) return null;
    const { protocol, sessionId, sequence } = value;
    if (Number.isSafeInteger(protocol) && protocol !== TERMINAL_CONTROL_PROTOCOL) return 'wrong_protocol';
    if (typeof sessionId === 'string' && OPAQUE_ID.test(sessionId) && sessionId !== this.sessionId)
      return 'wrong_session';
    // With 4 expected, 3 or 5 gives `unexpected_sequence`, while 0 or 1.5 is no sequence number at
    // all and is left to the parser.
    const isSequence = Number.isSafeInteger(sequence) && (sequence as number) >= 1;
    return isSequence && sequence !== this.#nextSequence ? 'unexpected_sequence' : null;
  }

  #faultOf(event: ControlEnvelope): TerminalControlFailure | null {
    const needed = FEATURE_BY_KIND[event.kind];
    if (needed !== undefined && !this.#negotiatedFeatures.has(needed)) return 'feature_not_negotiated';
    if (event.kind === 'features.changed' && !this.#initialFeatures.isSupersetOf(new Set(event.payload.features))) {
      return 'feature_not_negotiated';
    }
    if (!this.#admits(event)) return 'invalid_transition';
    // The kinds in `BARRIER_KINDS` must carry a barrier and the others must not. A remembered
    // token that was already consumed is refused too.
    if (event.barrier === undefined) return BARRIER_KINDS.has(event.kind) ? 'missing_barrier' : null;
    return BARRIER_KINDS.has(event.kind) && !this.#consumedBarriers.has(event.barrier) ? null : 'unexpected_barrier';
  }

  #admits({ kind, payload }: ControlEnvelope): boolean {
    const phase = this.#phase;
    switch (kind) {
      case 'prompt.started':
        // Allowed from `prompt` as well, so a shell can begin a new prompt without having run a
        // command.
        return phase === 'startup' || phase === 'prompt' || phase === 'awaiting-prompt';
      case 'prompt.ready':
        return phase === 'prompting';
      case 'input.snapshot':
      case 'command.accepted':
        return phase === 'prompt';
      case 'history.decision':
        return phase === 'accepted' && payload.commandId === this.#currentCommandId && !this.#historyDecisionReceived;
      case 'command.started': {
        // The decision is required while the feature is on. Once a `features.changed` has switched
        // it off, the command may start without one.
        const isDecided = this.#historyDecisionReceived || !this.#negotiatedFeatures.has('history-decision');
        return phase === 'accepted' && payload.commandId === this.#currentCommandId && isDecided;
      }
      case 'command.finished':
        return phase === 'running' && payload.commandId === this.#currentCommandId;
      case 'location.changed':
      case 'features.changed':
        return true;
    }
  }

  #apply(event: ControlEnvelope): WithEvent<'applied'> {
    // Kinds without an entry, such as `location.changed` or `history.decision`, leave the phase as
    // it is.
    this.#phase = PHASE_AFTER[event.kind] ?? this.#phase;
    if (event.kind === 'prompt.started' || event.kind === 'command.accepted') {
      // A new prompt clears the id and a new acceptance replaces it. Both reset the decision, so
      // one made for an earlier command does not count for the next.
      this.#currentCommandId = event.kind === 'command.accepted' ? event.payload.commandId : null;
      this.#historyDecisionReceived = false;
    }
    if (event.kind === 'history.decision') this.#historyDecisionReceived = true;
    if (event.kind === 'features.changed') this.#negotiatedFeatures = new Set(event.payload.features);
    return { ok: true, status: 'applied', event };
  }
}

const PHASE_AFTER: Readonly<Partial<Record<ControlEnvelope['kind'], ShellPhase>>> = {
  'prompt.started': 'prompting',
  'prompt.ready': 'prompt',
  'command.accepted': 'accepted',
  'command.started': 'running',
  'command.finished': 'awaiting-prompt',
};
