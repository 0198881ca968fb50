/** One owner's part in the services of plugins, and the checks that stand around every wait for it. */
import type { PluginServiceRequirement } from '#contracts/plugin-api/services/requirement.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import type { PluginServiceLifetime } from '#core/shared/plugin-api/services/lifetime.ts';
import type { PluginServicesManifest } from '#core/shared/plugin-api/services/manifest-contract.ts';
import type { PluginServiceSelection } from '#core/shared/plugin-api/services/selection-journal.ts';
import { assertPluginCallCurrent } from '../../../runtime/broker/contract.ts';
import type {
  PluginServiceCaller,
  PluginServiceOwner,
  ServiceBinding,
  ServiceDescriptor,
  ServiceLookup,
} from '#core/shared/plugin-api/services/calls/parties.ts';

export interface MainServiceSession {
  readonly key: string;
  readonly owner: PluginServiceOwner;
  /** As it was when the session opened. */
  readonly manifest: PluginServicesManifest;
  readonly lifetime: PluginServiceLifetime;
  /** Aborts when the session ends. */
  readonly abort: AbortController;
  committed: boolean;
}

export interface MainServiceProvider {
  readonly owner: MainServiceSession;
  /** Only published providers are seen. */
  published: boolean;
  readonly lifetime: PluginServiceLifetime;
  readonly descriptor: ServiceDescriptor;
  readonly dto: ServiceBinding;
  /** The operations whose answers the provider may send ahead. */
  readonly mirrored: ReadonlySet<string>;
  readonly mirror: Map<string, unknown>;
}

export interface ServiceSnapshot {
  readonly lookup: ServiceLookup;
  readonly selection: PluginServiceSelection;
  readonly bindings: readonly ServiceBinding[];
}

/** All that one look at the providers gives. */
export interface MainServiceState {
  readonly requirement: PluginServiceRequirement;
  readonly candidates: readonly MainServiceProvider[];
  readonly snapshot: ServiceSnapshot;
}

export interface MainServiceWait {
  readonly caller?: PluginServiceCaller | undefined;
  /** In milliseconds since the epoch. */
  readonly deadline?: number | undefined;
  /** The error of every interruption, in place of the refusals that tell them apart. */
  readonly interrupted?: (() => Error) | undefined;
  readonly clock?: Clock | undefined;
}

export function providerVersionOf({ descriptor, dto }: MainServiceProvider): number {
  return descriptor.providerVersion ?? dto.version;
}

export function isSameOwner(left: PluginServiceCaller, right: PluginServiceCaller): boolean {
  return (
    left.pluginId === right.pluginId &&
    left.installationId === right.installationId &&
    left.ownerId === right.ownerId &&
    left.generation === right.generation
  );
}

export function assertMainServiceSession({ lifetime, owner }: MainServiceSession): void {
  if (!lifetime.isActive()) throw pluginMainServiceRefused('plugin_revoked', 'The service generation ended');
  try {
    owner.assertCurrent();
  } catch {
    throw pluginMainServiceRefused('plugin_revoked', 'The captured service authority was revoked');
  }
}

export function assertMainServiceActor(session: MainServiceSession, caller: PluginServiceCaller): void {
  assertMainServiceSession(session);
  if (!isSameOwner(caller, session.owner)) {
    throw pluginMainServiceRefused('service_scope_refused', 'The service call belongs to another captured session');
  }
  assertPluginCallCurrent(caller);
}

/** Ends the wait as soon as the session, the caller or the deadline does, and checks all three again afterwards. */
export async function awaitMainServiceCurrent<Value>(
  session: MainServiceSession,
  pending: Value | PromiseLike<Value>,
  { caller, deadline = Infinity, interrupted, clock = systemClock }: MainServiceWait = {},
): Promise<Value> {
  const refusal = (code: string, message: string): Error => interrupted?.() ?? pluginMainServiceRefused(code, message);
  const expired = (): Error => refusal('service_call_timeout', 'The service admission deadline expired');
  const assertCurrent = (): void => {
    assertMainServiceSession(session);
    if (caller) assertPluginCallCurrent(caller);
    if (clock.now() >= deadline) throw expired();
  };
  const { promise: interruption, reject } = Promise.withResolvers<never>();
  // The pending result may fail first, with nobody left to hear of the end.
  interruption.catch(() => undefined);
  const callerEnded = (): void => reject(refusal('service_call_cancelled', 'The captured service caller ended'));
  assertCurrent();
  const forget = session.lifetime.onRevoke(() =>
    reject(refusal('plugin_revoked', 'The service generation ended while awaiting admission')),
  );
  caller?.signal.addEventListener('abort', callerEnded, { once: true });
  const stopTimer =
    deadline === Infinity
      ? undefined
      : clock.after(Math.max(0, deadline - clock.now()), () => reject(expired()), { background: true });
  try {
    const value = await Promise.race([pending, interruption]);
    assertCurrent();
    return value;
  } finally {
    stopTimer?.();
    forget();
    caller?.signal.removeEventListener('abort', callerEnded);
  }
}
