/*
 * Picks from the host services what the language packages and plugin launches need.
 */
import { join } from 'node:path';
import { ARCHIVE_WORKER_NAME, archiveWorkerAt } from '../../language-services/packages/archive/tasks.ts';
import type { StorePlaces } from '../../language-services/packages/hosts.ts';
import type { PluginLaunchPorts } from '../../language-services/plugins/launch.ts';
import type { HostServices } from '../feature.ts';

/** Where this host finds its catalogues and stores. Instances share the stores, whatever profile each runs on. */
export function storePlaces({ shell, environment, worker }: HostServices): StorePlaces {
  return {
    packaged: shell.info.packaged,
    resourcesPath: shell.getPath('resources'),
    appPath: shell.getPath('app'),
    override: environment['VORN_LSP_CATALOG'],
    // With app data at `/data` and an application named `app`, `x` becomes `/data/app/x`. It does
    // not build on `userDataDirectory`, so a different one does not move the stores.
    appDataRoot: (name) => join(shell.getPath('appData'), shell.info.name, name),
    fetch: (url, options) => fetch(url, options),
    archiveWorker: archiveWorkerAt(worker(ARCHIVE_WORKER_NAME)),
  };
}

export function pluginLaunchPorts({ plugins, person }: HostServices): PluginLaunchPorts {
  // `environment` and `platform` follow the spread, so they win over collaborators of the same
  // name.
  return { ...plugins, environment: person.variables, platform: process.platform };
}
