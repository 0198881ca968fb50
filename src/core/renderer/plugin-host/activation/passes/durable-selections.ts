import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import type { PluginServiceSelectionJournal } from '#core/shared/plugin-api/services/selection-journal.ts';

type Store = Parameters<PluginServiceSelectionJournal['attachStore']>[0];

/** The members of the host API that keep selections. A host may lack them. */
export interface PluginSelectionApi {
  readonly platform: string;
  readonly pluginSelectionRead?: () => Promise<Readonly<Record<string, unknown>>>;
  readonly pluginSelectionCommit?: Store['commit'];
  readonly onPluginSelectionChanged?: (listener: (change: { key: string; record: unknown }) => void) => () => void;
}

const attached = new WeakSet<PluginServiceSelectionJournal>();

/** Binds the window's journal to the host's durable copy, once. */
export async function attachDurableSelections(
  api: PluginSelectionApi,
  journal: PluginServiceSelectionJournal,
  onAdopted: () => void,
): Promise<Subscription> {
  const { pluginSelectionRead: read, pluginSelectionCommit: commit, onPluginSelectionChanged: onChanged } = api;
  if (attached.has(journal) || !read || !commit || !onChanged) return { dispose: () => undefined };
  attached.add(journal);
  // Without the stored choices the person is asked again.
  journal.attachStore({ commit }, await read().catch(() => ({})));
  const adoptions = journal.onAdopted(onAdopted);
  const unsubscribe = onChanged(({ key, record }) => journal.adopt(key, record));
  return {
    dispose() {
      adoptions.dispose();
      unsubscribe();
    },
  };
}
