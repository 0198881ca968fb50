/*
 * Types alone: what a container session needs of its window and of the host's API. Opening answers
 * either a session id with grants or a code with an error. The later calls name that session id
 * together with a generation.
 */
import type { PluginContainerHold } from '#contracts/plugin-api/workers/container-session.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginPortWindow } from './claim-registry.ts';
import type { PluginSecretIngressApi } from './secret-ingress.ts';

export interface PluginContainerEntry {
  readonly id: string;
  readonly principal: string;
}

/** The members of the host's API that a session uses. */
export interface PluginContainerApi extends PluginSecretIngressApi {
  pluginContainerOpen(
    principal: string,
    claim: string,
  ): Promise<
    | { readonly ok: true; readonly sessionId: string; readonly grants: unknown }
    | { readonly ok: false; readonly code: string; readonly error: string }
  >;
  pluginContainerHolds(
    principal: string,
    sessionId: string,
    generation: string,
    holds: readonly PluginContainerHold[],
  ): Promise<boolean>;
  /**
   * Optional: a caller has to check that the host offers it.
   */
  pluginServiceCommit?(principal: string, sessionId: string, generation: string, deadlineAt?: number): Promise<boolean>;
}

export interface PluginContainerTransportOptions {
  /** Where the ports of sessions arrive. */
  readonly window: PluginPortWindow;
  /**
   * A method, not a field, so the API can be looked up anew at each use.
   */
  api(): PluginContainerApi;
  readonly clock?: Clock;
}
