/*
 * Assembles the desktop, its services and its signal handling, and returns them as one object. The
 * calls on that object pass straight to the desktop or its parts, so the state stays there and
 * none is kept here.
 */
import type { Shell } from '#contracts/shared/shell/index.ts';
import { Desktop } from './desktop.ts';
import type { ShellOptions } from './options.ts';
import { createChannel } from './ports/host-port.ts';
import { createServices } from './services/services.ts';
import { quitOnSignals } from './signals.ts';
import { careForPage } from './windows/page-care.ts';

export type { ShellOptions } from './options.ts';

/** Starts the desktop shell of this process. Windows work after `ready()`. */
export function startShell(options: ShellOptions): Shell {
  const desktop = new Desktop(options);
  const { name, version, packaged } = options;
  const services = createServices(desktop, options);
  const { messageBox } = services;
  // Set before the shell is returned, so no caller can create a window that goes without this
  // care.
  desktop.onWindow((window) => careForPage(window, { messageBox, giveUp: () => desktop.giveUp() }));
  quitOnSignals({ quit: () => desktop.quit.start(), exit: options.exit });
  // The services are spread first, so a member written out below wins over a service of the same
  // name.
  return {
    ...services,
    info: {
      name,
      version,
      packaged,
      runtime: process.versions.node,
      // A getter, because the engine is read from the desktop at each access; a plain member would
      // keep the value it had at the start.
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
    displaysKnown: () => desktop.displaysKnown(),
    registerSchemes: (names) => desktop.sessions.register(names),
    session: (partition) => desktop.sessions.get(partition),
    createPage: (page) => desktop.createPage(page),
    channel: createChannel,
    metrics: (processIds) => desktop.metrics(processIds),
    automationEndpoint: () => desktop.automationEndpoint(),
  };
}
