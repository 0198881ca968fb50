import type { Page } from '#contracts/shared/shell/index.ts';
import type { PluginServiceRequirement } from '#contracts/plugin-api/services/requirement.ts';
import type { ServiceRefChildPort } from '#core/shared/plugin-api/services/holdings/children.ts';
import type { PluginServiceHandles } from '#core/shared/plugin-api/services/holdings/handles.ts';
import type { PluginServiceRevisionCursors } from '#core/shared/plugin-api/services/revision-cursors.ts';
import type { ServiceHostCallbacks } from '#core/shared/plugin-api/services/calls/host-callbacks.ts';
import type { ServiceWorkerRelay } from '../calls/relay.ts';
import type { PluginServiceControl } from '../contract.ts';
import type { PluginServiceOwner } from '#core/shared/plugin-api/services/calls/parties.ts';
import type { MainServiceOperations } from '../coordinator/coordinator.ts';
import type { ServiceLookup } from '#core/shared/plugin-api/services/calls/parties.ts';
import type { PluginMainServiceEventDelivery } from '#core/shared/plugin-api/services/calls/event-delivery.ts';
import type { PluginMainServiceEventIngress } from '../events/ingress.ts';
import type { PluginMainServiceBrokerSession } from '../sessions/broker-session.ts';

/** All that one container session has in the services. */
export interface MainServiceEntry {
  readonly input: {
    readonly owner: PluginServiceOwner;
    readonly refs: ServiceRefChildPort;
    readonly context: { readonly sessionId: string; readonly page: Page };
  };
  readonly tier: 'product' | 'standard';
  readonly broker: PluginMainServiceBrokerSession;
  readonly service: MainServiceOperations;
  readonly contracts: { required(lookup: ServiceLookup): PluginServiceRequirement };
  /** Of the services that the plugin requires. */
  readonly lookups: readonly ServiceLookup[];
  readonly handles: PluginServiceHandles;
  readonly callbacks: ServiceHostCallbacks;
  readonly relay: ServiceWorkerRelay;
  readonly events: PluginMainServiceEventDelivery;
  readonly ingress: PluginMainServiceEventIngress;
  readonly cursors: PluginServiceRevisionCursors;
  readonly control: PluginServiceControl | undefined;
  /** Ends what the entry asks of its window. */
  readonly lifetime: AbortController;
  /** Its worker has got its init. What came before that would end it. */
  initialized: boolean;
  /** Its worker has activated: only then can its providers be committed. */
  activated: boolean;
  disposed: boolean;
}
