import type { LspRange } from '#contracts/shared/lsp/protocol.ts';

/** One symbol of a document. Once published, neither it nor its list of children changes. */
export interface DocumentSymbolNode {
  readonly name: string;
  /** Empty where there is none. */
  readonly detail: string;
  /** The kind's number in the language server protocol. */
  readonly kind: number;
  readonly range: LspRange;
  /** The range of its name. */
  readonly selectionRange: LspRange;
  /** Sorted by where they begin. */
  readonly children: SymbolTree;
}

export type SymbolTree = readonly DocumentSymbolNode[];

/** A row of the palette's list of symbols. */
export interface FlatDocumentSymbol {
  readonly name: string;
  readonly detail: string;
  readonly kind: number;
  /** The range of its name, where the server tells it. */
  readonly range: LspRange;
  /** 0 at the top. */
  readonly depth: number;
}

/**
 * What is known of a tab's symbols. Views show whatever it holds; who needs the server's symbols of the present text
 * asks `isCurrentServerSnapshot`.
 */
export interface DocumentSymbolSnapshot {
  /** "unavailable": a server was expected, and neither it nor the grammar gave symbols. */
  readonly status: 'loading' | 'ready' | 'no-server' | 'unavailable';
  /** The same list until others are published. */
  readonly symbols: SymbolTree;
  /** The revision of the document that the symbols belong to. */
  readonly revision: number;
  readonly currentRevision: number;
  /** They come from the grammar, not from a server. */
  readonly syntactic: boolean;
}

export const NO_SYMBOLS: SymbolTree = Object.freeze([]);

export function isCurrentServerSnapshot(snapshot: DocumentSymbolSnapshot): boolean {
  return snapshot.status === 'ready' && !snapshot.syntactic && snapshot.revision === snapshot.currentRevision;
}
