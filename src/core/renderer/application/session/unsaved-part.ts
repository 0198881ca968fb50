import type { PluginDocumentRecoveryRecord } from '#contracts/plugin-api/views/documents/recovery.ts';
import type { PluginViewLayoutEntry } from '#contracts/plugin-api/views/layout.ts';
import type { SessionSnapshot } from '#contracts/shared/workspace/session.ts';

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
