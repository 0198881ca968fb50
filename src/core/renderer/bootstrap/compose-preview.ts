/*
 * Creates Markdown previews beside their source editors and keeps the open ones in step with
 * settings and language. The rendering reaches files, images and tabs through ports installed once
 * for all panes, and `dispose` removes these ports. Scrolling runs both ways as a ratio of the
 * scrollable height, because source and preview differ in height.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { MAX_TEXT_FILE_BYTES } from '#contracts/shared/files/limits.ts';
import type { PreviewPane } from '../application/documents/contract.ts';
import type { Tabs } from '../application/tabs/compose-tabs.ts';
import type { SettingsFollower } from '../settings/settings-followers.ts';
import type { SettingsService } from '../settings/settings-service.ts';
import { readFilePreview } from '../workbench/editor/contract.ts';
import { MarkdownPreviewPane } from '../workbench/editor/preview/preview-pane.ts';
import { installPreviewPorts } from '../workbench/editor/preview/preview-ports.ts';
import { renderMarkdownDocument } from '../workbench/editor/preview/render-markdown.ts';

export interface PreviewCompositionPorts {
  readonly hostApi: HostApi;
  readonly settings: SettingsService;
  /** The editor area, which asks for previews once it is there. */
  readonly tabs: () => Pick<Tabs, 'sessions' | 'editorTabs' | 'workspace'>;
}

export interface Previews extends Required<SettingsFollower> {
  createPreview(filePath: string | undefined, sourceTabId: string): PreviewPane;
  dispose(): void;
}

/** Builds the Markdown previews and joins them with the documents that they show. */
export function composePreview({ hostApi, settings, tabs }: PreviewCompositionPorts): Previews {
  // The panes that are still open. Settings and labels reach a pane only through this set, so each
  // must enter it on creation and leave it on disposal.
  const panes = new Set<MarkdownPreviewPane>();
  const removePorts = installPreviewPorts({
    platform: hostApi.platform,
    pluginHost: () => undefined,
    config: settings,
    folders: () => tabs().workspace.folders,
    editorTabs: () => ({
      rerenderPreviews: () => tabs().editorTabs.previews.rerenderPreviews(),
      openFilePath: (path) => tabs().editorTabs.openFilePath(path),
    }),
    async readText(path) {
      const file = await readFilePreview(hostApi, path, MAX_TEXT_FILE_BYTES);
      // A file that cannot be read as a preview gives null instead of an error.
      return file.ok ? file.content : null;
    },
    readBytes: async () => null,
    requestImage: (request) => hostApi.httpRequestBinary(request),
  });

  return {
    createPreview(filePath, sourceTabId) {
      // Looked up at each use, because the source may not have an editor yet or may have lost it.
      const scroller = (): HTMLElement | undefined => tabs().sessions.getEditor(sourceTabId)?.view.scrollDOM;
      const pane = new MarkdownPreviewPane({
        filePath,
        scrollSync: settings.current['markdown.preview.scrollSync'],
        render: renderMarkdownDocument,
        scrollSource(ratio) {
          const source = scroller();
          // With a scroll height of 3000, a visible height of 1000 and a ratio of 0.5, the source
          // moves to 1000, the middle of its 2000 scrollable pixels.
          if (source) source.scrollTop = ratio * (source.scrollHeight - source.clientHeight);
        },
      });
      panes.add(pane);
      const source = scroller();
      // A new pane starts where its source stands. If the whole text fits on the screen, the
      // difference is 0, and the lower bound of 1 gives a ratio of 0 instead of NaN.
      if (source) pane.syncScroll(source.scrollTop / Math.max(1, source.scrollHeight - source.clientHeight));
      return {
        element: pane.element,
        update: (text) => pane.update(text),
        syncScroll: (ratio) => pane.syncScroll(ratio),
        dispose() {
          // Taken out first, so that no later change of settings or labels reaches a disposed
          // pane.
          panes.delete(pane);
          pane.dispose();
        },
      };
    },
    applySettings(current) {
      // Open panes are updated in place; new ones read the setting when they are created.
      for (const pane of panes) pane.scrollSync = current['markdown.preview.scrollSync'];
    },
    refreshLabels() {
      for (const pane of panes) pane.refreshLabels();
    },
    dispose: removePorts,
  };
}
