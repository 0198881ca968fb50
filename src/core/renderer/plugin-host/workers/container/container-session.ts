/*
 * Opens one plugin's session in a container, carries messages both ways and tears everything down
 * once. Opening asks the host for a session under a fresh claim, waits for the ports that belong
 * to it and binds them to lanes; until then outgoing messages wait in the dispatch queue. Later
 * ones go straight to the lanes unless the queue holds them back. The queue, census, secrets and
 * compute starts read the session's state through callbacks, so a move to closed shows in them at
 * once, before `release` frees the ports.
 */
import {
  isPluginContainerControlToWorkbench,
  type PluginContainerControlFromWorkbench,
} from '#contracts/plugin-api/workers/container-messages.ts';
import { mintPluginContainerClaim, PLUGIN_CONTAINER_CODES } from '#contracts/plugin-api/workers/container.ts';
import {
  pluginLaneCancelKey,
  pluginLaneOf,
  pluginLaneRequestFailure,
} from '#contracts/plugin-api/workers/lanes/calls.ts';
import { isPluginLaneGrants, type PluginLaneGrants } from '#contracts/plugin-api/workers/lanes/grants.ts';
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import type { PluginLoaderOwnFrame } from '#core/shared/plugin-api/lanes/frames.ts';
import { PluginHostLanes } from '#core/shared/plugin-api/lanes/host/host-lanes.ts';
import { closeLanePort, type PluginWireMessage } from '#core/shared/plugin-api/lanes/ports.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import type { PluginWorkerTransport } from '../runtime/contract.ts';
import { PluginContainerCensusReporter } from './census.ts';
import type { ClaimRegistry } from './claim-registry.ts';
import { ContainerComputeStarts } from './compute-starts.ts';
import type { PluginContainerEntry, PluginContainerTransportOptions } from './contract.ts';
import { PluginContainerDispatchQueue, type PluginContainerItem } from './dispatch-queue.ts';
import { PluginContainerSecretIngress, type PluginSessionIdentity } from './secret-ingress.ts';

/** Events of a busy workbench during the slowest start of a container. */
const MAX_QUEUED_ITEMS = 1024;

const { unavailable, frameRefused } = PLUGIN_CONTAINER_CODES;

/** A window's end of one plugin's session in a container, and the transport of that plugin's runtime. It opens once. */
export class ContainerSession implements PluginWorkerTransport {
  onmessage: PluginWorkerTransport['onmessage'] = null;
  onmessageerror: PluginWorkerTransport['onmessageerror'] = null;
  onerror: PluginWorkerTransport['onerror'] = null;
  onfault: PluginWorkerTransport['onfault'] = null;
  onreleased: (() => void) | null = null;
  readonly secrets: PluginContainerSecretIngress;
  readonly compute: ContainerComputeStarts;
  readonly #entry: PluginContainerEntry;
  readonly #claims: ClaimRegistry;
  readonly #options: PluginContainerTransportOptions;
  readonly #clock: Clock;
  readonly #queue: PluginContainerDispatchQueue;
  readonly #census: PluginContainerCensusReporter;
  /**
   * Moves forward only. Closed can follow each of the other states and is never left.
   */
  #state: 'new' | 'opening' | 'open' | 'closed' = 'new';
  #reportSession: PluginSessionIdentity | null = null;
  #lanes: PluginHostLanes | null = null;
  #control: MessagePort | null = null;
  /** Gives up the claim, and closes the ports that came for it but were not bound. */
  #abandonOpening: (() => void) | null = null;

