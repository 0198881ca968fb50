import type { LspRange } from '#contracts/shared/lsp/protocol.ts';
import type { NavigationMethod } from '../contract.ts';
import type { ReferenceKind } from './references/classification.ts';
import type { HierarchySession } from './references/hierarchy-session.ts';

/** What can be asked about the name at a place. */
export type SymbolMethod =
  | NavigationMethod
  | 'textDocument/documentHighlight'
  | 'textDocument/prepareCallHierarchy'
  | 'callHierarchy/incomingCalls'
  | 'callHierarchy/outgoingCalls';

export type ReferencesCommand =
  | 'references'
  | 'call-hierarchy'
  | 'type-hierarchy'
  | 'incoming-calls'
  | 'outgoing-calls';

export interface ReferenceEntry {
  readonly filePath: string;
  readonly range: LspRange;
  /** Of the line in which the range starts. */
  readonly lineText: string;
  readonly kind: ReferenceKind;
}

export interface ReferenceResult {
  /** May be empty. */
  readonly symbol: string;
  readonly entries: readonly ReferenceEntry[];
  readonly truncated: boolean;
  /** Searches again, and may `publish` what it has found so far. */
  readonly rerun: (publish: (partial: ReferenceResult) => void, isCurrent: () => boolean) => Promise<ReferenceResult>;
}

export interface ReferenceSearch extends ReferenceResult {
  /** Unique in its window. */
  readonly id: number;
}

/**
 * The side view that shows references and hierarchies. Showing something also brings it on screen, and gives it the
 * keyboard if `takesFocus` then says so.
 */
export interface ReferencesPresenter {
  showReferences(search: ReferenceSearch, takesFocus: () => boolean): void;
  showHierarchy(session: HierarchySession, takesFocus: () => boolean): void;
  /** The servers are new, or the project is another. */
  reset(): void;
}

/** What the panes of that view need of the window. */
export interface ReferencePanePorts {
  readonly displayPath: (filePath: string) => string;
  readonly notify: (message: string, isError?: boolean) => void;
  readonly openLocation: (filePath: string, range: LspRange) => Promise<void> | void;
}
