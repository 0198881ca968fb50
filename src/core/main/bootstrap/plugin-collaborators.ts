import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { AgentEnvironmentCatalogue } from '../agents/productivity/environment-projection.ts';
import type { DebugCollaborators } from '../developer/debug/contract.ts';
import type { McpRegistryProjection } from '../agents/mcp-registry/runtime.ts';
import type { PluginPathDeclaration } from '../filesystem/access/access-contract.ts';
import type { RetainFilePermission } from '../ipc/filesystem/file-rooms.ts';
import { NO_PLUGIN_CONFIG, type PluginConfigCollaborators } from '../ipc/plugins/config-channels.ts';
import {
  NO_HOST_SERVICE_PROBES,
  type HostServiceProbeCollaborators,
} from '../ipc/plugins/services/host-service-probes.ts';
import { NO_PACKAGE_PLUGINS, type PackagePluginCollaborators } from '../ipc/plugins/packages/package-contract.ts';
import { NO_HOST_SERVICE_DISPATCHERS, type HostServiceDispatchers } from '../plugin-host/services/calls/dispatchers.ts';
import type { ApplicationServices } from '../ipc/developer/knowledge-sessions.ts';
import type { AttributeGitCommit } from '../ipc/terminal/native-contract.ts';
import { NO_TERMINAL_PLUGINS, type TerminalPluginCollaborators } from '../terminal/launch-contract.ts';
import { NO_PLUGIN_PROCESSES, type PluginProcessPorts } from '../language-services/plugins/contract.ts';
import { secretRefusal } from '../settings/secrets/secret-errors.ts';
import type { PluginStorageRights } from '../settings/settings-channels.ts';
import type { ApplicationReleaseGate } from '../updates/contract.ts';

/** What the host's ports read of a plugin's admitted manifest. */
export interface DeclaredPaths {
  readonly readPaths: readonly string[];
  readonly writePaths: readonly { readonly path: string; readonly kind: string; readonly scope?: string }[];
}

/**
 * What the host asks of the plugin features, which come later than those who ask, or not at all. Functions only: each
 * is answered by the one feature that `provides` it.
 */
export interface PluginCollaborators
  extends
    TerminalPluginCollaborators,
    PluginStorageRights,
    PluginConfigCollaborators,
    HostServiceProbeCollaborators,
    HostServiceDispatchers,
    PackagePluginCollaborators,
    PluginProcessPorts {
  /** The id of the running plugin that a principal stands for in a window; throws for any other. */
  resolvePluginPrincipal(page: Page, principal: PluginPrincipal): string;
  /** The same without asking whether the plugin may still run. */
  resolveIssuedPrincipal(page: Page, principal: PluginPrincipal): string;
  installationIdOf(pluginId: string): string | null;
  pluginForInstallation(installationId: string): string | null;
  /** Null without an admitted manifest. */
  declaredPathsOf(pluginId: string): DeclaredPaths | null;
  /** Where a declared home path of a plugin lies for the asking window's project. */
  homeLocation(pluginId: string, declaredPath: string): string | null;
  /** What all enabled plugins may reach in the asking window's project. */
  pathDeclarations(): readonly PluginPathDeclaration[];
  retainFilePermission: RetainFilePermission;
  /** How the application itself uses services of plugins; null while there is no plugin. */
  applicationServices(): ApplicationServices | null;
  /** The operations of agent tasks that the person allowed a plugin. */
  agentTaskOperations(pluginId: string): readonly string[];
  /** Keeps a web preview's checked screenshot as a resource of the plugin, and answers its ref. */
  sealWebPreviewImage(page: Page, principal: PluginPrincipal, png: Uint8Array): Promise<PluginRef>;
  /** What the toolchains chosen for a folder add to a plugin's process there. The developer workflow provides it. */
  developerEnvironment(cwd: string): Promise<Readonly<Record<string, string | undefined>>>;
  /** Told before a plugin changes anything outside the application. */
  onDispatchedEffect(pluginId: string): void;
  /** Puts a commit down to the agents whose work it contains. */
  readonly attributeGitCommit: AttributeGitCommit;
  /** Asked before the application installs an update of itself. Null when no plugin could lose by it. */
  applicationReleaseGate(): ApplicationReleaseGate | null;

  /** The leased package; throws when the lease is not held under this owner and installation. */
  resolveLeaseForSidecar(ownerId: string, installationId: string, lease: unknown, binding: unknown): unknown;
  /** Draining the leased package must stop this process. */
  recordPackageUser(leased: unknown, user: { page: Page; pluginId: string; processId: string }): void;
  /** `stopAgain` answers whether the tunnel is closed by now. */
  markTunnelClosureUnknown(pluginId: string, operationId: string, stopAgain?: () => Promise<boolean>): void;

  /** The project of an assistant's debug task; throws where the window may not set or clear breakpoints for it. */
  readonly debugTaskOwner: NonNullable<DebugCollaborators['taskOwner']>;

  /** The person's MCP servers for an agent that the plugin has the host start. Null when there are none for it. */
  mcpRuntimeView(page: Page, pluginId: string, consumer: string): McpRegistryProjection | null;
  isGatewayConsumer(pluginId: string): boolean;
  rootGrantIds(ownerId: string): readonly string[];
  joinSchedules(ownerId: string, rootGrantIds: readonly string[], projectKey: string | null): void;
  reevaluateGatewayProject(ownerId: string): Promise<void>;
  /** Tells the gateway's start-up readiness which project is the active one. */
  announceGatewayProject(): void;
  reconcileAutomations(page: Page): void;
  /** By id. The product's: which configuration of agent tools plugins may ask about. */
  agentEnvironmentProjections(): Promise<AgentEnvironmentCatalogue>;
}

