import {
  type SealedWebPreviewContent,
  webPreviewAddress,
  type WebPreviewCapture,
  webPreviewCapture,
  type WebPreviewCommand,
  webPreviewCommand,
  type WebPreviewContext,
  type WebPreviewLayout,
  webPreviewLayout,
  type WebPreviewSnapshot,
} from '../web-preview.ts';
import { event, request } from './channel.ts';
import { text } from './checks.ts';
import { type PluginPrincipal, pluginPrincipal } from './principal.ts';

const id = text({ min: 1, max: 64 });
/** A preview belongs to its window, whichever project that shows. */
const ofWindow = { binding: 'window' } as const;

export const webPreviewChannels = {
  webPreview: {
    /** Answers before the page has loaded. */
    open: request<(url: string) => WebPreviewSnapshot>('web-preview:open', [webPreviewAddress], ofWindow),
    command: request<(id: string, command: WebPreviewCommand) => WebPreviewSnapshot>(
      'web-preview:command',
      [id, webPreviewCommand],
      ofWindow,
    ),
    layout: request<(id: string, layout: WebPreviewLayout) => void>(
      'web-preview:layout',
      [id, webPreviewLayout],
      ofWindow,
    ),
    capture: request<(id: string, capture: WebPreviewCapture) => WebPreviewContext>(
      'web-preview:capture',
      [id, webPreviewCapture],
      ofWindow,
    ),
    /** Hands out the host's own record of a capture: nothing that the window drew reaches an agent. */
    sealCapture: request<(principal: PluginPrincipal, previewId: string, contextId: string) => SealedWebPreviewContent>(
      'web-preview:seal-capture',
      [pluginPrincipal, id, id],
    ),
    close: request<(id: string) => void>('web-preview:close', [id], ofWindow),
    onChanged: event<WebPreviewSnapshot>('web-preview:changed'),
  },
};
