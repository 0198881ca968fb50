import { delimiter } from 'node:path';
import type { Environment } from '../../platform/process/environment.ts';
import { probeLoginShellEnvironment } from '../../platform/process/tools/login-shell.ts';
import { UserEnvironment } from '../../platform/process/tools/search-path.ts';

/** npm puts its script folders before the person's search path, and this one last. */
const LAST_SCRIPT_FOLDER = /[\\/]node-gyp-bin$/;
const SCRIPT_VARIABLES = new Set(['COLOR', 'INIT_CWD', 'NODE']);

/**
 * The variables that the person's programs should see. Started by "npm start", the application has
 * inherited npm's own: with them a shell would find this application's Node before the person's.
 */
function withoutOwnScripts(environment: Environment): Environment {
  if (environment['npm_lifecycle_event'] === undefined) return environment;
  const folders = (environment['PATH'] ?? '').split(delimiter);
  const own = folders.findIndex((folder) => LAST_SCRIPT_FOLDER.test(folder));
  const kept = Object.entries(environment).filter(
    // npm names "vi" where the person named no editor.
    ([name, value]) => !SCRIPT_VARIABLES.has(name) && !/^npm_/i.test(name) && !(name === 'EDITOR' && value === 'vi'),
  );
  return { ...Object.fromEntries(kept), PATH: folders.slice(own + 1).join(delimiter) };
}

/** What the person's programs need to know, for every feature that starts some. */
export interface PersonEnvironment {
  readonly variables: Environment;
  /** Where the person's tools are found. */
  readonly user: UserEnvironment;
  /** Resolves once the person's login shell has told its variables; the first call asks it. */
  readonly loginShellAsked: () => Promise<void>;
}

export function composePersonEnvironment(inherited: Environment, homeDirectory: string): PersonEnvironment {
  const variables = withoutOwnScripts(inherited);
  const user = new UserEnvironment({ environment: variables, homeDirectory });
  let asked: Promise<void> | undefined;
  return {
    variables,
    user,
    loginShellAsked() {
      asked ??= probeLoginShellEnvironment({ environment: variables }).then(user.storeLoginShellEnvironment);
      return asked;
    },
  };
}
