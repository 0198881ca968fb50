/** What the host's debugging takes from other features. `tests` and `taskOwner` are the last argument of `composeDebug`. */
import type { Readable, Writable } from 'node:stream';
import type { DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import type { ConfiguredDebugAdapter } from '#contracts/shared/settings/snapshot.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { KillableChild } from '../../platform/process/process-tree.ts';

/** The command of the adapter that runs inside the Java language server: nothing is started for it. */
export const JAVA_DEBUG_COMMAND = 'vorn-jdtls-debug';

/** A started adapter with its three pipes; Node's `ChildProcess` has it all. */
export interface AdapterProcess extends KillableChild {
  readonly stdin: Writable;
  readonly stdout: Readable;
  readonly stderr: Readable;
  on(event: 'error', listener: (error: Error) => void): unknown;
  off(event: 'error', listener: (error: Error) => void): unknown;
  once(event: 'close' | 'exit', listener: () => void): unknown;
}

/** An adapter as it is started. Its `env` lies over the launch environment of the workspace root. */
export interface LaunchableAdapter extends ConfiguredDebugAdapter {
  /** Starts a plugin's adapter in the place of `command`, with the arguments as they finally are. */
  readonly spawn?: (args: readonly string[]) => AdapterProcess | Promise<AdapterProcess>;
}

export interface ResolvedDebugLaunch {
  readonly adapter: LaunchableAdapter;
  readonly configuration: DebugLaunchConfiguration;
}

export interface DebugStartContext {
  readonly admissionId: string;
  readonly signal: AbortSignal;
}

/**
 * Makes the chosen adapter runnable, and keeps its `id`. For the browser's adapter it also answers the configuration of
 * `browserDapLaunchConfiguration`, with the verified browser.
 */
export type ResolveAdapterLaunch = (
  adapter: ConfiguredDebugAdapter,
  configuration: DebugLaunchConfiguration,
  cwd: string,
  context?: DebugStartContext,
) => Promise<ResolvedDebugLaunch>;

export interface CompiledTarget {
  readonly program: string;
  readonly cwd: string;
}

export interface JavaMainClass {
  readonly mainClass: string;
  readonly projectName?: string;
}

export interface JavaDebugMetadata extends JavaMainClass {
  readonly classPaths: readonly string[];
  readonly modulePaths: readonly string[];
}

/** Debugging through the Java language server of a window. */
export interface JavaDebugging {
  /** Answers the port of the debug server, which runs until the signal aborts. */
  startServer(root: string, signal: AbortSignal): Promise<number>;
  metadata(
    root: string,
    source: string | undefined,
    requested: JavaMainClass | undefined,
    signal?: AbortSignal,
  ): Promise<JavaDebugMetadata>;
}

export interface TestDebugLaunch {
  readonly configuration: DebugLaunchConfiguration;
  readonly observer: { onData(text: string): void; onExit(code: number | undefined): void };
}

/** Those that name a page are called inside a call of that window. */
export interface DebugCollaborators {
  /** Install progress goes to that page, on "pkg:install-progress". */
  readonly resolveAdapterLaunch: (
    page: Page,
    ...launch: Parameters<ResolveAdapterLaunch>
  ) => Promise<ResolvedDebugLaunch>;
  /** Spends the token of a prepared test. */
  readonly tests?: {
    consumeDebug(
      page: Page,
      token: string,
      root: string,
      name: string,
    ): TestDebugLaunch | null | Promise<TestDebugLaunch | null>;
  };
  /** Throws unless the window's assistant task may set or clear temporary breakpoints. */
  readonly taskOwner?: (
    page: Page,
    taskId: string,
    intent: 'set' | 'clear',
  ) => { readonly projectRoot: string } | Promise<{ readonly projectRoot: string }>;
}
