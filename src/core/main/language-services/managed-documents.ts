import { LSP_REQUEST_CANCELLED, type LspDocument, type LspDocumentEdit } from '#contracts/shared/lsp/records.ts';
import type { LanguageServerConfig } from '#core/shared/lsp/capabilities.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { comparableFsPath } from '../platform/paths/comparable-path.ts';
import { clientKeyOf, type ClientPool, type PooledClient } from './client-pool.ts';
import type { LanguageServerClient } from './client/client.ts';
import { codeOf, PROJECT_CODE_WITHHELD } from './errors.ts';
import { isAcquisitionFailure } from './packages/contract.ts';
import { workspaceRootForLanguageServer } from './routing.ts';
import { pullProviderDiagnostics } from './traffic/pull.ts';

/** One document in one server. */
export interface ManagedDocument {
  readonly pooled: PooledClient;
  readonly client: LanguageServerClient;
  readonly filePath: string;
}

/** One life of a document, from its first text to its close. */
interface OpenDocument {
  /** With the newest text that the window sent. A server that starts late gets this one, never an earlier. */
  latest: LspDocument;
  /** By server id. */
  readonly holders: Map<string, ManagedDocument>;
  readonly opens: Map<string, Promise<ManagedDocument>>;
}

export const DISPOSED = 'Language server manager is disposed';

/**
 * Keeps every server's copy of every open document at the window's text. Whatever changes a text
 * does so in all copies before it returns, so that changes take effect in the order of their calls.
 */
export class ManagedDocuments {
  readonly #pool: ClientPool;
  readonly #documents = new Map<string, OpenDocument>();
  #isDisposed = false;

  constructor(pool: ClientPool) {
    this.#pool = pool;
  }

  textOf(filePath: string): string | undefined {
    return this.#find(filePath)?.latest.text;
  }

  /** Nothing unless the server runs and holds the document. */
  heldBy(filePath: string, serverId: string): ManagedDocument | undefined {
    const held = this.#find(filePath)?.holders.get(serverId);
    return held?.client.closed ? undefined : held;
  }

  /** Whether a server that starts will get the document, with its newest text. */
  isAwaitedBy(filePath: string, serverId: string): boolean {
    return this.#find(filePath)?.opens.has(serverId) === true;
  }

  /** All documents that one server holds. */
  heldIn(pooled: PooledClient): ManagedDocument[] {
    return [...this.#documents.values()].flatMap(({ holders }) =>
      [...holders.values()].filter((held) => held.pooled === pooled && !held.client.closed),
    );
  }

  /** Makes a text the document's own, and answers the copies that it changed. */
  update(document: LspDocument): ManagedDocument[] {
    const known = this.#find(document.filePath);
    if (known === undefined) {
      const key = comparableFsPath(document.filePath);
      this.#documents.set(key, { latest: document, holders: new Map(), opens: new Map() });
      return [];
    }
    known.latest = document;
    return this.#tell(known, (client) => client.change(document.filePath, document.text));
  }

  /** Answers the copies that took the edit, or null when the window must send the whole text. */
  applyEdit(edit: LspDocumentEdit): ManagedDocument[] | null {
    const known = this.#find(edit.filePath);
    if (known === undefined || known.latest.text.length !== edit.baseLength) return null;
    const holders = known.holders.size;
    // Without a server that has the text, or starts and gets the newest, only a whole text tells the window why.
    if (holders === 0 && known.opens.size === 0) return null;
    const { text } = known.latest;
    known.latest = { ...known.latest, text: text.slice(0, edit.start) + edit.text + text.slice(edit.end) };
    const taken = this.#tell(known, (client) => client.changeRange(edit.filePath, edit));
    return taken.length === holders ? taken : null;
  }

  /** Answers the copies that were saved. */
  save(filePath: string, text: string): ManagedDocument[] {
    const known = this.#find(filePath);
    if (known === undefined) return [];
    known.latest = { ...known.latest, text };
    return this.#tell(known, (client) => client.save(filePath, text));
  }

