/*
 * Joins the widgets to each view surface as it is mounted and connects them to what they need from
 * outside: tree sources, text streams, paging, the clock and markdown. Most take the surface
 * alone; the tree and the resource text get small adapters, so they do not depend on the providers
 * or the host directly.
 */
import type { ViewHost, ViewHostFacet } from '../host/contract.ts';
import type { PluginTreeSources } from '../providers/tree-sources.ts';
import type { ViewWidgetPorts } from './contract.ts';
import { PluginViewDiffs } from './diff/diff-view.ts';
import { PluginViewInlineDiffs } from './diff/inline-reviews.ts';
import { createLaneGraphs } from './lanes/lane-graph.ts';
import { PluginViewVirtualListHost } from './list/virtual-list.ts';
import { PluginViewTextLogs } from './log/text-logs.ts';
import { PluginViewResourceText } from './resource-text/resource-text.ts';
import { PluginViewSplitPanes } from './split/split-panes.ts';
import { PluginViewSuggestionPopups } from './suggestions/suggestion-popup.ts';
import { PluginViewTreeHost } from './tree/tree-host.ts';
import './widgets.css';

/** Gives every view of one running plugin the widgets that the window draws. */
export function createViewWidgets(host: ViewHost, trees: PluginTreeSources, ports: ViewWidgetPorts): ViewHostFacet {
  return {
    mounted(surface) {
      // Tree questions and subscriptions carry the view's id, since one set of sources serves all
      // views of the plugin.
      const { viewId } = surface.ports;
      surface.join(new PluginViewVirtualListHost(surface));
      surface.join(
        new PluginViewTreeHost(surface, {
          hasSource: (treeId) => trees.treeSources.has(treeId),
          // A failed question becomes null, which keeps the port's promise never to fail. The tree
          // then stores no children for that row and treats it as settled.
          children: (treeId, rowId) => trees.askTreeChildren(viewId, treeId, rowId).catch(() => null),
          watchInvalidate: (treeId, listener) => trees.watchTreeInvalidate(viewId, treeId, listener),
        }),
      );
      surface.join(createLaneGraphs(surface));
      surface.join(new PluginViewSplitPanes(surface, host.ports.clock));
      surface.join(new PluginViewTextLogs(surface, ports.streams));
      surface.join(
        new PluginViewResourceText(surface, {
          paging: (resource) => ports.paging(resource),
          renderMarkdown(parent, text) {
            // Looked up at each drawing and not at the mount, so a markdown facet that is joined
            // later is still found.
            if (!host.facets.markdown) throw new Error('this window does not draw markdown');
            return host.facets.markdown.drawInto(surface, parent, text);
          },
        }),
      );
      surface.join(new PluginViewDiffs(surface));
      surface.join(new PluginViewInlineDiffs(surface));
      surface.join(new PluginViewSuggestionPopups(surface));
    },
  };
}
