/*
 * Joins the two hops of a plugin session, the lanes to the container and the projection to the
 * window, with a broker between them. A valid worker message is shown to the broker first and goes
 * to the projection only if the host doesn't take it; window messages pass the broker's checks and
 * leave over the lanes. Errors thrown on either way end the session with a refusal from a fixed
 * set. The runtime budget is held back until the worker reports `activated`. `close` ends all
 * parts together, and no failure is reported after it.
 */
import { isIdentifier } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { PluginRuntimeBudgetSnapshot } from '#contracts/plugin-api/workers/container-reports.ts';
import { PLUGIN_CONTAINER_CODES, type PluginContainerCode } from '#contracts/plugin-api/workers/container.ts';
import { latestPluginDeadline } from '#contracts/plugin-api/workers/lanes/call-flights.ts';
import { pluginLaneTerminalFallback } from '#contracts/plugin-api/workers/lanes/calls.ts';
import { pluginLaneBrokerCallCapacity, type PluginLaneGrants } from '#contracts/plugin-api/workers/lanes/grants.ts';
import { PLUGIN_LANE_CODES } from '#contracts/plugin-api/workers/lanes/limits.ts';
import type { PluginLaneIdentity } from '#contracts/plugin-api/workers/lanes/result-job.ts';
import { PLUGIN_WORKER_PROTOCOL_VERSION as protocol } from '#contracts/plugin-api/workers/limits.ts';
import { isPluginWorkerClientMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import { viewContent } from '#contracts/plugin-api/workers/messages/view-content.ts';
import { isPluginWorkerBrokerMethod } from '#contracts/plugin-api/workers/methods/table.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { PLUGIN_INVOCATION_SCOPE_REFUSALS } from '#core/shared/plugin-api/activation/invocation-scope-lifecycle.ts';
import {
  PluginLaneExhaustedError,
  type PluginDataReceipt,
  type PluginWireFacts,
} from '#core/shared/plugin-api/lanes/host/contract.ts';
import { PluginHostLanes } from '#core/shared/plugin-api/lanes/host/host-lanes.ts';
import type { PluginLivenessCode } from '#core/shared/plugin-api/lanes/liveness.ts';
import type { PluginLanePorts, PluginWireMessage } from '#core/shared/plugin-api/lanes/ports.ts';
import type { PluginSessionBroker, PluginSessionLink } from './contract.ts';
import { joinCleanups } from './data-plane.ts';
import { PluginMainWorkbenchProjection } from './projection.ts';
import { DETACH_REFUSED } from './session-authority.ts';

/**
 * The only error texts that a failure may quote. Anything else becomes `dispatch_failed`, so a new
 * refusal has to be listed here to stay readable.
 */
const KNOWN_REFUSALS: ReadonlySet<unknown> = new Set([
  ...Object.values(PLUGIN_INVOCATION_SCOPE_REFUSALS),
  PLUGIN_LANE_CODES.queueExhausted,
  DETACH_REFUSED,
]);
/**
 * Message types that a refusal may quote as they are. `view-ops` and `broker-call` have branches
 * of their own in `refusedClientKind`; the rest become `unknown-kind`.
 */
const NAMED_KINDS: ReadonlySet<string> = new Set([
  'view-mount-result',
  'service-emit',
  'service-result',
  'agent-contribution-result',
  'agent-contribution-registered',
  'command-registered',
  'activation-failed',
  'activated',
]);

export interface PluginSessionRouterPorts extends PluginLaneIdentity {
  readonly clock: Clock;
  readonly container: PluginLanePorts;
  readonly window: PluginLanePorts;
  readonly reservation: { readonly grants: PluginLaneGrants; readonly projectionGrants?: PluginLaneGrants };
  readonly runtimeBudget?:
    | { snapshot(): PluginRuntimeBudgetSnapshot; subscribe(listener: () => void): () => void }
    | undefined;
  createBroker(link: PluginSessionLink): PluginSessionBroker;
  fail(code: PluginContainerCode, text: string): void;
  /** The window's order to end the session. */
  terminate(): void;
  liveness?(code: PluginLivenessCode, deadlineAt: number | null): void;
}

/** Decides for each message of a session's worker whether the host serves it or the window gets it. */
export class PluginMainSessionRouter {
  readonly #ports: PluginSessionRouterPorts;
  readonly #lanes: PluginHostLanes;
  readonly #projection: PluginMainWorkbenchProjection;
  readonly #broker: PluginSessionBroker;
  #closed = false;
  #closing: Promise<void> | null = null;
  #budgetReady = false;
  #unsubscribe: (() => void) | undefined;

  /**
   * Lanes, projection and broker call each other through closures over fields that are set one
   * after another, so messages may flow only from `start` on.
   */
  constructor(ports: PluginSessionRouterPorts) {
    const { sessionId, generation, clock } = ports;
    const { grants, projectionGrants = grants } = ports.reservation;
    const fail = (code: PluginContainerCode, text: string): void => this.#fail(code, text);
    this.#ports = ports;
    this.#lanes = new PluginHostLanes({
      sessionId,
      generation,
      grants,
      clock,
      fail,
      ...ports.container,
      // The answer goes back to the lanes: false leaves the receipt open until the projection
      // hands it to `consumed`.
      deliver: (message, _physical, receipt, measured) => this.fromWorker(message, receipt, measured),
      controlMessage: (message) => this.#projection.deliverControl(message),
      loaderFrame: (frame) =>
        frame.frame === 'fault' ? fail(frame.code, frame.error) : this.#projection.loaderFrame(frame),
      liveness: (code, deadlineAt) => ports.liveness?.(code, deadlineAt),
    });
    this.#projection = new PluginMainWorkbenchProjection({
      sessionId,
      generation,
      grants: projectionGrants,
      upstreamGrantBytes: grants.toHost,
      fail,
      ...ports.window,
      now: () => clock.monotonic(),
      consumed: (receipts, answered) => this.#lanes.consumeProjectedData(receipts.length, answered, receipts),
      host: (message, dispatched) => this.#guard('main-send', () => this.#fromWindow(message, dispatched)),
      hostFrame: (frame) => this.#lanes.sendFrame(frame),
      terminate: () => ports.terminate(),
    });
    this.#broker = ports.createBroker({
      sessionId,
      generation,
      grants,
      fail,
      post: (message, callbacks) => this.#lanes.send(message, callbacks),
      retire: (type, requestId) => this.#lanes.retire(type, requestId),
    });
  }

  get active(): number {
    return this.#broker.active;
  }

  get livenessDeadlineAt(): number | null {
    return latestPluginDeadline(this.#lanes.livenessDeadlineAt, this.#broker.livenessDeadlineAt);
  }

  get unresponsive(): boolean {
    return this.#lanes.unresponsive;
  }

  /** The terminal slots held on both hops: none at rest. */
  get reservedSlots(): number {
    return this.#lanes.reservedSlots + this.#projection.reservedSlots;
  }

  trace(): Readonly<Record<string, unknown>> {
    return this.#broker.trace();
  }

  start(): void {
    // A change before `activated` is ignored by `publishBudget`. Nothing is lost, because the
    // first publication takes a fresh snapshot.
    this.#unsubscribe ??= this.#ports.runtimeBudget?.subscribe(() => this.publishBudget());
    this.#lanes.start();
    this.#projection.start();
  }

  /** False: the message is on its way to the window, and its receipt stays open. */
  fromWorker(message: PluginWireMessage, receipt?: PluginDataReceipt, measured?: PluginWireFacts): false | undefined {
    if (this.#closed) return undefined;
    let deferred = false;
    if (message.type === 'broker-cancel') this.#broker.cancel(String(message.requestId));
    else if (isPluginWorkerClientMessage(message as unknown)) {
      this.#guard('worker-receive', () => {
        if (this.#serve(message)) return;
        const known = this.#broker.forWindow(message);
        // `measured` describes the message as it came. If `forWindow` has returned another object,
        // the size no longer applies and the projection weighs it again.
        deferred = this.#projection.deliver(known, receipt, known === message ? measured : undefined);
      });
    } else
      this.#fail(PLUGIN_CONTAINER_CODES.frameRefused, `invalid Worker client message (${refusedClientKind(message)})`);
    return deferred ? false : undefined;
  }

  publishBudget(): void {
    const { runtimeBudget, reservation } = this.#ports;
    if (this.#closed || !this.#budgetReady || !runtimeBudget) return;
    const { revision, laneBytes, ...slots } = runtimeBudget.snapshot();
    // Background calls get at most half of the lane's capacity, observers a quarter and no more
    // than the background share. With a capacity of 10, a snapshot of 8 and 4 becomes 5 and 2; a
    // snapshot of 1 and 4 becomes 1 and 1.
    const capacity = pluginLaneBrokerCallCapacity(reservation.grants.toWorker);
    const backgroundSlots = Math.min(slots.backgroundSlots, Math.floor(capacity / 2));
    const observerSlots = Math.min(slots.observerSlots, backgroundSlots, Math.floor(capacity / 4));
    this.#guard('main-send', () => {
      this.#projection.setTargetBytes(laneBytes);
      this.#lanes.send({ protocol, type: 'runtime-budget', revision, laneBytes, backgroundSlots, observerSlots });
    });
  }

  close(): Promise<void> {
    // The steps start synchronously, so one that calls `close` again finds `#closing` still null
    // and gets a resolved promise. Later callers share the promise of the first call.
    if (this.#closed) return this.#closing ?? Promise.resolve();
    this.#closed = true;
    const steps = [
      () => this.#unsubscribe?.(),
      () => this.#broker.dispose(),
      () => this.#lanes.close(),
      () => this.#projection.close(),
    ];
    this.#closing = joinCleanups(steps, 'Plugin session cleanup failed');
    return this.#closing;
  }

  /** Whether the host has taken the message. */
  #serve(message: PluginWireMessage): boolean {
    const { type } = message;
    // Only the first `activated` opens the budget; a repeat publishes nothing.
    if (type === 'activated' && !this.#budgetReady) {
      this.#budgetReady = true;
      this.publishBudget();
    }
    // Comes before anybody may take the message, so a breach of the invocation rules throws and
    // ends the session even for messages meant for the window.
    this.#broker.observeClient(message);
    // Such a message skips `acceptClient` and is no `broker-call`, so the answer is false and the
    // projection gets it.
    const isOnlyForWindow = type === 'subscription-control' && message['kind'] === 'editorDoc';
    if (!isOnlyForWindow && this.#broker.acceptClient(message)) return true;
    return type === 'broker-call' && this.#broker.accept(message);
  }

  #fromWindow(message: PluginWireMessage, dispatched?: () => void): void {
    this.#broker.observeHost(message);
    // A withheld event still counts as dispatched. Otherwise the window would not get its credit
    // back, and each such event would narrow its lane.
    if (this.#broker.withholds(message)) return dispatched?.();
    try {
      this.#lanes.send(message, { dispatched });
    } catch (error) {
      // The host's own results have filled the buffer: that call fails, and not the session.
      const fallback = error instanceof PluginLaneExhaustedError ? pluginLaneTerminalFallback(message) : null;
      // Only an exhausted lane and a message with a failure form get a second try. Any other error
      // goes on to `#guard` and ends the session.
      if (!fallback) throw error;
      // The same `dispatched` goes along, so the window gets its credit for the failure too.
      this.#lanes.send(fallback, { dispatched });
    }
  }

  /**
   * Turns a thrown error into a session failure and returns normally, so the caller goes on after
   * a failed step.
   */
  #guard(stage: 'worker-receive' | 'main-send', step: () => void): void {
    try {
      step();
    } catch (error) {
      const refusal = refusalCode(error);
      // A plugin that was switched off or left behind with its project has broken no rule.
      const isFenced = refusal === PLUGIN_INVOCATION_SCOPE_REFUSALS.generationFenced;
      this.#fail(
        isFenced ? PLUGIN_CONTAINER_CODES.unavailable : PLUGIN_CONTAINER_CODES.frameRefused,
        `plugin session authority or lane dispatch was refused (${stage}: ${refusal})`,
      );
    }
  }

  #fail(code: PluginContainerCode, text: string): void {
    if (!this.#closed) this.#ports.fail(code, text);
  }
}

