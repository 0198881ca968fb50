import type { PluginPrivateHttpTarget } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginQuiesceNotice } from '#contracts/plugin-api/updates/quiesce.ts';
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import type { SettingsStore } from '../../settings/settings-store.ts';
import { stateKey } from '../../workspace/store/state-directory.ts';
import type { DiagnosticsSink } from '../contributions/publication.ts';
import type { PluginConsentJournal } from '../permissions/consent/journal.ts';
import type { ShowMessageBox } from '../permissions/disclosure.ts';
import type { PluginQuiesce } from '../permissions/quiesced-change.ts';
import {
  createPluginPackageAuthority,
  type PluginPackageAuthority,
  type PluginRevoker,
} from '../services/authority/package-authority.ts';
import type { PluginHostComposition } from './composition.ts';
import { PluginDataLocations } from './data-locations.ts';
import type { PluginDirectories } from './directories.ts';
import { defaultPluginManagerPorts, type PluginManagerPorts } from './ports.ts';

export interface PluginManagerOptions {
  readonly store: SettingsStore;
  readonly directories: PluginDirectories;
  readonly consent: PluginConsentJournal;
  readonly diagnostics: DiagnosticsSink;
  readonly reportFailure: (failure: FailureInput) => void;
  readonly show: ShowMessageBox;
  /** The built script of a `NAME.worker.ts`. */
  readonly worker: (name: string) => URL;
  /** By which the builtin packages' inventory must be signed. */
  readonly signingPolicy: unknown;
  readonly authority?: PluginPackageAuthority;
  /** False when the host was started with "--disable-plugins". */
  readonly packagesEnabled?: boolean;
  readonly composition?: PluginHostComposition;
  /** What an automated run lets plugins reach beside what they declare. */
  readonly privateHttpGrants?: readonly { readonly pluginId: string; readonly target: PluginPrivateHttpTarget }[];
}

/** The manager's inputs, and the places where other features hang on it. */
export class PluginManagerBase {
  readonly composition: PluginHostComposition;
  readonly consent: PluginConsentJournal;
  readonly authority: PluginPackageAuthority;
  readonly locations: PluginDataLocations;
  /** The folder of the installed packages. */
  readonly dir: string;
  readonly reportFailure: (failure: FailureInput) => void;

  onQuiesce: ((notice: PluginQuiesceNotice) => ReturnType<PluginQuiesce>) | undefined;
  /** After every switch and every decision about a permission. */
  onInstalledSetChanged: ((generation: number) => void) | undefined;
  onProductDeclarationRetired: (() => void) | undefined;
  /** Inside an uninstall, before the package is removed. */
  onRemoteStagingMutation: ((pluginId: string, kind: 'uninstall') => unknown) | undefined;
  /** Answers whether an agent's workspace of the plugin is still outstanding. */
  onUninstallWorkspaceGuard: ((pluginId: string, installationId: string) => boolean | Promise<boolean>) | undefined;
  onUninstallStateCleanup: ((pluginId: string) => void) | undefined;
  /** Which settings of a plugin belong to the machine has become known, or has changed. */
  onMachineKeysChanged: (() => void) | undefined;

  protected readonly options: PluginManagerOptions;
  protected readonly store: SettingsStore;
  /** The shipped packages have changed under the running application. */
  protected retired = false;
  #ports = defaultPluginManagerPorts();
  readonly #supplied = new Set<string>();

  constructor(options: PluginManagerOptions) {
    const { store, directories, composition = {} } = options;
    this.options = options;
    this.store = store;
    this.composition = composition;
    this.consent = options.consent;
    this.reportFailure = options.reportFailure;
    this.dir = directories.installed;
    this.locations = new PluginDataLocations(directories.userData, () => stateKey(store.activeWorkspace));
    this.authority = options.authority ?? createPluginPackageAuthority(composition);
    this.authority.bindHostCatalogueBarrier(() => this.productCatalogueReady());
  }

  get packagesAvailable(): boolean {
    return this.options.packagesEnabled !== false && !this.retired;
  }

  get ports(): PluginManagerPorts {
    return this.#ports;
  }

  /** Each port has one supplier. */
  usePorts(ports: Partial<PluginManagerPorts>): void {
    const taken = Object.keys(ports).filter((name) => this.#supplied.has(name));
    if (taken.length > 0) throw new Error(`Another feature supplies ${taken.join(', ')} already`);
    for (const name of Object.keys(ports)) this.#supplied.add(name);
    this.#ports = { ...this.#ports, ...ports };
  }

  /** Callers fence what they captured on it. */
  installGeneration(): number {
    return this.packagesAvailable ? this.ports.installs.generation : 0;
  }

  /** A product without plans has no catalogue to admit anew. */
  productCatalogueReady(): boolean {
    return this.ports.updateGraph?.productCatalogueReady() ?? this.composition.serviceCataloguePlans === undefined;
  }

  /** Never makes one. */
  knownInstallationIdentity(id: string): string | null {
    return this.consent.knownInstallation(id);
  }

  pluginForInstallation(installationId: string): string | null {
    return this.consent.pluginForInstallation(installationId);
  }

  /** It is told whenever a plugin's authority is revoked. The answer detaches it. */
  attachRevoker(revoker: PluginRevoker): () => void {
    return this.authority.attachRevoker(revoker);
  }

  /** Answers whom to tell of a plugin's effects. */
  attachUpdateParticipants(participants: object): (pluginId: string) => void {
    const { updateGraph } = this.ports;
    if (!updateGraph) throw new Error('plugin_update_graph_unavailable');
    return updateGraph.attach(participants as never);
  }

  announceChange(): void {
    this.onInstalledSetChanged?.(this.installGeneration());
  }
}
