/** Who takes part in the services that plugins offer each other, and what the host asks of their windows for them. */
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { WorkerServiceDispatchLease } from '#core/shared/plugin-api/lanes/dispatch-turn.ts';
import type { ServiceRefChildPort } from '#core/shared/plugin-api/services/holdings/children.ts';
import type { PluginCallActor } from '../../runtime/broker/contract.ts';

/** One call of an owner. A `PluginCallActor` is one; compare it with its owner before it is believed. */
export interface PluginServiceCaller extends Pick<
  PluginCallActor,
  'pluginId' | 'installationId' | 'ownerId' | 'generation' | 'signal' | 'assertCurrent'
> {
  readonly invocationId?: string | undefined;
}

/** One generation of a plugin, or the application where it uses a plugin's service itself. */
export interface PluginServiceOwner extends PluginServiceCaller {
  readonly kind: 'plugin' | 'application';
  readonly principal: PluginPrincipal;
  /** The key of the project that the owner works for. */
  readonly projectBinding: string;
}

/** A request to a provider's worker, before it is posted. */
export interface ServiceDispatchRequest {
  readonly type: 'invoke-service' | 'invoke-callback';
  /** "main-service:" or "main-service-callback:", the provider's generation, ":" and a number. */
  readonly requestId: string;
  readonly deadlineAt: number;
}

/** What only the window of a worker session has: the person's gesture, the invocation scopes, and waiting plugins. */
export interface PluginServiceControl {
  /** Holds the gesture behind exactly this call, until the lease is closed. */
  prepare(actor: PluginServiceCaller, deadlineAt: number, holdGesture?: boolean): Promise<{ close(): void }>;
  assertGesture(actor: PluginServiceCaller): void;
  spend(actor: PluginServiceCaller, deadlineAt: number): Promise<void>;
  /** For the provider's session: opens the scope in which its worker may ask its window for anything. */
  prepareDispatch(
    request: ServiceDispatchRequest,
    signal: AbortSignal,
    permission?: 'open-location',
    tunnel?: Readonly<Record<string, unknown>>,
  ): Promise<WorkerServiceDispatchLease>;
  /** Settles when the window has activated these plugins. */
  ensure(
    actor: PluginServiceCaller,
    service: string,
    deadlineAt: number,
    providerIds: readonly string[],
  ): Promise<unknown>;
}

export interface PluginServiceControls {
  /** The session ends with `lifetime`. */
  createSession(session: {
    readonly owner: PluginServiceOwner;
    readonly page: Page;
    readonly sessionId: string;
    readonly lifetime: AbortController;
  }): PluginServiceControl;
  /** The children that plugins of this window give each other: documents by the window, every other kind by `native`. */
  refs(page: Page, native: ServiceRefChildPort): ServiceRefChildPort;
}
