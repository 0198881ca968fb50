/*
 * Turns declared plugin commands into palette rows and registers their routes in the same pass.
 * `syncDeclared` only stores the entries; the work happens when the joined `pluginCommands` port
 * is called, which syncs the router in slices and returns the rows, or throws an AbortError if the
 * pass went stale.
 */
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import type { PluginEntry } from '../../plugin-host/activation/contract.ts';
import type { PluginHostFeature } from '../../plugin-host/feature.ts';
import type { PluginHost } from '../../plugin-host/host.ts';
import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import type { WorkbenchServices } from '../features/contract.ts';

const STEPS_PER_SLICE = 128;

/** The declared commands in the palette, and their routes. */
export function composePluginPalette({ join, commands }: WorkbenchServices, host: PluginHost): PluginHostFeature {
  let declared: readonly PluginEntry[] = [];
  async function pluginCommands(signal: AbortSignal) {
    const listed = declared;
    const rows = listed.flatMap(({ id: pluginId, manifest }) =>
      (manifest?.contributes?.commands ?? []).map(({ id, title }) => ({
        id,
        label: resolveLocalizedText(title) || id,
        pluginId,
        pluginName: (manifest && resolveLocalizedText(manifest.name)) || pluginId,
        run: () => host.executeCommand(id),
      })),
    );
    // Entries are compared by identity, so a new object for the same plugin makes the pass stale.
    // Entries that were merely added do not, because only those in `listed` are looked up.
    const isCurrent = (): boolean => !signal.aborted && listed.every((entry) => declared.includes(entry));
    const routes = commands.router.syncPluginCommandRoutesSteps(rows, isCurrent);
    if (await runSteps(routes, new CooperativeTask(STEPS_PER_SLICE), isCurrent)) return rows;
    throw new DOMException('Command catalogue changed', 'AbortError');
  }
  join({ ports: { pluginCommands } });
  return { syncDeclared: (entries) => void (declared = entries) };
}
