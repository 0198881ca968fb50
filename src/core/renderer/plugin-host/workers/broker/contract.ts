/** What a family of handlers is written against. A family is a file in `handlers`, and a line in `families.ts`. */
import type { ActionSlotClass } from '#contracts/plugin-api/contracts/action-slots.ts';
import type { PluginTrustTier } from '#contracts/plugin-api/contracts/identity.ts';
import type { PluginCapability } from '#contracts/plugin-api/packages/capabilities.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginBrokerMethod, PluginMethodArguments } from '#contracts/plugin-api/workers/methods/table.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { PluginBrokerHost } from './broker-host.ts';

/** Its signal aborts when the call is cancelled or overruns its deadline. */
export interface BrokerEffect {
  readonly requestId: string;
  readonly signal: AbortSignal;
}

/** One admitted call. What a handler keeps for the generation, it keys by `host`. */
export interface BrokerCall {
  readonly method: PluginBrokerMethod;
  readonly manifest: PluginManifest;
  readonly principal: PluginPrincipal;
  readonly tier: PluginTrustTier;
  /** Declared, which is not granted: the host process decides that. */
  readonly capabilities: ReadonlySet<PluginCapability>;
  readonly host: PluginBrokerHost;
  readonly api: HostApi;
  /** The dispatch inside which the plugin made the call. */
  readonly invocation: string | undefined;
  readonly effect: BrokerEffect | undefined;
  readonly onSettingChanged: (key: string, value: unknown) => void;
}

/** A handler gets arguments that its method's row has proved. It answers a worker value; undefined counts as null. */
export type BrokerHandlers = {
  readonly [Method in PluginBrokerMethod]?: (call: BrokerCall, args: PluginMethodArguments<Method>) => unknown;
};

/** Call it right before the effect starts, after everything that could still refuse the call. */
export function spendActionSlot(
  host: Pick<PluginBrokerHost, 'actions'>,
  slot: ActionSlotClass,
  invocation: string | undefined,
): void {
  host.actions.consume(slot, { invocation });
}

/** The host asks the person, who must have done something in the plugin for it. */
export function askThroughHost<Answer>(
  { host, invocation }: Pick<BrokerCall, 'host' | 'invocation'>,
  slot: ActionSlotClass,
  ask: () => Promise<Answer>,
): Promise<Answer> {
  spendActionSlot(host, slot, invocation);
  return host.actions.whileHostAsks(invocation, ask);
}

/** A bridge of the calling plugin. Refuses the call in a window that lacks its feature. */
export function portOf<Name extends keyof PluginBrokerHost>(
  { host, method }: BrokerCall,
  name: Name,
): NonNullable<PluginBrokerHost[Name]> {
  const port = host[name];
  if (port === undefined || port === null) throw new Error(`Host method ${method} is not served in this window`);
  return port;
}
