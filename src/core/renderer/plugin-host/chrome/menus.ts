/*
 * Builds the plugins' rows for one menu from their declared entries and command titles. `when` is
 * tested during the call, so the rows fit the context of that moment only.
 */
import type { PluginMenuPlacement } from '#contracts/plugin-api/packages/contributions/menus.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import type { MenuCommand } from '../../ui/menus/context-menu.ts';
import type { DeclaredCommandTitles } from './declared-chrome.ts';
import { whenHolds, type ContextReader } from './workbench-context.ts';

export interface DeclaredMenuPorts {
  readonly readContext: ContextReader;
  keysOf(commandId: string): string | undefined;
  runCommand(commandId: string): void;
}

/** The plugins' rows of one menu: by their order, then by plugin, then as each declares them. */
export function declaredMenuRows(
  plugins: readonly DeclaredCommandTitles[],
  placement: PluginMenuPlacement,
  ports: DeclaredMenuPorts,
): MenuCommand[] {
  // An entry of order 0 from plugin "b" comes before one of order 1 from "a"; with equal orders
  // "a" comes first. A command without a title is labelled with its id.
  return plugins
    .flatMap(({ pluginId, commands, menus }) => menus.map((entry) => ({ ...entry, pluginId, commands })))
    .filter((entry) => entry.placement === placement && whenHolds(entry.when, ports.readContext))
    .sort(
      (first, second) =>
        first.order - second.order || first.pluginId.localeCompare(second.pluginId) || first.index - second.index,
    )
    .map(({ command, commands }) => ({
      label: resolveLocalizedText(commands.find(({ id }) => id === command)?.title ?? '') || command,
      keybinding: ports.keysOf(command),
      // `when` isn't tested again on the click.
      action: () => ports.runCommand(command),
    }));
}
