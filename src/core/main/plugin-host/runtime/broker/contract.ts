/**
 * The host's side of one plugin session. A family of methods that the host serves itself joins the `PluginDataPlane`
 * (`containers.dataPlane.join`); every other method goes on to the window.
 */
import type { PluginContainerCode } from '#contracts/plugin-api/workers/container.ts';
import type { BrokerCallEffect } from '#contracts/plugin-api/workers/lanes/call-flights.ts';
import type { PluginLaneGrants } from '#contracts/plugin-api/workers/lanes/grants.ts';
import type { PluginLaneIdentity } from '#contracts/plugin-api/workers/lanes/result-job.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { PluginSendCallbacks } from '#core/shared/plugin-api/lanes/host/contract.ts';
import type { PluginWireMessage } from '#core/shared/plugin-api/lanes/ports.ts';
import type { ContainerRuntimeSubject } from '../../packages/admission/verdicts/runtime-verdict.ts';

/** Who a host-bound operation runs for. Check it with `assertPluginCallCurrent` after every wait. */
export interface PluginCallActor {
  readonly pluginId: string;
  readonly installationId: string;
  /** The window's `windowOwnerId`. */
  readonly ownerId: string;
  readonly generation: string;
  readonly invocationId: string | undefined;
  readonly signal: AbortSignal;
  /** Throws once the session is fenced or the call's invocation has closed. */
  assertCurrent(): void;
  /** Throws unless the call runs inside a command or a view's event. */
  assertForeground(): void;
  /** One such invocation pays for one effect that needs the person's presence. */
  consumePermission(): void;
}

/** `args` have passed the method's row. The answer is a worker value, or nothing. */
export type PluginHostOperation = (actor: PluginCallActor, args: readonly unknown[]) => unknown;

/** A session's road to its worker. */
export interface PluginSessionLink extends PluginLaneIdentity {
  readonly grants: PluginLaneGrants;
  /** As `PluginHostLanes.send`. */
  post(message: PluginWireMessage, callbacks?: PluginSendCallbacks): void;
  retire(type: string, requestId: string): void;
  /** Ends the session, and tells its window why. */
  fail(code: PluginContainerCode, text: string): void;
}

/** What the router asks of a session's broker. */
export interface PluginSessionBroker {
  readonly active: number;
  readonly livenessDeadlineAt: number | null;
  /** False when the call's method is not bound to the host. */
  accept(message: PluginWireMessage): boolean;
  /** True for an event of the window's that tells what the person has denied the plugin. */
  withholds(message: PluginWireMessage): boolean;
  cancel(requestId: string): void;
  dispose(): unknown;
  /** Both throw a refusal for a message that breaks the rules of invocations. */
  observeHost(message: PluginWireMessage): void;
  observeClient(message: PluginWireMessage): void;
  /** A worker's call as the window may get it: that knows no invocation which the host alone has opened. */
  forWindow(message: PluginWireMessage): PluginWireMessage;
  /** True when somebody in the host took the message. */
  acceptClient(message: PluginWireMessage): boolean;
  retireInvocation(type: string, requestId: string): void;
  trace(): Readonly<Record<string, unknown>>;
}

export interface PluginHostCallbacks extends PluginSendCallbacks {
  /** The window has opened a scope of its own for this call. */
  readonly inWindow?: boolean | undefined;
}

/** One session, as the families of the data plane see it. */
export interface PluginDataPlaneSession extends PluginLaneIdentity {
  readonly page: Page;
  readonly principal: PluginPrincipal;
  readonly pluginId: string;
  readonly installationId: string;
  readonly ownerId: string;
  readonly subject: ContainerRuntimeSubject;
  /** Throws once the session is fenced or has ended. */
  assertCurrent(): void;
  /** Runs work for the project in which the session was opened. Whatever the broker calls runs so already. */
  run<Value>(effect: () => Value): Value;
  /** The actor of work that is no broker call, such as a stream that outlives the call that began it. */
  actor(effect: Pick<BrokerCallEffect, 'signal'>, invocationId?: string): PluginCallActor;
  /**
   * Sends an event, a call or a cancel of the host's own. A call opens an invocation, and needs an id that no window
   * uses; take its reply in `acceptClient`. Throws when the session is fenced, and as `PluginHostLanes.send` does.
   */
  post(message: PluginWireMessage, callbacks?: PluginHostCallbacks): void;
  /** The host waits for a call of its own no longer. */
  retire(type: string, requestId: string): void;
}

/** What one family has for one session. */
export interface PluginSessionBinding {
  /** Its work that outlives the calls which began it, such as open streams. A session with any is not idle. */
  readonly active?: number;
  bind?(method: string): PluginHostOperation | null | undefined;
  /** The worker has been told to start: from now on it takes messages. */
  initialized?(): void;
  /** True keeps a valid message of the worker from the broker and the window. */
  acceptClient?(message: PluginWireMessage): boolean;
  /** Every family hears of every result. The value has left for the worker. */
  onDeliveredResult?(value: unknown): void;
  /** The value will never reach the worker: release the refs and streams in it. */
  onUndeliveredResult?(value: unknown): void;
  /** The stable code by which a plugin may learn of one of this family's errors. Never an error's own text. */
  failureCode?(error: unknown): string | null | undefined;
  trace?(): Readonly<Record<string, unknown>>;
  dispose?(): unknown;
}

export type PluginDataPlaneFamily = (session: PluginDataPlaneSession) => PluginSessionBinding;

/** Throws unless the call is still wanted and still allowed. */
export function assertPluginCallCurrent(actor: Pick<PluginCallActor, 'signal' | 'assertCurrent'>): void {
  actor.signal.throwIfAborted();
  actor.assertCurrent();
}
