import path from 'node:path';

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
  return {
    userData: host.userDataDirectory,
    home: host.homeDirectory,
    builtin: path.join(host.built, 'builtin-plugins'),
    installed: path.join(host.userDataDirectory, 'plugins'),
  };
}
