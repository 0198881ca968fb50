/*
 * Joins a durable store of selections, kept in a file of the user data directory, to a journal in
 * memory. Commits from windows and from the journal both go to the store, whose `changed` callback
 * updates the journal and sends the record to the registered pages. The watch for foreign changes
 * runs until the `lifecycle` shutdown.
 */
import path from 'node:path';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { pluginSelectionChannels } from '#contracts/shared/channels/plugins/updates.ts';
import { PluginServiceSelectionJournal } from '#core/shared/plugin-api/services/selection-journal.ts';
import { PluginSelectionJournalStore } from '../../../plugin-host/packages/updates/selection-journal.ts';
import type { HostFeature, HostServices } from '../../feature.ts';

export interface PluginSelections extends HostFeature {
  readonly selections: PluginSelectionJournalStore;
  /** The host's own copy, by which it plans and resolves. */
  readonly journal: PluginServiceSelectionJournal;
}

/** The durable choices of providers, which the host and all windows share. */
export function composeSelections(host: HostServices): PluginSelections {
  const { pluginSelectionRead, pluginSelectionCommit, onPluginSelectionChanged } = pluginSelectionChannels;
  const journal = new PluginServiceSelectionJournal();
  const selections: PluginSelectionJournalStore = new PluginSelectionJournalStore({
    file: path.join(host.userDataDirectory, PluginSelectionJournalStore.FILENAME),
    changed(key, record) {
      // The journal adopts the record before a page hears of it, so a page that reacts at once
      // meets a host that already plans by the new choice.
      journal.adopt(key, record);
      for (const { page } of host.registry.list()) sendEvent(page, onPluginSelectionChanged, { key, record });
    },
  });
  // The `async` wrapper turns a throw of `selections.commit` into a rejected promise.
  journal.attachStore({ commit: async (key, base, record) => selections.commit(key, base, record) }, selections.read());
  const watch = host.contexts.outside(() => selections.watchForeign());
  host.channels.handle(pluginSelectionRead, () => selections.read());
  host.channels.handle(pluginSelectionCommit, (_call, key, base, next) => selections.commit(key, base, next));
  return { selections, journal, shutdown: { lifecycle: () => watch.dispose() } };
}
