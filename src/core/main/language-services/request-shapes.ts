/** What a request looks like on the wire, and how much of its answer leaves the host. */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { chain, hierarchyItem, normalizeCodeLens, normalizeCodeLenses } from '#contracts/shared/lsp/items.ts';
import { MAX_COMPLETION_ITEMS, MAX_SELECTION_POSITIONS } from '#contracts/shared/lsp/limits.ts';
import type { LspMethod } from '#contracts/shared/lsp/methods.ts';
import { boundPresentationResult, LSP_PRESENTATION_METHODS } from '#contracts/shared/lsp/presentation.ts';
import { admittedEntries } from '#contracts/shared/lsp/protocol.ts';
import type { LspRequestParams } from '#contracts/shared/lsp/records.ts';
import { MAX_RESULT_ENTRIES } from './limits.ts';

const USUAL_FORMATTING = { tabSize: 4, insertSpaces: true };

/** The document is always the authorized one, whatever `extra` holds. */
export function buildRequestParams(request: LspRequestParams, uri: string): unknown {
  const { method, position, range, extra = {} } = request;
  const item = request.item ?? extra['item'];
  const about = { ...(position && { position }), ...(range && { range }), textDocument: { uri } };
  switch (method) {
    case 'completionItem/resolve':
    case 'codeAction/resolve':
    case 'codeLens/resolve':
      return item;
    case 'callHierarchy/incomingCalls':
    case 'callHierarchy/outgoingCalls':
    case 'typeHierarchy/supertypes':
    case 'typeHierarchy/subtypes':
      return { item };
    case 'workspace/executeCommand':
      return { command: extra['command'], arguments: extra['arguments'] };
    case 'textDocument/references':
      return { context: extra['context'] ?? { includeDeclaration: extra['includeDeclaration'] !== false }, ...about };
    case 'textDocument/codeAction': {
      const context = { diagnostics: [], ...(isPlainRecord(extra['context']) && extra['context']) };
      return { context, range: range ?? { start: position, end: position }, textDocument: { uri } };
    }
    case 'textDocument/formatting':
    case 'textDocument/rangeFormatting':
      return { options: extra['options'] ?? USUAL_FORMATTING, ...about };
    default:
      return { ...extra, ...about };
  }
}

/** A selection range answer becomes one chain of ranges for each position. */
export function boundRequestResult(method: LspMethod, answer: unknown): unknown {
  if (answer == null) return null;
  if (LSP_PRESENTATION_METHODS.has(method)) return boundPresentationResult(method, answer);
  switch (method) {
    case 'textDocument/completion':
      return boundCompletions(answer);
    case 'textDocument/codeLens':
      return normalizeCodeLenses(answer);
    case 'codeLens/resolve':
      return normalizeCodeLens(answer);
    case 'textDocument/selectionRange':
      return admittedEntries(answer, MAX_SELECTION_POSITIONS, chain);
    case 'textDocument/prepareTypeHierarchy':
    case 'typeHierarchy/supertypes':
    case 'typeHierarchy/subtypes':
      return admittedEntries(answer, MAX_RESULT_ENTRIES, hierarchyItem);
    // Some of these edits would leave a broken text, and a command's answer is its own.
    case 'textDocument/formatting':
    case 'textDocument/rangeFormatting':
    case 'workspace/executeCommand':
      return answer;
    default:
      return Array.isArray(answer) ? answer.slice(0, MAX_RESULT_ENTRIES) : answer;
  }
}

/** A list that was cut is incomplete, so that the next key asks again. */
function boundCompletions(answer: unknown): unknown {
  const list = isPlainRecord(answer) ? answer : { items: answer };
  const { items } = list;
  if (!Array.isArray(items) || items.length <= MAX_COMPLETION_ITEMS) return answer;
  return { ...list, isIncomplete: true, items: items.slice(0, MAX_COMPLETION_ITEMS) };
}
