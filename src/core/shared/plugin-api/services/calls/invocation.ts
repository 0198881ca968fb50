/** A request to a provider's worker on a consumer's behalf. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { WorkerServiceDispatchLease } from '../../lanes/dispatch-turn.ts';

/** As it is before it is posted. */
export interface ServiceDispatchRequest {
  readonly type: 'invoke-service' | 'invoke-callback';
  /** "main-service:" or "main-service-callback:", the provider's generation, ":" and a number. */
  readonly requestId: string;
  readonly deadlineAt: number;
}

export interface RelayCall {
  readonly signal?: AbortSignal | undefined;
  readonly deadlineAt?: number | undefined;
  readonly onDispatched?: (() => void) | undefined;
  /** Opens what the worker needs of its window for this request. Without it the window hears nothing of the request. */
  readonly prepareDispatch?:
    | ((request: ServiceDispatchRequest, signal: AbortSignal) => Promise<WorkerServiceDispatchLease>)
    | undefined;
  /** Gets a value that comes after the call was given up, and ends what it holds. */
  readonly onLate?: ((value: unknown) => unknown) | undefined;
}

export interface RelayInvocation extends RelayCall {
  readonly consumerVersion?: number | undefined;
  /** The id of the call that the worker serves, for calls that it makes inside it. */
  readonly serviceCall?: string | undefined;
  readonly caller?: string | undefined;
  readonly idempotencyKey?: string | undefined;
  readonly apiHandle?: PluginRef | undefined;
  readonly maxHandles?: number | undefined;
}

/** A provider's worker, as the calls of other plugins see it. */
export interface ServiceProviderRelay {
  invoke(
    name: string,
    version: number,
    operation: string,
    args: readonly unknown[],
    options?: RelayInvocation,
  ): Promise<unknown>;
  adoptHandle(ref: PluginRef): void;
}
