/**
 * The one permission for code of a project that nobody started: linters, build scripts, formatters and the like. A
 * person gives it for one project; without it only tools run that take nothing but data from a project.
 */
import type { HostServices } from './feature.ts';

type Host = Pick<HostServices, 'access' | 'settings'>;

/** The person's file for a project goes by the folder's name as it was opened. */
export function settingsFolder({ access, settings }: Host, root: string): string {
  const { activeWorkspace } = settings;
  return activeWorkspace !== null && access.workspaceRoot(activeWorkspace) === root ? activeWorkspace : root;
}

/** For a folder of the asking window's project, or one inside it. */
export function mayRunProjectCode(host: Host, folder: string): boolean {
  const root = host.access.workspaceRootForPath(folder);
  return root !== null && host.settings.getFor(settingsFolder(host, root)).allowProjectCode;
}

/** The person allows it for all folders that the asking window shows now. */
export function allowProjectCode(host: Host): void {
  for (const root of host.access.workspaceRoots())
    host.settings.setProjectFor(settingsFolder(host, root), { allowProjectCode: true });
}
