import { lstat, readdir } from 'node:fs/promises';
import path from 'node:path';

import watcher from '@parcel/watcher';

import type { FolderChanges, WatchUnavailable } from '#contracts/shared/files/file-records.ts';

import { isTemporaryName } from '../durable/temporary-file.ts';
import { FolderPresence } from './folder-presence.ts';
import { type FileEvent, KnownTree, WATCH_OPTIONS } from './known-tree.ts';
import {
  BURST_PAUSE_MS,
  FOLDER_RENEWAL_FACTOR,
  FOLDER_RENEWAL_MS,
  FOLDER_RENEWAL_WAIT_MS,
  MAX_LISTED_CHANGES,
  UNWATCHED_BELOW_FOLDERS,
} from './limits.ts';

export interface FolderWatchPorts {
  /** The canonical path of a folder that the window may read; throws for any other. */
  readonly authorize: (folder: string) => string;
  readonly changed: (changes: FolderChanges) => void;
  readonly unavailable: (failure: WatchUnavailable) => void;
  /** Gets every single change. A flood of them, and what nobody saw happen, comes as one list a moment later. */
  readonly happened?: ((events: readonly FileEvent[]) => void) | undefined;
}

interface FollowedFolder {
  readonly presence: FolderPresence;
  /** Absent while the folder can't be followed. */
  subscription?: watcher.AsyncSubscription;
  canonical?: string;
  /** From when it was followed anew the last time. */
  known?: KnownTree | undefined;
  /** What was told as new since then: when it goes unseen, that tree can't tell. */
  readonly arrived: Set<string>;
  begunAt?: number;
  /** How long it took to follow it. */
  effortMs?: number;
  /** Set while it waits to be followed anew. */
  renewal?: NodeJS.Timeout;
  /** Whether that is since so much changes: it is told in one list then. */
  isFlooded?: boolean;
  /** When the first reason for that came. */
  renewalSince?: number;
}

/** Follows a window's folders with everything below them. */
export class FolderWatch {
  readonly #ports: FolderWatchPorts;
  readonly #folders = new Map<string, FollowedFolder>();
  #tail: Promise<void> = Promise.resolve();

  constructor(ports: FolderWatchPorts) {
    this.#ports = ports;
  }

  /** Follows these folders and no others. A folder that can't be followed is reported and is no failure. */
  async follow(folders: readonly string[]): Promise<void> {
    this.#tail = this.#tail.then(() => this.#replace(new Set(folders)));
    return this.#tail;
  }

  async dispose(): Promise<void> {
    return this.follow([]);
  }

  async #replace(folders: ReadonlySet<string>): Promise<void> {
    for (const [folder, followed] of this.#folders) {
      if (folders.has(folder)) continue;
      this.#folders.delete(folder);
      followed.presence.dispose();
      clearTimeout(followed.renewal);
      await followed.subscription?.unsubscribe().catch(() => undefined);
      await followed.known?.dispose();
    }
    for (const folder of folders) {
      if (this.#folders.has(folder)) continue;
      const followed: FollowedFolder = {
        presence: new FolderPresence(folder, (isThere) => this.#replaced(folder, isThere)),
        arrived: new Set(),
      };
      this.#folders.set(folder, followed);
      await this.#begin(folder, followed);
    }
  }

  async #begin(folder: string, followed: FollowedFolder): Promise<void> {
    const start = performance.now();
    try {
      followed.canonical = this.#ports.authorize(folder);
      followed.subscription = await this.#subscribe(folder, followed, followed.canonical);
      followed.begunAt = performance.now();
      followed.effortMs = followed.begunAt - start;
      await this.#tellMissed(followed, followed.canonical);
    } catch (error) {
      this.#ports.unavailable({ path: folder, reason: isWatchLimit(error) ? 'too-many-roots' : 'unsupported' });
    }
  }