  constructor(
    entry: PluginContainerEntry,
    claims: ClaimRegistry,
    options: PluginContainerTransportOptions,
    sessionHolds: () => unknown,
  ) {
    this.#entry = entry;
    this.#claims = claims;
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
    this.#queue = new PluginContainerDispatchQueue({
      limit: MAX_QUEUED_ITEMS,
      clock: this.#clock,
      live: () => this.#state === 'open',
      dispatch: (item) => this.#dispatchQueued(item),
      fail: (error) => this.fail(unavailable, pluginErrorText(error)),
    });
    // Without an open session the answer is false, which the reporter takes as not accepted, so it
    // doesn't remember these holds as known to the host.
    this.#census = new PluginContainerCensusReporter(sessionHolds, async (holds) => {
      const session = this.identity();
      if (!session) return false;
      return options.api().pluginContainerHolds(entry.principal, session.sessionId, session.generation, holds);
    });
    this.secrets = new PluginContainerSecretIngress({
      pluginId: entry.id,
      principal: entry.principal,
      api: () => options.api(),
      session: () => this.identity(),
      beforeDispatch: (gate) => this.#queue.beforeDispatch(gate),
    });
    // Null once the session has closed, so stopping a compute worker then sends no frame.
    this.compute = new ContainerComputeStarts(() => (this.#state === 'open' ? this.#lanes : null));
  }

  /** Null unless the session is open. */
  identity(): PluginSessionIdentity | null {
    return this.#state === 'open' ? this.#reportSession : null;
  }

  /** Answers at once: what is sent meanwhile waits, and a refusal comes as a fault. */
  open(): PluginWorkerTransport {
    if (this.#state !== 'new') throw new Error('A plugin container session opens only once');
    this.#state = 'opening';
    // A rejected host call or a throw while binding ends the session here. If it was closed in the
    // meantime, `fail` does nothing.
    this.#connect().catch((error: unknown) => this.fail(unavailable, pluginErrorText(error)));
    return this;
  }

  postMessage(message: object, transfer?: readonly Transferable[]): void {
    this.send({ message, transfer });
  }

  terminate(): void {
    // Only the call that really closes the session releases it, so a repeated terminate, or one
    // after a fault, has no effect.
    if (this.#close('The plugin is no longer running')) this.release(true);
  }

  retire(type: string, requestId: string): void {
    // The request may still be queued or already be known to the lanes, so both are told.
    this.#queue.cancel(requestId);
    this.#lanes?.retire(type, requestId);
  }

  holdsChanged(): void {
    this.#census.changed();
  }

  send(item: PluginContainerItem): void {
    // A closed session drops messages silently, even those with a transfer list, which would throw
    // below.
    if (this.#state === 'closed') return;
    if (item.transfer?.length) throw new TypeError('Only its own container hands a port to a plugin');
    this.#census.changed();
    if (this.#state === 'open') {
      const { type } = item.message;
      const cancelled = pluginLaneCancelKey(item.message);
      // The cancelled command is taken out of the queue if it still waits there. The cancel
      // message itself goes on like any other.
      if (cancelled !== null) this.#queue.cancel(cancelled);
      const overtakes = type === 'deactivate' || pluginLaneOf('host', type) === 'control';
      // Control messages and `deactivate` may pass waiting ones. Everything else goes directly
      // only when the queue is neither blocked nor gating it; otherwise it would overtake earlier
      // messages. A throw from this direct dispatch reaches the sender.
      if (overtakes || !(this.#queue.blocked || this.#queue.gated(item))) return this.#dispatch(item);
    }
    // Reached before the session is open and when an open one must hold the item back. A refused
    // item ends the session, since dropping it would leave a gap that the plugin can't notice.
    if (!this.#queue.enqueue(item)) this.fail(unavailable, 'the plugin container did not open in time');
  }

  fromLoader(frame: PluginLoaderOwnFrame): void {
    if (this.#state !== 'open') return;
    this.#census.changed();
    if (frame.frame === 'fault') this.fail(frame.code, frame.error);
    else if (frame.frame === 'worker-error') this.onerror?.({ message: frame.error });
    else if (frame.frame === 'compute-ready') this.compute.ready(frame.name);
    else this.compute.ended(frame.name, frame.error);
  }

  /**
   * Only the first close gets past this check, so one session raises at most one fault. The
   * resources are released before the runtime hears of it, and `onerror` is used only when no
   * `onfault` is set.
   */
  fail(code: string, message: string): void {
    if (!this.#close(message)) return;
    this.release(true);
    const text = `${code}: ${message}`;
    if (this.onfault) this.onfault(code, text);
    else this.onerror?.({ message: text });
  }

  /** With `notify` the loader and the host are told. Its callers have closed the session. */
  release(notify: boolean): void {
    const [lanes, control] = [this.#lanes, this.#control];
    // Cleared before anything is told or closed, so a second release finds neither lanes nor a
    // control port.
    this.#lanes = this.#control = this.#reportSession = null;
    // Does something only while the opening is unfinished; binding sets it to null because the
    // lanes own the ports from then on.
    this.#abandonOpening?.();
    this.#census.close();
    this.#queue.close();
    this.secrets.close();
    if (notify) lanes?.terminate();
    if (notify) control?.postMessage({ type: 'close' } satisfies PluginContainerControlFromWorkbench);
    lanes?.close();
    if (control) closeLanePort(control);
  }

  answerIdleChallenge(control: MessagePort, challenge: PluginSessionIdentity & { readonly challengeId: string }): void {
    const { challengeId, sessionId, generation } = challenge;
    const session = this.identity();
    // A challenge for another session or generation, or one that comes when no session is open,
    // gets no answer at all.
    if (session?.sessionId !== sessionId || session.generation !== generation) return;
    const idle = this.#census.snapshot().length === 0;
    // Closed before the answer is posted, so no message can be accepted after the host has been
    // told that the session is idle. The `close` message of the later release follows the answer
    // on the same port.
    if (idle) this.#close('The idle container session was released');
    control.postMessage({ type: 'idle-ack', challengeId, sessionId, generation, idle });
    if (!idle) return;
    queueMicrotask(() => {
      this.release(true);
      // Nothing else would tell the runtime, which would go on taking commands that nobody gets.
      this.onreleased?.();
    });
  }

  /** Has the host commit the services that the plugin published in this session. */
  async commitServices(deadlineAt?: number): Promise<boolean> {
    const session = this.identity();
    const api = this.#options.api();
    // No deadline counts as in time, and one that is no safe integer as missed. With the clock at
    // 1000, a deadline of 1000 is too late and 1001 is still in time.
    const isInTime = (): boolean =>
      deadlineAt === undefined || (Number.isSafeInteger(deadlineAt) && deadlineAt > this.#clock.now());
    if (!session || !api.pluginServiceCommit || !isInTime()) return false;
    const names = [this.#entry.principal, session.sessionId, session.generation] as const;
    const accepted = await (deadlineAt === undefined
      ? api.pluginServiceCommit(...names)
      : api.pluginServiceCommit(...names, deadlineAt));
    // Checked again because the wait may have outlasted the deadline or the session. The identity
    // object is set once in `#bind` and reads as null after closing, so comparing references is
    // enough.
    return accepted && isInTime() && this.identity() === session;
  }

  #close(reason: string): boolean {
    if (this.#state === 'closed') return false;
    this.#state = 'closed';
    // Rejects starts that still wait. For a worker that is already running the promise is settled,
    // so the rejection changes nothing.
    this.compute.rejectAll(reason);
    return true;
  }

  /** The answer and the ports take different roads, and may come in either order. */
  async #connect(): Promise<void> {
    const claim = mintPluginContainerClaim();
    const delivery = Promise.withResolvers<string | null>();
    let ports: readonly MessagePort[] = [];
    // Registered before the host is asked, since the ports may arrive ahead of its answer and
    // would be closed if nobody waited for the claim.
    const stopWaiting = this.#claims.wait(claim, (delivered, sessionId) => {
      ports = delivered;
      delivery.resolve(sessionId);
    });
    this.#abandonOpening = () => {
      stopWaiting();
      // Wakes `#connect` if it waits for the ports, so it doesn't hang after a close. If they have
      // come already, this changes nothing and the loop closes them.
      delivery.resolve(null);
      for (const port of ports) port.close();
    };
    const answer = await this.#options.api().pluginContainerOpen(this.#entry.principal, claim);
    if (!answer.ok) return this.fail(answer.code, answer.error);
    const sessionId = await delivery.promise;
    // The session may have been closed during either wait; `release` has then given up the claim
    // and its ports.
    if (this.#state !== 'opening') return;
    if (sessionId !== answer.sessionId || !isPluginLaneGrants(answer.grants)) {
      return this.fail(unavailable, 'the host opened another session than it announced');
    }
    this.#abandonOpening = null;
    // The claim doubles as the generation that later reports, commits and idle challenges are
    // matched with.
    this.#bind({ sessionId, generation: claim }, answer.grants, ports);
  }

  #bind(identity: PluginSessionIdentity, grants: PluginLaneGrants, ports: readonly MessagePort[]): void {
    // The claim registry has checked the number of ports, which the cast relies on. The first two
    // go to the lanes, and the third stays here for the host's own messages.
    const [data, control, sessionControl] = ports as [MessagePort, MessagePort, MessagePort];
    this.#reportSession = identity;
    this.#control = sessionControl;
    this.#lanes = new PluginHostLanes({
      ...identity,
      data,
      control,
      grants,
      clock: this.#clock,
      fail: (code, message) => this.fail(code, message),
      deliver: (message) => this.#deliver(message),
      loaderFrame: (frame) => this.fromLoader(frame),
      reconcile: () => this.#census.changed(),
    });
    sessionControl.onmessage = ({ data: message }: MessageEvent<unknown>) => {
      if (!isPluginContainerControlToWorkbench(message)) this.fail(frameRefused, 'the host sent an invalid message');
      else if (message.type === 'gone') this.fail(message.code, message.error);
      else this.answerIdleChallenge(sessionControl, message);
    };
    // Must come before the lanes start, because `#deliver` and `fromLoader` drop what arrives in
    // any other state. The queue drains last, when the lanes can take its messages.
    this.#state = 'open';
    this.#lanes.start();
    this.#census.start();
    this.#queue.drain();
  }

  #deliver(message: PluginWireMessage): void {
    if (this.#state !== 'open') return;
    this.#census.changed();
    this.onmessage?.({ data: message });
  }

  #dispatch({ message }: PluginContainerItem): void {
    this.#lanes?.send(message as PluginWireMessage);
  }

  /** Its sender can't be thrown at any more, and one message without room doesn't end a session. */
  #dispatchQueued(item: PluginContainerItem): void {
    try {
      this.#dispatch(item);
    } catch (error) {
      console.warn(`[plugin ${this.#entry.id}] a message was not sent:`, error);
      // A queued message that was a request gets a failure delivered as its answer, so its caller
      // isn't left waiting. Others are only logged.
      const failure = pluginLaneRequestFailure(item.message);
      if (failure) this.#deliver(failure);
    }
  }
}
