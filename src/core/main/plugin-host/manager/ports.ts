/**
 * What the plugin manager needs of the features that are composed after it. Each of them hands its members to
 * `manager.usePorts` once. Until then a port answers "none" or refuses.
 */
import type { PluginConfigMutationLookup } from '#contracts/plugin-api/configuration/inspection.ts';
import type { ContainmentBackend } from '../../platform/containment/contract.ts';
import type { ConfigAutomationSubject } from '../config/automation/consent-subject.ts';
import type { CapturedConfigAutomation, ConfigHostSourceProvider } from '../config/catalog/contract.ts';
import type {
  PluginRuntimeEntry,
  ProjectedPluginActivationPlan,
} from '#contracts/plugin-api/activation/runtime-plan.ts';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginDocumentAddress } from '#contracts/plugin-api/views/documents/address.ts';
import type { PluginDocumentReservation, PluginRetentionChoice } from '#contracts/shared/channels/plugins/plugins.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { KnownDescriptorPorts } from '../packages/admission/verdicts/known-descriptors.ts';
import type { PluginDrainRow } from '../packages/updates/drain-plan.ts';

export interface PluginInstalls {
  /** Of the installed set; every committed change raises it. */
  readonly generation: number;
  /** One change of packages or permissions at a time. */
  exclusive<Answer>(operation: () => Promise<Answer>): Promise<Answer>;
  /** Settles what a crash left, before anything is listed. */
  recover(): unknown;
}

export interface PluginInstallationGraph {
  productCatalogueReady(): boolean;
  revalidateProductCatalogue(): unknown;
  installations(): readonly PluginDrainRow[];
  /** Answers whom to tell of a plugin's effects. */
  attach(participants: never): (pluginId: string) => void;
}

export interface PluginSchemaHolds {
  /** Finishes the migrations of these packages' data. */
  recover(manifests: readonly PluginManifest[]): unknown;
  /** Null unless a migration holds that data: "id", or "id@projectKey". */
  hold(key: string): unknown;
  /** The listing, with the packages that are held marked so. */
  holdEntries(entries: readonly PluginPackageEntry[]): readonly PluginPackageEntry[];
}

export interface PluginUninstallOptions {
  readonly id: string;
  readonly destination: string;
  /** Those that exist now, of the machine and of every project. It reads no manifest, so a broken package can go. */
  readonly dataDirs: () => readonly string[];
  readonly installs: PluginInstalls;
  readonly holdRemoteStaging: () => unknown;
  readonly hasOutstandingAgentWorkspace: () => boolean | Promise<boolean>;
  readonly removeState: () => void;
  readonly forgetConsent: () => void;
  readonly forgetRuntime: () => void;
  readonly retention: {
    readonly attended: true;
    readonly choice: Readonly<Record<'secrets' | 'buffer-recovery', PluginRetentionChoice>>;
    readonly bufferExportPath: string | undefined;
    readonly secretExportPath: string | undefined;
    readonly tombstoneRoot: string;
    readonly installationId: string;
    readonly inspect: () => unknown;
  };
}

/** What one window's activations are being made for. */
export interface PluginActivationPreparation {
  readonly facts: object;
  assertCurrent(): void;
  prewarm(entries: readonly PluginRuntimeEntry[]): unknown;
}

export interface PluginDocumentSlotStore {
  reservePluginDocuments(windowId: string, requests: readonly PluginDocumentReservation[]): unknown;
  releasePluginDocuments(
    windowId: string,
    addresses: readonly PluginDocumentAddress[],
    disposition: 'keep-in-session' | undefined,
  ): unknown;
  releasePluginDocumentWindow(windowId: string): void;
}

