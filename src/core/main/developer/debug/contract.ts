/** What the host's debugging takes from other features. `tests` and `taskOwner` are the last argument of `composeDebug`. */
import type { DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import type { ConfiguredDebugAdapter } from '#contracts/shared/settings/snapshot.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { LaunchableAdapter } from '../../language-services/plugins/debug-adapter.ts';

/** The command of the adapter that runs inside the Java language server: nothing is started for it. */
export const JAVA_DEBUG_COMMAND = 'vorn-jdtls-debug';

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
