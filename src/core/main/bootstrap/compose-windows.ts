/*
 * Builds the function that opens workbench windows, and picks the colours that the shell's dialogs
 * and a new window's background take from the current theme. What is the same for every window,
 * such as the store for window state, is made once when the ports are composed. Colours, bridge
 * arguments and navigation questions are worked out anew for each window that opens, from the
 * settings and ports as they are then.
 */
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { bridgeArguments } from '#contracts/shared/channels/bridge-arguments.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Appearance, ConsoleLevel, KeyInput, Shell, ShellWindow } from '#contracts/shared/shell/index.ts';
import { BUILTIN_THEMES, findTheme, VORN_DARK } from '#core/shared/themes/builtin.ts';
import { themeCssVars } from '#core/shared/themes/css-variables.ts';
import type { Theme } from '#core/shared/themes/theme.ts';
import { VersionedDocumentStore } from '../filesystem/durable/versioned-document-store.ts';
import type { SettingsStore } from '../settings/settings-store.ts';
import { rememberFirstColour } from '../windows/first-window.ts';
import { MAX_WINDOW_STATE_BYTES } from '../windows/limits.ts';
import { createOutsideNavigation, displayHost } from '../windows/navigation.ts';
import type { WorkbenchWindowRegistry } from '../windows/registry.ts';
import { createWorkbenchWindow } from '../windows/workbench-window.ts';
import { WINDOW_STATE_FILE, windowStateSchema, WindowStateStore } from '../windows/window-state.ts';
import type { MainStartupMetrics } from './start/startup-metrics.ts';
import type { WindowLifecycles } from './window-lifecycles.ts';

export interface WindowCompositionPorts {
  readonly shell: Shell;
  readonly built: string;
  readonly userDataDirectory: string;
  readonly settings: SettingsStore;
  readonly registry: WorkbenchWindowRegistry;
  readonly lifecycles: WindowLifecycles;
  readonly metrics: MainStartupMetrics;
  readonly automation: boolean;
  /**
   * A function and not a plain value, since it is asked again for each window that opens.
   */
  readonly telemetryEnabled: () => boolean;
  readonly lockedKey: (window: ShellWindow, input: KeyInput) => void;
  readonly fileGiven: (path: string) => void;
  readonly onPageConsole: (level: ConsoleLevel, text: string) => void;
}

/**
 * A theme name that is not among the built-in themes falls back to `VORN_DARK`, so callers get a
 * theme whatever the settings hold.
 */
const themeOf = (settings: SettingsStore): Theme => findTheme(BUILTIN_THEMES, settings.get().theme) ?? VORN_DARK;

/** The shell's dialogs wear the theme of the workbench. */
export function dialogAppearance(settings: SettingsStore): Appearance {
  const theme = themeOf(settings);
  return { scheme: theme.type, variables: themeCssVars(theme) };
}

/** What a window shows before its page has drawn anything. */
function firstColour(settings: SettingsStore): string {
  const { colors } = themeOf(settings);
  // With islands on, the `ground` colour of the theme is taken, otherwise its `bg`.
  return settings.get().islands ? colors.ground : colors.bg;
}

/** Answers how to open a workbench window for a folder. */
export function composeWindows(ports: WindowCompositionPorts): (folder: string | null) => ShellWindow {
  const { shell, built, settings, registry, lifecycles, metrics, automation } = ports;
  // One store serves all windows that this composition opens, so they share one file in the user
  // data directory.
  const store = new WindowStateStore(
    new VersionedDocumentStore({
      file: path.join(ports.userDataDirectory, WINDOW_STATE_FILE),
      maxBytes: MAX_WINDOW_STATE_BYTES,
      schema: windowStateSchema,
      setsDamagedAside: true,
    }),
  );

  // Resolves to true when the person chose to leave. The message names the host alone, while the
  // detail shows the whole address, so a long one can still be read in full.
  const askBeforeLeaving = async (window: ShellWindow, url: string): Promise<boolean> => {
    const answer = await shell.messageBox(
      {
        type: 'question',
        title: 'Vorn',
        message: t('navigation.leaveTitle', { host: displayHost(url) }),
        detail: url,
        buttons: [t('navigation.openInBrowser'), t('navigation.stay')],
        defaultId: 1,
        cancelId: 1,
      },
      window,
    );
    // The answer is the index of the button: 0 opens the browser, 1 stays. Both the default and
    // the cancel button are 1, so a hasty Enter or a dismissed dialog keeps the person where they
    // are.
    return answer === 0;
  };

  return (folder) => {
    // Computed at each opening, so a window opened after a change of theme starts in the new
    // colour. The same value is remembered and given to the window, which keeps the two alike.
    const background = firstColour(settings);
    rememberFirstColour(ports.userDataDirectory, background);
    return createWorkbenchWindow({
      shell,
      pageUrl: pathToFileURL(path.join(built, 'page/index.html')).href,
      page: {
        bridge: path.join(built, 'bridge/bridge.js'),
        bridgeArguments: bridgeArguments({
          homeDir: shell.getPath('home'),
          platform: process.platform,
          telemetryEnabled: ports.telemetryEnabled(),
          automation,
        }),
      },
      background,
      store,
      registry,
      folder,
      lifecycle: (window) => lifecycles.lifecycleOf(window),
      // Made per window, so that the question about leaving appears on the window whose page
      // wanted to go.
      outsideNavigation: (window) =>
        createOutsideNavigation({
          askPerson: (url) => askBeforeLeaving(window, url),
          openExternal: (url) => shell.openExternal(url),
        }),
      lockedKey: ports.lockedKey,
      fileGiven: ports.fileGiven,
      onStage: (stage) => metrics.reach(stage),
      onConsole(level, text) {
        // Errors and warnings also go to the console of this process. The port below gets every
        // level, so an `info` line reaches it without being printed here.
        if (level === 'error' || level === 'warning') console.error(`[page] ${text}`);
        ports.onPageConsole(level, text);
      },
    });
  };
}
