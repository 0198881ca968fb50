import { writeSync } from 'node:fs';
import type { Shell } from '#contracts/shared/shell/index.ts';
import { type PluginDevelopmentSession, selectPluginDevelopmentSession } from './session-selection.ts';

export interface DevelopmentApplication {
  readonly shell: Pick<Shell, 'setPath'> & { readonly info: { readonly packaged: boolean } };
  /** The host's own variables, which are changed. */
  readonly variables: NodeJS.ProcessEnv;
  readonly refuse?: () => never;
}

/** The author's tool reads exactly this line. */
function refuseStart(): never {
  writeSync(process.stderr.fd, 'plugin_dev_startup_refused\n');
  process.exit(1);
}

/** Moves the profile and the home into the session that the command line names, if it names one. */
export function initializePluginDevelopmentApplication(
  { shell, variables, refuse = refuseStart }: DevelopmentApplication,
  environment: (home: string, source: NodeJS.ProcessEnv) => NodeJS.ProcessEnv,
  argv: readonly string[],
): PluginDevelopmentSession | null {
  let session: PluginDevelopmentSession | null;
  try {
    session = selectPluginDevelopmentSession(argv, shell.info.packaged);
  } catch {
    return refuse();
  }
  if (!session) return null;
  shell.setPath('userData', session.initial.userData);
  shell.setPath('home', session.home);
  Object.assign(variables, environment(session.home, variables));
  delete variables['ZDOTDIR'];
  delete variables['HISTFILE'];
  return session;
}
