/** The services of a window that carries them itself, as its plugins see them: each by its own manifest. */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import {
  type PluginServicesManifest,
  requiredServiceContract,
} from '#core/shared/plugin-api/services/manifest-contract.ts';
import type { PluginServiceRequirement } from '#contracts/plugin-api/services/requirement.ts';
import type { PluginServiceSelectionJournal } from '#core/shared/plugin-api/services/selection-journal.ts';
import type { RendererDiagnostics } from '../../ui/adapters/host/diagnostics.ts';
import type { PluginServiceAnswer, PluginServiceOwner, PluginServicesFacade } from './contract.ts';
import { PluginServiceMetadataProjection } from './metadata-projection.ts';
import { PluginServiceRegistry } from './registry.ts';

export interface PluginHostServicesPorts {
  /** Of a plugin that runs in this window. */
  manifestOf(pluginId: string): PluginServicesManifest | null | undefined;
  /** Starts the waiting plugins that the consumer's choice falls on. Settles when they run. */
  startProviders(pluginId: string, requirement: PluginServiceRequirement): Promise<unknown>;
  /** Of a start that nobody waits for. */
  startFailed(error: unknown): void;
}

/**
 * Turns a plugin's id, key and version into a requirement of its manifest and asks the registry
 * with that. Calls that bring a contract, a declaration or a requirement of their own pass through
 * unchanged. The members are arrow functions, so they keep working when taken off the object; they
 * read the private fields only when called, after the constructor has set them.
 */
export class PluginHostServices implements PluginServicesFacade {
  readonly #registry: PluginServiceRegistry;
  readonly #ports: PluginHostServicesPorts;

  constructor(registry: PluginServiceRegistry, ports: PluginHostServicesPorts) {
    this.#registry = registry;
    this.#ports = ports;
  }

  provideService: PluginServicesFacade['provideService'] = (...given) => this.#registry.provide(...given);
  provideServices: PluginServicesFacade['provideServices'] = (...given) => this.#registry.provideBatch(...given);
  publishServiceEvent: PluginServicesFacade['publishServiceEvent'] = (...given) =>
    this.#registry.publishWireEvent(...given);
  beginServiceCall: PluginServicesFacade['beginServiceCall'] = (call) => this.#registry.calls.begin(call);
  getApplicationService: PluginServicesFacade['getApplicationService'] = (requirement) =>
    this.#registry.get(requirement);
  whenService: PluginServicesFacade['whenService'] = (...asked) => this.#registry.when(...asked);

  getService: PluginServicesFacade['getService'] = (pluginId, key, version) =>
    this.#registry.get(this.#requirement(pluginId, key, version), pluginId);

  serviceStatus: PluginServicesFacade['serviceStatus'] = (pluginId, key, version) =>
    this.#registry.status(this.#requirement(pluginId, key, version), pluginId);

  watchService: PluginServicesFacade['watchService'] = (pluginId, key, callback, version, owner, options = {}) => {
    const requirement = this.#requirement(pluginId, key, version);
    // A watch without an owner is the application's, so what it answers is asked for again.
    const current = (): PluginServiceAnswer | null => {
      // Any reason in the status counts as no answer, so the callback gets null then, and `get` is
      // not asked.
      const { reason } = this.#registry.status(requirement, owner ?? pluginId);
      return reason === null ? this.#registry.get(requirement, owner ?? pluginId) : null;
    };
    // Watching comes before the pull below, so that a provider which starts quickly is not missed.
    // The requirement is looked up once, when the watch begins.
    const watch = this.#registry.watch(requirement, () => callback(current()), owner);
    if (options.pull && current() === null) {
      // Nobody waits for this start. If it fails, the failure is passed on and the watch remains,
      // ready for a provider that comes later.
      this.#ports.startProviders(pluginId, requirement).catch((error: unknown) => this.#ports.startFailed(error));
    }
    return watch;
  };

  watchServiceEvents: PluginServicesFacade['watchServiceEvents'] = (pluginId, key, version, callback) =>
    this.#registry.watchEvents(this.#requirement(pluginId, key, version), pluginId, callback);

  /**
   * Being async, it turns a throw from the manifest lookup into a rejection, so callers have one
   * way to handle failure.
   */
  ensureServiceProviderFor: PluginServicesFacade['ensureServiceProviderFor'] = async (pluginId, key, version) =>
    this.#ports.startProviders(pluginId, this.#requirement(pluginId, key, version));

  #requirement(pluginId: string, key: string, version: number): PluginServiceRequirement {
    // A plugin without a manifest is looked up in an empty one.
    return requiredServiceContract(pluginId, this.#ports.manifestOf(pluginId) ?? {}, key, version);
  }
}

/**
 * `startFailed` is left out because createPluginServiceUiOwners supplies it.
 */
export interface PluginServiceUiPorts extends Omit<PluginHostServicesPorts, 'startFailed'> {
  readonly diagnostics: RendererDiagnostics;
  /** The window's copy of the person's choices. */
  readonly selections: PluginServiceSelectionJournal;
  readonly clock?: Clock | undefined;
}

/** Either the window's own services, or what it knows of the host's. */
export function createPluginServiceUiOwners(
  native: boolean,
  ownerLive: (owner: PluginServiceOwner) => boolean,
  { diagnostics, selections, clock, ...ports }: PluginServiceUiPorts,
):
  | { readonly registry: PluginServiceMetadataProjection; readonly facade: null }
  | { readonly registry: PluginServiceRegistry; readonly facade: PluginHostServices } {
  // A null facade tells the caller which registry it has. Diagnostics, `ownerLive` and the
  // remaining ports go unused on this path.
  if (native) return { registry: new PluginServiceMetadataProjection(selections), facade: null };
  // Serves twice, for watchers that throw and for pulled starts that fail, so both are recorded
  // under the code 'service_watcher_failed'.
  const watcherFailed = (error: unknown): void =>
    diagnostics.recordRendererFailure({
      ownerId: 'renderer:plugin-host',
      operationId: 'service.watcher.notify',
      code: 'service_watcher_failed',
      message: 'Service watcher failed',
      error,
    });
  const registry = new PluginServiceRegistry({
    clock,
    selections,
    ownerLive,
    duplicate: (name, plugin) => new Error(t('plugins.serviceDuplicate', { name, plugin })),
    watcherFailed,
    // Charged to the plugin and not to the host: for the id `notes` the owner is
    // `renderer:plugin:notes`.
    boundaryFailed: (pluginId, report) => diagnostics.recordRendererBoundary(`renderer:plugin:${pluginId}`, report),
  });
  // `ports` is what the destructuring left over, copied by rest and spread. Both take own
  // properties only, so `manifestOf` and `startProviders` must not sit on a prototype.
  return { registry, facade: new PluginHostServices(registry, { ...ports, startFailed: watcherFailed }) };
}
