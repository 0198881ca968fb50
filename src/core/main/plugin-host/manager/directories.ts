import path from 'node:path';
import { realPathOrParent } from '../../platform/paths/real-path.ts';

export interface PluginDirectories {
  readonly userData: string;
  readonly home: string;
  /** The packages that come with the application. */
  readonly builtin: string;
  /** One folder for each package that the person installed, named by its id. */
  readonly installed: string;
}

export function pluginDirectories(host: {
  readonly built: string;
  readonly userDataDirectory: string;
  readonly homeDirectory: string;
}): PluginDirectories {
  // A recovery moves nothing that lies below a link, and "~/.config" may be one.
  const userData = realPathOrParent(host.userDataDirectory);
  return {
    userData,
    home: host.homeDirectory,
    builtin: path.join(host.built, 'builtin-plugins'),
    installed: path.join(userData, 'plugins'),
  };
}
