/*
 * Joins two sources of tools into one: the store that installs them, and a lookup of those that
 * ship with the application.
 */
import { shippedAdapter } from '../../developer/debug/shipped-adapters.ts';
import type { DeveloperToolSource } from '../../language-services/packages/developer-tools.ts';
import { shippedPrettier } from '../../developer/quality/prettier-installation.ts';
import { createDeveloperToolsStore } from '../../language-services/packages/hosts.ts';
import type { HostServices } from '../feature.ts';
import { storePlaces } from './tool-ports.ts';

/** The tools that came with the application, and the store that installs the others. */
export function composeDeveloperTools(host: HostServices): DeveloperToolSource {
  const { shell, built } = host;
  const appPath = shell.getPath('app');
  return {
    ...createDeveloperToolsStore(storePlaces(host)),
    // Stands after the spread, so it replaces a `shipped` of the store. Prettier has a lookup of
    // its own, and other ids are tried as debug adapters. An id unknown there gives its empty
    // result back unchanged.
    shipped(toolId) {
      if (toolId === 'prettier') return shippedPrettier(appPath);
      const adapter = shippedAdapter(toolId, { appPath, built });
      return adapter && { root: adapter.folder, version: adapter.version, digest: '', entry: adapter.entry };
    },
  };
}
