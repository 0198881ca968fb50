import { runConcurrentCleanup } from '#core/shared/lifecycle/cleanup-sequence.ts';
import { systemClock, type CancelTimer, type Clock } from '#core/shared/lifecycle/clock.ts';
import type { LanguageServerConfig } from '#core/shared/lsp/capabilities.ts';
import type { FileEvent } from '../filesystem/watch/known-tree.ts';
import { comparableFsPath } from '../platform/paths/comparable-path.ts';
import { LanguageServerClient } from './client/client.ts';
import { WatchedFiles } from './client/watched-files.ts';
import type { LanguageServerManagerOptions } from './contract.ts';
import { resolveLanguageServerLaunch } from './launch/resolve.ts';
import { DEFAULT_IDLE_TIMEOUT_MS, START_RETRY_DELAY_MS } from './limits.ts';
import { RetirementCohort } from './protocol/closing.ts';
import { schemaContentReader } from './servers/schemas.ts';
import { watchedPatternsFor } from './servers/server-settings.ts';
import { createProviderConnectionHooks } from './traffic/connection-hooks.ts';
import { createProviderTrafficContext, type ProviderTrafficContext } from './traffic/context.ts';
import { providerStateFingerprint, providerStateProgress, type ProviderStateEvent } from './traffic/provider-state.ts';

/** One start of a server for a root, shared by everybody who needs it. Compared by identity. */
export interface PooledClient {
  readonly key: string;
  readonly start: Promise<LanguageServerClient>;
  readonly context: ProviderTrafficContext;
  /** Aborted once it has left the pool, which also ends a start that is still under way. */
  readonly retired: AbortSignal;
  /** Null until the start has succeeded. */
  readonly client: LanguageServerClient | null;
}

interface Entry extends PooledClient {
  readonly retire: AbortController;
  client: LanguageServerClient | null;
  cancelIdle: CancelTimer | null;
  readonly files: WatchedFiles;
  /** How much needs it besides documents. */
  holds: number;
}

export interface ClientPoolPorts {
  /** The client has left the pool: forget its documents and requests. */
  readonly onEvicted: (pooled: PooledClient) => void;
  readonly heldText: (filePath: string) => string | undefined;
  /** The server's findings have changed without its documents: ask it again. */
  readonly onRefresh: (pooled: PooledClient) => void;
}

export function clientKeyOf(serverId: string, rootPath: string): string {
  return `${serverId}\0${comparableFsPath(rootPath)}`;
}

/** The server processes of one window: one for each server id and root, each shut down exactly once. */
export class ClientPool {
  readonly #options: LanguageServerManagerOptions;
  readonly #ports: ClientPoolPorts;
  readonly #clock: Clock;
  readonly #clients = new Map<string, Entry>();
  readonly #startFailures = new Map<string, { readonly retryAt: number; readonly error: Error }>();
  /** The fingerprint of what the window was told last. */
  readonly #providerStates = new Map<string, string>();
  // A start that failed has ended its own process.
  readonly #retiring = new RetirementCohort<Entry>(async ({ start }) => (await start.catch(() => null))?.shutdown());

  constructor(options: LanguageServerManagerOptions, ports: ClientPoolPorts) {
    this.#options = options;
    this.#ports = ports;
    this.#clock = options.clock ?? systemClock;
  }

