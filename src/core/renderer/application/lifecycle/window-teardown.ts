/*
 * Ends the parts of a window in a fixed order: running operations, plugins, the plugin host, code,
 * the quick pick and at last the finalization. Asynchronous stages race against the limit, and
 * their failures go to the report port instead of the caller, so that the next stage gets its
 * turn. An error of the operations' stop that is neither a timeout nor a scope cleanup error is
 * passed on and ends the sequence there.
 */
import { ResourceScopeCleanupError } from '#core/shared/lifecycle/resource-scope-errors.ts';
import type { AppLifecycle } from './app-lifecycle.ts';
import { OperationTimeoutError, withTimeout } from './with-timeout.ts';

/** One limit for every stage of a window's end; seven of them can follow one another unseen. */
export const SHUTDOWN_TIMEOUT_MS = 3_000;

export interface LifecycleFailure {
  readonly operationId: string;
  readonly code: string;
  readonly message: string;
  readonly error: unknown;
}

export interface WindowTeardownPorts {
  readonly lifecycle: AppLifecycle;
  readonly report: (failure: LifecycleFailure) => void;
  /** Invalidates commits of work that may resume late; only when the operations did not stop in time. */
  readonly disposeAdmissionResources: () => Promise<void>;
  readonly stopPlugins: () => Promise<void>;
  readonly clearPluginHost: () => void;
  readonly disposeCode: () => Promise<void>;
  readonly closeQuickPick: () => void;
  readonly finalize: () => Promise<void>;
}

/** Takes a window apart in stages. None can hold up the next one for longer than the limit. */
export async function tearDownWindow(ports: WindowTeardownPorts, timeoutMs = SHUTDOWN_TIMEOUT_MS): Promise<void> {
  // Gives each cause of an aggregate a report of its own, one level deep; any other error makes a
  // single report.
  const reportCleanup = (error: unknown): void => {
    const causes = error instanceof AggregateError ? (error.errors as unknown[]) : [error];
    for (const cause of causes) {
      ports.report({
        operationId: 'renderer.resources.dispose',
        code: 'renderer_cleanup_failed',
        message: 'Renderer resource cleanup failed',
        error: cause,
      });
    }
  };
  const guarded = (cleanup: () => void): void => {
    try {
      cleanup();
    } catch (error) {
      reportCleanup(error);
    }
  };
  // The code gets its ending here: "plugin_shutdown" is reported as "plugin_shutdown_timeout" or
  // "plugin_shutdown_failed". The work is called inside the try, so that what it throws at once is
  // reported too.
  const stage = async (operationId: string, code: string, what: string, work: () => Promise<void>): Promise<void> => {
    try {
      await withTimeout(work(), timeoutMs, operationId);
    } catch (error) {
      const late = error instanceof OperationTimeoutError;
      const end = late ? 'timed out' : 'failed';
      ports.report({ operationId, code: `${code}_${late ? 'timeout' : 'failed'}`, message: `${what} ${end}`, error });
    }
  };

  await stopOperations();
  await stage('renderer.plugins.stop', 'plugin_shutdown', 'Plugin host shutdown', ports.stopPlugins);
  guarded(ports.clearPluginHost);
  await stage(
    'renderer.language-servers.dispose',
    'language_server_shutdown',
    'Language server shutdown',
    ports.disposeCode,
  );
  guarded(ports.closeQuickPick);
  await withTimeout(ports.finalize(), timeoutMs, 'renderer.resources.dispose').catch(reportCleanup);

  async function stopOperations(): Promise<void> {
    // Kept in a variable because the same promise is needed again after the limit has passed.
    const stop = ports.lifecycle.stop('window-close');
    try {
      await withTimeout(stop, timeoutMs, 'renderer.operations.stop');
    } catch (error) {
      if (error instanceof OperationTimeoutError) {
        ports.report({
          operationId: 'renderer.operations.stop',
          code: 'renderer_operations_timeout',
          message: 'Renderer operations timed out during shutdown',
          error,
        });
        // The race is over by now, so without this a stop that fails later would do so unnoticed.
        // It is not awaited.
        stop.catch(reportCleanup);
        await withTimeout(ports.disposeAdmissionResources(), timeoutMs, 'renderer.resources.dispose').catch(
          reportCleanup,
        );
      } else if (error instanceof ResourceScopeCleanupError) reportCleanup(error);
      else throw error;
    }
  }
}
