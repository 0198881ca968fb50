/*
 * Reads the manifest of a package already in a folder, and derives from it what an update needs to
 * know. The bounded read is the base: it throws on failure, while the two readers above it turn a
 * failed read or check into null. The expected id is the folder's own name unless a caller gives
 * another, as it must for a folder not named after its plugin.
 */
import { existsSync } from 'node:fs';
import path from 'node:path';
import { PLUGIN_MANIFEST_MAX_BYTES } from '#contracts/plugin-api/contracts/identity.ts';
import { PLUGIN_MANIFEST_FILE } from '#contracts/plugin-api/packages/artifacts/references.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { readRegularFileBoundedSync } from '../../../../filesystem/reads/bounded-read.ts';
import { packageManifestOf, validateManifest } from '../../admission/manifests/package-manifest.ts';
import { pluginUpdateCandidate, type PluginUpdateCandidate } from '../../updates/rules/candidates.ts';

export function manifestBytesAt(directory: string): Buffer {
  return readRegularFileBoundedSync(path.join(directory, PLUGIN_MANIFEST_FILE), PLUGIN_MANIFEST_MAX_BYTES);
}

/** Null unless the folder has a valid manifest of that plugin. Nothing has proven it: run no code on its word. */
export function readManifestAt(directory: string, id = path.basename(directory)): PluginManifest | null {
  try {
    const hasMain = (entry: string): boolean => existsSync(path.join(directory, entry));
    return packageManifestOf(id, manifestBytesAt(directory), validateManifest, hasMain);
  } catch {
    return null;
  }
}

export function updateCandidateAt(directory: string, id: string): PluginUpdateCandidate | null {
  const manifest = readManifestAt(directory, id);
  // A null manifest passes straight through as the answer.
  return manifest && pluginUpdateCandidate(manifest);
}
