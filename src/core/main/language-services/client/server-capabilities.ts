/** What a server said of itself in its answer to "initialize". */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { LspFileOperationMethod, LspMethod } from '#contracts/shared/lsp/methods.ts';
import { MAX_MORE_TRIGGER_CHARACTERS } from '../limits.ts';
import { memberOf } from '../member-of.ts';

/**
 * The values come from another process, so they stay unknown until a check below has looked at
 * their shape.
 */
export type ServerCapabilities = Readonly<Record<string, unknown>>;

/**
 * One form for the two ways in which a server may declare how it wants to hear of documents: a
 * bare number or an object.
 */
export interface SyncOptions {
  readonly openClose: boolean;
  /** 0 for no notifications, 1 for the whole text, 2 for ranges. */
  readonly change: 0 | 1 | 2;
  readonly save: boolean;
  /**
   * Whether a save notification carries the document's text along.
   */
  readonly saveIncludeText: boolean;
}

export interface SemanticTokenLegend {
  readonly tokenTypes: string[];
  readonly tokenModifiers: string[];
}

/**
 * The table below has to satisfy a record over this union, so a method that is added to it without
 * a row doesn't compile.
 */
type WireMethod = Exclude<LspMethod, LspFileOperationMethod> | 'textDocument/diagnostic' | 'workspace/symbol';

/**
 * Several methods may share a provider: a request and its follow-up, such as
 * "textDocument/codeLens" and "codeLens/resolve", hang on the same capability and differ in the
 * nested flag alone.
 */
const METHOD_PROVIDER: Readonly<Record<string, string>> = {
  'textDocument/completion': 'completionProvider',
  'completionItem/resolve': 'completionProvider',
  'textDocument/hover': 'hoverProvider',
  'textDocument/signatureHelp': 'signatureHelpProvider',
  'textDocument/definition': 'definitionProvider',
  'textDocument/declaration': 'declarationProvider',
  'textDocument/typeDefinition': 'typeDefinitionProvider',
  'textDocument/implementation': 'implementationProvider',
  'textDocument/references': 'referencesProvider',
  'textDocument/documentHighlight': 'documentHighlightProvider',
  'textDocument/documentSymbol': 'documentSymbolProvider',
  'textDocument/codeAction': 'codeActionProvider',
  'codeAction/resolve': 'codeActionProvider',
  'workspace/executeCommand': 'executeCommandProvider',
  'textDocument/formatting': 'documentFormattingProvider',
  'textDocument/rangeFormatting': 'documentRangeFormattingProvider',
  'textDocument/onTypeFormatting': 'documentOnTypeFormattingProvider',
  'textDocument/prepareRename': 'renameProvider',
  'textDocument/rename': 'renameProvider',
  'textDocument/selectionRange': 'selectionRangeProvider',
  'textDocument/foldingRange': 'foldingRangeProvider',
  'textDocument/documentColor': 'colorProvider',
  'textDocument/colorPresentation': 'colorProvider',
  'textDocument/documentLink': 'documentLinkProvider',
  'textDocument/linkedEditingRange': 'linkedEditingRangeProvider',
  'textDocument/inlayHint': 'inlayHintProvider',
  'textDocument/semanticTokens/full': 'semanticTokensProvider',
  'textDocument/semanticTokens/full/delta': 'semanticTokensProvider',
  'textDocument/codeLens': 'codeLensProvider',
  'codeLens/resolve': 'codeLensProvider',
  'textDocument/prepareCallHierarchy': 'callHierarchyProvider',
  'callHierarchy/incomingCalls': 'callHierarchyProvider',
  'callHierarchy/outgoingCalls': 'callHierarchyProvider',
  'textDocument/prepareTypeHierarchy': 'typeHierarchyProvider',
  'typeHierarchy/supertypes': 'typeHierarchyProvider',
  'typeHierarchy/subtypes': 'typeHierarchyProvider',
  'textDocument/diagnostic': 'diagnosticProvider',
  'workspace/symbol': 'workspaceSymbolProvider',
} satisfies Record<WireMethod, string>;

