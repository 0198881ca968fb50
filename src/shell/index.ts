import type { Shell } from '#contracts/shared/shell/index.ts';
import { Desktop } from './desktop.ts';
import type { ShellOptions } from './options.ts';

export type { ShellOptions } from './options.ts';

/** The part of the shell that windows and messages need. */
export type WindowShell = Pick<
  Shell,
  | 'info'
  | 'ipc'
  | 'setPath'
  | 'getPath'
  | 'ready'
  | 'quit'
  | 'on'
  | 'createWindow'
  | 'windows'
  | 'focusedWindow'
  | 'workArea'
  | 'automationEndpoint'
>;

/** Starts the desktop shell of this process. Windows work after `ready()`. */
export function startShell(options: ShellOptions): WindowShell {
  const desktop = new Desktop(options);
  const { name, version, packaged } = options;
  return {
    info: {
      name,
      version,
      packaged,
      runtime: process.versions.node,
      get engine() {
        return desktop.engine;
      },
    },
    ipc: desktop.ipc,
    setPath: (path, directory) => desktop.paths.set(path, directory),
    getPath: (path) => desktop.paths.get(path),
    ready: () => desktop.ready(),
    quit: () => desktop.quit.start(),
    on: (event, listener) => desktop.quit.on(event, listener),
    createWindow: (window) => desktop.createWindow(window),
    windows: () => desktop.windows,
    focusedWindow: () => desktop.focusedWindow,
    workArea: (bounds) => desktop.displays.areaFor(bounds),
    automationEndpoint: () => desktop.automationEndpoint(),
  };
}
