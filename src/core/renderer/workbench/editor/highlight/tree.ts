/*
 * Makes a copy of a syntax tree with some parts replaced, keeping its type and properties.
 */
import type { syntaxTree } from '@codemirror/language';

export type Tree = ReturnType<typeof syntaxTree>;
type TreeClass = new (
  type: Tree['type'],
  children: Tree['children'],
  positions: Tree['positions'],
  length: number,
  props: Tree['propValues'],
) => Tree;

/** The same tree with other children or another length. */
export function changedTree(
  tree: Tree,
  { children = tree.children, positions = tree.positions, length = tree.length }: Partial<Tree>,
): Tree {
  // The import is type-only, so the class is taken from the tree at hand.
  return new (tree.constructor as TreeClass)(tree.type, children, positions, length, tree.propValues);
}
