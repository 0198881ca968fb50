/** On Windows a helper of the application holds a sidecar's script by its digest, and runs it. */
import { join } from 'node:path';
import type { Environment } from '../../../../platform/process/environment.ts';
import { markLauncherRoot } from '../../../../platform/process/process-tree.ts';
import type { SpawnOptions, SupervisedChild } from '../../../../platform/process/supervised-child.ts';
import { isRunnableLauncher } from '../../../packages/admission/cache/protection/native-launcher.ts';
import { PluginSidecarLaunchError } from '../../../packages/installation/sidecar-launch-cache.ts';

export const PLUGIN_SIDECAR_LAUNCHER_EXECUTABLE = 'vorn-sidecar-launcher.exe';
const FOLDER = 'plugin-sidecar-launcher';

/**
 * `cwd` and `env` are meant for the launcher process itself; `args` are the script's own and reach
 * it through the launcher's command line.
 */
export interface ProtectedLaunch {
  readonly launcher: string;
  readonly scriptPath: string;
  readonly digest: string;
  readonly args: readonly string[];
  readonly cwd: string | undefined;
  readonly env: Environment;
  /** Whether the script gets an input. */
  readonly stdin: boolean;
}

export function pluginSidecarNativeLauncherPath(location: {
  readonly packaged: boolean;
  readonly resourcesPath: string;
  readonly appPath: string;
  readonly architecture?: string;
}): string {
  // Only the unpackaged layout has a folder for each architecture: on x64 the path ends in
  // `plugin-sidecar-launcher/bin/win32-x64/vorn-sidecar-launcher.exe`, while a packaged one has
  // the program directly in `plugin-sidecar-launcher` under the resources.
  const { packaged, resourcesPath, appPath, architecture = process.arch } = location;
  const folder = packaged
    ? join(resourcesPath, FOLDER)
    : join(appPath, 'src/core/native', FOLDER, 'bin', `win32-${architecture}`);
  return join(folder, PLUGIN_SIDECAR_LAUNCHER_EXECUTABLE);
}

/** The child is the launcher; the script ends with its tree. */
export function spawnWindowsProtectedSidecar<Child extends SupervisedChild>(
  { launcher, scriptPath, digest, args, cwd, env, stdin }: ProtectedLaunch,
  spawn: (program: string, argv: readonly string[], options: SpawnOptions) => Child,
  platform: NodeJS.Platform = process.platform,
): Child {
  // Both conditions are checked before anything is spawned, so this error leaves no process
  // behind. There is no fallback to a plain start here.
  if (platform !== 'win32' || !isRunnableLauncher(launcher)) {
    throw new PluginSidecarLaunchError('immutable_launch_unavailable', 'immutable_launch_unavailable');
  }
  // The script's arguments come after `--`, so a plugin argument such as `--digest` stays apart
  // from the launcher's own options.
  const argv = ['--runtime', process.execPath, '--script', scriptPath, '--digest', digest, '--', ...args];
  const child = spawn(launcher, argv, { ...(cwd && { cwd }), env, stdio: [stdin ? 'pipe' : 'ignore', 'pipe'] });
  // The mark is set before the child is handed back, so a caller that ends the tree already has a
  // marked child.
  markLauncherRoot(child);
  return child;
}
