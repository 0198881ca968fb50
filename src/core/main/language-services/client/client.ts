import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { LspPosition, LspRange } from '#contracts/shared/lsp/protocol.ts';
import { LSP_METHOD_NOT_FOUND, type LspDocumentEdit, type LspEditedText } from '#contracts/shared/lsp/records.ts';
import type { LanguageServerConfig } from '#core/shared/lsp/capabilities.ts';
import { TYPESCRIPT_LANGUAGE_SERVER_ID } from '#core/shared/lsp/default-servers.ts';
import { documentEdit, type DocumentEdit } from '#core/shared/lsp/document-edit.ts';
import { PositionReader } from '#core/shared/text/text-edits.ts';
import { comparableFsPath } from '../../platform/paths/comparable-path.ts';
import { documentUriForServer, pathOfServerUri } from '../document-uri.ts';
import { codeOf, lspError } from '../errors.ts';
import { COMMAND_TIMEOUT_MS } from '../limits.ts';
import { memberOf } from '../member-of.ts';
import { requestCancelled, type JsonRpcConnection } from '../protocol/connection.ts';
import { retireProviderDiagnostics } from '../traffic/publication.ts';
import { documentsOfEdit, EarlierTexts } from './earlier-texts.ts';
import {
  declaresMethod,
  onTypeTriggerDeclared,
  parseSyncOptions,
  semanticTokenLegend,
  type ServerCapabilities,
  type SyncOptions,
} from './server-capabilities.ts';
import type { FileChange } from './watched-files.ts';
import { initializeServer, type ClientStart, type InitializedServer } from './start.ts';

/** A server's copy of a document. Each change makes a new one. */
export interface HeldDocument {
  readonly uri: string;
  readonly languageId: string;
  readonly version: number;
  readonly text: string;
  readonly earlier: EarlierTexts;
  /** Its last change among all that the server was told of. */
  readonly changed: number;
}

export interface ClientRequest {
  readonly promise: Promise<unknown>;
  readonly cancel: () => void;
}

type Replacement = Pick<LspDocumentEdit, 'baseLength' | 'start' | 'end' | 'text'>;

interface RunningCommand {
  /** How many changes the server had been told of when it began. */
  readonly changes: number;
  /** It waits for an edit of its own to be applied, and makes no other meanwhile. */
  isReviewed: boolean;
}

/** What is asked of a server that lacks a method. */
const SUBSTITUTES: Readonly<Record<string, string>> = {
  'textDocument/rangeFormatting': 'textDocument/formatting',
  'textDocument/declaration': 'textDocument/definition',
};

/** One started server: its copies of documents, and the methods that it answers. Only the pool owns one. */
export class LanguageServerClient {
  readonly config: LanguageServerConfig;
  readonly rootPath: string;
  readonly connection: JsonRpcConnection;
  readonly capabilities: ServerCapabilities;
  readonly #sync: SyncOptions;
  readonly #documents = new Map<string, HeldDocument>();
  readonly #unsupportedWireMethods = new Set<string>();
  #changes = 0;
  readonly #commands = new Set<RunningCommand>();

  static async start(start: ClientStart): Promise<LanguageServerClient> {
    return new LanguageServerClient(start.config, start.rootPath, await initializeServer(start));
  }

  constructor(config: LanguageServerConfig, rootPath: string, { connection, capabilities }: InitializedServer) {
    this.config = config;
    this.rootPath = rootPath;
    this.connection = connection;
    this.capabilities = capabilities;
    this.#sync = parseSyncOptions(capabilities['textDocumentSync']);
  }

  get closed(): boolean {
    return this.connection.isClosed;
  }

  get hasDocuments(): boolean {
    return this.#documents.size > 0;
  }

  uriOf(filePath: string): string {
    return documentUriForServer(this.config.id, filePath);
  }

  held(filePath: string): HeldDocument | undefined {
    return this.#documents.get(comparableFsPath(filePath));
  }

  /** What a server found in a version of a document, as it stands in the present one. */
  carried(filePath: string, version: unknown, diagnostics: unknown): unknown {
    const earlier =
      Array.isArray(diagnostics) && typeof version === 'number' ? this.held(filePath)?.earlier : undefined;
    return earlier ? earlier.carried(version as number, diagnostics as unknown[]) : diagnostics;
  }

