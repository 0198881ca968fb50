import { join } from 'node:path';
import type { PluginRuntimeAssets } from './runtime-publication.ts';

/** Put in by the build. */
declare const PLUGIN_RUNTIME_BUILD: PluginRuntimeAssets | undefined;

/** Sources that run without a build have records that no file matches, so that no container gets a runtime. */
const UNBUILT = Object.freeze({ file: 'unbuilt.mjs', digest: '0'.repeat(64), length: 1 });

/** The runtimes of a container's workers, as the build pinned them. */
export const PLUGIN_RUNTIME_ASSETS: PluginRuntimeAssets =
  typeof PLUGIN_RUNTIME_BUILD === 'undefined'
    ? { worker: UNBUILT, compute: UNBUILT, relay: UNBUILT }
    : PLUGIN_RUNTIME_BUILD;

/** What `PluginContainerPages` needs of the build in the directory `built`. */
export function builtContainerRuntime(built: string): {
  readonly runtimeDirectory: string;
  readonly runtimes: PluginRuntimeAssets;
  readonly loader: string;
} {
  const runtimeDirectory = join(built, 'runtime');
  return {
    runtimeDirectory,
    runtimes: PLUGIN_RUNTIME_ASSETS,
    loader: join(runtimeDirectory, 'container-loader.js'),
  };
}
