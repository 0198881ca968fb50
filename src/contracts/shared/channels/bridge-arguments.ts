/** What the host tells the bridge of a window when it creates the window. */
export interface BridgeFacts {
  /** The user's home directory, for showing paths with "~". */
  readonly homeDir: string;
  /** The host's operating system: "linux", "darwin" or "win32". */
  readonly platform: string;
  /** Whether error reports are sent. */
  readonly telemetryEnabled: boolean;
  /** True only in automated end-to-end runs. */
  readonly automation: boolean;
}

const HOME = '--vorn-home=';
const PLATFORM = '--vorn-platform=';
const TELEMETRY = '--vorn-telemetry=';
const AUTOMATION = '--vorn-automation';
const OPEN_FOLDER = '--vorn-open-folder=';

function valueOf(texts: readonly string[], name: string): string | null {
  return texts.find((text) => text.startsWith(name))?.slice(name.length) ?? null;
}

/** The bridge arguments of a window. */
export function bridgeArguments(facts: BridgeFacts): string[] {
  return [
    HOME + facts.homeDir,
    PLATFORM + facts.platform,
    TELEMETRY + String(facts.telemetryEnabled),
    ...(facts.automation ? [AUTOMATION] : []),
  ];
}

export function readBridgeArguments(texts: readonly string[]): BridgeFacts {
  return {
    homeDir: valueOf(texts, HOME) ?? '',
    platform: valueOf(texts, PLATFORM) ?? '',
    telemetryEnabled: valueOf(texts, TELEMETRY) === 'true',
    automation: texts.includes(AUTOMATION),
  };
}

/** The folder that the host's command line asks to open. */
export function readOpenFolderArgument(texts: readonly string[]): string | null {
  return valueOf(texts, OPEN_FOLDER) || null;
}

/** Whether the host runs for an end-to-end suite: both its command line and its environment must say so. */
export function isAutomationRun(
  commandLine: readonly string[],
  environment: Readonly<Record<string, string | undefined>>,
): boolean {
  return commandLine.includes(AUTOMATION) && environment['VORN_E2E'] === '1';
}
