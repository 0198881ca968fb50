import { isLspFileOperationMethod, type LspMethod } from '#contracts/shared/lsp/methods.ts';
import {
  type LspDiagnosticsEvent,
  type LspDocument,
  type LspDocumentEdit,
  type LspRequestParams,
  type LspWorkspaceSymbol,
} from '#contracts/shared/lsp/records.ts';
import { runConcurrentCleanup } from '#core/shared/lifecycle/cleanup-sequence.ts';
import { systemClock, type CancelTimer } from '#core/shared/lifecycle/clock.ts';
import type { LanguageServerConfig } from '#core/shared/lsp/capabilities.ts';
import { pluginServerId } from '#core/shared/lsp/plugin-servers.ts';
import type { FileEvent } from '../filesystem/watch/known-tree.ts';
import { comparableFsPath } from '../platform/paths/comparable-path.ts';
import { ClientPool, type PooledClient } from './client-pool.ts';
import type { LanguageServerClient } from './client/client.ts';
import type { LanguageServerManagerOptions } from './contract.ts';
import { DocumentLoans, type DocumentLoan } from './document-loans.ts';
import { needsDocument } from './errors.ts';
import { SLOW_SERVER_GRACE_MS } from './limits.ts';
import { DISPOSED, ManagedDocuments, type ManagedDocument } from './managed-documents.ts';
import { requestCancelled } from './protocol/connection.ts';
import { boundRequestResult, buildRequestParams } from './request-shapes.ts';
import { configsForDocument, serverForMethod, servingConfigs } from './routing.ts';
import { fileOperationRequest, workspaceSymbolsOf } from './workspace-requests.ts';

/** How Java debugging reaches the very process that serves the workspace's documents. */
export interface JavaDebugPorts {
  isCurrent(): boolean;
  configs(): readonly LanguageServerConfig[];
  /** The server stays until the signal aborts, whatever documents are open. */
  client(config: LanguageServerConfig, rootPath: string, until: AbortSignal): Promise<LanguageServerClient>;
}

interface PendingRequest {
  readonly pooled: PooledClient;
  readonly cancel: () => void;
  /** Of a loan, whose requests the window's own neither replace nor end. */
  readonly lane: string | undefined;
}

function requestKeyOf(filePath: string, ...methodAndRoute: readonly (string | undefined)[]): string {
  return [comparableFsPath(filePath), ...methodAndRoute.filter((part) => part !== undefined)].join('\0');
}

/**
 * The language servers of one window. It takes real paths that the window may read: whoever calls
 * it has authorized them. Every operation changes the servers' texts before its first wait.
 */
export class LanguageServerManager {
  readonly #options: LanguageServerManagerOptions;
  readonly #pool: ClientPool;
  readonly #documents: ManagedDocuments;
  readonly #loans: DocumentLoans;
  readonly #pending = new Map<string, PendingRequest>();
  #disposePromise: Promise<void> | undefined;

