import { delimiter, isAbsolute, join } from 'node:path';
import type { Environment } from '../environment.ts';

export interface UserEnvironmentPorts {
  /** The variables that this process inherited. */
  readonly environment: Environment;
  readonly homeDirectory: string;
}

/** Where the user's own tools are found, also when a desktop launcher started the application. */
export class UserEnvironment {
  readonly #environment: Environment;
  readonly #binDirectories: readonly string[];
  #loginShell: Environment | undefined;

  constructor({ environment, homeDirectory }: UserEnvironmentPorts) {
    this.#environment = environment;
    this.#binDirectories = [
      '/usr/local/bin',
      '/opt/homebrew/bin',
      join(homeDirectory, '.local', 'bin'),
      join(homeDirectory, '.npm-global', 'bin'),
    ];
  }

  /** Keeps the one answer of the login shell for the life of the process. */
  readonly storeLoginShellEnvironment = (answer: Environment | undefined): void => {
    this.#loginShell ??= answer;
  };

  /** What the login shell answered; nothing before, or without, an answer. */
  readonly loginShellEnvironment = (): Environment | undefined => this.#loginShell;

  /** The login shell's variables that an environment lacks, to be laid beneath all other values. */
  readonly loginShellEnvironmentAdditions = (environment: Environment): Environment =>
    Object.fromEntries(Object.entries(this.#loginShell ?? {}).filter(([name]) => environment[name] === undefined));

  readonly pathWithUserBinDirectories = (path = this.#environment['PATH'] ?? ''): string =>
    joinPath([...entriesOf(path), ...this.#binDirectories]);

  /** A search path completed by the login shell's and by the usual directories of user tools. */
  readonly pathWithUserToolDirectories = (path = this.#environment['PATH'] ?? ''): string => {
    const login = entriesOf(this.#loginShell?.['PATH'] ?? '');
    const others = entriesOf(path).filter((entry) => !login.includes(entry));
    return login.length === 0
      ? this.pathWithUserBinDirectories(path)
      : this.pathWithUserBinDirectories(joinPath([...others, ...login]));
  };
}

/** A relative or empty entry begins wherever a program is started: in a project, which could plant another program there. */
function entriesOf(path: string): string[] {
  return path.split(delimiter).filter(isAbsolute);
}

/** For the very start: everything that is run from then on inherits these variables. */
export function keepProjectsOffSearchPath(environment: NodeJS.ProcessEnv): void {
  if (environment['PATH'] !== undefined) environment['PATH'] = entriesOf(environment['PATH']).join(delimiter);
}

function joinPath(entries: readonly string[]): string {
  return [...new Set(entries)].join(delimiter);
}