export function principalDenied(): Error {
  return new Error(t('ipcErrors.pluginPrincipalDenied'));
}

function refusing(refusal: () => Error): () => never {
  return () => {
    throw refusal();
  };
}

export function leaseNotHeld(): Error {
  return new Error('invalid_package_lease_ref: that package lease is not held here');
}

/** A host without plugins. */
export const NO_PLUGINS: PluginCollaborators = {
  ...NO_TERMINAL_PLUGINS,
  ...NO_PLUGIN_CONFIG,
  ...NO_HOST_SERVICE_PROBES,
  ...NO_HOST_SERVICE_DISPATCHERS,
  ...NO_PACKAGE_PLUGINS,
  ...NO_PLUGIN_PROCESSES,
  assertSetting: refusing(() => secretRefusal('ipcErrors.pluginPrincipalDenied')),
  secretKey: refusing(() => secretRefusal('ipcErrors.pluginPrincipalDenied')),
  resolvePluginPrincipal: refusing(principalDenied),
  resolveIssuedPrincipal: refusing(principalDenied),
  installationIdOf: () => null,
  pluginForInstallation: () => null,
  declaredPathsOf: () => null,
  homeLocation: () => null,
  pathDeclarations: () => [],
  retainFilePermission: refusing(() => new Error('plugin_file_permission_revoked')),
  applicationServices: () => null,
  agentTaskOperations: () => [],
  sealWebPreviewImage: refusing(() => new Error('web_preview_consumer_unavailable')),
  developerEnvironment: () => Promise.resolve({}),
  onDispatchedEffect() {},
  attributeGitCommit: () => Promise.resolve(null),
  applicationReleaseGate: () => null,
  resolveLeaseForSidecar: refusing(leaseNotHeld),
  recordPackageUser: refusing(leaseNotHeld),
  markTunnelClosureUnknown() {},
  debugTaskOwner: refusing(() => new Error('Debug task authority is unavailable')),
  mcpRuntimeView: () => null,
  isGatewayConsumer: () => false,
  rootGrantIds: () => [],
  joinSchedules() {},
  reevaluateGatewayProject: () => Promise.resolve(),
  announceGatewayProject() {},
  reconcileAutomations() {},
  agentEnvironmentProjections: () => Promise.resolve({}),
};

type Name = keyof PluginCollaborators;

/** The collaborators as everybody may keep them from the start, and the way to fill them. */
export function createPluginCollaborators(): {
  readonly plugins: PluginCollaborators;
  readonly provide: (collaborators: Partial<PluginCollaborators>) => void;
} {
  const provided: Partial<PluginCollaborators> = {};
  const forward =
    (name: Name) =>
    (...args: unknown[]): unknown =>
      Reflect.apply(provided[name] ?? NO_PLUGINS[name], undefined, args);
  const forwarders = Object.fromEntries(Object.keys(NO_PLUGINS).map((name) => [name, forward(name as Name)]));
  return {
    plugins: forwarders as unknown as PluginCollaborators,
    provide(collaborators) {
      const taken = Object.keys(collaborators).filter((name) => name in provided);
      if (taken.length > 0) throw new Error(`Another feature provides ${taken.join(', ')} already`);
      Object.assign(provided, collaborators);
    },
  };
}
