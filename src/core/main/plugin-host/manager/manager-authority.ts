/*
 * Works out what a plugin's code may be started with and which host services it may use. Most
 * questions begin with the current executable runtime or admitted manifest, so a plugin that is
 * off or refused gets null, an empty answer or an error. Host services are resolved in two stages:
 * the package authority is loaded for the installed generation and answers first, then the consent
 * to foreign credentials is applied to its answer. A sidecar launch captures the manifest before
 * its awaits and compares it afterwards. The state kept here is the sidecar launch cache and the
 * attached sandbox agents.
 */
import path from 'node:path';
import { AGENT_SESSIONS_COORDINATE } from '#contracts/plugin-api/agents/tasks/consent.ts';
import { pluginSidecarEntryFor } from '#contracts/plugin-api/packages/artifacts/sidecar-entries.ts';
import { pluginHostServices } from '#contracts/plugin-api/packages/dependencies/host-services.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { ShellWindow } from '#contracts/shared/shell/index.ts';
import type { ContainmentBackend } from '../../platform/containment/contract.ts';
import type { SidecarLaunchLease, SidecarSupervision } from '../../language-services/plugins/contract.ts';
import { createCapturedPluginRuntimeCurrent } from '../packages/admission/cache/storage/package-current.ts';
import type { PluginExecutableRuntime } from '../packages/admission/records.ts';
import type { CapturedExecutableRuntime } from '../packages/admission/verdicts/manager-verdict.ts';
import {
  captureContainerRuntimeSubject,
  type ContainerRuntimeSubject,
} from '../packages/admission/verdicts/runtime-verdict.ts';
import { PluginSidecarLaunchCache } from '../packages/installation/sidecar-launch-cache.ts';
import type { HostServiceGrant, HostServiceResolution } from '../services/authority/host-service-broker.ts';
import type { NativeProfileResolution } from '../services/authority/native-registry.ts';
import { codedError } from '../services/contract.ts';
import { authorizeForeignHostServiceCredential } from '../services/credentials/authorization.ts';
import {
  enforceForeignCredentialConsent,
  foreignCredentialGrant,
  retireDisplacedForeignCredentialConsent,
} from '../services/credentials/grants.ts';
import {
  currentForeignCredentialReviewForManifest,
  type ForeignCredentialReview,
} from '../services/credentials/review.ts';
import { noExecutableRuntime, PluginManagerConsent } from './manager-consent.ts';

/** The agents that run in a sandbox, as their composition hands them over. */
export interface ContainedAgents {
  route(): Promise<object | null>;
  readonly quarantine: object;
  recover(): Promise<object | null>;
}

/**
 * A snapshot taken when asked for: it isn't updated when the package is replaced or the plugin
 * switched off.
 */
export interface ContainerPlacement {
  readonly manifest: PluginManifest;
  readonly product: boolean;
  readonly packageKey: string;
}

/** What a plugin's code is started with: its container, its sidecars, its native profiles and its host services. */
export class PluginManagerAuthority extends PluginManagerConsent {
  /**
   * Preparing, rechecking and the record of crashes must all use this one instance, because
   * supervision finds its lease and its crash history here.
   */
  readonly sidecarLaunches = new PluginSidecarLaunchCache({
    cacheDir: path.join(this.options.directories.userData, 'plugin-sidecar-cache'),
  });
  #containedAgents: ContainedAgents | null = null;

  containerPlacement(id: string): ContainerPlacement | null {
    const runtime = this.executableRuntime(id);
    // Also covers a plugin that may not run: a null runtime has no contract, which differs from
    // "worker".
    if (runtime?.admission.contract !== 'worker') return null;
    // The digest makes the key change with the package's content. For id `notes`, digest `ab12`
    // gives `notes@ab12`, and a missing digest gives `notes@undigested`.
    const packageKey = `${id}@${this.packageDigest(id) ?? 'undigested'}`;
    return { manifest: runtime.manifest, product: runtime.admission.tier === 'product', packageKey };
  }

