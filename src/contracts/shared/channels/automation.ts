/*
 * Declares argument-less, one-way messages through one helper and spreads the container probe
 * channels into the same family, so both sit side by side as members.
 */
import { oneWay } from './channel.ts';
import { pluginContainerProbeChannels } from './plugins/containers.ts';

/**
 * `command('save')` yields the channel `app:automation-save`; the explicit binding replaces the
 * default `project`, so an order belongs to the window, not to the project it shows.
 */
const command = (name: string) => oneWay<() => void>(`app:automation-${name}`, [], { binding: 'window' });

/** Orders of an outside driver to the application. They exist in automated end-to-end runs only. */
export const automationChannels = {
  automationQuit: command('quit'),
  automationSave: command('save'),
  automationReloadFromDisk: command('reload-from-disk'),
  automationRunWithoutDebug: command('run-without-debug'),
  automationOpenFolder: command('open-folder'),
  automationImportCoverage: command('import-coverage'),
  automationProfileCurrentFile: command('profile-current-file'),
  automationProfileStop: command('profile-stop'),
  automationProfileReveal: command('profile-reveal'),
  automationProfileOpen: command('profile-open'),
  automationOpenSettings: command('open-settings'),
  ...pluginContainerProbeChannels,
};
