import { type BigIntStats, type FSWatcher, statSync, watch } from 'node:fs';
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
  #identity: string | null = null;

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
    this.#identity = identityNow(folder);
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
    if (this.#watcher && known !== identity) this.#changed(identity !== null);
  }
}

/** Equal as long as the same folder stands at a path; null while there is none. */
export async function identityOf(folder: string): Promise<string | null> {
  try {
    return identityIn(await stat(folder, { bigint: true }));
  } catch {
    return null;
  }
}

/**
 * The same at once, for the folder that a watch is about to begin in. Read later, on a busy machine, it may be that of a
 * folder which has taken its place, and nobody would notice that the watch is in the old one.
 */
export function identityNow(folder: string): string | null {
  try {
    return identityIn(statSync(folder, { bigint: true }));
  } catch {
    return null;
  }
}

function identityIn({ dev, ino }: BigIntStats): string {
  return `${dev} ${ino}`;
}
