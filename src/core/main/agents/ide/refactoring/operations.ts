/** The edit of one step, as the language server gives it. Nothing is found by searching texts. */
import { validateAgentActionGraph } from '#contracts/shared/ai-tasks/graph.ts';
import { IDE_REFACTORING_LIMITS as LIMITS } from '#contracts/shared/ai-tasks/refactoring/limits.ts';
import type { IdeRefactoringStep } from '#contracts/shared/ai-tasks/refactoring/plan.ts';
import type { IdeWorkspaceEdit } from '#contracts/shared/ai-tasks/refactoring/values.ts';
import { lspRange, type LspPosition } from '#contracts/shared/lsp/protocol.ts';
import type { LspDocument } from '#contracts/shared/lsp/records.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import type { DocumentLoan } from '../../../language-services/document-loans.ts';
import { IdeRefactoringError } from '../edits/errors.ts';
import {
  type DocumentChange,
  fileUri,
  snapshotRelativePath,
  validateIdeWorkspaceEdit,
} from '../edits/workspace-edit.ts';

export type RefactoringServers = Pick<DocumentLoan, 'request'>;

export interface DocumentSymbol {
  readonly name: string;
  readonly start: LspPosition;
}

function unavailable(message: string): never {
  throw new IdeRefactoringError('ide_refactoring_capability_unavailable', message);
}

/**
 * Accepts only an array that also passes the graph check under LIMITS.bytes. Anything else becomes
 * null, which symbolsOf hands on to its caller and actionEdit turns into a failure.
 */
function boundedList(answer: unknown): readonly unknown[] | null {
  return Array.isArray(answer) && validateAgentActionGraph(answer, LIMITS.bytes) ? answer : null;
}

/** All symbols of a document, those within others too; null when the server gives no list. */
export async function symbolsOf(lsp: RefactoringServers, document: LspDocument): Promise<DocumentSymbol[] | null> {
  // The copy lets the loop below pop and push freely without changing the server's answer.
  const waiting = boundedList(await lsp.request({ method: 'textDocument/documentSymbol', document }))?.slice();
  if (!waiting) return null;
  const found: DocumentSymbol[] = [];
  // One stack holds everything still to visit, so nesting needs no recursion. The result is not in
  // document order: [A with children a1 and a2, B] comes out as B, A, a2, a1. confirmTarget only
  // filters and counts, so order does not matter to it.
  while (waiting.length > 0) {
    const symbol = waiting.pop();
    if (!isRecord(symbol)) continue;
    const { name, selectionRange, location, children } = symbol;
    // Servers answer with nested symbols that have a selectionRange or with flat ones that have a
    // location. An entry without a usable range is not recorded, but its children are still
    // visited.
    const range = lspRange(selectionRange ?? (isRecord(location) ? location['range'] : null));
    if (typeof name === 'string' && range) found.push({ name, start: range.start });
    if (Array.isArray(children)) waiting.push(...(children as readonly unknown[]));
  }
  return found;
}

/** Fails unless the server knows exactly one symbol of that name at that place. */
export function confirmTarget(symbols: readonly DocumentSymbol[] | null, target: IdeRefactoringStep['target']): void {
  const missing = (message: string): never => {
    throw new IdeRefactoringError('ide_refactoring_symbol_missing', message);
  };
  // The return is what lets the compiler treat symbols as non-null below, because calling an arrow
  // constant without a type annotation does not end the control flow by itself.
  if (!symbols) return missing('Language server did not confirm the target');
  const { line, character } = target.range.start;
  // Name and exact start must both agree. No match fails, and so do two symbols of the same name
  // at the same place.
  const matching = symbols.filter(
    ({ name, start }) => name === target.symbol && start.line === line && start.character === character,
  );
  if (matching.length !== 1) missing('Target symbol or position was not uniquely confirmed by LSP');
}

function wantedKind({ kind, ...operation }: IdeRefactoringStep['operation']): string {
  // A codeAction step brings its own kind. The others are derived: move gives refactor.move, while
  // changeSignature gives refactor.rewrite.
  if (kind === 'codeAction' && 'actionKind' in operation) return operation.actionKind;
  return `refactor.${kind === 'changeSignature' ? 'rewrite' : kind}`;
}

