/** What goes to every running server of a window. One that fails or is silent is left out. */
import { fileRenames } from '#contracts/shared/lsp/items.ts';
import type { LspFileRename, LspRequestParams, LspWorkspaceSymbol } from '#contracts/shared/lsp/records.ts';
import { languageServerOwnsCapability } from '#core/shared/lsp/capabilities.ts';
import { isInsideFsPath } from '../platform/paths/comparable-path.ts';
import type { LanguageServerClient } from './client/client.ts';
import {
  fileOperationFilters,
  fileOperationMatches,
  mergeFileOperationEdits,
  type FileOperation,
  type MergedWorkspaceEdit,
} from './file-operations.ts';
import { FILE_OPERATION_TIMEOUT_MS } from './limits.ts';
import { memberOf } from './member-of.ts';

/**
 * Waits until every request has settled and keeps the order of the requests, not that of arrival.
 * If the second of three fails, the answers of the first and third remain, in that order.
 */
async function answersOf(requests: readonly { readonly promise: Promise<unknown> }[]): Promise<unknown[]> {
  const outcomes = await Promise.allSettled(requests.map(({ promise }) => promise));
  return outcomes.filter((outcome) => outcome.status === 'fulfilled').map(({ value }) => value);
}

/** The symbols of the first servers fill the limit first. */
export async function workspaceSymbolsOf(
  clients: readonly LanguageServerClient[],
  query: string,
  limit: number,
): Promise<LspWorkspaceSymbol[]> {
  const asked = clients.filter((client) => client.supports('workspace/symbol'));
  const answers = await answersOf(asked.map((client) => client.request('workspace/symbol', { query })));
  // The iterator is lazy and stops at the limit. Entries are checked before they are counted, so a
  // malformed one takes no place: with a limit of 100 and 80 good symbols from the first server,
  // the second adds at most 20.
  const entries = answers.values().flatMap((answer): unknown[] => (Array.isArray(answer) ? answer : []));
  return entries.filter(isWorkspaceSymbol).take(limit).toArray();
}

/**
 * A symbol whose location has only a URI is left out, because the range must be there too.
 */
function isWorkspaceSymbol(entry: unknown): entry is LspWorkspaceSymbol {
  return (
    typeof memberOf(entry, 'name') === 'string' &&
    typeof memberOf(entry, 'kind') === 'number' &&
    typeof memberOf(entry, 'location', 'uri') === 'string' &&
    memberOf(entry, 'location', 'range') != null
  );
}

/** The renames that lie in a server's root and match its filters. */
export function participantFiles(
  client: LanguageServerClient,
  renames: readonly LspFileRename[],
  operation: FileOperation,
): { oldUri: string; newUri: string }[] {
  const filters = client.closed ? [] : fileOperationFilters(client.capabilities, operation);
  // The old path decides: a file that moves out of the root is still told to this server, one that
  // moves in is not.
  return renames
    .filter((rename) => isInsideFsPath(rename.oldPath, client.rootPath) && fileOperationMatches(filters, rename))
    .map(({ oldPath, newPath }) => ({ oldUri: client.uriOf(oldPath), newUri: client.uriOf(newPath) }));
}

export async function fileOperationRequest(
  clients: readonly LanguageServerClient[],
  { method, extra }: Pick<LspRequestParams, 'method' | 'extra'>,
): Promise<MergedWorkspaceEdit | null> {
  const renames = fileRenames(extra?.['files']);
  // Thrown before any server hears of the rename.
  if (renames === null) throw new Error(`${method} requires the renamed files`);
  const participants = (operation: FileOperation) =>
    clients
      .map((client) => ({ client, files: participantFiles(client, renames, operation) }))
      .filter(({ files }) => files.length > 0);

  // A finished rename is told to every participant, whether or not it owns refactoring, and yields
  // no edit.
  if (method === 'workspace/didRenameFiles') {
    for (const { client, files } of participants('didRename')) client.notifyLifecycle(method, { files });
    return null;
  }
  // Only owners of refactoring are asked for edits, and all at once, each with its own time limit.
  const requests = participants('willRename')
    .filter(({ client }) => languageServerOwnsCapability(client.config, 'refactor'))
    .map(({ client, files }) => client.connection.request(method, { files }, FILE_OPERATION_TIMEOUT_MS));
  // When all requests have failed, awaiting the first again throws its error to the caller. When
  // there was no request, that await does nothing and an empty list is merged.
  const answers = await answersOf(requests);
  // That nobody could say which imports a move breaks is another thing than that it breaks none.
  if (answers.length === 0) await requests[0]?.promise;
  return mergeFileOperationEdits(answers);
}
