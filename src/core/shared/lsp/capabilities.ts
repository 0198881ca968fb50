/** Which of a file's servers does what. Host and window decide by this one rule. */
import { LSP_CODE_ACTION_ROUTED_METHODS, type LspMethod, type LspRoute } from '#contracts/shared/lsp/methods.ts';
import type { ConfiguredLanguageServer } from '#contracts/shared/settings/snapshot.ts';
import { extensionOf } from './language-ids.ts';

/** What a configured language server may be limited to. "lint" shows findings beside the owner of "diagnostics". */
export const LANGUAGE_SERVER_CAPABILITIES = [
  'diagnostics',
  'lint',
  'completion',
  'hover',
  'signature-help',
  'navigation',
  'hierarchy',
  'symbols',
  'highlights',
  'selection-ranges',
  'semantic-tokens',
  'inlay-hints',
  'code-lens',
  'document-links',
  'document-colors',
  'folding-ranges',
  'linked-editing',
  'format',
  'on-type-formatting',
  'code-actions',
  'refactor',
  'organize-imports',
] as const;

export type LanguageServerCapability = (typeof LANGUAGE_SERVER_CAPABILITIES)[number];

/** A server of the settings, or one that a plugin brings; only those name `languages`. */
export interface LanguageServerConfig extends ConfiguredLanguageServer {
  readonly languages?: readonly string[];
}

const METHOD_CAPABILITY: Record<LspMethod, LanguageServerCapability> = {
  'textDocument/completion': 'completion',
  'completionItem/resolve': 'completion',
  'textDocument/hover': 'hover',
  'textDocument/signatureHelp': 'signature-help',
  'textDocument/definition': 'navigation',
  'textDocument/declaration': 'navigation',
  'textDocument/typeDefinition': 'navigation',
  'textDocument/implementation': 'navigation',
  'textDocument/references': 'navigation',
  'textDocument/documentHighlight': 'highlights',
  'textDocument/documentSymbol': 'symbols',
  'textDocument/codeAction': 'code-actions',
  'codeAction/resolve': 'code-actions',
  // Commands of code actions come with a route. The others come from lenses and completions.
  'workspace/executeCommand': 'code-lens',
  'textDocument/formatting': 'format',
  'textDocument/rangeFormatting': 'format',
  'textDocument/onTypeFormatting': 'on-type-formatting',
  'textDocument/prepareRename': 'refactor',
  'textDocument/rename': 'refactor',
  'textDocument/selectionRange': 'selection-ranges',
  'textDocument/foldingRange': 'folding-ranges',
  'textDocument/documentColor': 'document-colors',
  'textDocument/colorPresentation': 'document-colors',
  'textDocument/documentLink': 'document-links',
  'textDocument/linkedEditingRange': 'linked-editing',
  'textDocument/inlayHint': 'inlay-hints',
  'textDocument/semanticTokens/full': 'semantic-tokens',
  'textDocument/semanticTokens/full/delta': 'semantic-tokens',
  'textDocument/codeLens': 'code-lens',
  'codeLens/resolve': 'code-lens',
  'textDocument/prepareCallHierarchy': 'hierarchy',
  'callHierarchy/incomingCalls': 'hierarchy',
  'callHierarchy/outgoingCalls': 'hierarchy',
  'textDocument/prepareTypeHierarchy': 'hierarchy',
  'typeHierarchy/supertypes': 'hierarchy',
  'typeHierarchy/subtypes': 'hierarchy',
  'workspace/willRenameFiles': 'refactor',
  'workspace/didRenameFiles': 'refactor',
};

export function capabilityForMethod(method: LspMethod, route?: LspRoute): LanguageServerCapability {
  return route !== undefined && LSP_CODE_ACTION_ROUTED_METHODS.has(method) ? route : METHOD_CAPABILITY[method];
}

/** A server without a list owns everything but "lint". */
export function languageServerOwnsCapability(
  { capabilities }: Pick<ConfiguredLanguageServer, 'capabilities'>,
  capability: LanguageServerCapability,
): boolean {
  return capabilities === undefined ? capability !== 'lint' : capabilities.includes(capability);
}

/** The enabled servers that list the file's extension, in the order of the settings. */
export function languageServersForPath<Config extends ConfiguredLanguageServer>(
  configs: readonly Config[],
  filePath: string,
): Config[] {
  const extension = extensionOf(filePath);
  return configs.filter(
    ({ enabled, extensions }) => enabled && extensions.some((listed) => listed.toLowerCase() === extension),
  );
}

/** Whether the file's linter offers fixes of its own, beside those of the server that owns "code-actions". */
export function hasLinterFixes(configs: readonly ConfiguredLanguageServer[], filePath: string): boolean {
  const linter = languageServerForPathCapability(configs, filePath, 'lint');
  if (!linter || !languageServerOwnsCapability(linter, 'code-actions')) return false;
  return languageServerForPathCapability(configs, filePath, 'code-actions') !== linter;
}

/** The one server that does this for the file: the first enabled owner. */
export function languageServerForPathCapability<Config extends ConfiguredLanguageServer>(
  configs: readonly Config[],
  filePath: string,
  capability: LanguageServerCapability,
): Config | null {
  const servers = languageServersForPath(configs, filePath);
  return servers.find((config) => languageServerOwnsCapability(config, capability)) ?? null;
}
