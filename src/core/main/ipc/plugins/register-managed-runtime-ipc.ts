/*
 * Answers a window's requests to inspect or to ensure the managed OpenCode runtime. Each handler
 * checks the principal's capability before it asks for the manager. The identity that the manager
 * gives is then put through one version check, made at registration and shared by both handlers,
 * and its outcome goes into the answer.
 */
import { type ChannelRegistrar, sendEvent } from '#contracts/shared/channels/host.ts';
import { managedRuntimeChannels } from '#contracts/shared/channels/plugins/managed-runtime.ts';
import { createManagedRuntimeVersionProbe, packageIdentityOf } from './managed-runtime-identity.ts';
import type { ManagedRuntimeHost, PackagePluginCollaborators } from './packages/package-contract.ts';

export interface ManagedRuntimeIpcPorts extends Pick<PackagePluginCollaborators, 'authorizeCapability'> {
  readonly manager: () => Promise<ManagedRuntimeHost>;
  readonly expectedVersion: string | undefined;
  readonly probeVersion: (executable: string) => Promise<string>;
  readonly onDispatchedEffect?: (pluginId: string) => void;
}

const CAPABILITY = 'managed-opencode';

export function registerManagedRuntimeIpc(ipc: ChannelRegistrar, deps: ManagedRuntimeIpcPorts): void {
  const isVerified = createManagedRuntimeVersionProbe(deps.probeVersion, deps.expectedVersion);

  ipc.handle(managedRuntimeChannels.managedRuntimeInspectOpenCode, async ({ page }, principal) => {
    deps.authorizeCapability(page, principal, CAPABILITY);
    const identity = await (await deps.manager()).inspectOpenCode();
    // When nothing is found, the empty identity is the answer and no version is probed.
    return identity && packageIdentityOf(identity, await isVerified(identity));
  });

  ipc.handle(managedRuntimeChannels.managedRuntimeEnsureOpenCode, async ({ page }, principal) => {
    const pluginId = deps.authorizeCapability(page, principal, CAPABILITY);
    const manager = await deps.manager();
    // Reported once the manager is at hand and before the work starts: a manager that fails to
    // load reports no effect, while an ensure that fails later has already been reported.
    deps.onDispatchedEffect?.(pluginId);
    const identity = await manager.ensureOpenCode((progress) => {
      // The work can outlast the window, so progress for a destroyed page is dropped while the
      // ensure itself goes on.
      if (!page.destroyed) sendEvent(page, managedRuntimeChannels.onManagedRuntimeInstallProgress, progress);
    });
    return packageIdentityOf(identity, await isVerified(identity));
  });
}
