/** Which file is started for a server: the project's own, the person's, the application's, or one that is installed for it. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { InstallProgress } from '#contracts/shared/lsp/install-progress.ts';
import type { LanguageServerConfig } from '#core/shared/lsp/capabilities.ts';
import { ESLINT_LANGUAGE_SERVER_ID, RUFF_LANGUAGE_SERVER_ID } from '#core/shared/lsp/default-servers.ts';
import { isInsideFsPath } from '../../platform/paths/comparable-path.ts';
import { environmentValue } from '../../platform/process/environment.ts';
import type {
  LanguageServerInstaller,
  LanguageServerLaunch,
  LanguageServerRuntime,
  LaunchResolver,
  RuntimeOverrides,
} from '../contract.ts';
import { codeOf } from '../errors.ts';
import { realFile } from './existing-paths.ts';
import {
  bundleMissing,
  launchFromManifest,
  MANIFEST_FILE_NAME,
  manifestEntry,
  parseRuntimeManifest,
} from './manifest.ts';
import { DEV_SERVER_ENTRIES, isProductLanguageServerConfig, MANAGED_SERVER_CATALOG } from './product-servers.ts';
import { resolveProjectEslintLaunch, resolveProjectRuffLaunch, type ProjectTools } from './project-local.ts';
import { defaultRuntime, isolateEslintLaunch, overlaid } from './runtime.ts';
import { commandOnPath } from './spawn.ts';

export const SERVER_UNKNOWN = 'VORN_LSP_SERVER_UNKNOWN';

/** Fails with "ENOENT" when the command is not on the search path. */
export function resolveExternalLanguageServerLaunch(
  config: LanguageServerConfig,
  runtime: LanguageServerRuntime,
): LanguageServerLaunch {
  const inherited = overlaid(runtime.environment, config.env);
  const PATH = runtime.pathWithUserToolDirectories(environmentValue(inherited, 'PATH') ?? '');
  const env = overlaid(inherited, { PATH });
  const command = commandOnPath(config.id, config.command, env);
  return { source: 'custom', kind: 'custom', command, args: [...config.args], env };
}

/** The copy among the dependencies of an application that runs unpackaged. */
export function devServerLaunch(
  config: LanguageServerConfig,
  runtime: LanguageServerRuntime,
): LanguageServerLaunch | undefined {
  const installed = (entry: string | undefined): string | null =>
    entry === undefined || runtime.isPackaged ? null : realFile(join(runtime.appPath, 'node_modules', entry));
  const command = installed(DEV_SERVER_ENTRIES.get(config.id));
  if (command === null) return undefined;
  const typescriptSdkPath = installed(MANAGED_SERVER_CATALOG.get(config.id)?.typescriptSdkEntry);
  return {
    source: 'development',
    kind: 'script',
    command,
    args: [...config.args],
    env: overlaid(runtime.environment, config.env),
    ...(typescriptSdkPath !== null && { typescriptSdkPath }),
  };
}

/** From the runtime directory or the application's dependencies; a server of the person's own from the search path. */
export function resolveLanguageServerLaunch(
  config: LanguageServerConfig,
  workspaceRoot: string,
  overrides: RuntimeOverrides,
): LanguageServerLaunch {
  const runtime = defaultRuntime(overrides);
  if (!isProductLanguageServerConfig(config)) return resolveExternalLanguageServerLaunch(config, runtime);
  const manifestPath = join(runtime.runtimeRoot, MANIFEST_FILE_NAME);
  const manifest = existsSync(manifestPath) ? parseRuntimeManifest(manifestPath) : null;
  if (manifest && manifestEntry(manifest, runtime, config.id) !== undefined)
    return launchFromManifest(config, workspaceRoot, runtime, manifest);
  const launch = devServerLaunch(config, runtime);
  if (launch === undefined) throw bundleMissing(config.id, runtime);
  return launch;
}

/** What is merely missing may be installed. A manifest that is broken or leads outside is reported. */
function isInstallableBundleFailure(error: unknown): boolean {
  return codeOf(error) === 'VORN_LSP_BUNDLE_MISSING' || codeOf(error) === 'VORN_LSP_RESOURCE_MISSING';
}

export function createOnDemandLanguageServerResolver(
  installer: LanguageServerInstaller,
  onProgress: (progress: InstallProgress) => void,
  projectTools: ProjectTools,
): LaunchResolver {
  return async (config, workspaceRoot, overrides) => {
    if (!isProductLanguageServerConfig(config)) return resolveLanguageServerLaunch(config, workspaceRoot, overrides);
    const local =
      (await resolveProjectRuffLaunch(config, workspaceRoot, projectTools, overrides.environment)) ??
      resolveProjectEslintLaunch(config, workspaceRoot, overrides.environment);
    if (local) return local;

    const isEslint = config.id === ESLINT_LANGUAGE_SERVER_ID;
    let notOnPath: Error | undefined;
    try {
      if (!isEslint && config.id !== RUFF_LANGUAGE_SERVER_ID) {
        const launch = resolveExternalLanguageServerLaunch(config, defaultRuntime(overrides));
        // A command of the application's own dependencies is not the person's, and may be another package's.
        if (!isInsideFsPath(launch.command, join(overrides.appPath, 'node_modules'))) return launch;
      }
    } catch (error) {
      if (codeOf(error) !== 'ENOENT') throw error;
      notOnPath = error as Error;
    }

    const fromRuntime = (runtime: RuntimeOverrides): LanguageServerLaunch => {
      const launch = resolveLanguageServerLaunch(config, workspaceRoot, runtime);
      return isEslint ? isolateEslintLaunch(launch) : launch;
    };
    let notInRuntime: unknown;
    try {
      return fromRuntime(overrides);
    } catch (error) {
      if (!isInstallableBundleFailure(error)) throw error;
      notInRuntime = error;
    }

    try {
      const { root } = await installer.ensureInstalled(config.id, onProgress);
      return fromRuntime({ ...overrides, isPackaged: true, runtimeRoot: root });
    } catch (error) {
      // Without a package, what the person can do about it is to install the command.
      if (notOnPath && codeOf(error) === SERVER_UNKNOWN)
        throw Object.assign(new Error(notOnPath.message, { cause: error }), { code: SERVER_UNKNOWN });
      throw error instanceof Error ? error : notInRuntime;
    }
  };
}
