/*
 * Asks a plugin for the rows of its trees and passes its invalidations on to the views that watch
 * them. Each ask posts a message under a new id and waits in one of two request tables, until the
 * result method with that id settles it. Invalidations go the other way, from the plugin to each
 * watch of the tree. Both directions need the tree's id in `treeSources` and a host that isn't
 * disposed.
 */
import { PLUGIN_TREE_LIMITS } from '#contracts/plugin-api/views/operations/limits.ts';
import {
  isPluginTreeNodeId,
  isPluginTreeRow,
  type PluginTreeRow,
} from '#contracts/plugin-api/views/operations/widget-properties.ts';
import type { ViewHost } from '../host/contract.ts';
import type { ViewRequestTable } from '../host/request-table.ts';
import { TREE_FETCH_TIMEOUT_MS } from './limits.ts';

/** Null stands for every open node. */
export type TreeInvalidator = (nodeIds: readonly string[] | null) => void;

interface Watch {
  readonly viewId: string;
  readonly treeId: string;
  readonly listener: TreeInvalidator;
}

/** The trees whose rows a plugin gives when it is asked. No ask fails: it answers null. */
export class PluginTreeSources {
  readonly treeSources = new Set<string>();
  readonly #host: ViewHost;
  readonly #treeInvalidators = new Set<Watch>();
  readonly #treeChildrenRequests: ViewRequestTable<readonly PluginTreeRow[]>;
  readonly #treeRevealRequests: ViewRequestTable<readonly string[]>;
  /**
   * Counts for both kinds of ask, so "tree:1" may be followed by "reveal:2".
   */
  #treeSequence = 0;

  constructor(host: ViewHost) {
    this.#host = host;
    this.#treeChildrenRequests = host.requestTable({ atDisposal: 'null' });
    this.#treeRevealRequests = host.requestTable({ atDisposal: 'null' });
  }

  /** The node id of the roots is null. */
  async askTreeChildren(viewId: string, treeId: string, nodeId: string | null) {
    // The roots' null passes; any other node id must be valid, or nothing is posted.
    if (!this.#serves(treeId) || (nodeId !== null && !isPluginTreeNodeId(nodeId))) return null;
    const requestId = `tree:${++this.#treeSequence}`;
    return this.#treeChildrenRequests.ask(requestId, TREE_FETCH_TIMEOUT_MS, () =>
      this.#host.ports.post({ type: 'view-tree-children', requestId, viewId, treeId, nodeId }),
    );
  }

  /** The ids from a root down to the node. */
  async askTreeReveal(viewId: string, treeId: string, nodeId: string) {
    if (!this.#serves(treeId) || !isPluginTreeNodeId(nodeId)) return null;
    const requestId = `reveal:${++this.#treeSequence}`;
    return this.#treeRevealRequests.ask(requestId, TREE_FETCH_TIMEOUT_MS, () =>
      this.#host.ports.post({ type: 'view-tree-reveal', requestId, viewId, treeId, nodeId }),
    );
  }

  viewTreeChildrenResult(requestId: string, rows: readonly unknown[] | null, error?: string): void {
    // An answer that nobody waits for any more is dropped before it is judged, so it counts
    // neither as a violation nor as a success.
    if (!this.#treeChildrenRequests.has(requestId)) return;
    const { ports } = this.#host;
    const isTooLong = rows !== null && rows.length > PLUGIN_TREE_LIMITS.rowsPerRequest;
    // Rows are accepted all or none: one invalid row turns the whole answer into null. The length
    // is judged first, so the rows of an answer that is too long are not checked one by one.
    const accepted = !isTooLong && rows?.every(isPluginTreeRow) ? rows : null;
    // The asker gets its answer before anything is reported about it.
    this.#treeChildrenRequests.settle(requestId, accepted);
    // An empty list is accepted too and counts as success, because an empty array is truthy.
    if (accepted) ports.onProviderWorkSucceeded();
    else if (isTooLong)
      ports.onViolation(`${ports.pluginId}: a tree source returned ${rows.length} rows in one answer`);
    else if (rows) ports.onViolation(`${ports.pluginId}: a tree source returned a row that is not valid`);
    else if (error) ports.reportBlocked(`${ports.pluginId}: tree children refused: ${error}`);
  }

  viewTreeRevealResult(requestId: string, chain: readonly string[] | null): void {
    this.#treeRevealRequests.settle(requestId, chain);
  }

  watchTreeInvalidate(viewId: string, treeId: string, listener: TreeInvalidator): { dispose(): void } {
    // Each call makes its own object, so two watches with the same listener stay apart and
    // disposing one leaves the other.
    const watch = { viewId, treeId, listener };
    this.#treeInvalidators.add(watch);
    return { dispose: () => void this.#treeInvalidators.delete(watch) };
  }

  viewTreeInvalidate(treeId: string, nodeIds: readonly string[] | null): void {
    if (!this.#serves(treeId)) return;
    // The matching watches are copied first, so listeners may add or dispose watches meanwhile.
    // One that is disposed during the round is still called in it.
    for (const { listener } of [...this.#treeInvalidators].filter((watch) => watch.treeId === treeId)) {
      // A listener that throws is logged, and the rest still hear of the change.
      try {
        listener(nodeIds);
      } catch (error) {
        console.error(`[plugin ${this.#host.ports.pluginId}] tree invalidate failed:`, error);
      }
    }
  }

  forgetView(viewId: string): void {
    for (const watch of this.#treeInvalidators) if (watch.viewId === viewId) this.#treeInvalidators.delete(watch);
  }

  dispose(): void {
    this.treeSources.clear();
    this.#treeInvalidators.clear();
  }

  #serves(treeId: string): boolean {
    return !this.#host.disposed && this.treeSources.has(treeId);
  }
}
