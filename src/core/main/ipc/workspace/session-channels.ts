/*
 * Registers the handlers that save, load and clear a window's session and that read and write its
 * drafts. Most calls go straight to the store, with the window's owner name where the store needs
 * it. A draft is written in numbered pieces, which gather in memory per page and reach the store
 * in one write when the last one has come.
 */
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { withWholeTexts } from '#contracts/shared/channels/long-text.ts';
import { sessionChannels } from '#contracts/shared/channels/session.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { KeptDraftPieces } from '#contracts/shared/workspace/session.ts';
import { tellingPath } from '../../filesystem/displayable-error.ts';
import type { WorkspaceStore } from '../../workspace/store/workspace-store.ts';

export interface SessionChannelPorts {
  readonly store: WorkspaceStore;
  /** The window of a page, as sessions name it. */
  readonly ownerOf: (page: Page) => string;
}

interface IncomingDraft {
  readonly id: string;
  readonly parts: (Uint8Array | KeptDraftPieces)[];
}

/** Serves the windows' sessions and collects the pieces of their drafts. */
export function registerSessionChannels(channels: ChannelRegistrar, ports: SessionChannelPorts): void {
  const { store, ownerOf } = ports;
  // Page first, then draft id, so equal ids from two pages don't mix.
  const incoming = new WeakMap<Page, Map<string, IncomingDraft>>();
  const encoder = new TextEncoder();

  channels.handle(sessionChannels.saveSession, (call, snapshot) =>
    tellingPath(store.saveSession(withWholeTexts(snapshot), ownerOf(call.page)), store.root),
  );
  channels.handle(sessionChannels.loadSession, (call, folder, along) =>
    store.readSession(folder, ownerOf(call.page), along),
  );
  channels.handle(sessionChannels.pluginTextsAfterRemoval, (_call, folder, installations) =>
    store.pluginTextsAfterRemoval(folder, installations),
  );
  channels.handle(sessionChannels.clearSession, (call, folder) => store.clearSession(folder, ownerOf(call.page)));
  channels.handle(sessionChannels.readDraft, (_call, folder, id) => store.readDraft(folder, id));
  channels.handle(sessionChannels.writeDraft, async (call, folder, id, piece, part, last) => {
    const drafts = incoming.get(call.page) ?? new Map<string, IncomingDraft>();
    incoming.set(call.page, drafts);
    // Piece 0 starts afresh and drops whatever an unfinished earlier attempt had gathered.
    if (piece === 0) drafts.set(id, { id, parts: [] });
    const draft = drafts.get(id);
    // The count of gathered parts is the next number due. After pieces 0 and 1 it is 2, so a piece
    // 3 discards the draft. Further pieces then find no entry, and `undefined` fails the
    // comparison too, until piece 0 comes again.
    if (draft?.parts.length !== piece) {
      drafts.delete(id);
      throw new Error('a piece of the draft is missing');
    }
    draft.parts.push(typeof part === 'string' ? encoder.encode(part) : part);
    if (!last) return;
    // Removed before the write is awaited, so a new piece 0 for this id can begin its own entry
    // meanwhile without losing it here.
    drafts.delete(id);
    await tellingPath(store.writeDraft(folder, id, draft.parts, ownerOf(call.page)), store.root);
  });
}
