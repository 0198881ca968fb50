/*
 * Gives each plugin worker that has a view host the parts behind its trees, widgets and text
 * paging. Reads of resources and text streams go from a widget to the host API with the worker's
 * principal attached. The providers are built first because the widgets take their trees, and both
 * are then joined to the view host under a name.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginHostFeature } from '../../plugin-host/feature.ts';
import { ViewProviders } from '../../plugin-host/views/providers/view-providers.ts';
import { createViewWidgets } from '../../plugin-host/views/widgets/view-widgets.ts';
import { openPluginResourceText, type PluginResourceTextApi } from '../../plugin-host/workers/runtime/resource-text.ts';
import type { WorkbenchServices } from '../features/contract.ts';

/** The lists, trees, logs, diffs and other widgets of every plugin's views. It joins after the views. */
export function composeViewWidgets({ hostApi }: Pick<WorkbenchServices, 'hostApi'>): PluginHostFeature {
  return {
    worker({ principal, refs, ports: { views } }) {
      // The view host comes as a port from a feature that joined earlier. A worker without one
      // gets nothing here.
      if (!views) return {};
      const resources: PluginResourceTextApi<PluginRef, PluginRef> = {
        openResourceText: (...request) => hostApi.openResourceText(...request),
        readResourceTextLines: (...request) => hostApi.readResourceTextLines(...request),
        closeResourceText: (...request) => hostApi.closeResourceText(...request),
        closeResource(ref) {
          // The reference is released without waiting for the host, so a close that rejects still
          // leaves the release done.
          refs.release('ResourceRef', ref);
          return hostApi.closeResource(ref, principal);
        },
      };
      const providers = new ViewProviders(views);
      const widgets = createViewWidgets(views, providers.trees, {
        paging: (resource) => openPluginResourceText(resources, resource, principal),
        streams: {
          read: (stream, cursor) => hostApi.textStreamRead(stream, cursor, principal),
          wait: (stream, cursor, timeoutMs) => hostApi.textStreamWait(stream, cursor, timeoutMs, principal),
        },
      });
      views.join('providers', providers);
      views.join('widgets', widgets);
      return {};
    },
  };
}
