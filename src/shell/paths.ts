/*
 * Works out the application's directories from the facts it is given and from the operating
 * system. A directory moved with `set` wins over its standard place, and the first `get` of a name
 * locks that name, so moves have to come before reads.
 */
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import type { MovablePath, PathName } from '#contracts/shared/shell/index.ts';

export interface PathSources {
  readonly name: string;
  readonly app: string;
  readonly resources: string;
  readonly platform: NodeJS.Platform;
  readonly environment: Readonly<Record<string, string | undefined>>;
}

/** The application's directories. One can be moved until somebody has relied on it. */
export class ShellPaths {
  readonly #sources: PathSources;
  readonly #moved = new Map<MovablePath, string>();
  readonly #read = new Set<PathName>();

  constructor(sources: PathSources) {
    this.#sources = sources;
  }

  set(name: MovablePath, directory: string): void {
    if (this.#read.has(name)) throw new Error(`The ${name} directory is in use already`);
    this.#moved.set(name, directory);
  }

  get(name: PathName): string {
    this.#read.add(name);
    return this.#moved.get(name as MovablePath) ?? this.#standard(name);
  }

  #standard(name: PathName): string {
    switch (name) {
      case 'userData':
        // Asks through `get`, so a moved `appData` takes `userData` along. It also locks
        // `appData`, while a `userData` that was moved itself never comes here and leaves
        // `appData` free.
        return join(this.get('appData'), this.#sources.name);
      case 'home':
        return homedir();
      case 'appData':
        return this.#appData();
      case 'temp':
        return tmpdir();
      case 'resources':
        return this.#sources.resources;
      case 'app':
        return this.#sources.app;
      case 'exe':
        return process.execPath;
    }
  }

  #appData(): string {
    const { platform, environment } = this.#sources;
    const home = this.get('home');
    if (platform === 'win32') return environment['APPDATA'] ?? join(home, 'AppData', 'Roaming');
    if (platform === 'darwin') return join(home, 'Library', 'Application Support');
    // With `||` an empty variable counts as unset; `??` would keep it and make the path relative.
    return environment['XDG_CONFIG_HOME'] || join(home, '.config');
  }
}
