/*
 * Registers the handlers through which a page stores, reads and brings back versions of files.
 * Pushing, listing and reading hand the store the path that `access.assert` returns, not the one
 * the page sent. The two image calls instead share one restoration object per page room and run in
 * that room's scope, with an actor that carries the scope's signal and a check that the page still
 * counts.
 */
import type { Call, ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { historyChannels } from '#contracts/shared/channels/history.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { FileAccess } from '../../filesystem/access/file-access.ts';
import type { PathFileActor } from '../../filesystem/effects/actor.ts';
import type { PageRoom } from '../../windows/page-room.ts';
import { HistoryImageRestoration } from '../../workspace/history/image-restoration.ts';
import type { LocalHistoryStore } from '../../workspace/history/local-history-store.ts';

export interface HistoryChannelPorts {
  readonly store: LocalHistoryStore;
  readonly access: FileAccess;
  readonly roomOf: (page: Page) => PageRoom;
  /** Whether the window's project keeps versions at all. */
  readonly enabled: () => boolean;
}

/** Serves the windows' view of earlier versions. */
export function registerHistoryChannels(
  channels: ChannelRegistrar,
  { store, access, roomOf, enabled }: HistoryChannelPorts,
): void {
  // Keyed weakly, so an entry doesn't keep a retired room alive.
  const restorations = new WeakMap<PageRoom, HistoryImageRestoration>();
  /** Previews hold for one life of a page, whose end waits for a restoration under way. */
  const restoring = <Answer>(
    call: Call,
    work: (restoration: HistoryImageRestoration, actor: PathFileActor) => Promise<Answer>,
  ): Promise<Answer> => {
    const room = roomOf(call.page);
    const restoration = restorations.get(room) ?? new HistoryImageRestoration(store, access);
    // Preview and restore from one room must meet the same object, since a restore comes with
    // nothing but a token.
    restorations.set(room, restoration);
    const assertCurrent = (): void => {
      // Passed on for the work to call between its own steps; nothing here calls it. A retired
      // room or page is reported before the call's own check is asked.
      if (room.disposed || call.page.destroyed) throw new Error('History window retired');
      call.assertCurrent();
    };
    return room.scope.run((signal) => work(restoration, { signal, assertCurrent }));
  };
  channels.handle(historyChannels.historyPush, async (_call, path, content) => {
    // Comes before `enabled()` is asked, so a path that the assertion throws on fails the call
    // even where no versions are kept.
    const allowed = access.assert(path);
    if (enabled()) await store.push(allowed, content);
  });
  channels.handle(historyChannels.historyList, (_call, path) => store.list(access.assert(path, 'read')));
  channels.handle(historyChannels.historyRead, (_call, path, id) => store.read(access.assert(path, 'read'), id));
  channels.handle(historyChannels.historyImagePreview, (call, path, id) =>
    restoring(call, (restoration, actor) => restoration.preview(actor, path, id)),
  );
  channels.handle(historyChannels.historyImageRestore, (call, token) =>
    restoring(call, (restoration, actor) => restoration.restore(actor, token)),
  );
  channels.handle(historyChannels.historyUsage, () => store.usage());
  channels.handle(historyChannels.historyClearAll, () => store.clear());
}
