import type { ConsoleLevel, KeyInput, PagePreferences, Shell, ShellWindow } from '#contracts/shared/shell/index.ts';
import { RUNNING_TERMINAL } from '#contracts/shared/terminal/running-terminal.ts';
import { MIN_WINDOW_SIZE } from './limits.ts';
import { LOCKED_KEYS } from './locked-keys.ts';
import { installNavigationGuards } from './navigation.ts';
import type { WorkbenchWindowRegistry } from './registry.ts';
import {
  defaultBounds,
  fitIntoWorkArea,
  type WindowState,
  type WindowStateStore,
  WindowStateTracker,
} from './window-state.ts';

/** Decides a window's closes; made anew for every window. */
export interface WindowLifecycle {
  /** Answers whether the window may close now. */
  closeAttempt(): boolean;
  rendererGone(): void;
  closed(): void;
}

export type StartupStage = 'window-created' | 'window-shown' | 'renderer-ready-to-show';

export interface WorkbenchWindowPorts {
  readonly shell: Pick<Shell, 'createWindow' | 'workArea'>;
  /** The file address of the workbench page. */
  readonly pageUrl: string;
  readonly page: PagePreferences;
  readonly background: string;
  readonly store: WindowStateStore;
  readonly registry: WorkbenchWindowRegistry;
  readonly folder: string | null;
  readonly lifecycle: (window: ShellWindow) => WindowLifecycle;
  /** Called for every address outside the workbench that the page wanted to open. */
  readonly outsideNavigation: (window: ShellWindow) => (url: string) => void;
  /** Called with every locked key press, so that a menu action on the same keys still works. */
  readonly lockedKey: (window: ShellWindow, input: KeyInput) => void;
  /** Called with the path of each file that the person gave to the page. */
  readonly fileGiven: (path: string) => void;
  readonly onStage?: (stage: StartupStage) => void;
  readonly onConsole?: (level: ConsoleLevel, text: string) => void;
}

function savedPlace(ports: WorkbenchWindowPorts): WindowState | null {
  const state = ports.store.load();
  if (!state) return null;
  try {
    return { ...state, bounds: fitIntoWorkArea(state.bounds, ports.shell.workArea(state.bounds)) };
  } catch (error) {
    console.error('[window-state] failed to restore window geometry:', error);
    return null;
  }
}

/**
 * Opens a workbench window: guarded before its page loads, and shown at once in its final place and
 * colour while the page gets ready.
 */
export function createWorkbenchWindow(ports: WorkbenchWindowPorts): ShellWindow {
  const saved = savedPlace(ports);
  const window = ports.shell.createWindow({
    bounds: saved?.bounds ?? defaultBounds(ports.shell),
    minimum: MIN_WINDOW_SIZE,
    background: ports.background,
    title: 'Vorn',
    page: ports.page,
  });
  const { page } = window;
  ports.onStage?.('window-created');
  window.on('shown', () => ports.onStage?.('window-shown'));
  ports.registry.register(window, ports.folder);
  const lifecycle = ports.lifecycle(window);
  const tracker = new WindowStateTracker(window, ports.store);
  installNavigationGuards(page, ports.pageUrl, ports.outsideNavigation(window), {
    stoppedKeys: LOCKED_KEYS,
    stoppedKeyTakers: RUNNING_TERMINAL,
    keyStopped: (input) => ports.lockedKey(window, input),
  });
  page.on('ready-to-show', () => ports.onStage?.('renderer-ready-to-show'));
  page.onFileGiven(ports.fileGiven);
  if (ports.onConsole) page.onConsole(ports.onConsole);
  page.onGone(() => lifecycle.rendererGone());
  window.onClose((attempt) => {
    if (lifecycle.closeAttempt()) tracker.flush();
    else attempt.preventDefault();
  });
  window.on('closed', () => {
    tracker.dispose();
    lifecycle.closed();
  });
  if (saved?.maximized) window.maximize();
  page.load(ports.pageUrl).catch((error: unknown) => {
    // Who closes the window while it loads wants no page.
    if (!page.destroyed) console.error('[window] the page did not load:', error);
  });
  window.show();
  return window;
}
