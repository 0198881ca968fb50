import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginServiceCall } from '#core/shared/plugin-api/services/call-graph.ts';
import type { ServiceCallTicket } from '../workers/bridges/services/tickets.ts';

/** What a provider's bridge must know of a call besides its arguments. */
export interface ServiceDispatch {
  readonly call: PluginServiceCall;
  readonly signal: AbortSignal;
  readonly idempotencyKey?: string | undefined;
  /** The provider's own object that the operation belongs to. */
  readonly apiHandle?: PluginRef | undefined;
  readonly maxHandles?: number | undefined;
  readonly ticket?: ServiceCallTicket | undefined;
}

let entering: ServiceDispatch | null = null;

/** Enters a provider's API in this very turn, with `dispatch` for the bridge behind it. */
export function dispatchServiceCall<Answer>(dispatch: ServiceDispatch, enter: () => Answer): Answer {
  const outer = entering;
  entering = dispatch;
  try {
    return enter();
  } finally {
    entering = outer;
  }
}

/** At most once for each call: what the provider calls in turn is another one. Null when no plugin is calling. */
export function takeServiceDispatch(): ServiceDispatch | null {
  const dispatch = entering;
  entering = null;
  return dispatch;
}
