/** What each installed plugin's manifest grants it in the host. The plugin manager owns the one instance. */
import { hostRefusal, type PluginHostRefusal } from '#contracts/plugin-api/services/refusal.ts';
import {
  currentPluginHostCatalogue,
  type PluginCatalogueComposition,
} from '#core/shared/plugin-api/packages/release-compatibility.ts';
import { EMPTY_HOST_SERVICE_CATALOGUE } from '#core/shared/plugin-api/services/catalogue-admission.ts';
import { PluginConfigAuthority } from './config-authority.ts';
import type { ConfigCollaborators } from './config-ports.ts';
import {
  PluginHostServiceBroker,
  type HostServiceQuestion,
  type HostServiceResolution,
} from './host-service-broker.ts';
import { PluginNativeRegistry, type NativeProfileResolution } from './native-registry.ts';

/** A registry that holds something for plugins, and drops it with their authority. */
export interface PluginRevoker {
  /**
   * The answer is ignored and not awaited, so only a failure that is thrown at once is collected.
   */
  revoke(pluginId: string): unknown;
}

export interface PackageAuthorityCollaborators extends ConfigCollaborators {
  /** The signed plan of host services. */
  readonly hostCatalogue?: unknown;
}

/**
 * Joins the native registry, the broker and the inherited configuration state under one life
 * cycle: `ensureLoaded` fills them for a plugin, and revoking empties them again.
 */
export class PluginPackageAuthority extends PluginConfigAuthority {
  readonly nativeProfiles = new PluginNativeRegistry();
  readonly hostServices: PluginHostServiceBroker;
  /**
   * Assigned from outside, and skipped while undefined.
   */
  visuals: PluginRevoker | undefined;
  /**
   * A set, so a revoker that is attached twice is called once, and detaching it once removes it.
   */
  readonly #revokers = new Set<PluginRevoker>();
  /**
   * The generation last loaded for each plugin. It decides whether a manifest is read again, and
   * its keys are the plugins that `revokeAll` reaches.
   */
  readonly #generations = new Map<string, number>();
  #barrier = (): boolean => true;

  constructor(collaborators: PackageAuthorityCollaborators = {}) {
    super(collaborators);
    this.hostServices = new PluginHostServiceBroker(collaborators.hostCatalogue ?? EMPTY_HOST_SERVICE_CATALOGUE);
  }

  /** Call it before every question, with the generation of the installed set. */
  ensureLoaded(pluginId: string, generation: number, manifest: unknown, installationId?: string | null): void {
    // Stands before the early return so that a new id is taken even when the generation is
    // unchanged. A missing, null or empty id leaves the earlier one.
    if (installationId) this.configInstallationIds.set(pluginId, installationId);
    // Compares for equality, so a lower generation is loaded again just as a higher one is.
    const isLoaded = this.#generations.get(pluginId) === generation;
    // Descriptors are adopted after the first listing, so that a plugin may have been loaded before any were.
    if (!isLoaded || !this.configTargetGenerations.has(pluginId)) {
      // Without a catalogue nothing is recorded, and the next call tries again. Once recorded, the
      // catalogue generation stays fixed until the plugin's own generation changes or it is
      // revoked.
      const catalogueGeneration = this.configCatalogue()?.generation() ?? null;
      if (catalogueGeneration === null) this.configTargetGenerations.delete(pluginId);
      else this.configTargetGenerations.set(pluginId, catalogueGeneration);
    }
    if (isLoaded) return;
    this.nativeProfiles.load(pluginId, generation, manifest);
    this.hostServices.load(pluginId, generation, manifest);
    // Recorded last: if either load throws, the generation does not count as loaded and the next
    // call repeats both.
    this.#generations.set(pluginId, generation);
  }

  /** Answers the function that detaches it. */
  attachRevoker(revoker: PluginRevoker): () => void {
    this.#revokers.add(revoker);
    return () => void this.#revokers.delete(revoker);
  }

  /** A registry that fails keeps no other from revoking; its failure is thrown at the end. */
  revoke(pluginId: string): void {
    this.#revokeEach([pluginId]);
  }

  revokeAll(): void {
    // The keys are copied first, because entries are deleted from the map during the loop.
    this.#revokeEach([...this.#generations.keys()]);
  }

  /**
   * The function is asked anew at every question, so readiness may come and go. Until one is bound
   * the catalogue counts as ready.
   */
  bindHostCatalogueBarrier(ready: () => boolean): void {
    this.#barrier = ready;
  }

  hostCatalogueReady(): boolean {
    return this.#barrier();
  }

  resolveHostService(
    pluginId: string,
    localId: string,
    operationId: string,
    options: HostServiceQuestion,
  ): HostServiceResolution {
    return this.#gate(pluginId, options) ?? this.hostServices.resolve(pluginId, localId, operationId, options);
  }

  inspectHostServices(
    pluginId: string,
    localIds: readonly string[],
    options: HostServiceQuestion,
  ): HostServiceResolution[] {
    const refusal = this.#gate(pluginId, options);
    // One refusal for each id keeps the answer as long as the question.
    return refusal ? localIds.map(() => refusal) : this.hostServices.inspect(pluginId, localIds, options);
  }

  resolveNativeProfile(pluginId: string, operationId: string, platform?: string): NativeProfileResolution {
    return this.nativeProfiles.resolve(pluginId, operationId, platform);
  }

  /**
   * Null lets the question through to the broker. Readiness is checked before the capability, so
   * while the catalogue is pending even a plugin without the grant gets
   * "host_service_catalogue_unavailable".
   */
  #gate(pluginId: string, { granted = [] }: HostServiceQuestion): PluginHostRefusal | null {
    if (!this.hostCatalogueReady()) {
      return hostRefusal('host_service_catalogue_unavailable', 'Product catalogue re-admission is pending');
    }
    if (granted.includes('host-service')) return null;
    return hostRefusal('host_service_capability_ungranted', `${pluginId} does not hold the host-service capability`);
  }

  #revokeEach(pluginIds: readonly string[]): void {
    // Collected once before the loop, so a revoker that is attached or detached meanwhile does not
    // change this pass.
    const registries = [
      this.configApplySurface,
      this.nativeProfiles,
      this.hostServices,
      this.visuals,
      ...this.#revokers,
    ];
    const failures: unknown[] = [];
    for (const pluginId of pluginIds) {
      for (const registry of registries) {
        try {
          registry?.revoke(pluginId);
        } catch (error) {
          failures.push(error);
        }
      }
      // Reached even when registries failed, so that the plugin no longer counts as loaded and can
      // be loaded anew at the same generation.
      this.configTargetGenerations.delete(pluginId);
      this.configInstallationIds.delete(pluginId);
      this.#generations.delete(pluginId);
    }
    // A single failure is thrown unchanged, so its own code and message survive. One registry that
    // fails for two plugins gives two failures, and thus an AggregateError.
    if (failures.length === 1) throw failures[0];
    if (failures.length > 1) throw new AggregateError(failures, 'Revoking a plugin authority failed');
  }
}

/** Its configuration services come later, by `useConfiguration`. Until then they are refused as unavailable. */
export function createPluginPackageAuthority(
  composition: PluginCatalogueComposition<{ readonly generation: number }> = {},
): PluginPackageAuthority {
  const hasPlan = Object.keys(composition.serviceCataloguePlans ?? {}).length > 0;
  return new PluginPackageAuthority({
    hostCatalogue: hasPlan ? currentPluginHostCatalogue(composition) : EMPTY_HOST_SERVICE_CATALOGUE,
  });
}
