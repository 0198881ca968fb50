import { createHash } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { Environment } from '../../platform/process/environment.ts';
import { comparableFsPath } from '../../platform/paths/comparable-path.ts';
import type { LanguageServerLaunch, LanguageServerRuntime, RuntimeOverrides } from '../contract.ts';

export function defaultRuntime(overrides: RuntimeOverrides): LanguageServerRuntime {
  const { isPackaged = false, platform = process.platform, arch = process.arch, environment } = overrides;
  const appPath = resolve(overrides.appPath);
  const home = isPackaged ? (overrides.resourcesPath ?? join(appPath, 'resources')) : join(appPath, 'assets');
  return {
    isPackaged,
    appPath,
    runtimeRoot: resolve(overrides.runtimeRoot ?? join(home, 'language-servers')),
    cacheRoot: resolve(overrides.cacheRoot ?? join(overrides.userDataPath, 'LanguageServers')),
    platform,
    arch,
    environment,
    pathWithUserToolDirectories: overrides.pathWithUserToolDirectories ?? ((path) => path),
  };
}

/** The directory in which a server keeps what it knows of one workspace. It exists afterwards. */
export function workspaceStoragePath(
  cacheRoot: string,
  serverId: string,
  workspaceRoot: string,
  platform: NodeJS.Platform,
): string {
  const workspaceId = createHash('sha256').update(comparableFsPath(workspaceRoot, platform)).digest('hex').slice(0, 20);
  const directory = join(cacheRoot, serverId.replaceAll(/[^\w.-]/g, '_'), workspaceId);
  mkdirSync(directory, { recursive: true });
  return directory;
}

/** Later variables win. On Windows they do so whatever their case, or a child would get both "Path" and "PATH". */
export function overlaid(...layers: readonly (Environment | undefined)[]): Environment {
  const variables = layers.flatMap((layer) => Object.entries(layer ?? {}));
  const nameOf = (name: string): string => (process.platform === 'win32' ? name.toUpperCase() : name);
  return Object.fromEntries(new Map(variables.map((variable) => [nameOf(variable[0]), variable])).values());
}

/** Otherwise ESLint's server asks a package manager for its global folder, and runs what it finds there. */
export function isolateEslintLaunch(launch: LanguageServerLaunch): LanguageServerLaunch {
  return { ...launch, env: overlaid(launch.env, { PATH: '', NODE_PATH: '' }) };
}