async function actionEdit(
  lsp: RefactoringServers,
  document: LspDocument,
  root: string,
  { operation, target }: IdeRefactoringStep,
  actionTitle: string,
): Promise<IdeWorkspaceEdit> {
  const wanted = wantedKind(operation);
  const answer = await lsp.request({
    method: 'textDocument/codeAction',
    route: 'refactor',
    document,
    range: target.range,
    extra: { context: { diagnostics: [], only: [wanted] } },
  });
  const actions = boundedList(answer) ?? unavailable('Language server returned no supported refactoring actions');
  // The kind is checked again here, whatever the server made of the "only" filter. With
  // refactor.move wanted, refactor.move.newFile passes and refactor.moveAll does not, because the
  // prefix must end at a dot. An action without a kind becomes the text "undefined" and fails.
  const isWanted = (action: unknown): action is Readonly<Record<string, unknown>> => {
    if (!isRecord(action) || action['title'] !== actionTitle || action['disabled']) return false;
    const kind = String(action['kind']);
    return kind === wanted || kind.startsWith(`${wanted}.`);
  };
  // Two matches are refused just like none, so the server's order never decides which edit is
  // taken.
  const [found, ...others] = actions.filter(isWanted);
  if (!found || others.length > 0) return unavailable('Requested refactoring action is unavailable or ambiguous');
  // A server may list an action without its edit and supply that only on resolve, which needs the
  // whole action sent back as the item.
  const action: unknown = found['edit']
    ? found
    : await lsp.request({ method: 'codeAction/resolve', route: 'refactor', document, extra: { item: found } });
  const edit: unknown = isRecord(action) ? action['edit'] : null;
  if (!edit) return unavailable('Refactoring requires a WorkspaceEdit; command-only actions are not admitted');
  // Until this check the edit is of unknown shape, so it has to come before assertMovesTo reads
  // documentChanges.
  validateIdeWorkspaceEdit(edit);
  if (operation.kind === 'move') assertMovesTo(edit, root, operation.destination);
  return edit;
}

function assertMovesTo({ documentChanges = [] }: IdeWorkspaceEdit, root: string, destination: string): void {
  // Only a created file or the new name of a renamed one counts as a target. Renaming src/a.ts to
  // lib/a.ts yields lib/a.ts, which must equal the destination exactly. An edit that has only
  // "changes" yields no target and fails.
  const targets = documentChanges.flatMap((change) => {
    if ('textDocument' in change || change.kind === 'delete') return [];
    return [snapshotRelativePath(root, change.kind === 'rename' ? change.newUri : change.uri)];
  });
  if (targets.includes(destination)) return;
  throw new IdeRefactoringError(
    'ide_refactoring_destination_mismatch',
    'LSP move did not target the requested destination',
  );
}

/** In URIs of the copy. */
export async function stepEdit(
  lsp: RefactoringServers,
  document: LspDocument,
  root: string,
  step: IdeRefactoringStep,
): Promise<IdeWorkspaceEdit> {
  const { operation, target } = step;
  // The plan already holds these edits, so the server is not asked. They are only put under the
  // URI of the file in the copy.
  if (operation.kind === 'textEdit') return { changes: { [fileUri(root, target.path)]: operation.edits } };
  if (operation.kind !== 'rename') return await actionEdit(lsp, document, root, step, operation.actionTitle);
  const { newName } = operation;
  // This is the same start position that confirmTarget compares with the server's symbols.
  const position = target.range.start;
  const edit = await lsp.request({ method: 'textDocument/rename', document, position, extra: { newName } });
  validateIdeWorkspaceEdit(edit);
  return edit;
}

/** The same edit of the person's own project. */
export function originEdit(edit: IdeWorkspaceEdit, root: string, origin: string): IdeWorkspaceEdit {
  // Goes through the path relative to the copy, so src/a.ts under root becomes src/a.ts under
  // origin.
  const moved = (uri: string): string => fileUri(origin, snapshotRelativePath(root, uri));
  const { changes, documentChanges, changeAnnotations } = edit;
  const movedChange = (change: DocumentChange): DocumentChange => {
    if ('textDocument' in change) {
      return { ...change, textDocument: { ...change.textDocument, uri: moved(change.textDocument.uri) } };
    }
    // A rename carries two URIs, and both must be moved, or one half would still point into the
    // copy.
    if (change.kind === 'rename') return { ...change, oldUri: moved(change.oldUri), newUri: moved(change.newUri) };
    return { ...change, uri: moved(change.uri) };
  };
  // Absent members are left out rather than set to undefined. Ranges and new texts pass unchanged,
  // since only the URIs depend on the directory, and the given edit is not modified.
  return {
    ...(changes && {
      changes: Object.fromEntries(Object.entries(changes).map(([uri, edits]) => [moved(uri), edits])),
    }),
    ...(documentChanges && { documentChanges: documentChanges.map(movedChange) }),
    ...(changeAnnotations && { changeAnnotations }),
  };
}
