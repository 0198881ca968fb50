import path from 'node:path';
import {
  PLUGIN_DECODER_SCHEME,
  PLUGIN_MIGRATION_SCHEME,
  PLUGIN_VISUAL_SCHEME,
} from '#contracts/plugin-api/contracts/schemes.ts';
import { PLUGIN_CONTAINER_SCHEME } from '#contracts/plugin-api/workers/runtime-graph.ts';
import type { Shell } from '#contracts/shared/shell/index.ts';
import type { PluginDevelopmentSession } from '../../plugin-host/development/session-selection.ts';
import type { PluginHostComposition } from '../../plugin-host/manager/composition.ts';

export type { PluginDevelopmentSession, PluginHostComposition };

export const EMPTY_PLUGIN_HOST_COMPOSITION: PluginHostComposition = Object.freeze({});

export interface PluginStartup {
  readonly pluginsAvailable: boolean;
  readonly pluginHost: PluginHostComposition;
  readonly pluginDevelopment: PluginDevelopmentSession | null;
}

export type HomeEnvironment = (home: string, source: NodeJS.ProcessEnv) => NodeJS.ProcessEnv;

/** Selects the session that the command line asks for, and moves user data, home and variables into it. */
export type PluginDevelopmentStartup = (
  environment: HomeEnvironment,
  argv: readonly string[],
) => PluginDevelopmentSession | null;

/** The first thing the host does: the shell takes schemes only before it is ready. */
export function registerSandboxSchemes(shell: Shell): void {
  shell.registerSchemes([
    PLUGIN_VISUAL_SCHEME,
    PLUGIN_DECODER_SCHEME,
    PLUGIN_MIGRATION_SCHEME,
    PLUGIN_CONTAINER_SCHEME,
  ]);
}

/**
 * Runs before anybody reads the user-data or home directory, since a development session moves both. The product isn't
 * loaded by then: `withPluginHost` adds what it gives plugins.
 */
export function initializePluginStartup(
  environment: HomeEnvironment,
  argv: readonly string[],
  startDevelopment: PluginDevelopmentStartup = () => null,
): PluginStartup {
  const pluginsAvailable = !argv.includes('--disable-plugins');
  return Object.freeze({
    pluginsAvailable,
    pluginHost: EMPTY_PLUGIN_HOST_COMPOSITION,
    pluginDevelopment: pluginsAvailable ? startDevelopment(environment, argv) : null,
  });
}

/** The same start with the product's composition, unless plugins are turned off. */
export function withPluginHost(startup: PluginStartup, pluginHost: PluginHostComposition | undefined): PluginStartup {
  return startup.pluginsAvailable && pluginHost ? Object.freeze({ ...startup, pluginHost }) : startup;
}

const HOME_VARIABLES = [
  'HOME',
  'USERPROFILE',
  'APPDATA',
  'LOCALAPPDATA',
  'XDG_CONFIG_HOME',
  'XDG_DATA_HOME',
  'XDG_STATE_HOME',
];

/** A copy of the variables in which nothing leads a program or a shell to the person's own home. */
export function isolatedHomeEnvironment(
  home: string,
  source: NodeJS.ProcessEnv,
  platform: NodeJS.Platform = process.platform,
): NodeJS.ProcessEnv {
  const isolated = { ...source };
  delete isolated['ZDOTDIR'];
  delete isolated['HISTFILE'];
  for (const name of HOME_VARIABLES) isolated[name] = home;
  if (platform === 'win32') {
    isolated['HOMEDRIVE'] = path.win32.parse(home).root.slice(0, 2);
    isolated['HOMEPATH'] = home.slice(2) || '\\';
  }
  return isolated;
}