  /** Ask its `isCurrent` inside the window's context: whether a plugin is on depends on the project. */
  captureContainerRuntime(id: string): ContainerRuntimeSubject | null {
    const { packageRuntimeCache: cache, consent } = this;
    // The runtime is taken once, here. The functions beside it are evaluated when called, which
    // lets the captured runtime be compared with the later state.
    return captureContainerRuntimeSubject(id, this.executableRuntime(id), {
      digest: () => cache.digest(id),
      trusted: () => this.manifestCache.get(id),
      identity: () => cache.captureHeldIdentity(id),
      installation: () => consent.installationFor(id),
      prepareInstallation: (installationId, digest) =>
        retireDisplacedForeignCredentialConsent(consent, installationId, digest),
      current: createCapturedPluginRuntimeCurrent<CapturedExecutableRuntime>({
        // Uses the lookup that never makes an installation, so checking whether the capture is
        // current has no side effect on the journal.
        installation: () => consent.knownInstallation(id),
        verdict: this.executableVerdict,
      }),
      developmentSession: this.ports.developmentSession,
    });
  }

  async prepareSidecarLaunch(id: string, sidecarId: string): Promise<SidecarLaunchLease> {
    // Kept for the identity check at the end, since both the file read and the preparation yield
    // and the package may change meanwhile.
    const manifest = this.admittedManifest(id);
    if (!manifest) throw noExecutableRuntime(id);
    const declared = manifest.sidecars?.find((sidecar) => sidecar['id'] === sidecarId);
    if (!declared) throw codedError('sidecar_undeclared', `Plugin ${id} declares no sidecar ${sidecarId}`);
    // One declaration can name different files, so the entry is picked for the platform and
    // architecture of this process.
    const entry = pluginSidecarEntryFor(declared as never, process.platform, process.arch);
    // The bytes come from the held package through the checked read, and the launch cache is given
    // those bytes instead of a path into the install folder.
    const bytes = await this.readPackageBytes(id, entry);
    if (!bytes) throw codedError('sidecar_entry_missing', `Plugin ${id} has no file ${entry}`);
    const lease = await this.sidecarLaunches.prepare(id, sidecarId, entry, bytes);
    // A replaced package gives another manifest object, and a plugin switched off gives null. Both
    // differ from the captured one, so the lease isn't handed out.
    if (this.admittedManifest(id) !== manifest) throw noExecutableRuntime(id);
    return lease;
  }

  sidecarSupervision(lease: SidecarLaunchLease): SidecarSupervision {
    const { pluginId, sidecarId } = lease;
    return {
      recheck: () => this.sidecarLaunches.recheck(lease),
      onUnexpectedExit: (code) => {
        // Each unexpected exit is noted, but a failure is reported only when the cache answers
        // yes. Ordinary crashes before the quarantine therefore end here.
        if (!this.sidecarLaunches.noteUnexpectedExit(pluginId, sidecarId)) return;
        this.reportFailure({
          ownerId: `main:plugins:${pluginId}`,
          operationId: 'plugin.sidecar.quarantine',
          code: 'plugin_sidecar_quarantined',
          message: `Sidecar ${sidecarId} of ${pluginId} crashed repeatedly (last exit ${code}) and is quarantined until the plugin is switched off and on`,
          error: new Error('plugin_sidecar_quarantined'),
        });
      },
    };
  }

  /** Outside the product tier a launch must show a signed profile. */
  resolveNativeProfile(
    id: string,
    operationId: string,
    platform: NodeJS.Platform = process.platform,
  ): NativeProfileResolution & { readonly builtIn?: boolean; readonly requiresSignature?: true } {
    // Must precede the resolution, because it brings the authority to the present generation and
    // manifest.
    const runtime = this.loadAuthority(id);
    const resolution = this.authority.resolveNativeProfile(id, operationId, platform);
    // `builtIn` appears only on a successful resolution. A plugin without a runtime has no tier,
    // so it isn't "product" and `requiresSignature` is set for it too.
    return Object.freeze({
      ...resolution,
      ...(resolution.ok && { builtIn: this.isBuiltin(id) }),
      ...(runtime?.admission.tier !== 'product' && { requiresSignature: true as const }),
    });
  }

