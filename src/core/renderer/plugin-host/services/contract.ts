/** Where a window itself carries the services of its plugins: who provides, who asks, and what each may rely on. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginServiceContract } from '#contracts/plugin-api/services/contract.ts';
import type { PluginServiceRequirement } from '#contracts/plugin-api/services/requirement.ts';
import type { ServiceWireContract } from '#contracts/plugin-api/services/wire/contract.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { AdmittedPluginServiceCall, PluginServiceCallInput } from '#core/shared/plugin-api/services/call-graph.ts';
import type { PluginServiceSelection } from '#core/shared/plugin-api/services/selection-journal.ts';

/** An object whose functions are the operations of a service. */
export type PluginServiceApi = Readonly<Record<string, unknown>>;

/** Present for a service that is published under a contract file. */
interface WirePublication {
  readonly wire?: ServiceWireContract | undefined;
  /** The version of the manifest's row. */
  readonly providerVersion?: number | undefined;
  /** Ends a handle that the provider's worker has made. */
  readonly closeLocalHandle?: ((ref: PluginRef) => unknown) | undefined;
  /** Tells the provider's worker that a consumer holds its handle from now on. */
  readonly adoptLocalHandle?: ((ref: PluginRef) => void) | undefined;
}

export interface PluginServiceDeclaration extends WirePublication {
  readonly contract: PluginServiceContract;
  readonly api: PluginServiceApi;
  readonly principal?: PluginPrincipal | undefined;
}

export interface PluginServiceRegistration {
  dispose(): void;
}

/** Who stands behind an API that a consumer was given. */
export interface PluginServiceProviderBinding extends WirePublication {
  readonly providerId: string;
  readonly principal?: PluginPrincipal | undefined;
  readonly coordinate: string;
  readonly generation: number;
  readonly contract: PluginServiceContract;
  isLive(): boolean;
}

/** One running generation of a consuming plugin. */
export interface PluginServiceOwner {
  readonly pluginId: string;
  readonly generation: number;
}
/** Without one, the application itself asks. */
export type PluginServiceConsumer = string | PluginServiceOwner;

/** For a requirement of the mode "all". */
export interface SelectedPluginService {
  readonly coordinate: string;
  readonly api: PluginServiceApi;
}
export type PluginServiceAnswer = PluginServiceApi | readonly SelectedPluginService[];

export type ServiceWatcher = (answer: PluginServiceAnswer | null) => void;
export type ServiceEventWatcher = (binding: PluginServiceProviderBinding, event: string, value: unknown) => void;

/**
 * What a window offers to its plugins' services. `key` is the id of a requirement of the plugin's manifest, or the name
 * of its service; `version` is the one that the row declares.
 */
export interface PluginServicesFacade {
  provideService(pluginId: string, contract: PluginServiceContract, api: PluginServiceApi): PluginServiceRegistration;
  /** One registration for each declaration, in order; or none and a failure. */
  provideServices(
    pluginId: string,
    declarations: readonly PluginServiceDeclaration[],
  ): readonly PluginServiceRegistration[];
  getService(pluginId: string, key: string, version: number): PluginServiceAnswer | null;
  serviceStatus(pluginId: string, key: string, version: number): PluginServiceSelection;
  /** Calls back at once, and after every change. With `pull` the provider is started. */
  watchService(
    pluginId: string,
    key: string,
    callback: ServiceWatcher,
    version: number,
    owner?: PluginServiceOwner,
    options?: { readonly pull?: boolean },
  ): PluginServiceRegistration;
  watchServiceEvents(
    pluginId: string,
    key: string,
    version: number,
    callback: ServiceEventWatcher,
  ): PluginServiceRegistration;
  publishServiceEvent(pluginId: string, name: string, version: number, event: string, value: unknown): void;
  /** Settles once the selected provider has started. */
  ensureServiceProviderFor(pluginId: string, key: string, version: number): Promise<unknown>;
  beginServiceCall(call: PluginServiceCallInput): AdmittedPluginServiceCall;
  /** For the application itself. */
  getApplicationService(requirement: PluginServiceRequirement): PluginServiceAnswer | null;
  whenService(requirement: PluginServiceRequirement, owner?: PluginServiceOwner): Promise<PluginServiceAnswer>;
}
