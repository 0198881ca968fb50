/*
 * Serves reading, refreshing and changing the developer environment of a folder. Each handler
 * turns the folder into its canonical root through one shared step, then hands that root, not the
 * folder as sent, to the asking window's host.
 */
import { developerEnvironmentChannels } from '#contracts/shared/channels/developer/environment.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { DeveloperEnvironmentHost } from '../../developer/environment/environment-host.ts';

export interface EnvironmentIpcPorts {
  readonly host: (page: Page) => Pick<DeveloperEnvironmentHost, 'snapshotFor' | 'refreshFor' | 'selectFor'>;
  /** The canonical form of one of the asking window's roots, or null. */
  readonly workspaceRoot: (requested: string) => string | null;
}

export function registerDeveloperEnvironmentIpc(channels: ChannelRegistrar, ports: EnvironmentIpcPorts): void {
  const { devEnvSnapshot, devEnvRefresh, devEnvSelect } = developerEnvironmentChannels;
  // The root is settled before the host is fetched, so a folder that is not open fails without
  // touching any host. It runs inside each call, which lets a folder closed since the last request
  // be noticed.
  const open = (page: Page, folder: string) => {
    const root = ports.workspaceRoot(folder);
    if (root === null) throw new Error('Workspace root is not open');
    return { root, host: ports.host(page) };
  };
  channels.handle(devEnvSnapshot, ({ page }, folder) => {
    const { root, host } = open(page, folder);
    return host.snapshotFor(root);
  });
  channels.handle(devEnvRefresh, ({ page }, folder) => {
    const { root, host } = open(page, folder);
    return host.refreshFor(root);
  });
  channels.handle(devEnvSelect, ({ page }, folder, patch) => {
    const { root, host } = open(page, folder);
    return host.selectFor(root, patch);
  });
}
