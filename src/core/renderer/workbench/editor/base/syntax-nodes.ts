import type { syntaxTree } from '@codemirror/language';

export type SyntaxTree = ReturnType<typeof syntaxTree>;
export type SyntaxNode = SyntaxTree['topNode'];

/** A node and those around it, from the inside out. */
export function* outward(node: SyntaxNode): Generator<SyntaxNode, void, void> {
  for (let current: SyntaxNode | null = node; current; current = current.parent) yield current;
}
