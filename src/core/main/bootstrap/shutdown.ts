import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';

/** The owners of the final shutdown. All are started at once, in this order; "lifecycle" is for everything else. */
export const SHUTDOWN_ORDER = [
  'pluginPublication',
  'pluginDevelopment',
  'terminals',
  'terminalBackends',
  'serviceProcesses',
  'windowReleases',
  'lifecycle',
] as const;

export type ShutdownOwners = Readonly<Record<(typeof SHUTDOWN_ORDER)[number], (reason: 'application-quit') => unknown>>;

export interface SurvivingProcess {
  readonly command: string;
  readonly pid: number;
  /** Since when it has survived its forced end, in milliseconds since 1970. */
  readonly since: number;
}

/** Lets all owners end what they have, then ends the processes that are left. It reports and never fails. */
export async function joinMainShutdownResources(
  owners: readonly (() => unknown)[],
  reportFailure: (failure: FailureInput) => void,
  terminate: () => Promise<readonly SurvivingProcess[]>,
): Promise<void> {
  const report = (code: string, message: string, error: unknown): void =>
    reportFailure({ ownerId: 'main:application', operationId: 'application.resources.dispose', code, message, error });
  const attempt = async <Answer>(work: () => Answer): Promise<Awaited<Answer> | undefined> => {
    try {
      return await work();
    } catch (error) {
      report('main_cleanup_failed', 'MAIN resource cleanup failed', error);
      return undefined;
    }
  };

  await Promise.all(owners.map(attempt));
  for (const { command, pid, since } of (await attempt(terminate)) ?? []) {
    report(
      'process_outlived_application',
      `«${command}» (pid ${pid}) did not stop and outlives the application`,
      new Error(`Process ${pid} survived SIGKILL since ${new Date(since).toISOString()}`),
    );
  }
}
