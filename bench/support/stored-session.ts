/*
 * Opens a session store on a given home folder and saves to it what a window with open files
 * would. Unsaved texts are written first as drafts under random ids, then the snapshot refers to
 * them by those ids. Both writes name the same owner.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { DRAFT_PIECE_UNITS, type SessionSnapshot, type SessionTab } from '#contracts/shared/workspace/session.ts';
import { useFileLeaseDirectory } from '#core/main/filesystem/durable/lease-file.ts';
import { WorkspaceStore } from '#core/main/workspace/store/workspace-store.ts';

const OWNER = 'bench';

/** The application's store of sessions in a home folder, as the host has it. */
export function openStore(home: string): WorkspaceStore {
  const userData = join(home, '.config/Vorn');
  useFileLeaseDirectory(join(userData, 'leases'));
  return new WorkspaceStore(userData, {
    rights: () => ({ mayOpenFolder: () => true, allowFolder() {}, isPicked: () => false, pick() {} }),
    isOwnerAlive: () => false,
    repositoryOf: async () => null,
    confirmAdoption: async () => false,
  });
}

/** Stores what a window with these files open sends. Those with an unsaved text send that first, piece by piece. */
export async function storeSession(
  store: WorkspaceStore,
  folder: string,
  files: readonly { readonly path: string; readonly unsaved?: string }[],
): Promise<void> {
  const tabs: SessionTab[] = [];
  for (const [index, { path, unsaved }] of files.entries()) {
    // With the folder `/tmp/a`, the path `/tmp/a/file-0.ts` gives the title `file-0.ts`; paths
    // must therefore lie inside the folder. Only the first tab is active.
    const tab = { kind: 'file', path, title: path.slice(folder.length + 1), group: 0, active: index === 0 } as const;
    if (unsaved === undefined) tabs.push(tab);
    else {
      const id = randomUUID();
      // One draft after the other, each awaited, so the snapshot never names a draft that isn't
      // written yet.
      await store.writeDraft(folder, id, encodePieces(unsaved), OWNER);
      tabs.push({ ...tab, draft: { id, baseRevision: null, encoding: 'utf8', eol: 'lf' } });
    }
  }
  const snapshot: SessionSnapshot = { version: 1, savedAt: Date.now(), folders: [folder], tabs, activeGroup: 0 };
  await store.saveSession(snapshot, OWNER);
}

function encodePieces(text: string): Uint8Array[] {
  const encoder = new TextEncoder();
  const pieces: Uint8Array[] = [];
  // Steps in UTF-16 units, not bytes. The last piece may be shorter, and an empty text gives no
  // pieces.
  for (let at = 0; at < text.length; at += DRAFT_PIECE_UNITS)
    pieces.push(encoder.encode(text.slice(at, at + DRAFT_PIECE_UNITS)));
  return pieces;
}