function refusalCode(error: unknown): string {
  // The `code` is tried before the message. A thrown value that is no `Error` gives an empty list
  // and so `dispatch_failed`.
  const named = error instanceof Error ? [(error as { readonly code?: unknown }).code, error.message] : [];
  return (named.find((value) => KNOWN_REFUSALS.has(value)) as string | undefined) ?? 'dispatch_failed';
}

/** Names an invalid message in words that the plugin can't choose freely. */
function refusedClientKind({ type, method, args, ops }: PluginWireMessage): string {
  // `envelope` stands for the case in which no single op was refused.
  if (type === 'view-ops') return `view-ops: ${viewContent.firstRefusedPluginViewOp(ops) ?? 'envelope'}`;
  if (type !== 'broker-call') return NAMED_KINDS.has(type) ? type : 'unknown-kind';
  if (!isPluginWorkerBrokerMethod(method)) return 'broker-call:unknown-method';
  // Arguments that are no array leave both names undefined. The names are added only for a
  // `hostservice.` method and only if both are identifiers: `['a', 'b']` then appends ` a.b`.
  const [service, operation]: unknown[] = Array.isArray(args) ? args : [];
  const isNamed = method.startsWith('hostservice.') && isIdentifier(service) && isIdentifier(operation);
  return isNamed ? `broker-call:${method} ${service}.${operation}` : `broker-call:${method}`;
}
