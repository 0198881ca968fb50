import { formatAccelerator } from '#contracts/shared/settings/accelerators.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import { CONFIGURABLE_COMMANDS, menuActionCommandId, type MenuAction } from '#core/shared/settings/commands.ts';
import { keybindingFor } from '#core/shared/settings/keybindings.ts';
import { CommandRouter, type CommandRouterPorts } from '../ui/commands/command-router.ts';
import { HotkeyRegistry } from '../ui/commands/hotkey-registry.ts';
import { isRecordingKeys } from '../ui/settings/keybindings/key-recorder.ts';
import type { CommandPorts } from '../ui/titlebar/contract.ts';
import type { Tab } from '../workbench/tabs/contract.ts';
import { isTakenByTerminal } from '../workbench/terminal/pane/keys.ts';
import type { CommandRoutes } from './features/contract.ts';
import type { FeatureSet } from './features/feature-set.ts';

export interface CommandCompositionPorts extends CommandRouterPorts<Tab> {
  readonly platform: string;
  readonly settings: () => SettingsSnapshot;
  readonly features: Pick<FeatureSet, 'run' | 'applies'>;
  readonly openMainMenu: () => void;
}

export interface Commands {
  readonly router: CommandRouter<Tab>;
  /** The commands as menus, hints and the palette see them. */
  readonly menu: CommandPorts;
  /** Offers the commands of a feature that has joined. */
  offer(routes: CommandRoutes): void;
  /** Takes over the keys that the settings hold now. */
  applyKeys(): void;
  /** Whether a key press belongs to what has the focus, and to no command. */
  readonly isTakenByFocus: (event: KeyboardEvent) => boolean;
  dispose(): void;
}

/** One way for menus, keys, palette and host to run the window's commands. */
export function composeCommands(ports: CommandCompositionPorts): Commands {
  const router = new CommandRouter<Tab>(ports);
  const offered = new Set<MenuAction>();
  const isTakenByFocus = (event: KeyboardEvent): boolean =>
    isTakenByTerminal(event, ports.platform) ||
    isRecordingKeys(event) ||
    renamesFocusedItem(event) ||
    isTakenByPeek(event);
  const hotkeys = new HotkeyRegistry({
    platform: ports.platform,
    run: (action) => router.dispatch(action),
    isTakenByFocus,
    openMenu: ports.openMainMenu,
  });
  const applyKeys = (): void =>
    hotkeys.setBindings(CONFIGURABLE_COMMANDS.map((action) => [keybindingFor(ports.settings(), action), action]));
  applyKeys();
  return {
    router,
    menu: {
      isOffered: (action) => router.registry.has(menuActionCommandId(action)),
      isEnabled(action) {
        router.refreshCommandContext();
        return router.registry.isEnabled(menuActionCommandId(action)) && ports.features.applies(action);
      },
      run: (action) => void router.dispatch(action),
      keybinding: (action) => formatAccelerator(keybindingFor(ports.settings(), action), ports.platform === 'darwin'),
    },
    offer(routes) {
      for (const action of Object.keys(routes) as MenuAction[]) {
        if (!offered.has(action)) router.addRoute(action, () => ports.features.run(action));
        offered.add(action);
      }
    },
    applyKeys,
    isTakenByFocus,
    dispose() {
      hotkeys.dispose();
      router.dispose();
    },
  };
}

/** On a row of a tree or on a tab, F2 renames that, not the symbol in an editor that is merely in sight. */
function renamesFocusedItem({ key, altKey, ctrlKey, metaKey, shiftKey, target }: KeyboardEvent): boolean {
  if (key !== 'F2' || altKey || ctrlKey || metaKey || shiftKey) return false;
  return target instanceof Element && target.closest('[role=tree], [role=tab]') !== null;
}

/** In the editor of a peek, saving, undoing and commenting mean its file, not that of the active tab. */
function isTakenByPeek(event: KeyboardEvent): boolean {
  if (event.altKey || !(event.ctrlKey || event.metaKey)) return false;
  const isOwn = /^[zy/]$/i.test(event.key) || (event.code === 'KeyS' && !event.shiftKey) || event.key === 's';
  return isOwn && event.target instanceof Element && event.target.closest('.peek-preview') !== null;
}
