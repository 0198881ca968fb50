import type { TunnelServiceProof } from '#contracts/plugin-api/services/control-requests.ts';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginServiceCall } from '../call-graph.ts';
import type { HandleEndpoint } from '#core/shared/plugin-api/services/holdings/handle-records.ts';
import type { PluginServiceCaller, PluginServiceOwner } from './parties.ts';
import type { ServiceBinding, ServiceDescriptor, ServiceLookup } from './parties.ts';

/** What a provider does on its consumer's behalf during a call, and what then belongs to the answer. */
export interface DelegatedEffectLease {
  /** Where the consumer reaches the tunnel behind its handle. */
  readonly endpoint: HandleEndpoint;
  commit(): void;
  /** The answer did not reach the consumer. */
  abandon(): unknown;
  close(): unknown;
}

/** Everything that is fixed of one call before its provider is entered. */
export interface ServiceDispatchPlan {
  readonly consumer: PluginServiceOwner;
  readonly provider: PluginServiceOwner;
  readonly caller: PluginServiceCaller;
  readonly lookup: ServiceLookup;
  readonly binding: ServiceBinding;
  readonly descriptor: ServiceDescriptor;
  readonly operation: string;
  readonly args: readonly unknown[];
  readonly control: {
    readonly deadline: number;
    readonly idempotencyKey?: string | undefined;
    /** The provider's own ref of the object that the call goes through. */
    readonly apiHandle?: PluginRef | undefined;
  };
  readonly call: PluginServiceCall;
  /** Ends with whatever ends the call, and says why. */
  readonly signal: AbortSignal;
  /** The call costs a gesture, and its provider may ask its window for things. */
  readonly needsWindow: boolean;
  readonly effect?: DelegatedEffectLease | undefined;
  /** Pays for the provider's tunnel in one invocation. */
  readonly proveTunnel?: ((invocationId: string) => TunnelServiceProof) | undefined;
  /** Right before the request leaves: spends the gesture, where one is needed. */
  beforeDispatch(): Promise<void>;
  onDispatched(): void;
  assertCurrent(): void;
}

export interface ServiceAnswer {
  readonly value: unknown;
  readonly carriesRefs: boolean;
}
