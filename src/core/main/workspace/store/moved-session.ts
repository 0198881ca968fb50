/*
 * Fits a stored session to the folder that its project has now. The records of plugin texts get
 * the current project's id first. Then, if the first stored folder differs from the current one,
 * folders, tabs, open panel folders and breakpoints are rebased from the old to the new. The
 * stored session itself isn't changed; copies are returned.
 */
import path from 'node:path';
import { pluginDocumentProjectSessionId } from '#contracts/plugin-api/views/ids.ts';
import type { PersistedBreakpoints } from '#contracts/shared/debug/persisted-breakpoints.ts';
import type { SessionBreakpoints } from '#contracts/shared/workspace/session.ts';
import { isInsideFsPath, isSameFsPath } from '../../platform/paths/comparable-path.ts';
import type { StoredSession } from './sanitize-session.ts';

/** A session with its paths as they are now: the project may have been renamed or moved since it was stored. */
export function sessionAt(folder: string | null, stored: StoredSession): StoredSession {
  // Comes before the early return, so the records carry the id for `folder` even when no path has
  // to change or there is no folder.
  const session = withRecoveryOf(folder, stored);
  const [before] = session.folders;
  if (folder === null || before === undefined || isSameFsPath(before, folder)) return session;
  // From `/a/app` to `/b/app`, `/a/app/src/x.ts` becomes `/b/app/src/x.ts`, while a path outside
  // the old folder, such as `/etc/hosts`, stays as it is.
  const moved = (each: string): string =>
    isInsideFsPath(each, before) ? path.join(folder, path.relative(before, each)) : each;
  const { panels, breakpoints } = session;
  return {
    ...session,
    folders: session.folders.map(moved),
    tabs: session.tabs.map((tab) => (tab.path === undefined ? tab : { ...tab, path: moved(tab.path) })),
    ...(panels ? { panels: { ...panels, openFolders: panels.openFolders.map(moved) } } : {}),
    ...(breakpoints ? { breakpoints: { ...breakpoints, files: movedBreakpoints(breakpoints, moved) } } : {}),
  };
}

/** `sanitizeSession` has judged them. */
function movedBreakpoints({ files }: SessionBreakpoints, moved: (path: string) => string): readonly unknown[] {
  return (files as PersistedBreakpoints['files']).map((file) => ({ ...file, filePath: moved(file.filePath) }));
}

/** The plugins' unsaved texts name their project by its path, and would be refused as another's. */
function withRecoveryOf(folder: string | null, session: StoredSession): StoredSession {
  const { pluginDocuments, pluginDocumentRetained } = session;
  if (!pluginDocuments && !pluginDocumentRetained) return session;
  // A null folder has an id of its own too, so this also holds for a session without a project.
  const projectSessionId = pluginDocumentProjectSessionId(folder);
  const moved = (records: readonly unknown[]) => records.map((record) => ({ ...(record as object), projectSessionId }));
  return {
    ...session,
    ...(pluginDocuments && { pluginDocuments: moved(pluginDocuments) }),
    ...(pluginDocumentRetained && { pluginDocumentRetained: moved(pluginDocumentRetained) }),
  };
}
