import { pluginDocumentRecoveryRecordIssue } from '#contracts/plugin-api/views/documents/recovery.ts';
import { readPluginViewLayout } from '#contracts/plugin-api/views/layout.ts';
import { parsePersistedBreakpoints } from '#contracts/shared/debug/persisted-breakpoints.ts';
import type { OwnedSessionLists } from '#contracts/shared/workspace/session.ts';

const PLUGIN_LISTS: Readonly<Record<string, (entry: unknown) => boolean>> = {
  pluginDocuments: isRecoveryRecord,
  pluginDocumentRetained: isRecoveryRecord,
  pluginDocumentRemoved: () => true,
  pluginDocumentRetainedRemoved: () => true,
};

function isRecoveryRecord(entry: unknown): boolean {
  return pluginDocumentRecoveryRecordIssue(entry) === null;
}

/**
 * The lists of a session that the debugger and the plugins own, as far as they have the form of one. Damaged plugin tabs
 * and texts are left out, each by itself. An empty list stays: it says that its owner has nothing.
 */
export function sanitizeOwnedLists(session: Readonly<Record<string, unknown>>): OwnedSessionLists {
  const { pluginViews } = session;
  const breakpoints = parsePersistedBreakpoints(session['breakpoints']);
  const lists = Object.entries(PLUGIN_LISTS).flatMap(([name, isSound]) =>
    Array.isArray(session[name]) ? [[name, session[name].filter(isSound)]] : [],
  );
  return {
    ...(breakpoints ? { breakpoints } : {}),
    ...(Array.isArray(pluginViews) ? { pluginViews: readPluginViewLayout(pluginViews).entries } : {}),
    ...Object.fromEntries(lists),
  };
}

/**
 * The session to store: each list as the window sent it, or as it is stored where the window had no owner for it.
 * Empty lists and the lists of removals are never stored.
 */
export function mergeOwnedLists<Session extends OwnedSessionLists>(
  sent: Session,
  stored: OwnedSessionLists | null,
): Session {
  const {
    breakpoints = stored?.breakpoints,
    pluginViews = stored?.pluginViews,
    pluginDocuments = stored?.pluginDocuments,
    pluginDocumentRetained = stored?.pluginDocumentRetained,
    pluginDocumentRemoved: _removed,
    pluginDocumentRetainedRemoved: _retainedRemoved,
    ...rest
  } = sent;
  return {
    ...rest,
    ...(breakpoints?.files.length ? { breakpoints } : {}),
    ...(pluginViews?.length ? { pluginViews } : {}),
    ...(pluginDocuments?.length ? { pluginDocuments } : {}),
    ...(pluginDocumentRetained?.length ? { pluginDocumentRetained } : {}),
  } as Session;
}
