/** Small decisions that plugin features get as ports, because each needs collaborators that only the root holds. */
import { access, constants, realpath, stat } from 'node:fs/promises';
import type { ControlRecord } from '#contracts/shared/channels/host.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { McpRegistryProjection } from '../agents/mcp-registry/runtime.ts';
import { GENERATION_FENCED } from '../filesystem/access/workspace-frame.ts';
import type { HostServices } from './feature.ts';
import { leaseNotHeld } from './plugin-collaborators.ts';

type Host<Name extends keyof HostServices> = Pick<HostServices, 'plugins' | Name>;

/** The package that a sidecar runs from. A process that is named is stopped when the package drains. */
export function resolveSidecarPackage(
  { plugins, windowOwnerId }: Host<'windowOwnerId'>,
  page: Page,
  pluginId: string,
  lease: unknown,
  binding: unknown,
  processId?: string,
): unknown {
  const installationId = plugins.installationIdOf(pluginId);
  if (installationId === null) throw leaseNotHeld();
  const leased = plugins.resolveLeaseForSidecar(windowOwnerId(page), installationId, lease, binding);
  if (processId !== undefined) plugins.recordPackageUser(leased, { page, pluginId, processId });
  return leased;
}

/** Who may take a capture of a web preview as context for an agent. */
export function authorizeWebPreviewConsumer(
  { plugins, settings, windowOwnerId }: Host<'settings' | 'windowOwnerId'>,
  page: Page,
  principal: PluginPrincipal,
): { readonly ownerId: string; readonly installationId: string } {
  if (!settings.get()['workbench.webPreview']) throw new Error('web_preview_disabled');
  // What a page shows is the running program's. The person has looked at it before it was sent.
  if (settings.get()['ai.runtimeContext'] === 'never') throw new Error('web_preview_not_shared');
  const pluginId = plugins.resolvePluginPrincipal(page, principal);
  const installationId = plugins.installationIdOf(pluginId);
  if (installationId === null || !plugins.agentTaskOperations(pluginId).includes('attach-context')) {
    throw new Error('web_preview_consumer_denied');
  }
  return { ownerId: windowOwnerId(page), installationId };
}

/** The tool servers that the managed agent runtime of a plugin gets; null for none. */
export function managedRuntimeRegistry(
  { plugins, contexts, settings, windowOwnerId }: Host<'contexts' | 'settings' | 'windowOwnerId'>,
  owner: { readonly ownerId: string; readonly pluginId: string },
): McpRegistryProjection | null {
  const page = contexts.sender();
  if (page === null || windowOwnerId(page) !== owner.ownerId) throw new Error('mcp_registry_stale');
  if (settings.get().plugins[owner.pluginId]?.config?.['ai.mcpRegistry'] === false) return null;
  return plugins.mcpRuntimeView(page, owner.pluginId, 'vorn');
}

/** Where the managed agent runtime of a plugin keeps its state for the project. */
export function managedRuntimeRoot({ plugins }: Host<never>, pluginId: string): string {
  const declared = plugins.declaredPathsOf(pluginId)?.writePaths ?? [];
  const [directory, another] = declared.filter(({ kind, scope }) => kind === 'directory' && scope !== 'machine');
  if (directory === undefined || another !== undefined) {
    throw new Error('runtime_root_undeclared: the package must declare one project runtime directory');
  }
  const location = plugins.homeLocation(pluginId, directory.path);
  if (location === null) throw new Error('runtime_root_undeclared: the managed runtime location cannot be resolved');
  return location;
}

/** The place of a directory that a plugin declared to write, or of any path that it declared to read. */
export function productRootDirectory({ plugins }: Host<never>, pluginId: string, declaredPath: string): string | null {
  const declared = plugins.declaredPathsOf(pluginId);
  const isRoot =
    declared?.readPaths.includes(declaredPath) ||
    declared?.writePaths.some(({ path, kind }) => path === declaredPath && kind === 'directory');
  return isRoot ? plugins.homeLocation(pluginId, declaredPath) : null;
}

