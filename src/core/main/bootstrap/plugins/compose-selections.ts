/*
 * Keeps the journal of provider selections in the user data directory, answers windows' reads and
 * commits on it, and tells each listed window of a change.
 */
import path from 'node:path';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { pluginSelectionChannels } from '#contracts/shared/channels/plugin-updates.ts';
import { PluginSelectionJournalStore } from '../../plugin-host/packages/updates/selection-journal.ts';
import type { HostFeature, HostServices } from '../feature.ts';

/** The durable choices of providers. Whoever plans in the host uses this `selections`, so that windows hear of it. */
export function composeSelections(
  host: HostServices,
): HostFeature & { readonly selections: PluginSelectionJournalStore } {
  const { pluginSelectionRead, pluginSelectionCommit, onPluginSelectionChanged } = pluginSelectionChannels;
  const selections = new PluginSelectionJournalStore({
    file: path.join(host.userDataDirectory, PluginSelectionJournalStore.FILENAME),
    changed(key, record) {
      for (const { page } of host.registry.list()) sendEvent(page, onPluginSelectionChanged, { key, record });
    },
  });
  // The watch lasts until shutdown, so it is begun outside the context of whichever call is
  // running now.
  const watch = host.contexts.outside(() => selections.watchForeign());
  host.channels.handle(pluginSelectionRead, () => selections.read());
  // The journal decides on `next` with `base` beside it, and its result is what the window gets.
  host.channels.handle(pluginSelectionCommit, (_call, key, base, next) => selections.commit(key, base, next));
  return { selections, shutdown: { lifecycle: () => watch.dispose() } };
}
