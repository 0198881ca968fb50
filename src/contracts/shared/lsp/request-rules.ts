/** What each method requires of an "lsp:request". A rule passes every method that is not its own. */
import { isPlainRecord } from '../channels/checks.ts';
import { fileRenames, hierarchyItem, normalizeCodeLens } from './items.ts';
import { MAX_SELECTION_POSITIONS, MAX_TRIGGER_CHARACTER_CHARS } from './limits.ts';
import {
  isLspFileOperationMethod,
  LSP_CODE_ACTION_ROUTED_METHODS,
  LSP_CODE_ACTION_ROUTES,
  LSP_CODE_LENS_ROUTE,
  LSP_CODE_LENS_ROUTED_METHODS,
} from './methods.ts';
import { formattingOptions, isFilledText, isLspColor, isLspPosition, lspRange } from './protocol.ts';

type Request = Readonly<Record<string, unknown>>;

/**
 * An `extra` that is absent or no plain record reads as empty, so members taken from it are
 * undefined and fail where a rule requires them.
 */
function extraOf({ extra }: Request): Request {
  return isPlainRecord(extra) ? extra : {};
}

export function presentationRequestValid(method: string, request: Request): boolean {
  // This stands before the switch, so a malformed `extra` fails for every method, also for those
  // that the default passes.
  if (request['extra'] !== undefined && !isPlainRecord(request['extra'])) return false;
  const { color, ch, options } = extraOf(request);
  switch (method) {
    case 'textDocument/colorPresentation':
      return isLspColor(color) && lspRange(request['range']) !== null;
    case 'textDocument/onTypeFormatting':
      return (
        isLspPosition(request['position']) &&
        isFilledText(ch, MAX_TRIGGER_CHARACTER_CHARS) &&
        formattingOptions(options)
      );
    case 'textDocument/linkedEditingRange':
      return isLspPosition(request['position']);
    default:
      return true;
  }
}

export function codeLensRequestValid(method: string, request: Request): boolean {
  // Only whether the lens can be normalized counts here; the result is dropped and the request
  // stays as it was sent.
  return method !== 'codeLens/resolve' || normalizeCodeLens(extraOf(request)['item']) !== null;
}

export function selectionRequestValid(method: string, request: Request): boolean {
  if (method !== 'textDocument/selectionRange') return true;
  const { positions } = extraOf(request);
  // `every` alone would pass an empty list, hence the lower bound. The upper one comes first, so
  // that an oversized list fails before its positions are tested.
  return (
    Array.isArray(positions) &&
    positions.length > 0 &&
    positions.length <= MAX_SELECTION_POSITIONS &&
    positions.every(isLspPosition)
  );
}

/**
 * The item is read from the request itself, not from `extra` as for a code lens. Preparing needs a
 * position instead.
 */
export function hierarchyRequestValid(method: string, request: Request): boolean {
  if (method === 'textDocument/prepareTypeHierarchy') return isLspPosition(request['position']);
  if (method !== 'typeHierarchy/supertypes' && method !== 'typeHierarchy/subtypes') return true;
  return hierarchyItem(request['item']) !== null;
}

export function refactoringRequestValid(method: string, request: Request): boolean {
  const { route } = request;
  // A route may be left out, but one that is given must suit the method, even where that is no
  // file operation.
  if (route !== undefined && !takesRoute(method, route)) return false;
  return !isLspFileOperationMethod(method) || fileRenames(extraOf(request)['files']) !== null;
}

function takesRoute(method: string, route: unknown): boolean {
  if (route === LSP_CODE_LENS_ROUTE) return LSP_CODE_LENS_ROUTED_METHODS.has(method);
  return LSP_CODE_ACTION_ROUTED_METHODS.has(method) && LSP_CODE_ACTION_ROUTES.some((known) => known === route);
}
