import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { InstallProgress, LspInstallProgress } from '../lsp/install-progress.ts';
import {
  LSP_DOCUMENT_MAX_CHARS,
  MAX_LANGUAGE_ID_CHARS,
  MAX_LSP_WORKSPACE_FOLDERS,
  MAX_PROGRESS_ID_CHARS,
  MAX_SYMBOL_QUERY_CHARS,
  MAX_WORKSPACE_SYMBOLS,
} from '../lsp/limits.ts';
import { isLspMethod, REQUEST_METHODS, type LspMethod } from '../lsp/methods.ts';
import type {
  LspAnswer,
  LspApplyEditRequest,
  LspDiagnosticsEvent,
  LspDocument,
  LspDocumentEdit,
  LspRequestParams,
  LspWorkspaceSymbol,
} from '../lsp/records.ts';
import {
  codeLensRequestValid,
  hierarchyRequestValid,
  presentationRequestValid,
  refactoringRequestValid,
  selectionRequestValid,
} from '../lsp/request-rules.ts';
import { event, oneWay, request } from './channel.ts';
import { flag, having, isPlainRecord, list, oneOf, optional, record, text, wholeNumber, type Check } from './checks.ts';
import { filePath } from './file-arguments.ts';
import { pluginPrincipal, type PluginPrincipal } from './principal.ts';
import { lspInstallProgress, packageInstallProgress } from './received.ts';

const documentText = text({ max: LSP_DOCUMENT_MAX_CHARS });
const offset = wholeNumber({ min: 0, max: LSP_DOCUMENT_MAX_CHARS });
const identifier = text({ min: 1, max: MAX_PROGRESS_ID_CHARS });
const documentFields = {
  filePath,
  languageId: text({ max: MAX_LANGUAGE_ID_CHARS }),
  text: documentText,
  workspaceFolders: list(filePath, MAX_LSP_WORKSPACE_FOLDERS),
};

export const lspDocument: Check<LspDocument> = record(documentFields);

export const lspDocumentEdit: Check<LspDocumentEdit> = having(
  record({ ...documentFields, baseLength: offset, start: offset, end: offset }),
  ({ baseLength, start, end }) => start <= end && end <= baseLength,
  'must replace a span inside its base',
);

const REQUEST_RULES = [
  presentationRequestValid,
  codeLensRequestValid,
  selectionRequestValid,
  hierarchyRequestValid,
  refactoringRequestValid,
];

export const lspRequestParams: Check<LspRequestParams> = (value, field) => {
  if (!isPlainRecord(value)) return `${field} must be a record`;
  const { method, documentUnchanged, document } = value;
  if (!isLspMethod(method)) return `${field}.method is not known`;
  return (
    optional(flag)(documentUnchanged, `${field}.documentUnchanged`) ??
    (REQUEST_RULES.every((rule) => rule(method, value)) ? null : `${field} breaks the rules of ${method}`) ??
    lspDocument(document, `${field}.document`)
  );
};

/**
 * A window's language servers. None of these is bulk: edits and requests must arrive in the order
 * sent. Those that answer an `LspAnswer` reject only for bad arguments or a project that was left.
 */
export const lspChannels = {
  lspOpen: request<(document: LspDocument) => LspAnswer<null>>('lsp:open', [lspDocument]),
  lspChange: request<(document: LspDocument) => LspAnswer<null>>('lsp:change', [lspDocument]),
  /** With `resync`, some server could not take the edit: send the whole text. */
  lspChangeEdit: request<(edit: LspDocumentEdit) => LspAnswer<{ readonly resync: boolean }>>('lsp:change-edit', [
    lspDocumentEdit,
  ]),
  lspSave: request<(filePath: string, text: string) => void>('lsp:save', [filePath, documentText]),
  lspClose: request<(filePath: string) => void>('lsp:close', [filePath], { binding: 'window' }),
  lspRequest: request<(params: LspRequestParams) => LspAnswer>('lsp:request', [lspRequestParams]),
  lspWorkspaceSymbols: request<(query: string, limit: number) => LspAnswer<readonly LspWorkspaceSymbol[]>>(
    'lsp:workspace-symbols',
    [text({ max: MAX_SYMBOL_QUERY_CHARS }), wholeNumber({ min: 0, max: MAX_WORKSPACE_SYMBOLS })],
  ),
  /** Cancels the pending request that has no route. */
  lspCancel: oneWay<(filePath: string, method: LspMethod) => void>('lsp:cancel', [filePath, oneOf(...REQUEST_METHODS)]),
  lspApplyEditResult: oneWay<(requestId: string, applied: boolean) => void>('lsp:apply-edit-result', [
    identifier,
    flag,
  ]),
  /** Ends every server of the window; documents must be opened again. */
  lspRestart: request<() => void>('lsp:restart', [], { binding: 'window' }),
  lspRestartServer: request<(serverId: string, workspaceRoot: string) => void>('lsp:restart-server', [
    identifier,
    filePath,
  ]),
  /** Ends every server of the window, and starts none until "lsp:restart". */
  lspDispose: request<() => void>('lsp:dispose', [], { binding: 'window' }),
  onLspDiagnostics: event<LspDiagnosticsEvent>('lsp:diagnostics'),
  onLspApplyEdit: event<LspApplyEditRequest>('lsp:apply-edit'),
  onLspInstallProgress: event<LspInstallProgress>('lsp:install-progress', { filter: lspInstallProgress }),
};

/** Library packages that the product installs for its own plugins. */
export const packageChannels = {
  /** Installs the package when needed, and answers a lease on its bundle. For builtin plugins only. */
  pkgEnsure: request<(packageId: string, principal: PluginPrincipal) => PluginRef>('pkg:ensure', [
    identifier,
    pluginPrincipal,
  ]),
  pkgClose: request<(lease: PluginRef, principal: PluginPrincipal) => void>('pkg:close', [
    record({ handle: identifier, revision: identifier }),
    pluginPrincipal,
  ]),
  onPackageInstallProgress: event<InstallProgress>('pkg:install-progress', { filter: packageInstallProgress }),
};
