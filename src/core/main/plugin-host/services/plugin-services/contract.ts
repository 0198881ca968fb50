/** Who takes part in the services that plugins offer each other, and what the host asks of their windows for them. */
import type { Page } from '#contracts/shared/shell/index.ts';
import type { WorkerServiceDispatchLease } from '#core/shared/plugin-api/lanes/dispatch-turn.ts';
import type { ServiceRefChildPort } from '#core/shared/plugin-api/services/holdings/children.ts';
import type { PluginServiceCaller, PluginServiceOwner } from '#core/shared/plugin-api/services/calls/parties.ts';
import type { TunnelServiceProof } from '#core/shared/plugin-api/services/calls/plan.ts';
import type { ServiceDispatchRequest } from '#core/shared/plugin-api/services/calls/invocation.ts';

export type { PluginServiceCaller, PluginServiceOwner, ServiceDispatchRequest };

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
    tunnel?: TunnelServiceProof,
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
