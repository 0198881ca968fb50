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
