import type { PluginDocumentRecoveryRecord } from '#contracts/plugin-api/views/documents/recovery.ts';
import type { PluginViewLayoutEntry } from '#contracts/plugin-api/views/layout.ts';
import type { SessionSnapshot } from '#contracts/shared/workspace/session.ts';

/** What a window stores that has read its session, but not opened it yet. */
export function withUnopened(now: SessionSnapshot, unopened: SessionSnapshot): SessionSnapshot {
  const { emptyGroups: _groups, layout: _layout, panels: _panels, ...rest } = now;
  const { activeGroup, emptyGroups, folders, layout, panels, tabs } = unopened;
  return {
    ...rest,
    folders: [...new Set([...now.folders, ...folders.slice(1)])],
    tabs: [...tabs, ...now.tabs],
    activeGroup,
    ...(layout === undefined ? {} : { layout, emptyGroups: emptyGroups ?? [] }),
    ...(panels === undefined ? {} : { panels }),
  };
}

/** What comes back where nobody wants the tabs of the last session: those with unsaved text. The host judged the entries. */
export function unsavedPartOf(session: SessionSnapshot): SessionSnapshot {
  const { emptyGroups: _groups, panels: _panels, pluginViews = [], pluginDocuments = [], ...kept } = session;
  const texts = pluginDocuments as readonly PluginDocumentRecoveryRecord[];
  const withText = new Set(texts.flatMap(({ dirty, viewRecordId }) => (dirty ? viewRecordId : [])));
  return {
    ...kept,
    tabs: session.tabs.filter(({ draft }) => draft),
    pluginViews: (pluginViews as readonly PluginViewLayoutEntry[]).filter(({ record }) =>
      withText.has(record.recordId),
    ),
    pluginDocuments,
  };
}