export interface PluginConfigurationPorts {
  adoptDescriptors: KnownDescriptorPorts['adopt'];
  /** Null when the declaration differs from the captured recipe. */
  resolveAutomationSubject(
    manifest: PluginManifest,
    installationId: string,
    packageDigest: string,
    automationId: string,
    captured: CapturedConfigAutomation,
  ): ConfigAutomationSubject | null;
  getMutation(installationId: string, idempotencyKey: string): PluginConfigMutationLookup;
  /** Forgets what the person decided of a removed plugin's automations. */
  forgetAutomations(installationId: string): void;
  driveAutomation(): unknown;
  bindHostSources(sources: readonly ConfigHostSourceProvider[]): void;
  protectedDocuments(): unknown;
}

export interface PluginManagerPorts {
  readonly installs: PluginInstalls;
  /** Without one, drains are planned from the services that the manifests declare. */
  readonly updateGraph: PluginInstallationGraph | null;
  readonly schemas: PluginSchemaHolds;
  /** Runs in the exclusive turn. */
  readonly uninstallPluginPackage: (options: PluginUninstallOptions) => Promise<boolean>;
  readonly uninstallEvidence: { inspect(pluginId: string, installationId: string): unknown };
  readonly privateListeners: { assertUnattendedMutationAllowed(packageId: string): void };
  /** Looks again for what was not seen closed, and asks the person about the rest. False when they step back. */
  readonly settlePrivateListeners: (packageId: string) => Promise<boolean>;
  /** For the package of a development session: whether that still runs. For any other, null. */
  readonly developmentSession: (id: string) => (() => boolean) | null;
  readonly activationPreparation: (page: Page) => PluginActivationPreparation | null;
  readonly runtimePlan:
    | ((
        page: Page,
        entries: readonly PluginPackageEntry[],
      ) => ProjectedPluginActivationPlan | Promise<ProjectedPluginActivationPlan>)
    | null;
  readonly documentSlots: PluginDocumentSlotStore;
  /** A key of the secrets store that lies in a plugin's namespace, and is the host's all the same. */
  readonly isHostOwnedSecret: (key: string) => boolean;
  /** Where outside agents call the IDE's tools, by the manifest of the gateway's package. */
  readonly gatewayEndpoint: (
    manifest: PluginManifest,
    platform: NodeJS.Platform,
    setting: (key: string) => unknown,
  ) => string | null;
  readonly configuration: PluginConfigurationPorts;
  /** What this machine confines a program with, or null. */
  readonly containmentBackend: () => ContainmentBackend | null;
}

function refusing(message: string): () => never {
  return () => {
    throw new Error(message);
  };
}

/** Without an installer the installed set never changes, but switches and permissions still take turns. */
function turnsOnly(): PluginInstalls {
  let last: Promise<unknown> = Promise.resolve();
  return {
    generation: 0,
    exclusive(operation) {
      const turn = last.then(operation, operation);
      last = turn;
      return turn;
    },
    recover() {},
  };
}

export function defaultPluginManagerPorts(): PluginManagerPorts {
  return {
    installs: turnsOnly(),
    updateGraph: null,
    schemas: { recover() {}, hold: () => null, holdEntries: (entries) => entries },
    uninstallPluginPackage: refusing('plugin_uninstall_retention_backend_unavailable'),
    uninstallEvidence: { inspect: refusing('uninstall retention evidence unavailable') },
    privateListeners: { assertUnattendedMutationAllowed() {} },
    settlePrivateListeners: async () => true,
    developmentSession: () => null,
    activationPreparation: () => null,
    runtimePlan: null,
    documentSlots: {
      reservePluginDocuments: refusing('document_slots_unavailable'),
      releasePluginDocuments() {},
      releasePluginDocumentWindow() {},
    },
    isHostOwnedSecret: () => false,
    gatewayEndpoint: () => null,
    configuration: {
      adoptDescriptors: () => ({ ok: false, code: 'config_target_unavailable' }),
      resolveAutomationSubject: () => null,
      getMutation: refusing('config_target_unavailable'),
      forgetAutomations() {},
      driveAutomation() {},
      bindHostSources: refusing('config_target_unavailable'),
      protectedDocuments: () => null,
    },
    containmentBackend: () => null,
  };
}
