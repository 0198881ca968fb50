/** The tools that only read: what the window's language servers say of the project. */
import path from 'node:path';
import { IDE_TOOL_LIMITS } from '#contracts/shared/ai-tasks/ide/tools.ts';
import type { LspMethod } from '#contracts/shared/lsp/methods.ts';
import type { LspPosition } from '#contracts/shared/lsp/protocol.ts';
import type { LspDocument, LspWorkspaceSymbol } from '#contracts/shared/lsp/records.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { IdeToolError } from '#core/shared/ide/ide-tool-error.ts';
import type { DocumentLoan } from '../../../language-services/document-loans.ts';
import { checkCurrent, type IdeToolContext, type IdeToolRequest } from '../call.ts';
import type { IdeToolRoot } from '../tool-root.ts';
import { ideIdentifierAt } from './identifiers.ts';
import { ideRootSource, ideToolDocument } from './project-source.ts';
import { boundIdeToolData, type BoundedData, entriesInProject, withProjectPaths } from './result-bounds.ts';
import { UnsavedLines } from './unsaved-lines.ts';
import { ideReferenceDocuments, ideWorkspaceSymbolDocuments } from './warm-up.ts';

/** A window's language servers, for one call at a time. */
export interface LanguageReads {
  /**
   * Who borrows must close: `readIdeTool` does so in its `finally`, and at once on an abort.
   */
  lend(): DocumentLoan;
  /** Whether a configured server serves the document. */
  serves(document: LspDocument): boolean;
  /**
   * Takes neither a loan nor a document, so what the servers should know has to be opened before.
   */
  workspaceSymbols(query: string, limit: number): Promise<LspWorkspaceSymbol[]>;
}

/**
 * A request about the one document of the call; `more` adds what a method needs besides, such as
 * `position` or `item`.
 */
type Ask = (method: LspMethod, more?: object) => Promise<unknown>;

/**
 * Apart from `prepare`, the inner keys are the words that a call may give as its direction. A new
 * direction needs only an entry here.
 */
const HIERARCHIES = {
  'ide.callHierarchy': {
    prepare: 'textDocument/prepareCallHierarchy',
    incoming: 'callHierarchy/incomingCalls',
    outgoing: 'callHierarchy/outgoingCalls',
  },
  'ide.typeHierarchy': {
    prepare: 'textDocument/prepareTypeHierarchy',
    supertypes: 'typeHierarchy/supertypes',
    subtypes: 'typeHierarchy/subtypes',
  },
} as const satisfies Readonly<Record<string, Readonly<Record<string, LspMethod>>>>;

/**
 * Gives all answers one shape: null and undefined become an empty list, a single object becomes a
 * list of one, and a list stays as it is.
 */
function listed(answer: unknown): readonly unknown[] {
  if (answer === null || answer === undefined) return [];
  return Array.isArray(answer) ? answer : [answer];
}

/** Who calls what stands at a position, or what it is derived from, one step far. */
async function hierarchyOf(
  tool: keyof typeof HIERARCHIES,
  direction: unknown,
  ask: Ask,
  position: LspPosition,
): Promise<unknown[]> {
  const methods: Readonly<Record<string, LspMethod>> = HIERARCHIES[tool];
  const defaultDirection = tool === 'ide.callHierarchy' ? 'incoming' : 'supertypes';
  // A direction that is no text counts as not given and takes the default. A text has to be a key:
  // `outgoing` is found for calls, but not for types.
  const method = methods[typeof direction === 'string' ? direction : defaultDirection];
  // `prepare` is a key of the same table and would be found, so it is refused by name.
  if (method === undefined || direction === 'prepare') {
    throw new IdeToolError('ide_request_invalid', 'Unknown direction of the hierarchy');
  }
  const entries: unknown[] = [];
  // The server first turns the position into items, then each item is asked about in turn. Two
  // items with three callers and one give four entries, in that order; equal entries are not
  // merged.
  for (const item of listed(await ask(methods['prepare']!, { position }))) {
    if (isRecord(item)) entries.push(...listed(await ask(method, { item })));
  }
  return entries;
}

/**
 * Resolves when all are open, and rejects as soon as one fails to open.
 */
async function openAll(loan: DocumentLoan, documents: readonly LspDocument[]): Promise<void> {
  await Promise.all(documents.map((document) => loan.open(document)));
}

