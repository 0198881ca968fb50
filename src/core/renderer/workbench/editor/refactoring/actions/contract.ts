import type { Extension } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import type { LspCommand } from '#contracts/shared/lsp/items.ts';
import type { LSP_CODE_ACTION_ROUTES } from '#contracts/shared/lsp/methods.ts';
import type { LspDocument, LspRequestParams } from '#contracts/shared/lsp/records.ts';
import type { MenuEntry } from '../../../../ui/menus/context-menu.ts';
import type { EditorHandle } from '../../contract.ts';
import type { MadeFor } from '../contract.ts';
import type { ReviewOutcome } from '../contract.ts';

/** What a language server offers to do. One whose `command` is a text is just that command. */
export interface CodeAction {
  readonly title: string;
  /** Names from the general to the special, with dots between them. */
  readonly kind?: string | undefined;
  readonly disabled?: { readonly reason?: string } | undefined;
  readonly edit?: unknown;
  readonly command?: string | LspCommand | undefined;
  readonly arguments?: readonly unknown[];
  /** The server's own; it makes the edit from it when the action is chosen. */
  readonly data?: unknown;
}

/** What a request is for. The host chooses the server by it: "lint" asks the linter for its fixes. */
export type CodeActionRoute = (typeof LSP_CODE_ACTION_ROUTES)[number];

export type CodeActionMenuKind = 'quickfix' | 'refactor' | 'source';

/** The window around the code actions. */
export interface CodeActionPresentation {
  resolve(tabId: string): { readonly filePath: string; readonly editor: Pick<EditorHandle, 'view' | 'getDoc'> } | null;
  notify(message: string, isError?: boolean): void;
  showContextMenu(x: number, y: number, items: readonly MenuEntry[]): void;
  /** The texts of all editors at this moment. */
  markTexts(): MadeFor;
  /** Passes an edit of such texts to the window's review, with the title as its label. */
  applyWorkspaceEdit(edit: unknown, title: string, madeFor: MadeFor): Promise<ReviewOutcome>;
  /** What assistants offer for a line, counted from zero. */
  aiMenuItems?(filePath: string, line: number): readonly MenuEntry[];
  /** Makes the assistants' mark of the light bulb. */
  readonly createAssistantEntry?: AssistantEntryFactory | undefined;
}

export type AssistantEntryFactory = (run: () => void) => HTMLElement;

/** What the light bulb asks and tells. */
export interface LightbulbOptions {
  readonly createAssistantEntry?: AssistantEntryFactory | undefined;
  assistantAvailable(view: EditorView): boolean;
  query(view: EditorView): Promise<{ fix: boolean; refactor: boolean; ai: boolean; view: EditorView }>;
  show(view: EditorView, kind: 'fix' | 'refactor' | 'ai'): void;
}

export interface RefactorCodeActionPorts {
  readonly presentation: CodeActionPresentation;
  /** Null for a file that no language server serves. */
  documentContext(tabId: string): LspDocument | null;
  /** Whether the file's linter is asked for fixes too. */
  hasLinterFixes(filePath: string): boolean;
  /** Answers null after a failure, which it shows unless `quiet`; rejects instead with `throwOnFailure`. */
  request(
    document: LspDocument,
    params: Omit<LspRequestParams, 'document'>,
    options?: { readonly quiet?: boolean; readonly throwOnFailure?: boolean },
  ): Promise<unknown>;
  /** Asks for a new name of the symbol at the selection, in a box at the text, and renames it. */
  renameInline(tabId: string): Promise<unknown>;
  /** The diagnostics at an offset, as their server told them. */
  diagnosticsAt(view: EditorView, offset: number, isCurrent: () => boolean): Promise<readonly unknown[] | null>;
  lightbulb(options: LightbulbOptions): Extension;
}
