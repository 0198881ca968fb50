import { isPluginManifestRecord, type PluginManifestRecord } from './manifest-reading.ts';

/** The bytes of "plugin.json" as a record that no rule has seen yet. Throws for what is no JSON object in UTF-8. */
export function parsePluginManifestJson(bytes: Uint8Array): PluginManifestRecord {
  const manifest: unknown = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
  if (!isPluginManifestRecord(manifest)) throw new SyntaxError('plugin.json must hold a JSON object');
  return manifest;
}
