/*
 * Gives the built-in library's modules their addresses in a container, with the library's digest
 * in the path, and derives the directory they are read from.
 */
import { join } from 'node:path';
import { PLUGIN_BUILTIN_STD } from '#contracts/plugin-api/workers/builtin-library.ts';
import type { AssetPin } from './pinned-reads.ts';

export interface PluginBuiltinStdAsset extends AssetPin {
  /** Below the library's directory. */
  readonly file: string;
}

/** The library's modules by their addresses in one container. */
export function pluginBuiltinStdAssets(origin: string): ReadonlyMap<string, PluginBuiltinStdAsset> {
  const { digest, assets } = PLUGIN_BUILTIN_STD;
  return new Map(assets.map((asset) => [`${origin}/std/${digest}/${asset.file}`, asset]));
}

export function pluginBuiltinStdAsset(origin: string, url: string): PluginBuiltinStdAsset | null {
  return pluginBuiltinStdAssets(origin).get(url) ?? null;
}

/**
 * Leaves two levels: `/a/b/runtime` gives `/a/plugin-std/v1`, so the library lies outside the
 * runtime directory.
 */
export function pluginBuiltinStdDirectory(runtimeDirectory: string): string {
  return join(runtimeDirectory, '../../plugin-std/v1');
}
