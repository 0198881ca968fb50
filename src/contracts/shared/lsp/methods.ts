/** Everything that a window may ask of a language server. */
export const REQUEST_METHODS = [
  'textDocument/completion',
  'completionItem/resolve',
  'textDocument/hover',
  'textDocument/signatureHelp',
  'textDocument/definition',
  'textDocument/declaration',
  'textDocument/typeDefinition',
  'textDocument/implementation',
  'textDocument/references',
  'textDocument/documentHighlight',
  'textDocument/documentSymbol',
  'textDocument/codeAction',
  'codeAction/resolve',
  'workspace/executeCommand',
  'textDocument/formatting',
  'textDocument/rangeFormatting',
  'textDocument/onTypeFormatting',
  'textDocument/prepareRename',
  'textDocument/rename',
  'textDocument/selectionRange',
  'textDocument/foldingRange',
  'textDocument/documentColor',
  'textDocument/colorPresentation',
  'textDocument/documentLink',
  'textDocument/linkedEditingRange',
  'textDocument/inlayHint',
  'textDocument/semanticTokens/full',
  'textDocument/semanticTokens/full/delta',
  'textDocument/codeLens',
  'codeLens/resolve',
  'textDocument/prepareCallHierarchy',
  'callHierarchy/incomingCalls',
  'callHierarchy/outgoingCalls',
  'textDocument/prepareTypeHierarchy',
  'typeHierarchy/supertypes',
  'typeHierarchy/subtypes',
  'workspace/willRenameFiles',
  'workspace/didRenameFiles',
] as const;

export type LspMethod = (typeof REQUEST_METHODS)[number];

export function isLspMethod(value: unknown): value is LspMethod {
  return (REQUEST_METHODS as readonly unknown[]).includes(value);
}

export type LspFileOperationMethod = 'workspace/willRenameFiles' | 'workspace/didRenameFiles';

/** These go to every running server that cares for the files, not to the owner of a document. */
export function isLspFileOperationMethod(method: string): method is LspFileOperationMethod {
  return method === 'workspace/willRenameFiles' || method === 'workspace/didRenameFiles';
}

/** Each is also the name of the capability whose owner answers. */
export const LSP_CODE_ACTION_ROUTES = ['code-actions', 'lint', 'refactor', 'organize-imports'] as const;

export const LSP_CODE_ACTION_ROUTED_METHODS: ReadonlySet<string> = new Set<LspMethod>([
  'textDocument/codeAction',
  'codeAction/resolve',
  'workspace/executeCommand',
]);

/** Lenses count references under a route of their own, so that a count never cancels the person's search. */
export const LSP_CODE_LENS_ROUTE = 'code-lens';

export const LSP_CODE_LENS_ROUTED_METHODS: ReadonlySet<string> = new Set<LspMethod>([
  'textDocument/references',
  'textDocument/implementation',
  'workspace/executeCommand',
]);

/** A request replaces the pending one of the same file, method and route. */
export type LspRoute = (typeof LSP_CODE_ACTION_ROUTES)[number] | typeof LSP_CODE_LENS_ROUTE;