  /** Does nothing for a document that is held already. */
  open(filePath: string, languageId: string, text: string): void {
    if (this.held(filePath)) return;
    const textDocument = { uri: this.uriOf(filePath), languageId, version: 1, text };
    if (this.#sync.openClose) this.connection.notify('textDocument/didOpen', { textDocument });
    this.#documents.set(comparableFsPath(filePath), { ...textDocument, earlier: new EarlierTexts(), changed: 0 });
  }

  /** Has a server's edit applied, with the text that it was made for of each document that is held. */
  async applying(edit: unknown, apply: (texts: readonly LspEditedText[]) => Promise<boolean>): Promise<boolean> {
    const commands = [...this.#commands];
    const free = commands.filter(({ isReviewed }) => !isReviewed);
    const texts = this.#textsOf(edit, free.length > 0 ? free : commands);
    const command = free.length === 1 ? free[0]! : { isReviewed: false };
    command.isReviewed = true;
    try {
      return await apply(texts);
    } finally {
      command.isReviewed = false;
    }
  }

  /** Answers whether the copy had another text. */
  change(filePath: string, text: string): boolean {
    const held = this.held(filePath);
    if (held === undefined || held.text === text) return false;
    this.#changeTo(filePath, held, text, documentEdit(held.text, text), () => fullDocumentChange(held.text, text));
    return true;
  }

  /** Answers false, and changes nothing, for an edit that was made against a text this copy never had. */
  changeRange(filePath: string, { baseLength, start, end, text }: Replacement): boolean {
    const held = this.held(filePath);
    if (held === undefined || held.text.length !== baseLength || start > end || end > baseLength) return false;
    if (held.text.slice(start, end) === text) return true;
    const changed = held.text.slice(0, start) + text + held.text.slice(end);
    this.#changeTo(filePath, held, changed, { start, end, text }, (range) => ({
      range,
      rangeLength: end - start,
      text,
    }));
    return true;
  }

  /** Answers whether the document is held. */
  save(filePath: string, text: string): boolean {
    this.change(filePath, text);
    const uri = this.held(filePath)?.uri;
    const { save, saveIncludeText } = this.#sync;
    if (uri !== undefined && save)
      this.notifyLifecycle('textDocument/didSave', { textDocument: { uri }, ...(saveIncludeText && { text }) });
    return uri !== undefined;
  }

  close(filePath: string): void {
    retireProviderDiagnostics(this.connection, filePath);
    const uri = this.held(filePath)?.uri;
    this.#documents.delete(comparableFsPath(filePath));
    if (uri !== undefined && this.#sync.openClose)
      this.notifyLifecycle('textDocument/didClose', { textDocument: { uri } });
  }

  /** Changes on disk, as the server asked to be told. */
  filesChanged(changes: readonly FileChange[]): boolean {
    const told = changes.map(({ path, type }) => ({
      uri: this.uriOf(path),
      // Programs save a file by putting another one in its place. The server knows that it is there.
      type: type === 1 && this.held(path) ? 2 : type,
    }));
    this.notifyLifecycle('workspace/didChangeWatchedFiles', { changes: told });
    return true;
  }

  /** So much changed that a server which watches the disk by itself has missed some of it. */
  filesFlooded(): void {
    if (this.config.id !== TYPESCRIPT_LANGUAGE_SERVER_ID) return;
    const reload = { command: 'typescript.tsserverRequest', arguments: ['reloadProjects'] };
    this.connection.request('workspace/executeCommand', reload).promise.catch(() => undefined);
  }

  /** For what must not fail a close, a save or a move when the server has just ended. */
  notifyLifecycle(method: string, params: unknown): void {
    try {
      this.connection.notify(method, params);
    } catch {
      // Its input has ended, and the connection is about to close.
    }
  }

  /** Whether an edit of one document can change what the server finds in another when it is asked. */
  get findsAcrossFiles(): boolean {
    return memberOf(this.capabilities, 'diagnosticProvider', 'interFileDependencies') === true;
  }

  supports(method: string): boolean {
    return this.resolveWireMethod(method) !== null;
  }

  /** The method itself, its substitute, or null. */
  resolveWireMethod(method: string): string | null {
    const isOffered = (name: string | undefined): boolean =>
      name !== undefined && !this.#unsupportedWireMethods.has(name) && declaresMethod(this.capabilities, name);
    return [method, SUBSTITUTES[method]].find(isOffered) ?? null;
  }

  request(method: string, params: unknown): ClientRequest {
    let id = -1;
    let isCancelled = false;
    const send = async (wireMethod: string): Promise<unknown> => {
      if (isCancelled) throw requestCancelled(method);
      const isCommand = wireMethod === 'workspace/executeCommand';
      const timeoutMs = isCommand ? COMMAND_TIMEOUT_MS : undefined;
      const command = { changes: this.#changes, isReviewed: false };
      if (isCommand) this.#commands.add(command);
      const request = this.connection.request(wireMethod, params, timeoutMs);
      id = request.id;
      try {
        return this.withSemanticTokenLegend(method, await request.promise);
      } catch (error) {
        // An unknown command says nothing about the server's other commands.
        if (codeOf(error) !== LSP_METHOD_NOT_FOUND || isCommand) throw error;
        this.#unsupportedWireMethods.add(wireMethod);
        const substitute = wireMethod === 'textDocument/declaration' ? this.resolveWireMethod(method) : null;
        if (substitute === null) throw error;
        return await send(substitute);
      } finally {
        this.#commands.delete(command);
      }
    };
    const ask = async (): Promise<unknown> => {
      const wireMethod = this.resolveWireMethod(method);
      if (wireMethod === null)
        throw lspError(LSP_METHOD_NOT_FOUND, 'lspErrors.notSupported', { id: this.config.id, method });
      const triggers = this.capabilities['documentOnTypeFormattingProvider'];
      if (method === 'textDocument/onTypeFormatting' && !onTypeTriggerDeclared(triggers, params)) return null;
      return await send(wireMethod);
    };
    return {
      promise: ask(),
      cancel: () => {
        isCancelled = true;
        this.connection.cancel(id);
      },
    };
  }

  /** Semantic tokens are indexes into a legend that only the answer to "initialize" holds. */
  withSemanticTokenLegend(method: string, result: unknown): unknown {
    if (!method.startsWith('textDocument/semanticTokens/full') || !isPlainRecord(result)) return result;
    const legend = semanticTokenLegend(this.capabilities['semanticTokensProvider']);
    return legend === null ? result : { ...result, legend };
  }

  shutdown(): Promise<void> {
    for (const filePath of this.#documents.keys()) this.close(filePath);
    return this.connection.shutdown();
  }

  #textsOf(edit: unknown, makers: readonly RunningCommand[]): readonly LspEditedText[] {
    return documentsOfEdit(edit).flatMap(({ uri, version }) => {
      const path = pathOfServerUri(uri);
      const held = path === null ? undefined : this.held(path);
      if (!held) return [];
      // Without a version it may be the text of when the command began, or that of any moment since.
      const isCertain = makers.every(({ changes }) => held.changed <= changes);
      const isNamed = version !== null && version >= 1 && version <= held.version;
      return { uri, text: isNamed ? held.earlier.textOf(version, held) : isCertain ? held.text : null };
    });
  }

  #changeTo(
    filePath: string,
    held: HeldDocument,
    text: string,
    { start, end, text: newText }: DocumentEdit,
    changeOf: (range: LspRange) => object,
  ): void {
    const { version, earlier } = held;
    const positions = new PositionReader(held.text);
    const range = { start: positions.at(start), end: positions.at(end) };
    const back = { start, end: start + newText.length, text: held.text.slice(start, end) };
    earlier.add({ version, change: { range, newText }, back });
    const next = { ...held, version: version + 1, text, changed: ++this.#changes };
    this.#documents.set(comparableFsPath(filePath), next);
    if (this.#sync.change === 0) return;
    const contentChanges = [this.#sync.change === 1 ? { text } : changeOf(range)];
    const textDocument = { uri: held.uri, version: next.version };
    this.connection.notify('textDocument/didChange', { textDocument, contentChanges });
  }
}

export function positionAt(text: string, offset: number): LspPosition {
  return new PositionReader(text).at(Math.max(0, Math.min(offset, text.length)));
}

/** A whole new text for a server that takes only ranges. */
export function fullDocumentChange(previousText: string, text: string): object {
  const end = positionAt(previousText, previousText.length - (previousText.endsWith('\r') ? 1 : 0));
  return { range: { start: { line: 0, character: 0 }, end }, rangeLength: previousText.length, text };
}