  /** The started clients that are not closed. */
  live(): LanguageServerClient[] {
    return [...this.#clients.values()].flatMap(({ client }) => (client === null || client.closed ? [] : [client]));
  }

  /** The present start of a server, or a new one. Throws the error of a start that failed a moment ago. */
  clientFor(config: LanguageServerConfig, rootPath: string): PooledClient {
    const key = clientKeyOf(config.id, rootPath);
    const known = this.#clients.get(key);
    if (known?.client?.closed) this.evictClient(known);
    const failure = this.#startFailures.get(key);
    if (failure && failure.retryAt > this.#clock.now()) throw failure.error;
    this.#startFailures.delete(key);
    const entry = this.#clients.get(key) ?? this.#publishClientStart(key, config, rootPath);
    entry.cancelIdle?.();
    return entry;
  }

  cancelIdleShutdown({ key }: PooledClient): void {
    this.#clients.get(key)?.cancelIdle?.();
  }

  /** For work that needs no document: the client is not idle until the signal aborts. */
  hold({ key }: PooledClient, until: AbortSignal): void {
    const entry = this.#clients.get(key);
    if (!entry || until.aborted) return;
    entry.holds += 1;
    entry.cancelIdle?.();
    const release = (): void => {
      entry.holds -= 1;
      this.scheduleIdleShutdown(entry);
    };
    until.addEventListener('abort', release, { once: true });
  }

  /** Does nothing for a client that is in use. The next `clientFor` takes an idle one back. */
  scheduleIdleShutdown(pooled: PooledClient): void {
    const entry = this.#clients.get(pooled.key);
    if (entry !== pooled || entry.client?.hasDocuments || entry.holds > 0) return;
    entry.cancelIdle?.();
    const delayMs = this.#options.idleTimeout?.() ?? this.#options.idleTimeoutMs ?? DEFAULT_IDLE_TIMEOUT_MS;
    if (delayMs > 0) entry.cancelIdle = this.#clock.after(delayMs, () => this.evictClient(entry), { background: true });
  }

  /** Takes a client out and ends its process. A late call never touches a newer client of the same key. */
  evictClient(pooled: PooledClient): void {
    const entry = this.#clients.get(pooled.key);
    if (entry !== pooled) return;
    this.#clients.delete(entry.key);
    this.#providerStates.delete(entry.key);
    entry.cancelIdle?.();
    entry.retire.abort();
    entry.files.dispose();
    this.#ports.onEvicted(entry);
    void this.#retiring.retire(entry);
  }

  filesChanged(events: readonly FileEvent[], isAll: boolean): void {
    for (const { files } of this.#clients.values()) files.note(events, isAll);
  }

  publishProviderState(key: string, event: ProviderStateEvent): void {
    const fingerprint = providerStateFingerprint(this.#providerStates.get(key), event);
    if (fingerprint === null) return;
    this.#providerStates.set(key, fingerprint);
    this.#options.onProviderState?.(providerStateProgress(event));
  }

  async restart(serverId: string, workspaceRoot?: string): Promise<void> {
    const isMeant = (key: string): boolean =>
      workspaceRoot === undefined ? key.startsWith(`${serverId}\0`) : key === clientKeyOf(serverId, workspaceRoot);
    for (const table of [this.#startFailures, this.#providerStates])
      for (const key of table.keys()) if (isMeant(key)) table.delete(key);
    const entries = [...this.#clients.values()].filter(({ key }) => isMeant(key));
    for (const entry of entries) this.evictClient(entry);
    const retirements = entries.map((entry) => () => this.#retiring.retire(entry));
    await runConcurrentCleanup('Language server restart cleanup', retirements);
  }

  /** The ids of the servers that run, are starting or have just failed to, for any root. */
  serverIds(): string[] {
    return [
      ...new Set(
        [...this.#clients.keys(), ...this.#startFailures.keys()].map((key) => key.slice(0, key.indexOf('\0'))),
      ),
    ];
  }

  /** Also waits for the shutdowns that idle timers and restarts began. */
  async dispose(): Promise<void> {
    for (const entry of this.#clients.values()) this.evictClient(entry);
    this.#startFailures.clear();
    this.#providerStates.clear();
    const retirements = this.#retiring.snapshot().map((retirement) => () => retirement);
    await runConcurrentCleanup('Language server cleanup', retirements);
  }

  #publishClientStart(key: string, config: LanguageServerConfig, rootPath: string): Entry {
    const options = this.#options;
    const retire = new AbortController();
    const files = new WatchedFiles({
      rootPath,
      clock: this.#clock,
      tell: (changes) => entry.client?.filesChanged(changes) ?? false,
      flooded: () => entry.client?.filesFlooded(),
    });
    const patterns = watchedPatternsFor(config);
    const ownWatchers = patterns?.map((globPattern) => ({ globPattern }));
    if (ownWatchers) files.register(null, ownWatchers);
    const context = createProviderTrafficContext(config, rootPath, options, {
      isCurrent: () => !retire.signal.aborted,
      publishProviderState: (event) => this.publishProviderState(key, event),
      heldText: this.#ports.heldText,
      carried: (filePath, version, diagnostics) =>
        entry.client ? entry.client.carried(filePath, version, diagnostics) : diagnostics,
      applying: (edit, apply) => entry.client?.applying(edit, apply) ?? apply([]),
      files,
      refresh: () => this.#ports.onRefresh(entry),
    });
    const start = LanguageServerClient.start({
      protocolRuntime: options.protocolRuntime,
      config,
      rootPath,
      runtime: options.runtime,
      resolveLaunch: options.resolveLaunch ?? resolveLanguageServerLaunch,
      hooks: createProviderConnectionHooks(context),
      onSpawned: options.onSpawned,
      schemaContent: options.fetch && schemaContentReader(options, retire.signal),
      signal: retire.signal,
    });
    const entry: Entry = {
      key,
      start,
      context,
      retire,
      retired: retire.signal,
      client: null,
      cancelIdle: null,
      files,
      holds: 0,
    };
    this.#clients.set(key, entry);
    start.then(
      (client) => (entry.client = client),
      (error: unknown) => {
        if (this.#clients.get(key) !== entry) return;
        this.#clients.delete(key);
        this.#startFailures.set(key, {
          retryAt: this.#clock.now() + START_RETRY_DELAY_MS,
          error: error instanceof Error ? error : new Error(String(error)),
        });
      },
    );
    return entry;
  }
}
