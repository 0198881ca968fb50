/*
 * Brings a language server from its configuration to the point where it can take requests. The
 * launch is resolved first, then the process is spawned and wrapped in a connection, and the
 * "initialize" exchange runs over it. The abort signal can cut short the wait for the launch and
 * the wait for the server's answer. Once the connection exists, a failure shuts it down before the
 * error goes on to the caller.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { LanguageServerConfig } from '#core/shared/lsp/capabilities.ts';
import { TYPESCRIPT_LANGUAGE_SERVER_ID } from '#core/shared/lsp/default-servers.ts';
import type { LanguageServerLaunch, LaunchResolver, RuntimeOverrides } from '../contract.ts';
import { documentUriForServer } from '../document-uri.ts';
import { spawnLanguageServer, spawnTypeScriptServer } from '../launch/spawn.ts';
import { INITIALIZE_TIMEOUT_MS } from '../limits.ts';
import { memberOf } from '../member-of.ts';
import { JsonRpcConnection, type ConnectionHooks } from '../protocol/connection.ts';
import type { ProtocolJsonPool } from '../protocol/json-pool.ts';
import type { ServerProcess } from '../protocol/server-process.ts';
import { workspaceFolderOf } from '../protocol/server-requests.ts';
import type { SchemaContent } from '../servers/schemas.ts';
import { impliedCapabilities, initializationOptionsFor, sendInitialTraffic } from '../servers/server-settings.ts';
import { CLIENT_CAPABILITIES } from './client-capabilities.ts';
import type { ServerCapabilities } from './server-capabilities.ts';

export interface ClientStart {
  readonly protocolRuntime: Pick<ProtocolJsonPool, 'retain'>;
  readonly config: LanguageServerConfig;
  readonly rootPath: string;
  readonly runtime: RuntimeOverrides;
  readonly resolveLaunch: LaunchResolver;
  readonly hooks: ConnectionHooks;
  readonly schemaContent?: SchemaContent | undefined;
  /** Told of the server's process. */
  readonly onSpawned?: ((child: ServerProcess) => void) | undefined;
  /** Ends the start at once: a closing window waits neither for a download nor for a slow server. */
  readonly signal: AbortSignal;
}

export interface InitializedServer {
  readonly connection: JsonRpcConnection;
  readonly capabilities: ServerCapabilities;
}

/** Starts a server and takes it through "initialize". When it fails, no process is left. */
export async function initializeServer(start: ClientStart): Promise<InitializedServer> {
  const { config, rootPath, runtime, signal } = start;
  // Promise.try lets the resolver answer with a plain value or a promise, and turns a synchronous
  // throw into a rejection.
  const launch = await unlessAborted(Promise.try(start.resolveLaunch, config, rootPath, runtime), signal);
  // The signal may fire after the launch is settled but before this function resumes. This is the
  // last look at it before a process exists.
  signal.throwIfAborted();
  // A child that can't be started says so in the very next tick, so a plain one gets its listeners without a wait.
  const spawnServer = config.id === TYPESCRIPT_LANGUAGE_SERVER_ID ? spawnTypeScriptServer : spawnLanguageServer;
  // An abort while a custom spawn is awaited is noticed further down: unlessAborted rejects at
  // once for an aborted signal, and the catch block then ends the child.
  const child = launch.spawn ? await launch.spawn(rootPath) : spawnServer(launch, rootPath);
  start.onSpawned?.(child);
  const connection = new JsonRpcConnection(start.protocolRuntime, child, [rootPath], start.hooks);
  try {
    const { promise } = connection.request('initialize', initializeParams(start, launch), INITIALIZE_TIMEOUT_MS);
    const declared = memberOf(await unlessAborted(promise, signal), 'capabilities');
    // The protocol wants this after the answer to "initialize" and before other notifications, so
    // the initial traffic has to follow it.
    connection.notify('initialized', {});
    sendInitialTraffic(config, start.schemaContent, connection.notify.bind(connection), (message) =>
      console.info(`[lsp] the schema catalogue is not available: ${message}`),
    );
    // What the server declares wins over what is implied for it, member by member at the top
    // level: a declared provider replaces the implied one whole. An answer without a record of
    // capabilities leaves just the implied ones.
    return { connection, capabilities: { ...impliedCapabilities(config), ...(isPlainRecord(declared) && declared) } };
  } catch (error) {
    // Read before the shutdown, which ends the connection itself; afterwards a server that died
    // could not be told from one that was stopped here.
    const hasDied = connection.isClosed;
    // A failing shutdown is logged and not thrown, because it would hide the error that led here.
    await connection.shutdown().catch((failure) => console.error(`[lsp] ${config.id} did not end`, failure));
    // Which of its pipes broke first is chance; the person is told the same thing every time.
    if (hasDied && child.pid !== undefined && child.exitCode != null)
      throw new Error(`Language server exited (${child.exitCode})`, { cause: error });
    throw error;
  }
}

function initializeParams({ config, rootPath, runtime }: ClientStart, launch: LanguageServerLaunch): object {
  // The root and the single workspace folder must carry the same URI, so this one also replaces
  // the URI that workspaceFolderOf gives.
  const rootUri = documentUriForServer(config.id, rootPath);
  return {
    processId: process.pid,
    clientInfo: { name: 'Vorn' },
    rootPath,
    rootUri,
    workspaceFolders: [{ ...workspaceFolderOf(rootPath), uri: rootUri }],
    capabilities: CLIENT_CAPABILITIES,
    initializationOptions: initializationOptionsFor(config, launch, runtime.appPath),
  };
}

/**
 * Ends the waiting, not the work: after an abort the work runs on and its result is dropped, since
 * a promise settles once.
 */
function unlessAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    const abort = (): void => reject(signal.reason as Error);
    // A signal that has already fired sends no further event, so it has to be asked directly.
    if (signal.aborted) abort();
    signal.addEventListener('abort', abort);
    // Without the removal a long-lived signal would gather a listener for each finished wait.
    // Passing reject on also keeps a failure after the abort from becoming an unhandled rejection.
    work.finally(() => signal.removeEventListener('abort', abort)).then(resolve, reject);
  });
}