/**
 * Gives the entries as the servers tell them, still with the window's lines and with URIs;
 * `readIdeTool` translates and cuts them. The checks between the steps stop a call that went out
 * of date during a wait.
 */
async function answerOf(
  languages: LanguageReads,
  loan: DocumentLoan,
  { tool, args }: IdeToolRequest,
  context: IdeToolContext,
  root: IdeToolRoot,
  unsaved: UnsavedLines,
): Promise<readonly unknown[]> {
  const { signal, isCurrent } = context;
  if (tool === 'ide.workspaceSymbols') {
    // This tool names no document, so a selection of the project's is opened before the servers
    // are asked.
    const documents = await ideWorkspaceSymbolDocuments(root, signal, isCurrent, (each) => languages.serves(each));
    await openAll(loan, documents);
    checkCurrent(context);
    return await languages.workspaceSymbols(String(args['query']), IDE_TOOL_LIMITS.items);
  }
  const document = await ideToolDocument(root, String(args['path']));
  checkCurrent(context);
  await loan.open(document);
  checkCurrent(context);
  const ask: Ask = (method, more = {}) => loan.request({ method, document, ...more });
  if (tool === 'ide.symbols') return listed(await ask('textDocument/documentSymbol'));
  if (tool === 'ide.diagnostics') {
    const found = await loan.findings(document.filePath, signal);
    // Copies these members by name and drops all others; an optional one that is undefined is left
    // out entirely.
    return found.map(({ range, message, severity, code, source }) => ({
      range,
      message,
      ...(severity !== undefined && { severity }),
      ...(code !== undefined && { code }),
      ...(source !== undefined && { source }),
    }));
  }
  // Checked by the tool's schema.
  const place = args['position'] as LspPosition;
  // The call counts lines as they are on disk, the servers as the window holds them. So the
  // servers get `position`, while the name below is looked up at `place`, in the text read from
  // disk.
  const position = await unsaved.inWindow(document, place);
  if (tool === 'ide.callHierarchy' || tool === 'ide.typeHierarchy') {
    return await hierarchyOf(tool, args['direction'], ask, position);
  }
  if (tool !== 'ide.references') throw new IdeToolError('ide_request_invalid', 'The tool does not read');
  // Null where no name stands, as between two spaces. Then no further documents are opened, but
  // the question is still asked.
  const identifier = ideIdentifierAt(document.text, place);
  if (identifier !== null) {
    await openAll(loan, await ideReferenceDocuments(ideRootSource(root), document, identifier, signal, isCurrent));
    checkCurrent(context);
  }
  // Only an explicit `false` leaves the declaration out.
  const includeDeclaration = args['includeDeclaration'] !== false;
  return listed(await ask('textDocument/references', { position, extra: { context: { includeDeclaration } } }));
}

export async function readIdeTool(
  languages: LanguageReads,
  request: IdeToolRequest,
  context: IdeToolContext,
  root: IdeToolRoot,
): Promise<BoundedData> {
  // Stands before the loan, so a call that is already out of date has nothing to give back.
  checkCurrent(context);
  const loan = languages.lend();
  const close = (): void => loan.close();
  // An abort closes the loan while a request may still be waiting. The `finally` then closes it
  // again, so closing twice must do no harm.
  context.signal.addEventListener('abort', close, { once: true });
  try {
    const unsaved = new UnsavedLines(root, (filePath) => loan.textOf(filePath));
    const answer = await answerOf(languages, loan, request, context, root, unsaved);
    checkCurrent(context);
    const inProject = await entriesInProject(answer, root);
    // Without a path, as for workspace symbols, this is the root itself.
    const target = path.join(root.path, String(request.args['path'] ?? ''));
    const { entries, isWhole } = await unsaved.onDisk(inProject.entries, target);
    const { limit } = request.args;
    // The cut comes last, so entries that were dropped before do not use up the limit.
    const most = typeof limit === 'number' ? limit : IDE_TOOL_LIMITS.items;
    const { data, truncated } = boundIdeToolData(withProjectPaths(entries, root), most);
    checkCurrent(context);
    // Counts as truncated for any of three losses: items or text cut off, lines that could not be
    // told by the disk, or entries outside the project.
    return { data, truncated: truncated || !isWhole || !inProject.isWhole };
  } finally {
    context.signal.removeEventListener('abort', close);
    loan.close();
  }
}