  constructor(given: LanguageServerManagerOptions) {
    const loans = new DocumentLoans({
      clock: given.clock ?? systemClock,
      publish: (event) => given.onDiagnostics?.(event),
      textOf: (filePath) => this.#documents.textOf(filePath),
      update: (document) => this.#startPulls(this.#documents.update(document)),
      serve: (document) => this.#serveAll(document),
      request: (params, lane) => this.#requestLent(params, lane),
      cancel: (lane) => this.#cancelWhere((_key, pending) => pending.lane === lane),
      close: (filePath) => this.#close(filePath, true),
    });
    const options = { ...given, onDiagnostics: (event: LspDiagnosticsEvent) => loans.record(event) };
    this.#loans = loans;
    this.#options = options;
    this.#pool = new ClientPool(options, {
      heldText: (filePath) => this.#documents.textOf(filePath),
      onEvicted: (evicted) => {
        this.#documents.forgetClient(evicted);
        // Those of a server that died have failed already, each with its reason.
        this.#cancelWhere((_key, { pooled }) => pooled === evicted);
      },
      onRefresh: (pooled) => this.#pullAll(pooled),
    });
    this.#documents = new ManagedDocuments(this.#pool);
  }

  get disposed(): boolean {
    return this.#disposePromise !== undefined;
  }

  /** Resolves once a server holds the document and its diagnostics were pulled. */
  openDocument(document: LspDocument): Promise<void> {
    return this.#ensureDocuments(document);
  }

  changeDocument(document: LspDocument): Promise<void> {
    return this.#ensureDocuments(document);
  }

  /** With `resync` the edit fitted no copy, or not all: the whole text must follow. */
  changeDocumentEdit(edit: LspDocumentEdit): { resync: boolean } {
    const taken = this.#documents.applyEdit(edit);
    if (taken === null) return { resync: true };
    this.#loans.noteOwn(edit.filePath);
    this.#startPulls(taken);
    // A server that died or was restarted comes back with this edit. A failure reaches the window as its state.
    for (const config of servingConfigs(this.#options.getConfigs(), edit))
      if (!this.#documents.heldBy(edit.filePath, config.id)) this.#serve(edit.filePath, config).catch(() => undefined);
    return { resync: false };
  }

  /** Answers whether the document is open. */
  saveDocument(filePath: string, text: string): boolean {
    this.#startPulls(this.#documents.save(filePath, text));
    return this.#documents.textOf(filePath) !== undefined;
  }

  closeDocument(filePath: string): void {
    this.#close(filePath, !this.#loans.takeBack(filePath));
  }

  /** Tells the servers what changed on disk, each of what it asked for: after a pause, unless nothing more will come. */
  filesChanged(events: readonly FileEvent[], isAll = false): void {
    this.#pool.filesChanged(events, isAll);
  }

  /** For the host's own tools, which read documents beside the window and must not disturb its own. */
  lend(): DocumentLoan {
    return this.#loans.open();
  }

  /** Replaces the pending request of the same file, method and route. Answers null once disposed. */
  async request(params: LspRequestParams): Promise<unknown> {
    if (this.disposed) return null;
    const { method, route, document } = params;
    const { pythonRefactor } = this.#options;
    if (pythonRefactor && isPythonRefactoring(params)) {
      return boundRequestResult(method, await pythonRefactor.request(this.#withText(params)));
    }
    if (isLspFileOperationMethod(method)) return await fileOperationRequest(this.#pool.live(), params);

    const owner = serverForMethod(configsForDocument(this.#options.getConfigs(), document), method, route);
    if (!params.documentUnchanged) {
      this.#loans.noteOwn(document.filePath);
      this.#startPulls(this.#documents.update(document));
    }
    const held = this.#documents.heldBy(document.filePath, owner.id);
    if (held) return await this.#send(held, params);
    if (params.documentUnchanged && !this.#documents.isAwaitedBy(document.filePath, owner.id)) throw needsDocument();

    const text = this.#documents.textOf(document.filePath);
    const opened = await this.#documents.ensureProvider(document.filePath, owner);
    this.#startPulls([opened]);
    // Its positions, and any edits in the answer, would belong to a text that the server never saw.
    if (this.#documents.textOf(document.filePath) !== text) throw requestCancelled(method);
    return await this.#send(opened, params);
  }

  /** Requests with a route go on. */
  cancel(filePath: string, method: LspMethod): void {
    this.#pending.get(requestKeyOf(filePath, method))?.cancel();
  }

  /** Whether a configured server serves the document, which it may have to be installed for. */
  serves(document: Pick<LspDocument, 'filePath' | 'languageId'>): boolean {
    return servingConfigs(this.#options.getConfigs(), document).length > 0;
  }

  workspaceSymbols(query: string, limit: number): Promise<LspWorkspaceSymbol[]> {
    return workspaceSymbolsOf(this.#pool.live(), query, limit);
  }

  /** Ends a server for one root, or for all. The next change of a document starts it afresh. */
  async restartServer(serverId: string, workspaceRoot?: string): Promise<void> {
    if (!this.disposed) await this.#pool.restart(serverId, workspaceRoot);
  }

  /** One that the plugin may still run comes back with the next change of a document. */
  stopPluginServers(pluginId: string): Promise<void> {
    const own = this.#pool.serverIds().filter((id) => id.startsWith(pluginServerId(pluginId, '')));
    return runConcurrentCleanup(
      'Plugin language server cleanup',
      own.map((id) => () => this.restartServer(id)),
    );
  }

  javaDebugPorts(): JavaDebugPorts {
    return {
      isCurrent: () => !this.disposed,
      configs: this.#options.getConfigs,
      client: async (config, rootPath, until) => {
        if (this.disposed) throw new Error(DISPOSED);
        const pooled = this.#pool.clientFor(config, rootPath);
        this.#pool.hold(pooled, until);
        return await pooled.start;
      },
    };
  }

  /** Resolves when no process of this manager is left. */
  disposeAll(): Promise<void> {
    this.#documents.dispose();
    this.#loans.dispose();
    return (this.#disposePromise ??= runConcurrentCleanup('Language server manager cleanup', [
      () => this.#pool.dispose(),
      () => runConcurrentCleanup('Refactoring cleanup', [() => this.#options.pythonRefactor?.dispose()]),
    ]));
  }

  async #ensureDocuments(document: LspDocument): Promise<void> {
    if (this.disposed) throw new Error(DISPOSED);
    configsForDocument(this.#options.getConfigs(), document);
    this.#loans.noteOwn(document.filePath);
    this.#documents.update(document);
    await this.#serveAll(document);
  }

  /** Brings a document that is open into each of its servers. */
  async #serveAll(document: LspDocument): Promise<void> {
    if (this.disposed) throw new Error(DISPOSED);
    const configs = configsForDocument(this.#options.getConfigs(), document);
    const served = configs.map((config) => this.#serve(document.filePath, config));
    await Promise.any(served).catch(({ errors }: AggregateError) => {
      throw errors[0] ?? new Error('No language-server provider is ready');
    });
    let cancelGrace: CancelTimer | undefined;
    const grace = new Promise<void>((resolve) => {
      cancelGrace = (this.#options.clock ?? systemClock).after(SLOW_SERVER_GRACE_MS, resolve, { background: true });
    });
    await Promise.race([Promise.allSettled(served), grace]);
    cancelGrace?.();
  }

  async #serve(filePath: string, config: LanguageServerConfig): Promise<void> {
    await this.#documents.pullDiagnostics(await this.#documents.ensureProvider(filePath, config));
  }

  /** The text of these copies changed, which may also matter to what a server finds in others. */
  #startPulls(copies: readonly ManagedDocument[]): void {
    for (const held of copies) {
      if (held.client.findsAcrossFiles) this.#pullAll(held.pooled);
      else void this.#documents.pullDiagnostics(held);
    }
  }

  #pullAll(pooled: PooledClient): void {
    for (const held of this.#documents.heldIn(pooled)) void this.#documents.pullDiagnostics(held);
  }

  #close(filePath: string, isLast: boolean): void {
    if (isLast)
      for (const { client, pooled } of this.#documents.close(filePath))
        if (client.findsAcrossFiles) this.#pullAll(pooled);
    const prefix = requestKeyOf(filePath, '');
    this.#cancelWhere((key, { lane }) => key.startsWith(prefix) && (isLast || lane === undefined));
  }

  async #requestLent(params: LspRequestParams, lane: string): Promise<unknown> {
    if (this.disposed) throw new Error(DISPOSED);
    const { method, route, document } = params;
    const { pythonRefactor } = this.#options;
    if (pythonRefactor && isPythonRefactoring(params)) {
      return boundRequestResult(method, await pythonRefactor.request(this.#withText(params)));
    }
    const owner = serverForMethod(configsForDocument(this.#options.getConfigs(), document), method, route);
    return await this.#send(await this.#documents.ensureProvider(document.filePath, owner), params, lane);
  }

  /** For whoever answers a request without holding a copy of its own. */
  #withText(params: LspRequestParams): LspRequestParams {
    const { document, documentUnchanged } = params;
    const text = this.#documents.textOf(document.filePath);
    if (!documentUnchanged) {
      if (text !== undefined) this.#startPulls(this.#documents.update(document));
      return params;
    }
    if (text === undefined) throw needsDocument();
    return { ...params, documentUnchanged: false, document: { ...document, text } };
  }

  async #send(
    { pooled, client, filePath }: ManagedDocument,
    params: LspRequestParams,
    lane?: string,
  ): Promise<unknown> {
    const { method, route } = params;
    const key = requestKeyOf(filePath, method, route, lane);
    this.#pending.get(key)?.cancel();
    const { promise, cancel } = client.request(method, buildRequestParams(params, client.uriOf(filePath)));
    const pending = { pooled, cancel, lane };
    this.#pending.set(key, pending);
    try {
      return boundRequestResult(method, await promise);
    } catch (error) {
      if (client.closed) this.#pool.evictClient(pooled);
      throw error;
    } finally {
      if (this.#pending.get(key) === pending) this.#pending.delete(key);
    }
  }

  #cancelWhere(isMeant: (key: string, pending: PendingRequest) => boolean): void {
    for (const [key, pending] of this.#pending) {
      if (!isMeant(key, pending)) continue;
      this.#pending.delete(key);
      pending.cancel();
    }
  }
}

function isPythonRefactoring({ method, route, document }: LspRequestParams): boolean {
  return method === 'textDocument/codeAction' && route === 'refactor' && document.languageId.trim() === 'python';
}