  /** The folder went, came back, or is another one now: what followed the old one sees nothing of it. */
  #replaced(folder: string, isThere: boolean): void {
    this.#tail = this.#tail.then(async () => {
      const followed = this.#folders.get(folder);
      if (!followed) return;
      await followed.subscription?.unsubscribe().catch(() => undefined);
      delete followed.subscription;
      if (isThere) await this.#begin(folder, followed);
      this.#ports.changed({ path: folder, paths: [], bulk: true });
    });
  }

  async #tellMissed(followed: FollowedFolder, canonical: string): Promise<void> {
    if (!this.#ports.happened) return;
    const { known: before, arrived } = followed;
    const toldAsNew = [...arrived];
    arrived.clear();
    const missed = await before?.changes().catch(() => []);
    followed.known = await KnownTree.of(canonical).catch(() => undefined);
    await before?.dispose();
    const isThere = await Promise.all(toldAsNew.map((each) => lstat(each).catch(() => null)));
    const gone = toldAsNew.filter((_each, index) => isThere[index] === null);
    if (missed) this.#ports.happened([...missed, ...gone.map((each) => ({ path: each, type: 'delete' as const }))]);
  }

  #happened({ arrived }: FollowedFolder, events: readonly FileEvent[]): void {
    if (!this.#ports.happened) return;
    for (const { path: changed, type } of events) {
      if (type === 'create') arrived.add(changed);
      else if (type === 'delete') arrived.delete(changed);
    }
    this.#ports.happened(events);
  }

  /**
   * On Linux a folder that was moved, or made with its content in one go, is followed too late to see all of it. What such
   * a one holds is told here. When it holds folders, everything is followed anew a moment later.
   */
  async #completeArrivals(
    folder: string,
    events: readonly watcher.Event[],
    tell: (paths: readonly string[]) => void,
  ): Promise<void> {
    const followed = this.#folders.get(folder);
    if (process.platform !== 'linux' || !followed) return;
    const unseen: string[] = [];
    for (const { type, path: changed } of events) {
      const directories = type === 'delete' ? [] : [changed];
      for (const directory of directories) {
        if (followed.isFlooded || this.#folders.get(folder) !== followed) return;
        if (isUnwatchedBelow(directory) || unseen.length > MAX_LISTED_CHANGES) continue;
        const entries = await readdir(directory, { withFileTypes: true }).catch(() => []);
        const below = entries.filter((entry) => entry.isDirectory()).map(({ name }) => path.join(directory, name));
        if (below.length > 0) this.#renewLater(folder, followed);
        if (type !== 'create') continue;
        unseen.push(...entries.map(({ name }) => path.join(directory, name)));
        directories.push(...below);
      }
    }
    const told = new Set(events.map((event) => event.path));
    const added = unseen.filter((each) => !told.has(each));
    if (added.length === 0) return;
    this.#happened(
      followed,
      added.map((each) => ({ path: each, type: 'create' })),
    );
    tell(added);
  }

  #renewLater(folder: string, followed: FollowedFolder): void {
    const { effortMs = 0, begunAt = 0 } = followed;
    const now = performance.now();
    if (!followed.renewal) followed.renewalSince = now;
    else if (now - followed.renewalSince! > FOLDER_RENEWAL_WAIT_MS) return;
    clearTimeout(followed.renewal);
    const delay = Math.max(FOLDER_RENEWAL_MS, begunAt + FOLDER_RENEWAL_FACTOR * effortMs - now);
    followed.renewal = setTimeout(() => {
      delete followed.renewal;
      followed.isFlooded = false;
      this.#replaced(folder, true);
    }, delay).unref();
  }

  async #subscribe(folder: string, followed: FollowedFolder, canonical: string): Promise<watcher.AsyncSubscription> {
    const asNamed = (changed: string): string => path.join(folder, path.relative(canonical, changed));
    let [burst, toldAt] = [0, 0];
    const tell = (changed: readonly string[]): void => {
      const paths = changed.filter((each) => !isTemporaryName(path.basename(each)));
      if (paths.length === 0) return;
      const now = performance.now();
      burst = now - toldAt > BURST_PAUSE_MS ? paths.length : burst + paths.length;
      toldAt = now;
      const bulk = burst > MAX_LISTED_CHANGES;
      if (bulk) burst = 0;
      // The system forgets what isn't fetched fast enough, and the library some of what comes while it tells.
      if (bulk) followed.isFlooded = true;
      if (bulk || followed.renewal) this.#renewLater(folder, followed);
      this.#ports.changed({ path: folder, paths: bulk ? [] : paths.map(asNamed), bulk });
    };
    return watcher.subscribe(
      canonical,
      (error, events) => {
        // The system lost count of the changes: everything may have changed.
        if (error !== null) {
          followed.isFlooded = true;
          this.#renewLater(folder, followed);
          return;
        }
        tell(events.map((event) => event.path));
        if (!followed.isFlooded || !followed.known) this.#happened(followed, events);
        void this.#completeArrivals(folder, events, tell);
      },
      WATCH_OPTIONS,
    );
  }
}

function isUnwatchedBelow(directory: string): boolean {
  return UNWATCHED_BELOW_FOLDERS.some((pattern) => path.matchesGlob(path.join(directory, 'any'), pattern));
}

function isWatchLimit(error: unknown): boolean {
  return error instanceof Error && /no space left|too many open files|enospc|emfile/i.test(error.message);
}