  /** Answers the copies that were closed. Opens that still wait for their server will fail as cancelled. */
  close(filePath: string): ManagedDocument[] {
    const held = [...(this.#find(filePath)?.holders.values() ?? [])];
    this.#documents.delete(comparableFsPath(filePath));
    for (const { pooled, client } of held) {
      client.close(filePath);
      this.#pool.scheduleIdleShutdown(pooled);
    }
    return held;
  }

  /** Brings a known document into a server, which is started when needed, and tells the window how that went. */
  ensureProvider(filePath: string, config: LanguageServerConfig): Promise<ManagedDocument> {
    const known = this.#find(filePath);
    if (known === undefined) return Promise.reject(this.#cancelled());
    const held = this.heldBy(filePath, config.id);
    if (held) return Promise.resolve(held);
    const opening =
      known.opens.get(config.id) ?? this.#open(known, config).finally(() => known.opens.delete(config.id));
    known.opens.set(config.id, opening);
    return opening;
  }

  /** Never rejects. */
  pullDiagnostics({ pooled, client, filePath }: ManagedDocument): Promise<void> {
    return pullProviderDiagnostics(pooled.context, client, filePath).catch((error: unknown) =>
      console.warn(`[lsp] the diagnostics of ${filePath} could not be pulled`, error),
    );
  }

  forgetClient(pooled: PooledClient): void {
    for (const { holders } of this.#documents.values())
      for (const [serverId, held] of holders) if (held.pooled === pooled) holders.delete(serverId);
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#documents.clear();
  }

  #find(filePath: string): OpenDocument | undefined {
    return this.#documents.get(comparableFsPath(filePath));
  }

  #cancelled(): Error {
    if (this.#isDisposed) return new Error(DISPOSED);
    return Object.assign(new Error('Language server document open was cancelled'), { code: LSP_REQUEST_CANCELLED });
  }

  /** A server that can't be told any more would keep an old text, so it is ended, and the others go on. */
  #tell({ holders }: OpenDocument, tell: (client: LanguageServerClient) => boolean): ManagedDocument[] {
    return [...holders.values()].filter(({ pooled, client }) => {
      try {
        if (!client.closed) return tell(client);
      } catch (error) {
        console.warn(`[lsp] ${client.config.id} took no change: ${failureText(error)}`);
      }
      this.#pool.evictClient(pooled);
      return false;
    });
  }

  async #open(document: OpenDocument, config: LanguageServerConfig): Promise<ManagedDocument> {
    const { filePath, workspaceFolders } = document.latest;
    const rootPath = workspaceRootForLanguageServer(config.id, filePath, workspaceFolders);
    const key = clientKeyOf(config.id, rootPath);
    const isOpen = (): boolean => this.#find(filePath) === document;
    try {
      for (;;) {
        const pooled = this.#pool.clientFor(config, rootPath);
        await pooled.start.catch((error: unknown) => {
          if (!pooled.retired.aborted) throw error;
        });
        const client = pooled.retired.aborted ? null : pooled.client;
        if (!isOpen()) {
          if (client) this.#pool.scheduleIdleShutdown(pooled);
          throw this.#cancelled();
        }
        // It was restarted meanwhile: the document goes to the next process.
        if (client === null) continue;
        this.#pool.cancelIdleShutdown(pooled);
        client.open(filePath, document.latest.languageId.trim(), document.latest.text);
        const held = { pooled, client, filePath };
        document.holders.set(config.id, held);
        this.#pool.publishProviderState(key, { filePath, serverId: config.id, state: 'ready' });
        return held;
      }
    } catch (error) {
      if (!isOpen()) throw this.#cancelled();
      this.#pool.publishProviderState(key, {
        filePath,
        serverId: config.id,
        state: codeOf(error) === PROJECT_CODE_WITHHELD ? 'withheld' : 'failed',
        // In the words of the install's own last record, so that the window tells it once.
        ...(isAcquisitionFailure(error) && { code: error.code }),
        detail: failureText(error),
      });
      throw error;
    }
  }
}
