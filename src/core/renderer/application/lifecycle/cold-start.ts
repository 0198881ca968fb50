import { failureText } from '#core/shared/text/failure-text.ts';

/** The project's own settings could not be adopted; nothing of its plugins may run then. */
export class ProjectConfigurationError extends Error {
  override readonly name = 'ProjectConfigurationError';

  constructor(cause: unknown) {
    super(failureText(cause), { cause });
  }
}

export interface PluginStartup {
  /** Readies what the session restore needs of the plugins. */
  prepare(): Promise<unknown> | void;
  /** Starts all of them; runs beside the preparation. */
  start(): Promise<unknown>;
  /** The window's start is over, even if it never came to the plugins. */
  ended?(): void;
}

export interface ColdStartPorts {
  /** Absent in a window without plugins. */
  readonly plugins?: PluginStartup | undefined;
  readonly adoptProjectConfiguration: () => Promise<void>;
  /** Restores folders, calls `preparePlugins`, then reopens the tabs. */
  readonly restoreSession: (preparePlugins: () => Promise<void>) => Promise<void>;
  readonly sessionRestoreFailed: (error: unknown) => void;
  readonly pluginStartFailed: (error: unknown) => void;
  readonly pluginsPrepared: () => void;
  readonly sessionFinished: () => void;
}

type Outcome = { readonly failed: false } | { readonly failed: true; readonly error: unknown };

const outcomeOf = (work: Promise<unknown>): Promise<Outcome> =>
  work.then(
    () => ({ failed: false }),
    (error: unknown) => ({ failed: true, error }),
  );

/** Brings a finished workbench to the state in which the person left it. */
export async function runColdStart(ports: ColdStartPorts): Promise<void> {
  let preparation: Promise<void> | undefined;
  let fullStart: Promise<Outcome> | undefined;
  let prepared = false;

  const prepare = async (): Promise<void> => {
    try {
      await ports.adoptProjectConfiguration();
    } catch (error) {
      ports.sessionRestoreFailed(error);
      throw new ProjectConfigurationError(error);
    }
    if (!ports.plugins) {
      ports.pluginsPrepared();
      return;
    }
    try {
      const ready = ports.plugins.prepare();
      fullStart = outcomeOf(ports.plugins.start());
      await ready;
      prepared = true;
    } catch (error) {
      ports.pluginStartFailed(error);
    }
  };
  const preparePlugins = (): Promise<void> => (preparation ??= prepare());

  try {
    await ports.restoreSession(preparePlugins);
  } catch (error) {
    if (!(error instanceof ProjectConfigurationError)) ports.sessionRestoreFailed(error);
  }
  try {
    await preparePlugins();
  } catch (error) {
    if (!(error instanceof ProjectConfigurationError)) throw error;
  }
  ports.sessionFinished();
  if (ports.plugins) void reportFullStart();

  async function reportFullStart(): Promise<void> {
    const outcome = await fullStart;
    // A failed preparation was told already; its full start fails for the same reason.
    if (prepared && outcome?.failed) ports.pluginStartFailed(outcome.error);
    ports.pluginsPrepared();
  }
}
