import { existsSync } from 'node:fs';
import path from 'node:path';
import { DraftFiles } from './drafts.ts';
import type { StoredSession } from './sanitize-session.ts';
import { SessionFile } from './session-file.ts';

interface Place {
  readonly folder: string;
  readonly directory: string;
  readonly session: SessionFile;
}

/**
 * Takes the unsaved texts that were written without a project along to the one that opens: otherwise they would be out
 * of sight as long as any project is open. Ended halfway, it leaves a text in both places. Runs under the lease of the
 * project's session.
 */
export async function takeHomelessTexts(
  homeless: string,
  { folder, directory, session }: Place,
  isTaken: (owner?: string) => boolean,
): Promise<void> {
  if (!existsSync(path.join(homeless, 'session.json'))) return;
  const home = new SessionFile(null, homeless);
  await home.underLease(async () => {
    const left = await home.read();
    const tabs = left?.tabs.filter(({ draft, owner }) => draft && !isTaken(owner)) ?? [];
    if (!left || tabs.length === 0) return;
    const [from, to] = [new DraftFiles(homeless), new DraftFiles(directory)];
    const ids = tabs.map(({ draft }) => draft!.id);
    await from.copyTo(to, ids);
    const none: StoredSession = { version: 1, savedAt: Date.now(), folders: [folder], tabs: [], activeGroup: 0 };
    const stored = (await session.read()) ?? none;
    const picked = left.pickedFiles?.filter((file) => tabs.some((tab) => tab.path === file)) ?? [];
    await session.publish({
      ...stored,
      tabs: [...stored.tabs, ...tabs.map((tab) => ({ ...tab, group: stored.activeGroup }))],
      pickedFiles: [...new Set([...(stored.pickedFiles ?? []), ...picked])],
    });
    await home.publish({ ...left, tabs: left.tabs.filter((tab) => !tabs.includes(tab)) });
    await from.remove(ids);
  });
}
