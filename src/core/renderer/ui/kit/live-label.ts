import { onLanguageChanged } from '#contracts/shared/i18n/translation.ts';

const writers = new WeakMap<Node, () => void>();
const labelled = new Set<WeakRef<Node>>();
const collected = new FinalizationRegistry<WeakRef<Node>>((node) => void labelled.delete(node));

onLanguageChanged(() => {
  for (const node of labelled) writers.get(node.deref() as Node)?.();
});

/**
 * Has a label written now, and again whenever the language changes, for as long as anybody holds the node. For what
 * nobody else relabels. A second call for a node replaces the first.
 */
export function liveLabel<Labelled extends Node>(node: Labelled, write: (node: Labelled) => void): Labelled {
  if (!writers.has(node)) {
    const known = new WeakRef<Node>(node);
    labelled.add(known);
    collected.register(node, known);
  }
  writers.set(node, () => write(node));
  write(node);
  return node;
}
