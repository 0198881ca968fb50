/**
 * Whose the unsaved texts of a stored session are. Windows of several processes may work in one project: each text is
 * open in one of them, and comes back in one.
 */
import type { PluginViewLayoutEntry } from '#contracts/plugin-api/views/layout.ts';
import { recoveryListsOf } from './plugin-recovery.ts';
import type { StoredSession } from './sanitize-session.ts';

/** Of a window's owner id; `NOBODY`, or nothing, for a text that any window may have. */
type IsMeant = (owner: string | undefined) => boolean;

export const NOBODY = '';

const viewsOf = (session: StoredSession | null): readonly PluginViewLayoutEntry[] =>
  (session?.pluginViews ?? []) as readonly PluginViewLayoutEntry[];

/** The records of the plugins' tabs that hold text. */
const textViewsOf = (session: StoredSession): Set<string> =>
  new Set(recoveryListsOf(session).active.map(({ viewRecordId }) => viewRecordId));

const entriesFor = (views: Iterable<string>, owner: (view: string) => string): Record<string, string> =>
  Object.fromEntries(Array.from(views, (view) => [view, owner(view)]));

/** What is left of a session without the tabs and texts of some windows. */
export function withoutTextsOf(session: StoredSession, isMeant: IsMeant): StoredSession {
  const { pluginDocuments, pluginOwners = {}, pluginViews, tabs } = session;
  const stays = (view: string): boolean => !isMeant(pluginOwners[view]);
  const documents = recoveryListsOf(session).active;
  return {
    ...session,
    tabs: tabs.filter(({ owner }) => !isMeant(owner)),
    ...(pluginViews && { pluginViews: viewsOf(session).filter(({ record }) => stays(record.recordId)) }),
    ...(pluginDocuments && { pluginDocuments: documents.filter(({ viewRecordId }) => stays(viewRecordId)) }),
  };
}

/** The session with the texts of some windows in the hands of another: the very same one when that changes nothing. */
export function handedOver(
  session: StoredSession,
  isMeant: IsMeant,
  owner: string,
  withPlugins: boolean,
): StoredSession {
  const { pluginOwners = {}, tabs } = session;
  const moves = (holder: string | undefined): boolean => holder !== owner && isMeant(holder);
  const views = withPlugins ? [...textViewsOf(session)].filter((view) => moves(pluginOwners[view])) : [];
  if (views.length === 0 && !tabs.some((tab) => tab.draft && moves(tab.owner))) return session;
  return {
    ...session,
    tabs: tabs.map((tab) => (moves(tab.owner) ? { ...tab, owner } : tab)),
    pluginOwners: { ...pluginOwners, ...entriesFor(views, () => owner) },
  };
}

/**
 * The plugins' part of a session as a window stores it. `merged` has the texts of all windows, but only the tabs that
 * this one sent: those of other windows that hold text are added.
 */
export function withOthersPluginTabs(
  merged: StoredSession,
  {
    own,
    stored,
    owner,
  }: { readonly own: StoredSession; readonly stored: StoredSession | null; readonly owner: string },
): StoredSession {
  const before = stored?.pluginOwners ?? {};
  const views = textViewsOf(merged);
  // A window without plugins sends no list: everything of theirs stays as it is.
  if (!own.pluginViews) return { ...merged, pluginOwners: before };
  const sent = new Set([...viewsOf(own).map(({ record }) => record.recordId), ...textViewsOf(own)]);
  const others = [...views].filter((view) => !sent.has(view) && (before[view] ?? owner) !== owner);
  const theirs = viewsOf(stored).filter(({ record }) => others.includes(record.recordId));
  return {
    ...merged,
    ...(theirs.length > 0 && { pluginViews: [...viewsOf(merged), ...theirs] }),
    pluginOwners: {
      ...entriesFor(others, (view) => before[view]!),
      ...entriesFor(sent.intersection(views), () => owner),
    },
  };
}