  resolveHostService(
    id: string,
    localId: string,
    operationId: string,
    options: { readonly generation?: number } = {},
  ): HostServiceResolution {
    // Building the question also loads the authority, so it has to happen before the resolve call.
    // `granted` follows the spread and can't be overridden by the options.
    const question = { ...options, granted: this.#hostServiceCapabilities(id) };
    return this.#withConsent(id, this.authority.resolveHostService(id, localId, operationId, question));
  }

  inspectHostServices(id: string, localIds: readonly string[]): HostServiceResolution[] {
    const resolutions = this.authority.inspectHostServices(id, localIds, {
      granted: this.#hostServiceCapabilities(id),
    });
    // Keeps the order of the resolutions, on which `credentialsToAllow` relies.
    return resolutions.map((resolution) => this.#withConsent(id, resolution));
  }

  /** By local id. A plugin that doesn't run has none. */
  credentialsToAllow(id: string): readonly string[] {
    const localIds = pluginHostServices(this.admittedManifest(id)).map((row) => row.id);
    const resolutions = this.inspectHostServices(id, localIds);
    // Pairs ids and resolutions by position. Only a credential that still lacks its grant is
    // listed; a row refused for another reason, or one without a resolution, is left out.
    return localIds.filter((_localId, index) => {
      const resolution = resolutions[index];
      return resolution?.ok === false && resolution.code === 'host_service_credential_ungranted';
    });
  }

  foreignCredentialReview(id: string, grant: HostServiceGrant): ForeignCredentialReview | null {
    const manifest = this.admittedManifest(id);
    // Only looks up the installation. A plugin without one has no review, and asking doesn't
    // create one.
    const installationId = this.consent.knownInstallation(id);
    if (!manifest || installationId === null) return null;
    const subject = this.consentSubject(id, manifest, installationId);
    return currentForeignCredentialReviewForManifest(manifest, subject, grant, this);
  }

  foreignCredentialConsent(id: string, resolution: HostServiceResolution, revoke = false): boolean {
    // The review is worked out from the present manifest when the grant is examined, so consent is
    // compared with what the plugin declares now.
    return foreignCredentialGrant(this.consent, resolution, (grant) => this.foreignCredentialReview(id, grant), revoke);
  }

  /** Whether the flow of a product's host service is allowed. With `revoke`, it then no longer is. */
  hostServiceCredentialGrant(credential: HostServiceGrant, revoke = false): boolean {
    // The grant names its own plugin, so the caller can't pair it with another id.
    return this.foreignCredentialConsent(credential.pluginId, credential, revoke);
  }

  authorizeHostServiceCredential(
    id: string,
    localId: string,
    window: ShellWindow | null,
  ): ReturnType<typeof authorizeForeignHostServiceCredential> {
    // The admitted manifest is localized for showing, and stays null for a plugin that doesn't
    // run. The generation is captured at the start of the request, while `review` is evaluated
    // again whenever it is called.
    return authorizeForeignHostServiceCredential({
      id,
      localId,
      window,
      manifest: this.localizedManifest(id, this.admittedManifest(id)),
      generation: this.installGeneration(),
      journal: this.consent,
      authority: this.authority,
      review: (grant) => this.foreignCredentialReview(id, grant),
      show: this.options.show,
    });
  }

  /** The key of the plugin's effects in the host services' journal. */
  hostServiceEffectSubject(id: string): { readonly installationId: string; readonly packageDigest: string } {
    // Both checks come before `installationFor`, so a plugin that may not run, or has no digest,
    // fails before an installation is asked for.
    if (!this.isEnabledExecutable(id)) throw noExecutableRuntime(id);
    const packageDigest = this.packageDigest(id);
    if (packageDigest === null) throw new Error(`Plugin ${id} package digest is unavailable`);
    return { installationId: this.consent.installationFor(id), packageDigest };
  }

  /** Whether commits may be put down to the plugin as the owner of the project's agent ledger. */
  agentLedgerOwnerAdmitted(id: string): boolean {
    const runtime = this.executableRuntime(id);
    // The plugin must be builtin and in the product tier. The optional access also turns a null
    // runtime away.
    if (!runtime?.builtin || runtime.admission.tier !== 'product') return false;
    const { contributes, dependencies } = runtime.manifest;
    if (!contributes?.agentTaskAccess) return false;
    // One suitable row is enough. Declaring it doesn't suffice: "start" must also resolve now,
    // consent included. That check comes last, so rows of other catalogues or without "start" are
    // never resolved.
    return (dependencies?.hostServices ?? []).some(
      (row) =>
        row.catalog === AGENT_SESSIONS_COORDINATE &&
        row.operations.includes('start') &&
        this.resolveHostService(id, row.id, 'start').ok,
    );
  }

  /** Read anew at every call, so that a changed port holds for the next use. */
  agentGatewayEndpoint(): string | null {
    const id = this.composition.gateway?.source.consumerPluginId;
    // Without a configured gateway there is no id to ask about; a consumer plugin that may not run
    // gives null as well. Either way there is no endpoint.
    const manifest = id === undefined ? null : this.admittedManifest(id);
    if (!manifest) return null;
    // Reads the store at each key. A plugin with no stored entry or config yields undefined, which
    // is left to the port to interpret.
    const setting = (key: string): unknown => this.store.get().plugins[manifest.id]?.config?.[key];
    return this.ports.gatewayEndpoint(manifest, process.platform, setting);
  }

  /** The plugins that may keep a ledger of their agents' tasks. */
  agentLedgerOwners(): readonly string[] {
    // Starts from the executable ids and keeps their order. Each one is then put through the full
    // ledger check, which takes its own verdict.
    return this.executablePluginIds().filter((id) => this.agentLedgerOwnerAdmitted(id));
  }

  /** What runs agents in a sandbox, once that is there. */
  get containedAgents(): ContainedAgents | null {
    return this.#containedAgents;
  }

  attachContainedAgents(agents: ContainedAgents): void {
    // Replaces whatever was attached before; there is no way here to detach it again.
    this.#containedAgents = agents;
  }

  containmentBackend(): ContainmentBackend | null {
    return this.ports.containmentBackend();
  }

  /** Brings the package authority to the present installed set. Null, and nothing loaded, when the plugin may not run. */
  protected loadAuthority(id: string): PluginExecutableRuntime | null {
    const runtime = this.executableRuntime(id);
    // The generation goes along with the manifest so that the authority can tell which installed
    // set it was loaded for. The runtime is returned so that a caller can use the same verdict.
    if (runtime) this.authority.ensureLoaded(id, this.installGeneration(), runtime.manifest);
    return runtime;
  }

  /** "external-credential" only lets the row resolve: consent to its exact flow is asked next, and defaults to no. */
  #hostServiceCapabilities(id: string): string[] {
    // Called for its effect alone; the callers resolve right after this and need the authority
    // loaded.
    this.loadAuthority(id);
    // A plugin with the "host-service" permission gets both entries; one without it gets just
    // `external-credential`.
    return [...(this.allows(id, 'host-service') ? ['host-service'] : []), 'external-credential'];
  }

  #withConsent(id: string, resolution: HostServiceResolution): HostServiceResolution {
    // Leaves out `revoke`, so enforcing consent on a resolution only asks about it and withdraws
    // nothing.
    return enforceForeignCredentialConsent(resolution, (grant) => this.foreignCredentialConsent(id, grant));
  }
}
