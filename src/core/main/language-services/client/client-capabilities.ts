/*
 * Builds one plain object, once at module load, in the shape that the Language Server Protocol
 * gives to client capabilities. A client sends such an object with its initialize request, and
 * servers shape their answers by it, so an entry added here is a promise that the code handling
 * those answers has to keep. The small helpers and constants ahead of the object spell out its
 * lists and the fragments that several features repeat. Those fragments are shared by reference,
 * so changing one in place would change each feature that uses it.
 */
import { FOLDING_KINDS } from '#contracts/shared/lsp/presentation.ts';

/**
 * Counts from 1 and includes the last number, since the protocol's kind enumerations have no 0: 3
 * gives [1, 2, 3], and 0 gives an empty list.
 */
const numbersUpTo = (last: number): number[] => Array.from({ length: last }, (_, index) => index + 1);
/**
 * Names must be parted by exactly one space, because a double space would put an empty name in the
 * list.
 */
const words = (text: string): string[] => text.split(' ');

/**
 * The order counts: the protocol reads it as the client's preference, so markdown comes before
 * plain text.
 */
const MARKUP = ['markdown', 'plaintext'];
/**
 * Kinds 1 to 26. Without a value set, a server may assume only the protocol's first 18 kinds.
 */
const SYMBOL_KINDS = { valueSet: numbersUpTo(26) };
/**
 * Lets a server answer the four go-to requests with LocationLink objects as well as plain
 * locations, so readers of those answers must accept both shapes.
 */
const LINKS = { linkSupport: true };

/** What the host answers and the window asks for. Only watched files may be registered later. */
export const CLIENT_CAPABILITIES = {
  general: { positionEncodings: ['utf-16'] },
  workspace: {
    applyEdit: true,
    configuration: true,
    workspaceFolders: true,
    didChangeConfiguration: {},
    didChangeWatchedFiles: { dynamicRegistration: true, relativePatternSupport: true },
    diagnostics: { refreshSupport: true },
    executeCommand: {},
    symbol: { symbolKind: SYMBOL_KINDS },
    fileOperations: { willRename: true, didRename: true },
    workspaceEdit: {
      documentChanges: true,
      resourceOperations: ['create', 'rename', 'delete'],
      normalizesLineEndings: true,
      changeAnnotationSupport: {},
    },
  },
  textDocument: {
    synchronization: { didSave: true },
    publishDiagnostics: { relatedInformation: true, tagSupport: { valueSet: [1, 2] }, dataSupport: true },
    diagnostic: { relatedDocumentSupport: false },
    completion: {
      contextSupport: true,
      completionItemKind: { valueSet: numbersUpTo(25) },
      completionItem: {
        snippetSupport: true,
        preselectSupport: true,
        deprecatedSupport: true,
        documentationFormat: MARKUP,
        resolveSupport: { properties: ['documentation', 'detail', 'additionalTextEdits'] },
      },
    },
    hover: { contentFormat: MARKUP },
    signatureHelp: {
      contextSupport: true,
      signatureInformation: {
        documentationFormat: MARKUP,
        activeParameterSupport: true,
        parameterInformation: { labelOffsetSupport: true },
      },
    },
    definition: LINKS,
    declaration: LINKS,
    typeDefinition: LINKS,
    implementation: LINKS,
    references: {},
    documentHighlight: {},
    documentSymbol: { hierarchicalDocumentSymbolSupport: true, symbolKind: SYMBOL_KINDS },
    codeAction: {
      isPreferredSupport: true,
      disabledSupport: true,
      dataSupport: true,
      resolveSupport: { properties: ['edit'] },
      codeActionLiteralSupport: {
        codeActionKind: {
          valueSet: words(
            'quickfix refactor refactor.extract refactor.inline refactor.rewrite source source.organizeImports source.fixAll',
          ),
        },
      },
    },
    codeLens: {},
    formatting: {},
    rangeFormatting: {},
    onTypeFormatting: {},
    rename: { prepareSupport: true },
    selectionRange: {},
    foldingRange: { lineFoldingOnly: true, foldingRangeKind: { valueSet: FOLDING_KINDS } },
    colorProvider: {},
    documentLink: { tooltipSupport: true },
    linkedEditingRange: {},
    inlayHint: {},
    callHierarchy: {},
    typeHierarchy: {},
    semanticTokens: {
      requests: { full: { delta: true } },
      formats: ['relative'],
      tokenTypes: words(
        'namespace type class enum interface struct typeParameter parameter variable property enumMember event function method macro keyword modifier comment string number regexp operator decorator',
      ),
      tokenModifiers: words(
        'declaration definition readonly static deprecated abstract async modification documentation defaultLibrary',
      ),
    },
  },
};