/** For the methods that a flag inside their provider's options enables: the way to that flag. */
const NESTED_PROVIDER_FLAG: Readonly<Record<string, readonly string[]>> = {
  'completionItem/resolve': ['resolveProvider'],
  'codeAction/resolve': ['resolveProvider'],
  'codeLens/resolve': ['resolveProvider'],
  'textDocument/prepareRename': ['prepareProvider'],
  'textDocument/semanticTokens/full': ['full'],
  'textDocument/semanticTokens/full/delta': ['full', 'delta'],
} satisfies Partial<Record<WireMethod, readonly string[]>>;

/**
 * Looks up the provider's capability, then walks down to the nested flag if the method has one.
 * With { semanticTokensProvider: { full: { delta: false } } } the full request is on, since "full"
 * holds an object, while the delta request ends at false and is off. A method without a row is off
 * as well.
 */
export function declaresMethod(capabilities: ServerCapabilities, method: string): boolean {
  const provider = METHOD_PROVIDER[method];
  return provider !== undefined && isOn(memberOf(capabilities[provider], ...(NESTED_PROVIDER_FLAG[method] ?? [])));
}

/**
 * The protocol lets a server enable a feature with true or with an object of options, so an object
 * counts as on whatever its members say. False, null and an absent member are off.
 */
function isOn(capability: unknown): boolean {
  return capability === true || isPlainRecord(capability);
}

/**
 * The number 2 gives open and close notifications, changes as ranges and no save notifications. In
 * the object form nothing is implied: without "openClose: true" the server gets no open and close.
 */
export function parseSyncOptions(capability: unknown): SyncOptions {
  // A kind that the protocol doesn't know, such as 3, or a missing one becomes 0, so that the
  // server is sent no changes instead of changes in a form it may not read.
  const kindOf = (kind: unknown): SyncOptions['change'] => (kind === 1 || kind === 2 ? kind : 0);
  if (typeof capability === 'number')
    return { openClose: true, change: kindOf(capability), save: false, saveIncludeText: false };
  // "save" may be true or an object. True asks for the notification without the text; {
  // includeText: true } turns both on.
  return {
    openClose: memberOf(capability, 'openClose') === true,
    change: kindOf(memberOf(capability, 'change')),
    save: isOn(memberOf(capability, 'save')),
    saveIncludeText: memberOf(capability, 'save', 'includeText') === true,
  };
}

/**
 * Whether the character just typed is one at which the server wants to format. With "}" as the
 * first trigger and [";"] as the others, typing ";" answers true and typing "a" answers false.
 */
export function onTypeTriggerDeclared(provider: unknown, params: unknown): boolean {
  const typed = memberOf(params, 'ch');
  const more = memberOf(provider, 'moreTriggerCharacter');
  // The server decides how long its list is, so it is cut here; a trigger behind the limit has no
  // effect. Entries that aren't strings may stay, because they never equal a typed string.
  const triggers = [
    memberOf(provider, 'firstTriggerCharacter'),
    ...(Array.isArray(more) ? (more as unknown[]).slice(0, MAX_MORE_TRIGGER_CHARACTERS) : []),
  ];
  return typeof typed === 'string' && typed !== '' && triggers.includes(typed);
}

/**
 * Token data names a type by its index in this list and modifiers by bit positions. Leaving out
 * one bad entry would shift the meaning of those behind it, so a malformed list voids the whole
 * legend.
 */
export function semanticTokenLegend(provider: unknown): SemanticTokenLegend | null {
  const tokenTypes = memberOf(provider, 'legend', 'tokenTypes');
  const tokenModifiers = memberOf(provider, 'legend', 'tokenModifiers');
  if (!isTextList(tokenTypes) || !isTextList(tokenModifiers)) return null;
  // Copies, so that a change to the legend doesn't reach into the server's stored capabilities.
  return { tokenTypes: [...tokenTypes], tokenModifiers: [...tokenModifiers] };
}

/**
 * An empty list passes, and one entry of another type fails the whole list.
 */
export function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((entry) => typeof entry === 'string');
}
