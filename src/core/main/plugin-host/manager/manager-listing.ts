/*
 * Lists the plugin packages in two forms: a catalogue of declarations, and entries whose code has
 * been attested and admitted. Two collaborators do the work and call back into this class for
 * discovery, stores, recovery and single entries. Both routes publish a manifest through one
 * private method, which also records the plugin's machine setting keys. Moved keys are noted there
 * and announced once, when a listing hands over its entries to be held. The verdict on the whole
 * set replaces the deferred cycles of the one before.
 */
import { declaredPluginArtifactKinds } from '#contracts/plugin-api/packages/artifacts/references.ts';
import { pluginDeclaredCapabilities } from '#contracts/plugin-api/packages/capabilities.ts';
import { pluginMachineSettingKeys } from '#contracts/plugin-api/packages/contributions/settings.ts';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { admitInstalledPluginSet } from '#core/shared/plugin-api/packages/installation-graph-admission.ts';
import { publishManagerPluginContributions } from '../contributions/publication.ts';
import { PluginContributionRegistry } from '../contributions/registry.ts';
import { createPluginManagerDeclarations } from '../packages/admission/declarations/manager-declarations.ts';
import { prepare } from '../packages/admission/declarations/preparation.ts';
import { PluginPackageListing } from '../packages/admission/listing/package-listing.ts';
import { readDeclaredPluginStylesheet } from '../packages/admission/manifests/package-file-text.ts';
import { validateManifest } from '../packages/admission/manifests/package-manifest.ts';
import type { PreparationPriority } from '../packages/admission/records.ts';
import {
  capturePluginHostCodec,
  capturePluginHostDescriptor,
  type HeldProductArtifactPorts,
  type HostCodecCapture,
  type HostDescriptorCapture,
} from '../packages/admission/verdicts/held-artifacts.ts';
import { admitPluginListEntry } from '../packages/admission/verdicts/list-entry.ts';
import { catalogueCoordinates } from './composition.ts';
import { PluginManagerAdmission } from './manager-admission.ts';

type Entries = readonly PluginPackageEntry[];
type Progress = (entry: PluginPackageEntry) => void;

/** Which packages there are: as declarations, which let nothing run, or with their code admitted. */
export class PluginManagerListing extends PluginManagerAdmission {
  readonly contributions = new PluginContributionRegistry();
  /** Of the last admission of the whole set. */
  deferredDependencyCycles: readonly (readonly string[])[] = [];
  /** Rises with every switch, so that off and on again is seen as a change. */
  protected enabledRevision = 0;
  /**
   * Filled on publication and read by the settings. An id that is missing here stands for 'all',
   * not for none.
   */
  protected readonly machineKeys = new Map<string, readonly string[] | 'all'>();
  /**
   * Gathers key changes over many publications, so that listeners are told once per listing and
   * not once per package.
   */
  #machineKeysMoved = false;

  /**
   * The arrows read their state at each call, but the policy, inventory and cache are taken while
   * this field is set up. The base class must therefore have them ready by the end of its
   * constructor.
   */
  readonly declarations = createPluginManagerDeclarations({
    policy: this.composition.policy,
    builtinDirectory: () => this.options.directories.builtin,
    installedDirectory: () => this.dir,
    store: () => this.store,
    inventory: this.attestation,
    cache: this.packageRuntimeCache,
    available: () => this.packagesAvailable,
    installationGeneration: () => this.installGeneration(),
    enabledRevision: () => this.enabledRevision,
    isBuiltin: (id) => this.isBuiltin(id),
    installation: (id) => this.consent.installationFor(id),
    // Leads to the same method as the publish step in entry, so a manifest published as a
    // declaration updates the contributions and machine keys too.
    publish: (id, manifest) => this.#publishAdmitted(id, manifest),
    admittedEntry: (id, builtin) => this.entry(id, builtin),
  });

