import { readdirSync, readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { parsePluginManifestJson } from '#contracts/plugin-api/packages/manifest-json.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';

/** A finished package of the "standard" tier: a command, a panel, a setting, two locales, a secret and an HTTP scope. */
export const SAMPLE_PACKAGE_FOLDER = join(import.meta.dirname, 'sample-package');

/** Fresh at every call, so a test may change it. */
export function readSamplePackage(): { manifest: PluginManifest; files: Map<string, Buffer> } {
  const paths = readdirSync(SAMPLE_PACKAGE_FOLDER, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));
  const files = new Map(
    paths.map((path) => [relative(SAMPLE_PACKAGE_FOLDER, path).replaceAll('\\', '/'), readFileSync(path)]),
  );
  return { manifest: parsePluginManifestJson(files.get('plugin.json')!) as unknown as PluginManifest, files };
}
