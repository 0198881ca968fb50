import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { historyChannels } from '#contracts/shared/channels/history.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { FileAccess } from '../../filesystem/access/file-access.ts';
import { HistoryImageRestoration } from '../../workspace/history/image-restoration.ts';
import type { LocalHistoryStore } from '../../workspace/history/local-history-store.ts';

export interface HistoryChannelPorts {
  readonly store: LocalHistoryStore;
  readonly access: FileAccess;
}

/** Serves the windows' view of earlier versions. */
export function registerHistoryChannels(channels: ChannelRegistrar, { store, access }: HistoryChannelPorts): void {
  const restorations = new WeakMap<Page, HistoryImageRestoration>();
  const restorationOf = (page: Page): HistoryImageRestoration => {
    const known = restorations.get(page) ?? new HistoryImageRestoration(store, access);
    restorations.set(page, known);
    return known;
  };
  channels.handle(historyChannels.historyList, (_call, path) => store.list(access.assert(path, 'read')));
  channels.handle(historyChannels.historyRead, (_call, path, id) => store.read(access.assert(path, 'read'), id));
  channels.handle(historyChannels.historyImagePreview, (call, path, id) =>
    restorationOf(call.page).preview(call, path, id),
  );
  channels.handle(historyChannels.historyImageRestore, (call, token) => restorationOf(call.page).restore(call, token));
  channels.handle(historyChannels.historyUsage, () => store.usage());
  channels.handle(historyChannels.historyClearAll, () => store.clear());
}
