/*
 * Adds Markdown, media, visuals and transfers to a worker's views by joining each under its name,
 * and so returns no ports of its own. Apart from the subscription to visual events, the host calls
 * made for a worker carry its `principal`. Declared Markdown is handled for the whole window
 * through `syncDeclared`, and shares one way of rerendering the previews with the Markdown of each
 * worker.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginHostFeature } from '../../plugin-host/feature.ts';
import { createDeclaredMarkdown } from '../../plugin-host/views/markdown/declared-markdown.ts';
import { projectFenceSvg } from '../../plugin-host/views/markdown/diagram-snapshot.ts';
import { ViewMarkdown } from '../../plugin-host/views/markdown/view-markdown.ts';
import { ViewMedia } from '../../plugin-host/views/media/view-media.ts';
import { pluginViewTransferIo } from '../../plugin-host/views/transfers/transfer-io.ts';
import { createViewTransfers } from '../../plugin-host/views/transfers/view-transfers.ts';
import { createViewVisuals } from '../../plugin-host/views/visuals/visual-nodes.ts';
import type { WorkbenchServices } from '../features/contract.ts';

/** The Markdown, pictures, visuals and transfers of every plugin's views. It joins after the views. */
export function composeViewContent({ hostApi, tabs }: Pick<WorkbenchServices, 'hostApi' | 'tabs'>): PluginHostFeature {
  const rerenderPreviews = (): void => tabs.editorTabs.previews.rerenderPreviews();
  return {
    syncDeclared: createDeclaredMarkdown(rerenderPreviews),
    worker({ principal, refs, ports: { views } }) {
      // `views` is read once, when the worker is composed: a port that is added later would not be
      // seen, hence the order after the views.
      if (!views) return {};
      const resources = {
        readResourceBase64: (ref: PluginRef) => hostApi.readResourceBase64(ref, principal),
        closeResource(ref: PluginRef) {
          // The registry drops the ref before the host is asked to close the resource, so the
          // plugin loses it even if that call fails.
          refs.release('ResourceRef', ref);
          return hostApi.closeResource(ref, principal);
        },
      };
      const markdown = new ViewMarkdown(views, {
        rerenderPreviews,
        // The module is loaded on the first request, not at startup; later requests get the module
        // that is already loaded.
        ownerViews: () => import('../../workbench/editor/preview/rules/owner-views.ts'),
        // The window's guard asks the person first.
        openExternal: (url) => void window.open(url, '_blank', 'noopener'),
        projectFenceSvg: (ref) => projectFenceSvg(resources, ref),
      });
      views.join('markdown', markdown);
      views.join(
        'media',
        new ViewMedia(views, {
          decoder: {
            render: (path, request) => hostApi.renderDecodedImage(path, request, principal),
            part: (token, index) => hostApi.readDecodedImagePart(token, index, principal),
          },
          writeClipboardImage: (png) => hostApi.clipboardWriteImage(png, principal),
        }),
      );
      views.join(
        'visuals',
        createViewVisuals({
          onEvent: (listener) => hostApi.onVisualEvent(listener),
          open: (request) => hostApi.visualOpen(principal, request),
          model: (...values) => hostApi.visualModel(principal, ...values),
          bounds: (...values) => hostApi.visualBounds(principal, ...values),
          focus: (sessionId) => hostApi.visualFocus(principal, sessionId),
          close: (sessionId) => hostApi.visualClose(principal, sessionId),
        }),
      );
      views.join('transfers', createViewTransfers(views, pluginViewTransferIo(hostApi, principal)));
      return {};
    },
  };
}
