import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';

import watcher from '@parcel/watcher';

import { temporaryPrefix } from '../temporary-folders.ts';
import { UNWATCHED_BELOW_FOLDERS } from './limits.ts';

/**
 * Without a name the library looks for another service each time: that leaves a dead process, and a pipe which every
 * program started later inherits.
 */
const BACKENDS: Partial<Record<NodeJS.Platform, watcher.BackendType>> = {
  linux: 'inotify',
  darwin: 'fs-events',
  win32: 'windows',
};
const backend = BACKENDS[process.platform];
export const WATCH_OPTIONS: watcher.Options = { ignore: UNWATCHED_BELOW_FOLDERS, ...(backend && { backend }) };

/** What happened to one entry, at its canonical path. */
export interface FileEvent {
  readonly path: string;
  readonly type: 'create' | 'update' | 'delete';
}

/** What a folder held at some moment, to tell later what changed since, also of what nobody saw happen. */
export class KnownTree {
  readonly #canonical: string;
  readonly #directory: string;

  private constructor(canonical: string, directory: string) {
    this.#canonical = canonical;
    this.#directory = directory;
  }

  static async of(canonical: string): Promise<KnownTree> {
    const known = new KnownTree(canonical, await mkdtemp(path.join(tmpdir(), temporaryPrefix('watch'))));
    await watcher.writeSnapshot(canonical, known.#file, WATCH_OPTIONS);
    return known;
  }

  get #file(): string {
    return path.join(this.#directory, 'known');
  }

  changes(): Promise<readonly FileEvent[]> {
    return watcher.getEventsSince(this.#canonical, this.#file, WATCH_OPTIONS);
  }

  async dispose(): Promise<void> {
    await rm(this.#directory, { recursive: true, force: true });
  }
}
