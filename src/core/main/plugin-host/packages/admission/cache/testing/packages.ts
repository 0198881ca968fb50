import { chmodSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';

import { pluginPackageInventoryFromDirectory } from '../content/directory-inventory.ts';
import type { PluginPackageInventory } from '../contract.ts';
import { PLUGIN_PACKAGE_CACHE_DIRECTORY, QUOTA_LEASE } from '../storage/layout.ts';

export interface WrittenPackage extends PluginPackageInventory {
  readonly source: string;
}

/** A package of the plugin "sample" whose manifest names all its files. */
export function writePackage(source: string, data: Record<string, string | Buffer> = {}): WrittenPackage {
  const manifest = { id: 'sample', main: 'main.js', build: { packageData: Object.keys(data) } };
  for (const [name, content] of Object.entries({
    'plugin.json': JSON.stringify(manifest),
    'main.js': 'run()',
    ...data,
  })) {
    mkdirSync(path.dirname(path.join(source, name)), { recursive: true });
    writeFileSync(path.join(source, name), content);
  }
  return { source, ...pluginPackageInventoryFromDirectory(source) };
}

export function rootsIn(profile: string): { cacheRoot: string; pluginsRoot: string } {
  return { cacheRoot: path.join(profile, PLUGIN_PACKAGE_CACHE_DIRECTORY), pluginsRoot: path.join(profile, 'plugins') };
}

/** The names in a cache root, without the one that always stays. */
export function cacheEntries(root: string): string[] {
  return readdirSync(root).filter((name) => name !== QUOTA_LEASE);
}

/** Writes a sealed file in place, as another program of the same user could. */
export function tamper(file: string, content: string): void {
  chmodSync(file, 0o600);
  writeFileSync(file, content);
  chmodSync(file, 0o400);
}
