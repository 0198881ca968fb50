/*
 * Answers where a developer tool comes from, using only what lies in the application's own folder.
 * The catalogue is read when first asked for, shipped tools are looked up by id, and acquiring a
 * package is always rejected.
 */
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { shippedAdapter } from '../developer/debug/shipped-adapters.ts';
import { type DeveloperToolSource, developerToolError } from '../developer/debug/tools/contract.ts';
import { shippedPrettier } from '../developer/quality/prettier-installation.ts';
import type { HostServices } from './feature.ts';

const CATALOG_FILE = 'scripts/developer-tools/packages.catalog.json';

/** The tools that came with the application, and the catalogue of all. Nothing can be downloaded. */
export function composeDeveloperTools({ shell, built, userDataDirectory }: HostServices): DeveloperToolSource {
  const appPath = shell.getPath('app');
  let catalog: Promise<unknown> | undefined;
  return {
    stagingRoot: path.join(userDataDirectory, 'DeveloperTools', 'staging'),
    // The promise is kept and not the parsed value, so calls that overlap share one read. Its
    // outcome stays for the life of this object.
    catalog: () =>
      (catalog ??= readFile(path.join(appPath, CATALOG_FILE), 'utf8').then((text): unknown => JSON.parse(text))),
    acquire: ({ packageId }) =>
      Promise.reject(developerToolError('VORN_DEVTOOL_INSTALL_FAILED', `No package store can install ${packageId}`)),
    // Prettier has its own lookup; any other id is tried as a debug adapter, and one without an
    // adapter gets that lookup's empty result.
    shipped(toolId) {
      if (toolId === 'prettier') return shippedPrettier(appPath);
      const adapter = shippedAdapter(toolId, { appPath, built });
      return adapter && { root: adapter.folder, version: adapter.version, digest: '', entry: adapter.entry };
    },
  };
}
