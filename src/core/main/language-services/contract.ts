/** What the language servers need of the rest of the host, and what later features bring to them. */
import type { InstallProgress, LspInstallProgress } from '#contracts/shared/lsp/install-progress.ts';
import type { LspDiagnosticsEvent, LspEditedText, LspRequestParams } from '#contracts/shared/lsp/records.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { LanguageServerConfig } from '#core/shared/lsp/capabilities.ts';
import type { Environment } from '../platform/process/environment.ts';
import type { ProtocolJsonPool } from './protocol/json-pool.ts';
import type { ServerProcess } from './protocol/server-process.ts';

/** Where the application lies, and what its children may see. */
export interface LanguageServerRuntime {
  readonly isPackaged: boolean;
  readonly appPath: string;
  /** Holds a "manifest.json" and the servers that it describes. */
  readonly runtimeRoot: string;
  /** Servers keep what they know of a workspace below it. */
  readonly cacheRoot: string;
  readonly platform: NodeJS.Platform;
  readonly arch: string;
  /** The person's variables, which are not this process's own. */
  readonly environment: Environment;
  readonly pathWithUserToolDirectories: (path: string) => string;
}

export interface RuntimeOverrides extends Partial<LanguageServerRuntime> {
  readonly appPath: string;
  readonly userDataPath: string;
  readonly environment: Environment;
  readonly resourcesPath?: string;
}

/** How one server is started. */
export interface LanguageServerLaunch {
  readonly source: 'custom' | 'development' | 'project-local' | 'runtime' | 'plugin';
  /** A script is run by the host's own executable; anything else is started directly. */
  readonly kind: 'script' | 'custom' | 'native' | 'java';
  readonly command: string;
  readonly args: readonly string[];
  /** The child's whole environment. */
  readonly env: Environment;
  readonly typescriptSdkPath?: string;
  /** The person lets the project's own code run: servers then prefer the project's tools to the application's. */
  readonly mayRunProjectCode?: boolean;
  /** For jdtls. */
  readonly initializationOptions?: Readonly<Record<string, unknown>>;
  /** Starts the process in place of `spawnLanguageServer`. */
  readonly spawn?: (cwd: string) => ServerProcess | Promise<ServerProcess>;
}

export type LaunchResolver = (
  config: LanguageServerConfig,
  workspaceRoot: string,
  overrides: RuntimeOverrides,
) => LanguageServerLaunch | Promise<LanguageServerLaunch>;

export interface LanguageServerInstaller {
  /** Answers the root that holds the server's runtime manifest. Fails with "VORN_LSP_SERVER_UNKNOWN" without a package. */
  ensureInstalled(
    serverId: string,
    onProgress: (progress: InstallProgress) => void,
  ): Promise<{ readonly root: string }>;
}

/** The interpreter that is selected for exactly this workspace root. */
export type ProjectPythonExecutable = (workspaceRoot: string) => string | null;

/** Answers the refactoring code actions of Python documents in place of a server. */
export interface PythonRefactorService {
  request(params: LspRequestParams): Promise<unknown>;
  dispose(): unknown;
}

/** What the manager of one window is built with. */
export interface LanguageServerManagerOptions {
  /** In the order of the settings. Read at every use. */
  readonly getConfigs: () => readonly LanguageServerConfig[];
  readonly runtime: RuntimeOverrides;
  readonly protocolRuntime: Pick<ProtocolJsonPool, 'retain'>;
  readonly resolveLaunch?: LaunchResolver;
  /** Told of each server's process. */
  readonly onSpawned?: (child: ServerProcess) => void;
  /** In milliseconds, asked whenever a server becomes idle; with 0 it keeps running. */
  readonly idleTimeout?: () => number;
  readonly idleTimeoutMs?: number;
  readonly pythonRefactor?: PythonRefactorService | undefined;
  readonly projectPythonExecutable?: ProjectPythonExecutable;
  readonly onDiagnostics?: (event: LspDiagnosticsEvent) => void;
  readonly onProviderState?: (state: LspInstallProgress) => void;
  /** Answers whether the window applied a server's workspace edit. */
  readonly applyEdit?: (edit: unknown, label: string | undefined, texts: readonly LspEditedText[]) => Promise<boolean>;
  /** The real path of what the window may read, else null. Without it servers get no file through the host. */
  readonly resolveInside?: (path: string) => string | null;
  /** Downloads schemas. Without it there are none. */
  readonly fetch?: typeof fetch;
  /** The script that "markdown-tokens.worker.ts" is built into. */
  readonly markdownWorker?: URL;
  readonly clock?: Clock;
}
