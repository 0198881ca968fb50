import { type FSWatcher, watch } from 'node:fs';
import { stat } from 'node:fs/promises';
import path from 'node:path';

import { FOLDER_SETTLE_MS } from './limits.ts';

/**
 * Tells when a folder itself is moved away, removed or put back, which nothing sees that watches inside it. Where the
 * folder above can't be watched, it stays silent.
 */
export class FolderPresence {
  readonly #folder: string;
  readonly #changed: (isThere: boolean) => void;
  #watcher: FSWatcher | undefined;
  #check: NodeJS.Timeout | undefined;
  #identity: string | null | undefined;

  constructor(folder: string, changed: (isThere: boolean) => void) {
    this.#folder = folder;
    this.#changed = changed;
    try {
      this.#watcher = watch(path.dirname(folder), { persistent: false });
    } catch {
      return;
    }
    this.#watcher.on('error', () => this.dispose());
    this.#watcher.on('change', (_kind, name) => {
      if (name === null || name.toString() === path.basename(folder)) this.#checkLater();
    });
    void this.#look();
  }

  dispose(): void {
    clearTimeout(this.#check);
    this.#watcher?.close();
    this.#watcher = undefined;
  }

  #checkLater(): void {
    clearTimeout(this.#check);
    this.#check = setTimeout(() => void this.#look(), FOLDER_SETTLE_MS).unref();
  }

  async #look(): Promise<void> {
    const identity = await identityOf(this.#folder);
    const known = this.#identity;
    this.#identity = identity;
    if (this.#watcher && known !== undefined && known !== identity) this.#changed(identity !== null);
  }
}

/** Equal as long as the same folder stands at a path; null while there is none. */
export async function identityOf(folder: string): Promise<string | null> {
  try {
    const { dev, ino } = await stat(folder, { bigint: true });
    return `${dev} ${ino}`;
  } catch {
    return null;
  }
}
