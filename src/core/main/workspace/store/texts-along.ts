/*
 * Moves tabs that hold unsaved text, with their draft files, from one project's stored session
 * into another's. The text files are copied first, then the receiving session is published, and
 * after that the origin gives up its tabs and drafts.
 */
import { existsSync } from 'node:fs';
import path from 'node:path';
import { DraftFiles } from './drafts.ts';
import type { StoredSession, StoredTab } from './sanitize-session.ts';
import { SessionFile } from './session-file.ts';

interface Place {
  readonly folder: string | null;
  readonly directory: string;
}

/**
 * Takes unsaved texts from one project along to another that opens. Ended halfway, it leaves a text in both places. Runs
 * under the lease of the other project's session.
 */
export async function takeTexts(
  origin: Place,
  { directory, folder, session }: Place & { readonly session: SessionFile },
  isMeant: (tab: StoredTab) => boolean,
): Promise<void> {
  // Without a stored session there is no list of tabs to take from, so no lease is asked for.
  if (!existsSync(path.join(origin.directory, 'session.json'))) return;
  const home = new SessionFile(origin.folder, origin.directory);
  await home.underLease(async () => {
    const left = await home.read();
    const tabs = left?.tabs.filter((tab) => tab.draft && isMeant(tab)) ?? [];
    if (!left || tabs.length === 0) return;
    const [from, to] = [new DraftFiles(origin.directory), new DraftFiles(directory)];
    const ids = tabs.map(({ draft }) => draft!.id);
    await from.copyTo(to, ids);
    const folders = folder === null ? [] : [folder];
    const none: StoredSession = { version: 1, savedAt: Date.now(), folders, tabs: [], activeGroup: 0 };
    const stored = (await session.read()) ?? none;
    const picked = left.pickedFiles?.filter((file) => tabs.some((tab) => tab.path === file)) ?? [];
    // The tabs join the receiver's active group, since their old group numbers belong to the
    // origin's layout.
    await session.publish({
      ...stored,
      tabs: [...stored.tabs, ...tabs.map((tab) => ({ ...tab, group: stored.activeGroup }))],
      pickedFiles: [...new Set([...(stored.pickedFiles ?? []), ...picked])],
    });
    // `includes` compares by identity, which works because `tabs` was filtered from this same
    // `left`.
    await home.publish({ ...left, tabs: left.tabs.filter((tab) => !tabs.includes(tab)) });
    await from.remove(ids);
  });
}