  readonly packageListing = new PluginPackageListing({
    captureKey: () => this.declarations.captureKey(),
    // While packages are unavailable this answers false and leaves the installations untouched.
    recoverInstallations: () => this.packagesAvailable && this.ports.installs.recover(),
    builtinIds: () => this.discovery.builtinIdsAsync(),
    userIds: () => this.discovery.userIdsAsync(),
    reserved: (ids, task) => this.packageRuntimeCache.withStartupReservation(ids, task),
    prepublish: (ids, published) => this.packageRuntimeCache.prepublishStartup(ids, published),
    entry: (id, builtin) => this.entry(id, builtin),
    declaration: (id, builtin) => this.declarations.entry(id, builtin),
    revalidateProduct: () => this.packagesAvailable && this.ports.updateGraph?.revalidateProductCatalogue(),
    recoverCache: () => this.packageRuntimeCache.recoverOnce(),
    recoverSchemas: (manifests) => this.ports.schemas.recover(manifests),
    admit: (entries) => this.admitInstalledSet(entries),
    descriptors: {
      capture: (id, descriptorId) => this.captureHostDescriptor(id, descriptorId),
      adopt: (sources) => this.ports.configuration.adoptDescriptors(sources),
      // A refused adoption is reported here and not thrown from this callback.
      refused: (error) =>
        this.reportFailure({
          ownerId: 'main:plugins',
          operationId: 'plugin.config.descriptors',
          code: 'config_descriptor_adoption_refused',
          message: 'The descriptors of configuration targets were not adopted',
          error,
        }),
    },
    hold: (entries) => {
      // The flag is cleared after the call, so if the callback throws, the change stays noted and
      // the next listing announces it again. The announcement also comes before the entries are
      // held.
      if (this.#machineKeysMoved) this.onMachineKeysChanged?.();
      this.#machineKeysMoved = false;
      return this.ports.schemas.holdEntries(entries);
    },
  });

  /** Publishes and admits the code of every package. */
  async list(progress?: Progress): Promise<Entries> {
    // Unavailable packages give an empty list, not an error, so empty does not prove that none are
    // installed.
    return this.packagesAvailable ? await this.packageListing.list(progress) : [];
  }

  /** The declarations of every package, which later questions are answered from. */
  async catalogue(progress?: Progress): Promise<Entries> {
    if (!this.packagesAvailable) return [];
    return await this.packageListing.adoptedCatalogue((entries) => this.declarations.adopt(entries), progress);
  }

  /**
   * For the person: every package with its admission, so that it says why it can't run, and with its tags.
   * Switches that come quickly one after the other only delay it.
   */
  async describe(): Promise<Entries> {
    // The two listings below are joined and must tell of the same state, so the work is repeated
    // if something moved in between.
    return await this.packageListing.untilUnmoved(async () => {
      const declared = new Map((await this.catalogue()).map((entry) => [entry.id, entry]));
      return (await this.list()).map((entry) => {
        // The join starts from the admitted entries. One without a declaration gets no tags and a
        // null manifest.
        const { declarationTag, installationTag, manifest = null } = declared.get(entry.id) ?? {};
        // Spreading an undefined tag adds nothing, so an absent tag leaves no key behind.
        const tags = { ...(declarationTag && { declarationTag }), ...(installationTag && { installationTag }) };
        // Asked with the declared capabilities, since an entry that failed admission may have no
        // manifest of its own.
        const decisionsLost = this.consent.awaitsDecision(entry.id, pluginDeclaredCapabilities(manifest));
        // The entry's own manifest wins. The declared one fills the gap, so that a package that
        // can't run can still be shown with its details.
        return { ...entry, ...tags, ...(decisionsLost && { decisionsLost }), manifest: entry.manifest ?? manifest };
      });
    });
  }

  /** Good only until control returns to the event loop. */
  adoptedCatalogue(): { entry: PluginPackageEntry; manifest: PluginManifest | null }[] | undefined {
    return this.declarations.adoptedCatalogue();
  }

  proveDeclarations(ids: Iterable<string>): void {
    this.declarations.proveAdopted(ids);
  }

  declarationManifest(id: string): PluginManifest | null {
    // Adopted declarations answer first. The fallback is passed as a function, so the manifest is
    // not read here beforehand.
    return this.declarations.manifestOr(id, () => this.readManifest(id));
  }

  prepareRuntime(id: string, declarationTag: string, priority?: PreparationPriority): Promise<PluginPackageEntry> {
    return prepare(this.packageListing, this.declarations, id, declarationTag, priority);
  }

  readDeclaredStylesheet(id: string, declarationTag: string): Promise<string | null> {
    return readDeclaredPluginStylesheet(this.declarations, id, declarationTag);
  }

  /**
   * Builds the verdict for one package: manifest bytes, validation, attestation, admission,
   * publication. The steps are handed over as callbacks bound to this id, and the whole runs
   * inside an artifact observation of the runtime cache.
   */
  entry(id: string, builtin: boolean): PluginPackageEntry {
    return this.packageRuntimeCache.withArtifactObservation(id, () =>
      admitPluginListEntry(id, builtin, {
        enabled: () => this.store.pluginEnabled(id, builtin),
        readManifest: () => this.readManifestBytes(id),
        validateManifest,
        attest: (manifest, directory) => this.attest(directory, manifest, builtin),
        admit: (directory, manifest, attestation) => this.admit(directory, manifest, builtin, attestation),
        // Localizing belongs to the publish step, so attest and admit are not given a manifest
        // that was localized here.
        publish: (manifest, directory) =>
          this.#publishAdmitted(id, this.manifestText.localize(id, directory, manifest)),
      }),
    );
  }

  /** Blocks the packages that a fault of the whole set is about. */
  admitInstalledSet(entries: Entries): Entries {
    // Expects the complete set. A partial one would be judged without the missing packages, and
    // its cycles would overwrite those recorded for the full set.
    const admitted = admitInstalledPluginSet(entries, catalogueCoordinates(this.composition));
    this.deferredDependencyCycles = admitted.deferredCycles;
    return admitted.entries;
  }

  /** The settings ask this while they are read, so it answers from the last listing and reads nothing. */
  machineKeysOf(id: string): readonly string[] | 'all' {
    // An unknown plugin gets the widest answer: until its keys have been published, each of its
    // settings counts as a machine setting.
    return this.machineKeys.get(id) ?? 'all';
  }

  heldProductArtifactPorts(): HeldProductArtifactPorts {
    return {
      manifest: (id) => this.readManifest(id),
      admission: (id, manifest) => this.admit(this.packageDirectory(id), manifest, this.isBuiltin(id)),
      // This one answers with an installation, while the next may answer null. The pair lets a
      // capture be compared later with what the journal then knows.
      captureInstallation: (id) => this.consent.installationFor(id),
      installation: (id) => this.consent.knownInstallation(id),
      heldIdentity: (id) => this.packageRuntimeCache.captureHeldIdentity(id),
      kind: (manifest, entry) => declaredPluginArtifactKinds(manifest).get(entry),
      readEntry: (id, entry) => this.openedArtifact(id, entry),
      // Read anew at each call, so a capture stops being current when packages become unavailable
      // or the product catalogue is no longer ready.
      current: () => this.packagesAvailable && this.productCatalogueReady(),
    };
  }

  captureHostCodec(id: string, codecId: string): HostCodecCapture | null {
    return capturePluginHostCodec(id, codecId, this.heldProductArtifactPorts());
  }

  captureHostDescriptor(id: string, descriptorId: string): HostDescriptorCapture | null {
    return capturePluginHostDescriptor(id, descriptorId, this.heldProductArtifactPorts());
  }

  #publishAdmitted(id: string, manifest: PluginManifest): PluginManifest {
    const keys = pluginMachineSettingKeys(manifest);
    // Must run before the map is updated, or the keys would be compared with themselves. The text
    // comparison heeds order: a, b differs from b, a. For a plugin not yet published the old value
    // is 'all', so a list counts as moved, even an empty one. Once set, the flag survives later
    // packages whose keys are unchanged.
    this.#machineKeysMoved ||= JSON.stringify(keys) !== JSON.stringify(this.machineKeysOf(id));
    this.machineKeys.set(id, keys);
    const { diagnostics } = this.options;
    return publishManagerPluginContributions(this.contributions, id, manifest, diagnostics, this.reportFailure);
  }
}
