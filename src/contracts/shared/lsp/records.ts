/** What crosses the "lsp:" channels. Paths are always spelled as the window spells them. */
import type { LspMethod, LspRoute } from './methods.ts';
import type { LspPosition, LspRange } from './protocol.ts';

export interface LspDocument {
  readonly filePath: string;
  readonly languageId: string;
  /** The whole text, with line feeds only. */
  readonly text: string;
  readonly workspaceFolders: readonly string[];
}

/** One replacement in the text that was sent last; here `text` is what replaces the span. */
export interface LspDocumentEdit extends LspDocument {
  readonly baseLength: number;
  readonly start: number;
  readonly end: number;
}

export interface LspRequestParams {
  readonly method: LspMethod;
  /** A text that comes with a request reaches every server that holds the file. */
  readonly document: LspDocument;
  /** The host's copy is current, and `text` of the document is left empty. */
  readonly documentUnchanged?: boolean;
  readonly position?: LspPosition;
  readonly range?: LspRange;
  readonly route?: LspRoute;
  /**
   * The method's further parameters by their names in the protocol (`context`, `options`, `newName`,
   * `ch`, `color`, `positions`, `previousResultId`, `command`, `arguments`); `item` for the three
   * "…/resolve" methods; `files` for the file operations.
   */
  readonly extra?: Readonly<Record<string, unknown>>;
  /** The item whose callers, callees, supertypes or subtypes are asked for. */
  readonly item?: object;
}

export interface LspFailure {
  readonly ok: false;
  readonly error: string;
  readonly code?: string | number;
}

export type LspAnswer<T = unknown> = { readonly ok: true; readonly value: T } | LspFailure;

/** The answer to a request without text for a document that its server does not hold: ask again, with the text. */
export const LSP_NEEDS_DOCUMENT = 'VORN_LSP_NEEDS_DOCUMENT';
/** The server does not offer the method. */
export const LSP_METHOD_NOT_FOUND = -32601;
/** A newer request replaced this one, or its document was closed, also while it was being opened. */
export const LSP_REQUEST_CANCELLED = -32800;
const CONTENT_MODIFIED = -32801;
const SERVER_CANCELLED = -32802;

/** Whether a request was given up, by us or by the server. That is no failure, and it may be asked again. */
export function isLspCancellation({ code }: { readonly code?: unknown }): boolean {
  return code === LSP_REQUEST_CANCELLED || code === CONTENT_MODIFIED || code === SERVER_CANCELLED;
}

/** Only the two `line` members of the range are known to be whole numbers; lists are as the server sent them. */
export interface LspDiagnostic {
  readonly range: LspRange;
  readonly message: string;
  /** From 1, an error, to 4, a hint. */
  readonly severity?: number;
  readonly code?: string | number;
  /** Where the rule is explained. */
  readonly codeDescription?: { readonly href: string };
  readonly source?: string;
  readonly relatedInformation?: readonly unknown[];
  readonly tags?: readonly unknown[];
  readonly data?: unknown;
}

/** Replaces all that a window holds for the file from this provider: the capability, or else the server. */
export interface LspDiagnosticsEvent {
  readonly filePath: string;
  readonly serverId: string;
  readonly capability?: string;
  readonly diagnostics: readonly LspDiagnostic[];
}

/** What a server had of a document when it made an edit of it; null when that is not known. */
export interface LspEditedText {
  readonly uri: string;
  readonly text: string | null;
}

/** A server asks for a workspace edit, and waits for "lsp:apply-edit-result". */
export interface LspApplyEditRequest {
  readonly requestId: string;
  /** As the server sent it. */
  readonly edit: unknown;
  readonly label?: string;
  /** Of the documents that the server holds. */
  readonly texts: readonly LspEditedText[];
}

export interface LspWorkspaceSymbol {
  readonly name: string;
  readonly kind: number;
  readonly location: { readonly uri: string; readonly range: LspRange };
  readonly containerName?: string;
}

export interface LspFileRename {
  readonly oldPath: string;
  readonly newPath: string;
  readonly isFolder?: true;
}
