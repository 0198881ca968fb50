/*
 * Makes the preview panes for documents and installs the ports through which they read files,
 * images and settings. A preview returns its root element at once and loads the drawing code in
 * the background. API descriptions get a pane of their own that follows the language itself, while
 * Markdown panes are kept in `panes`, so that changes of settings, labels and files reach those
 * that are open.
 */
import type { Text } from '@codemirror/state';
import { PLUGIN_MARKDOWN_AST_LIMITS } from '#contracts/plugin-api/views/markdown/limits.ts';
import { onLanguageChanged } from '#contracts/shared/i18n/translation.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { lazy } from '#core/shared/lifecycle/lazy.ts';
import { standardLanguageId } from '#core/shared/lsp/language-ids.ts';
import type { PreviewPane } from '../../application/documents/contract.ts';
import { element } from '../../ui/kit/element.ts';
import { mayBeApiFile } from '../../workbench/editor/openapi/api-file.ts';
import type { MarkdownPreviewPane } from '../../workbench/editor/preview/preview-pane.ts';
import { installPreviewPorts } from '../../workbench/editor/preview/preview-ports.ts';
import type { WindowFeature, WorkbenchServices } from './contract.ts';

type Services = Pick<WorkbenchServices, 'hostApi' | 'product' | 'settings' | 'tabs' | 'pluginHost' | 'runBackground'>;

/** Builds the previews of Markdown and of API descriptions, and joins them with the documents that they show. */
export function composePreview(services: Services): WindowFeature {
  const { hostApi, product, settings, tabs, pluginHost, runBackground } = services;
  const panes = new Set<MarkdownPreviewPane>();
  const removePorts = installPreviewPorts({
    platform: hostApi.platform,
    pluginHost,
    markdownPregrants: product.markdownPregrants ?? [],
    config: settings,
    folders: () => tabs.workspace.folders,
    // Looked up at each call, so the ports can be installed without touching the editor tabs yet.
    editorTabs: () => ({
      rerenderPreviews: () => tabs.editorTabs.previews.rerenderPreviews(),
      openFilePath: (path) => tabs.editorTabs.openFilePath(path),
    }),
    async readText(path) {
      const bytes = await hostApi.readWorkspaceBytes(path, PLUGIN_MARKDOWN_AST_LIMITS.sourceBytes);
      // A missing result is passed on as it is. Line ends are made uniform for the renderer:
      // "a\r\nb" becomes "a\nb".
      return bytes && new TextDecoder().decode(bytes).replaceAll('\r\n', '\n');
    },
    readBytes: (path, maxBytes) => hostApi.readWorkspaceBytes(path, maxBytes),
    requestImage: (request) => hostApi.httpRequestBinary(request),
  });

  function createApiPreview(filePath: string): PreviewPane {
    const root = element('div');
    // Belongs to this one preview and not to the window, so closing the tab ends its loading while
    // other previews go on.
    const life = new AbortController();
    const pane = lazy(
      () => import('../../workbench/editor/openapi/api-preview-pane.ts'),
      ({ ApiPreviewPane }) => new ApiPreviewPane(root, baseName(filePath)),
      life.signal,
    );
    const stopFollowing = onLanguageChanged(() => pane.current?.refreshLabels());
    return {
      element: root,
      // Each update loads the pane if needed and then hands over the text, so a change that comes
      // before the code is not lost.
      update: (text) => runBackground('open preview', async () => (await pane.load()).update(text)),
      // Its order is not that of the text.
      syncScroll() {},
      dispose() {
        life.abort();
        stopFollowing();
        pane.current?.dispose();
      },
    };
  }

  /** The tab is there at once, and shows the latest text as soon as the code that draws it has come. */
  function createPreview(filePath: string | undefined, sourceTabId: string): PreviewPane {
    if (filePath !== undefined && mayBeApiFile(filePath)) return createApiPreview(filePath);
    const root = element('div');
    let pane: MarkdownPreviewPane | undefined;
    // Holds just the last text that came before the pane. Of three updates during the load, the
    // third is drawn and the first two are skipped.
    let waiting: string | Text | undefined;
    let isDisposed = false;
    runBackground('open preview', async () => {
      const [{ MarkdownPreviewPane }, { renderMarkdownDocument }, { scrolledSource }] = await Promise.all([
        import('../../workbench/editor/preview/preview-pane.ts'),
        import('../../workbench/editor/preview/render/render-markdown.ts'),
        import('../../workbench/editor/preview/scrolled-source.ts'),
      ]);
      // The tab may have been closed during the imports. A pane made now would stay in `panes`,
      // because its `dispose` has already run.
      if (isDisposed) return;
      pane = new MarkdownPreviewPane({
        root,
        filePath,
        scrollSync: settings.current['markdown.preview.scrollSync'],
        render: renderMarkdownDocument,
        sourceView() {
          const editor = tabs.sessions.getEditor(sourceTabId);
          // Behind another tab it has no place to follow.
          return editor?.view.dom.checkVisibility() ? scrolledSource(editor.view) : undefined;
        },
      });
      panes.add(pane);
      if (waiting !== undefined) pane.update(waiting);
      waiting = undefined;
    });
    return {
      element: root,
      update(text) {
        if (pane) pane.update(text);
        else waiting = text;
      },
      syncScroll: (ratio) => pane?.syncScroll(ratio),
      dispose() {
        // Set before the check below, since a preview without a pane has to tell the pending load
        // to stop.
        isDisposed = true;
        if (!pane) return;
        panes.delete(pane);
        pane.dispose();
      },
    };
  }

  return {
    ports: { createPreview },
    applySettings(current) {
      // A pane reads this setting when it is made, so those already open must be given the new
      // value here.
      for (const pane of panes) pane.scrollSync = current['markdown.preview.scrollSync'];
    },
    refreshLabels() {
      for (const pane of panes) pane.refreshLabels();
    },
    folderChanged({ paths, bulk }) {
      if (panes.size === 0) return;
      // A bulk change does not rely on the list of paths, so every image counts as changed.
      // Otherwise a pane refreshes just the images whose path is in the list.
      for (const pane of panes) pane.refreshImages((path) => bulk || paths.includes(path));
      // Embedded documents are read while a preview is drawn.
      if (bulk || paths.some((path) => standardLanguageId(path) === 'markdown'))
        tabs.editorTabs.previews.rerenderPreviews();
    },
    dispose: removePorts,
  };
}
