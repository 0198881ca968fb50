/*
 * Lists plugin commands for the palette by merging those registered at run time with those of
 * plugins that are still waiting or held. The listing is made in steps, so plugins may start or
 * end between two of them; it therefore checks that its sources are still the same, and a failed
 * listing is tried again. Keybindings are added to the finished rows.
 */
import type { DeclaredCommandTitles } from '../../plugin-host/chrome/declared-chrome.ts';
import {
  createPluginPaletteProvider,
  mergePaletteSteps,
  runtimePaletteSteps,
} from '../../plugin-host/chrome/palette.ts';
import type { PluginHost } from '../../plugin-host/host.ts';
import type { PalettePorts } from '../../ui/palette/contract.ts';
import type { WorkbenchServices } from '../features/contract.ts';

/** A plugin that starts or ends while the palette lists makes the listing stale, and nobody types again for that. */
const LISTING_ATTEMPTS = 3;

export interface PluginPaletteSources {
  /**
   * Must return the same array while nothing has changed. The listing compares it by identity, so
   * a fresh array at each call would make every listing look stale.
   */
  titles(): readonly DeclaredCommandTitles[];
  keysOf(commandId: string): string | undefined;
}

/** The commands of the plugins that run, wait or are held, for the palette and the router. */
export function pluginPaletteOf(
  { commands, tabs, lifecycle }: WorkbenchServices,
  host: PluginHost,
  sources: PluginPaletteSources,
): PalettePorts['pluginCommands'] {
  const { deferred, contributions } = host;
  const run = (commandId: string): void => host.executeCommand(commandId);
  const catalogue = {
    *paletteCommandsSteps() {
      const { ordered, holds } = deferred.plan;
      const plugins = sources.titles();
      // A map keeps the last entry for a key, so the reversal lets the first declaration of a
      // command win: of "One" and then "Two" for the same id, "One" is kept.
      const titles = new Map(
        plugins
          .flatMap((plugin) => plugin.commands)
          .toReversed()
          .map(({ id, title }) => [id, title]),
      );
      const names = new Map(plugins.map(({ pluginId, name }) => [pluginId, name]));
      const listed = yield* runtimePaletteSteps(
        contributions.commands,
        titles,
        names,
        () => sources.titles() === plugins,
        run,
      );
      // A plugin that is active or has failed is not waiting, so it is not offered as pending.
      const pending = (pluginId: string): boolean => !host.isActive(pluginId) && !host.failures.has(pluginId);
      return yield* mergePaletteSteps(listed, ordered, holds, pending, () => deferred.plan.ordered === ordered, run);
    },
  };
  const provide = createPluginPaletteProvider({
    // Once the contributions are disposed of there is no catalogue to list.
    host: () => (contributions.disposed ? null : catalogue),
    routes: () => commands.router,
    workspaceRevision: () => tabs.workspace.current.revision,
    signal: lifecycle.signal,
  });
  return async (signal) => {
    for (let attempt = 1; ; attempt++) {
      try {
        return (await provide(signal)).map((row) => ({ ...row, keybinding: sources.keysOf(row.id) }));
      } catch (error) {
        // Any error leads to another attempt, stale listing or not. The third failure is thrown
        // on, and so is the first one after an abort.
        if (signal.aborted || attempt === LISTING_ATTEMPTS) throw error;
      }
    }
  };
}
