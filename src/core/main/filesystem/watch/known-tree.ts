import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';

import watcher from '@parcel/watcher';

import { temporaryPrefix } from '../temporary-folders.ts';

/** What happened to one entry, at its canonical path. */
export interface FileEvent {
  readonly path: string;
  readonly type: 'create' | 'update' | 'delete';
}

/** What a folder held at some moment, to tell later what changed since, also of what nobody saw happen. */
export class KnownTree {
  readonly #canonical: string;
  readonly #options: watcher.Options;
  readonly #directory: string;

  private constructor(canonical: string, options: watcher.Options, directory: string) {
    this.#canonical = canonical;
    this.#options = options;
    this.#directory = directory;
  }

  static async of(canonical: string, options: watcher.Options): Promise<KnownTree> {
    const known = new KnownTree(canonical, options, await mkdtemp(path.join(tmpdir(), temporaryPrefix('watch'))));
    await watcher.writeSnapshot(canonical, known.#file, options);
    return known;
  }

  get #file(): string {
    return path.join(this.#directory, 'known');
  }

  changes(): Promise<readonly FileEvent[]> {
    return watcher.getEventsSince(this.#canonical, this.#file, this.#options);
  }

  async dispose(): Promise<void> {
    await rm(this.#directory, { recursive: true, force: true });
  }
}