/** The place of a path that a plugin declared to read, and only to read. */
export function productLocationFile({ plugins }: Host<never>, pluginId: string, declaredPath: string): string | null {
  const declared = plugins.declaredPathsOf(pluginId);
  const isReadOnly =
    declared?.readPaths.includes(declaredPath) && !declared.writePaths.some(({ path }) => path === declaredPath);
  return isReadOnly ? plugins.homeLocation(pluginId, declaredPath) : null;
}

/** Brings schedules, gateway and automations to the project that a window has moved to. */
export function onProjectActivated(host: Host<'contexts' | 'reportFailure'>, ownerId: string): void {
  const { plugins, contexts } = host;
  const page = contexts.sender();
  plugins.joinSchedules(ownerId, plugins.rootGrantIds(ownerId), page && contexts.projectKey(page));
  plugins.reevaluateGatewayProject(ownerId).catch((error: unknown) =>
    host.reportFailure({
      ownerId: 'main:agent-gateway',
      operationId: 'gateway.project.change',
      code: 'gateway_project_change_failed',
      message: 'The gateway could not follow the window to its project',
      error,
    }),
  );
  plugins.announceGatewayProject();
  if (page !== null) plugins.reconcileAutomations(page);
}

export function reportClosureUnknown(
  host: Host<'reportFailure'>,
  pluginId: string,
  operationId: string,
  stopAgain?: () => Promise<boolean>,
): void {
  host.plugins.markTunnelClosureUnknown(pluginId, operationId, stopAgain);
  host.reportFailure({
    ownerId: `main:plugins:${pluginId}`,
    operationId: 'plugin.tunnel.stop',
    code: 'tunnel_closure_unknown',
    message: `Tunnel ${operationId} did not confirm its local socket closed`,
    error: new Error('tunnel_closure_unknown'),
  });
}

/** The rights of a decoder's caller: they end with its project, its principal, its installation and its page. */
export function captureResourceCaller(
  { plugins, contexts, rooms }: Host<'contexts' | 'rooms'>,
  page: Page,
  principal: PluginPrincipal,
  pluginId: string,
): ControlRecord {
  const frame = contexts.capture(page);
  const installationId = plugins.installationIdOf(pluginId);
  const { signal } = rooms.resourcesFor(page).scope;
  const isSamePlugin = (): boolean => {
    try {
      return plugins.resolvePluginPrincipal(page, principal) === pluginId;
    } catch {
      return false;
    }
  };
  return {
    signal,
    assertCurrent() {
      frame.assertCurrent();
      const isCurrent = frame.run(() => isSamePlugin() && plugins.installationIdOf(pluginId) === installationId);
      if (!isCurrent || signal.aborted) throw new Error(GENERATION_FENCED);
    },
  };
}

/** The plugin in whose data scope a key of the secrets store lies; the empty id for a key that names none. */
export function pluginIdOfSecretKey(key: string): string {
  return key.slice(0, Math.max(key.indexOf(':'), 0));
}

export function reportSubscriptionFailure(
  { reportFailure }: Pick<HostServices, 'reportFailure'>,
  error: unknown,
): void {
  reportFailure({
    ownerId: 'main:plugins',
    operationId: 'subscriptions.source',
    code: 'plugin_subscription_failed',
    message: 'A plugin subscription source failed',
    error,
  });
}

/** What stands in for the folder dialog in an end-to-end run that names a folder; null in every other run. */
export function pickOpenFolder(host: Pick<HostServices, 'automation' | 'environment'>): (() => Promise<string>) | null {
  const named = host.environment['VORN_E2E_OPEN_FOLDER_PICK'];
  if (!host.automation || !named) return null;
  return async () => {
    const folder = await realpath(named);
    if (!(await stat(folder)).isDirectory()) throw new Error('E2E open-folder pick is not a directory');
    await access(folder, constants.R_OK);
    return folder;
  };
}
