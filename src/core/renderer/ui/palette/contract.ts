import type { MenuAction } from '#core/shared/settings/commands.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';

/** A place in a text; lines and characters count from 0. */
export interface TextPosition {
  readonly line: number;
  readonly character: number;
}

export interface TextRange {
  readonly start: TextPosition;
  readonly end: TextPosition;
}

export interface DocumentSymbol {
  readonly name: string;
  /** The kind's number in the language server protocol. */
  readonly kind: number;
  /** How deep it is nested, 0 at the top. */
  readonly depth: number;
  readonly detail?: string | undefined;
  readonly range: TextRange;
}

export interface WorkspaceSymbol {
  readonly name: string;
  readonly kind: number;
  readonly containerName?: string | undefined;
  readonly location: { readonly uri: string; readonly range: TextRange };
}

export interface IntentSymbol {
  readonly name: string;
  readonly kind: number;
  readonly filePath: string;
  readonly range: TextRange;
}

/** What a search by meaning found. */
export interface IntentAnswer {
  readonly state:
    | { readonly kind: 'ready' }
    | { readonly kind: 'building'; readonly completed: number }
    | { readonly kind: 'disabled' | 'failed'; readonly reason: string };
  readonly matches: readonly { readonly symbol: IntentSymbol; readonly explanation: string }[];
  /** Offered where nothing matches. */
  readonly fallback: readonly IntentSymbol[];
}

export interface PalettePluginCommand {
  readonly id: string;
  readonly label: string;
  readonly pluginId?: string | undefined;
  readonly pluginName?: string | undefined;
  readonly keybinding?: string | undefined;
}

export interface PalettePorts {
  workspaceFolders(): readonly string[];
  /** Changes whenever the workspace does. */
  workspaceRevision(): unknown;
  /** The paths of the project's files. */
  listFiles(signal: AbortSignal): Promise<readonly string[]>;
  settings(): Pick<SettingsSnapshot, 'keybindings'>;
  /** The operating system's name, as the host gives it. */
  readonly platform: string;
  commandAvailable(action: MenuAction): boolean;
  pluginCommands(signal: AbortSignal): Promise<readonly PalettePluginCommand[]>;
  /** Answers the function that ends the subscription. */
  onPluginCommandsChanged(listener: () => void): () => void;
  readonly commandDispatch: {
    generation(): number;
    dispatch(id: string, generation: number | undefined): void;
  };

  openFile(path: string): void;
  openLocation(path: string, range: TextRange): void;
  revealRange(range: TextRange): void;
  /** Notes where the active editor stands, and answers how to get back there. */
  rememberPlace(): () => void;
  /** Both count from 1. */
  goToLine(line: number, column: number | undefined): void;

  /** Null when the active editor has no symbols to offer. */
  documentSymbols(): Promise<readonly DocumentSymbol[]> | null;
  workspaceSymbols(query: string): Promise<readonly WorkspaceSymbol[]>;
  /** Left out while nothing searches by meaning. */
  readonly semanticIntent?: ((query: string) => Promise<IntentAnswer>) | undefined;
}
