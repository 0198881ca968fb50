import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { PluginViewCleanup } from '../cleanup.ts';

export interface SubtreeRetirementPorts {
  /** Undefined for what is not, or no longer, a node of the plugin. */
  id(node: Node): number | undefined;
  release(nodeId: number): void;
}

/** Releases the plugin's nodes in a subtree, a node at a step. */
export class PluginViewSubtreeRetirement {
  readonly #ports: SubtreeRetirementPorts;

  constructor(ports: SubtreeRetirementPorts) {
    this.#ports = ports;
  }

  *retire(root: Node, includeRoot: boolean, kept?: ReadonlySet<Node>): Steps {
    if (kept?.has(root)) return;
    const ports = this.#ports;
    // All are found first: releasing a widget may take nodes out of the tree.
    const found: Node[] = includeRoot ? [root] : [];
    const waiting: Node[] = root.firstChild ? [root.firstChild] : [];
    for (let node = waiting.pop(); node; node = waiting.pop()) {
      if (node.nextSibling) waiting.push(node.nextSibling);
      if (kept?.has(node)) continue;
      if (node.firstChild) waiting.push(node.firstChild);
      if (ports.id(node) === undefined) continue;
      found.push(node);
      yield;
    }
    const cleanup = new PluginViewCleanup();
    for (const node of found) {
      const nodeId = ports.id(node);
      if (!nodeId) continue;
      cleanup.attempt(() => ports.release(nodeId));
      yield;
    }
    cleanup.finish('plugin_view_subtree_retirement_failed');
  }
}
