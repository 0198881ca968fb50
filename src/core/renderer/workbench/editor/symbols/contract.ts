import type { PathComparison } from '#core/shared/platform/path-comparison.ts';
import type { SymbolTree } from '../../../model/symbols/contract.ts';
import type { TreeEntry } from '../../../ui/explorer/contract.ts';

export interface SymbolEvent {
  /** Empty for "install", which concerns no single tab. */
  readonly tabId: string;
  /** "cursor" also tells of a change of the text. */
  readonly reason: 'symbols' | 'cursor' | 'focus' | 'install';
}

/** Whether a tab has symbols to list, or why not. */
export type SymbolAvailability =
  | { readonly state: 'no-editor' | 'loading' | 'no-server' | 'ready' | 'empty' }
  | { readonly state: 'installing'; readonly server: string; readonly percent: number | null };

/** What one editor's sticky scroll reads. */
export interface StickySource {
  readonly enabled: () => boolean;
  readonly symbols: () => SymbolTree;
  readonly subscribe: (listener: () => void) => () => void;
}

/** What one editor's breadcrumbs read. */
export interface BreadcrumbSource extends StickySource {
  readonly paths: PathComparison;
  readonly filePath: () => string | null;
  readonly workspaceFolders: () => readonly string[];
  readonly workspaceContext?: (() => unknown) | undefined;
  /** Null where the folder can't be read. */
  readonly listDirectory: (directory: string) => Promise<readonly TreeEntry[] | null>;
  readonly openFile: (filePath: string) => void;
}
