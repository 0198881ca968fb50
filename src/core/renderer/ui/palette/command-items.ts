/*
 * Builds the palette's command items from the menu actions that are available and the commands
 * plugins contribute. The plugins' commands are awaited first; a generator then makes the items
 * one by one, handing control back before each so that `buildInSteps` can spread the work. The
 * prefix of an item's id tells the two sources apart, and recent commands are matched by that full
 * id.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { formatAccelerator } from '#contracts/shared/settings/accelerators.ts';
import { COMMAND_CATEGORY_KEYS, COMMAND_LABEL_KEYS, MENU_ACTIONS } from '#core/shared/settings/commands.ts';
import { keybindingFor } from '#core/shared/settings/keybindings.ts';
import type { QuickPickItem } from '../quick-pick/contract.ts';
import type { PalettePluginCommand, PalettePorts } from './contract.ts';
import { buildInSteps } from './project-items.ts';

/** How many of the recently used commands stand on top. */
const RECENT_ON_TOP = 5;

type CommandListPorts = Pick<PalettePorts, 'settings' | 'platform' | 'commandAvailable' | 'pluginCommands'>;

/** The workbench's commands, then those of plugins; the most recently used ones on top. */
export async function paletteCommandItems(
  ports: CommandListPorts,
  recent: readonly string[],
  signal: AbortSignal,
): Promise<readonly QuickPickItem[]> {
  const contributed = await ports.pluginCommands(signal);
  return buildInSteps(commandSteps(ports, recent.slice(0, RECENT_ON_TOP), contributed), signal);
}

function* commandSteps(
  ports: CommandListPorts,
  recentIds: readonly string[],
  contributed: readonly PalettePluginCommand[],
): Generator<void, readonly QuickPickItem[], void> {
  const items: QuickPickItem[] = [];
  const settings = ports.settings();
  for (const action of MENU_ACTIONS) {
    yield;
    if (!ports.commandAvailable(action)) continue;
    const keybinding = formatAccelerator(keybindingFor(settings, action), ports.platform === 'darwin');
    const group = t(COMMAND_CATEGORY_KEYS[action]);
    items.push({ id: `command:${action}`, label: t(COMMAND_LABEL_KEYS[action]), group, keybinding });
  }
  // Grouping gathers a plugin's commands under one heading even if they arrive interleaved. Those
  // without a plugin id share one group.
  for (const commands of Map.groupBy(contributed, ({ pluginId }) => pluginId).values()) {
    const group = commands[0]?.pluginName ?? t('plugins.title');
    for (const { id, label, keybinding } of commands) {
      yield;
      items.push({ id: `plugin:${id}`, label, group, keybinding });
    }
  }
  // Both parts keep the order of the list: with items a, b, c and recent c, a, the result is a, c,
  // b. A recent id whose command is gone matches nothing.
  const recent = Map.groupBy(items, ({ id }) => recentIds.includes(id));
  const onTop = recent.get(true)?.map((item) => ({ ...item, group: t('palette.recent') }));
  return [...(onTop ?? []), ...(recent.get(false) ?? [])];
}
