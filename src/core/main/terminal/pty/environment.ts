import type { Environment } from '../../platform/process/environment.ts';

/** The person's environment as a shell needs it. */
export interface TerminalEnvironmentPorts {
  /** The variables that this process inherited. */
  readonly environment: Environment;
  /** What the person's login shell exports and an environment lacks. */
  readonly loginShellEnvironmentAdditions: (environment: Environment) => Environment;
  readonly pathWithUserToolDirectories: (path?: string) => string;
  readonly applicationVersion: string;
  readonly platform?: NodeJS.Platform;
}

/** Variables that steer the application itself, and its side of a shell's start. */
const OWN_PREFIX = 'VORN_';

/** What describes the terminal that the application was itself started in. */
const OTHER_TERMINAL = new Set(['COLUMNS', 'LINES', 'STY', 'TERMCAP', 'TMUX', 'TMUX_PANE', 'WINDOW', 'WINDOWID']);

/** The environment of a program in a terminal; `extra` are the launch's own variables. */
export function terminalEnvironment(extra: Environment, ports: TerminalEnvironmentPorts): Record<string, string> {
  const { platform = process.platform } = ports;
  const inherited = definedVariables(ports.environment, isForTerminals);
  const environment: Record<string, string> = {
    ...(platform === 'win32' ? {} : missingEncoding({ ...inherited, ...extra }, platform)),
    ...definedVariables(ports.loginShellEnvironmentAdditions({ ...inherited, ...extra }), isForTerminals),
    ...inherited,
    ...definedVariables(extra),
    COLORTERM: 'truecolor',
    TERM_PROGRAM: 'Vorn',
    TERM_PROGRAM_VERSION: ports.applicationVersion,
  };
  if (platform === 'win32') return environment;
  return {
    ...environment,
    PATH: ports.pathWithUserToolDirectories(environment['PATH']),
    TERM: 'xterm-256color',
  };
}

const isForTerminals = (name: string): boolean => !name.startsWith(OWN_PREFIX) && !OTHER_TERMINAL.has(name);

function definedVariables(environment: Environment, isWanted = (_name: string) => true): Record<string, string> {
  const isDefined = (entry: [string, unknown]): entry is [string, string] =>
    typeof entry[1] === 'string' && isWanted(entry[0]);
  return Object.fromEntries(Object.entries(environment).filter(isDefined));
}

/** A session without any language settings, as desktop launchers start it, would break all but ASCII letters. */
function missingEncoding(environment: Environment, platform: NodeJS.Platform): Record<string, string> {
  const isSet = ['LC_ALL', 'LC_CTYPE', 'LANG'].some((name) => environment[name]);
  return isSet ? {} : { LC_CTYPE: platform === 'darwin' ? 'UTF-8' : 'C.UTF-8' };
}
