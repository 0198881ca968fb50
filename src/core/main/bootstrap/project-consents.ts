import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import type { HostServices } from './feature.ts';

type Services = Pick<HostServices, 'access' | 'settings'>;

/** The person's file for a project goes by the folder's name as it was opened. */
export function settingsFolderOf({ access, settings }: Services, root: string): string {
  const { activeWorkspace } = settings;
  return activeWorkspace !== null && access.workspaceRoot(activeWorkspace) === root ? activeWorkspace : root;
}

/** Whether agents get what the running program shows. It is given for one project at a time. */
export function runtimeConsentOf(services: Services, root: string): SettingsSnapshot['ai.runtimeContext'] {
  return services.settings.getProjectLayerFor(settingsFolderOf(services, root))['ai.runtimeContext'] ?? 'ask';
}

/**
 * The one permission for code of a project that nobody started: linters, build scripts, formatters and the like. Whatever
 * starts by itself asks here, for a folder of the asking window's project; without it nothing but data counts.
 */
export function mayRunProjectCode(services: Services, folder: string): boolean {
  const root = services.access.workspaceRootForPath(folder);
  return root !== null && services.settings.getFor(settingsFolderOf(services, root)).allowProjectCode;
}

/** The person gives it for all folders that the asking window shows now. */
export function allowProjectCode(services: Services): void {
  for (const root of services.access.workspaceRoots())
    services.settings.setProjectFor(settingsFolderOf(services, root), { allowProjectCode: true });
}
