import type { DebugCapabilities } from '#contracts/shared/debug/features.ts';
import type { DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { DebugTimeouts } from '../limits.ts';
import type { DapConnection } from '../protocol/connection.ts';
import { normalizeCapabilities } from './capabilities.ts';

const TERMINAL_CONSOLES: ReadonlySet<unknown> = new Set(['integratedTerminal', 'externalTerminal']);

/** This client runs no terminal for a program, so every launch has its output in the debug console. */
export function normalizeLaunchForClientCapabilities(
  configuration: DebugLaunchConfiguration,
): DebugLaunchConfiguration {
  if (configuration.request !== 'launch' || configuration.console === 'internalConsole') return configuration;
  return { ...configuration, console: 'internalConsole' };
}

/** The arguments of "launch" or "attach". `note` tells the person of a terminal that they asked for and don't get. */
export function prepareDapLaunch(configuration: DebugLaunchConfiguration, note: (text: string) => void): object {
  const { __vorn: _own, ...launch } = normalizeLaunchForClientCapabilities(configuration);
  if (launch.console !== configuration.console && TERMINAL_CONSOLES.has(configuration.console)) {
    note(t('debug.consoleTerminalDowngraded'));
  }
  return launch;
}

export interface HandshakeSteps {
  readonly adapterId: string;
  readonly request: 'launch' | 'attach';
  readonly timeouts: DebugTimeouts;
  /** Answers the arguments of the launch. */
  initialized(capabilities: DebugCapabilities): object;
  /** Sends breakpoints and exception filters. */
  configure(): Promise<void>;
  /** From here on the program may run, and may end before the launch is answered. */
  released(): void;
}

/** Brings one connection from "initialize" to a program that runs. */
export async function shakeHands(connection: DapConnection, steps: HandshakeSteps): Promise<void> {
  const { requests } = connection;
  const capabilities = normalizeCapabilities(
    await requests.request('initialize', {
      clientID: 'vorn',
      clientName: 'Vorn',
      adapterID: steps.adapterId,
      locale: 'en',
      linesStartAt1: true,
      columnsStartAt1: true,
      pathFormat: 'path',
      supportsVariableType: true,
      supportsRunInTerminalRequest: false,
      supportsProgressReporting: false,
    }),
  );

  // Most adapters answer the launch only after "configurationDone", but a refusal may come at any moment.
  const launch = requests.request(steps.request, steps.initialized(capabilities), steps.timeouts.launchMs);
  const refusal = new Promise<never>((_, reject) => launch.catch(reject));
  const patience = Promise.withResolvers<void>();
  const timer = setTimeout(patience.resolve, steps.timeouts.initializedMs);
  try {
    await Promise.race([refusal, connection.initialized, patience.promise]);
  } finally {
    clearTimeout(timer);
  }

  await Promise.race([refusal, steps.configure()]);
  steps.released();
  if (capabilities.supportsConfigurationDoneRequest) {
    await Promise.race([refusal, requests.request('configurationDone', {}).catch(() => undefined)]);
  }
  await launch;
}
