import { type FSWatcher, watch } from 'node:fs';
import { basename, dirname, join, relative, sep } from 'node:path';
import { isFilledText } from '#contracts/shared/lsp/protocol.ts';
import { globToRegExp, type GlobMatcher } from '#core/shared/files/glob.ts';
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import type { FileEvent } from '../../filesystem/watch/known-tree.ts';
import { isInsideFsPath } from '../../platform/paths/comparable-path.ts';
import { pathOfServerUri } from '../document-uri.ts';
import {
  FLOOD_OF_CHANGES,
  MAX_GLOB_CHARS,
  MAX_OUTSIDE_WATCHES,
  MAX_UNCLAIMED_CHANGES,
  MAX_WATCHED_PATTERNS,
  WATCHED_FILES_QUIET_MS,
  WATCHED_FILES_WAIT_MS,
} from '../limits.ts';
import { memberOf } from '../member-of.ts';

/** The protocol's numbers, in a registration as a sum of 1, 2 and 4. */
const KINDS = { create: 1, update: 2, delete: 3 } as const;
const ALL_KINDS = 7;

interface Watcher {
  /** Nothing for a pattern that may match in any folder of the window. */
  readonly base: string | undefined;
  readonly glob: GlobMatcher;
  readonly kinds: number;
}

interface Registration {
  readonly watchers: readonly Watcher[];
  /** Of folders outside the server's root, such as where an interpreter has its packages. */
  readonly outside: readonly FSWatcher[];
}

export interface FileChange {
  readonly path: string;
  readonly type: 1 | 2 | 3;
}

export interface WatchedFilesPorts {
  readonly rootPath: string;
  readonly clock: Clock;
  /** Answers false while the server can't be told yet. */
  readonly tell: (changes: readonly FileChange[]) => boolean;
  readonly flooded: () => void;
}

/** The files on disk that a server wants to hear of, and what happened to them since it last did. */
export class WatchedFiles {
  readonly #ports: WatchedFilesPorts;
  readonly #registrations = new Map<unknown, Registration>();
  readonly #changes = new Map<string, FileEvent['type']>();
  #waitingSince = 0;
  #cancelTold: CancelTimer | undefined;

  constructor(ports: WatchedFilesPorts) {
    this.#ports = ports;
  }

  /** Takes the watchers of one registration; what is malformed is left out. */
  register(id: unknown, given: unknown): void {
    this.unregister(id);
    const watchers = (Array.isArray(given) ? given.slice(0, MAX_WATCHED_PATTERNS) : []).flatMap((one) =>
      this.#watcherOf(one),
    );
    const { rootPath } = this.#ports;
    const bases = new Set(watchers.flatMap(({ base }) => base ?? []).filter((base) => !isInsideFsPath(base, rootPath)));
    const outside = [...bases].slice(0, MAX_OUTSIDE_WATCHES).flatMap((base) => this.#watchOutside(base));
    this.#registrations.set(id, { watchers, outside });
    // A server reads its project first and registers then. It gets what happened meanwhile.
    if (this.#changes.size > 0) this.#tellLater();
  }

  unregister(id: unknown): void {
    for (const watcher of this.#registrations.get(id)?.outside ?? []) watcher.close();
    this.#registrations.delete(id);
  }

  /** With `isAll` the server hears of them before whatever it is asked next. */
  note(events: readonly FileEvent[], isAll = false): void {
    for (const { path, type } of events) {
      if (path.includes(`${sep}.git${sep}`)) continue;
      const before = this.#changes.get(path);
      const isFirst = before === undefined || type === 'delete';
      this.#changes.set(path, isFirst ? type : before === 'delete' ? 'update' : before);
    }
    if (this.#changes.size === 0) return;
    if (isAll) this.#tell();
    else this.#tellLater();
  }

  dispose(): void {
    this.#cancelTold?.();
    for (const id of this.#registrations.keys()) this.unregister(id);
    this.#changes.clear();
  }

  /** A change of branches is one message, and not one for each file. */
  #tellLater(): void {
    const { clock } = this.#ports;
    const now = clock.now();
    if (this.#cancelTold === undefined) this.#waitingSince = now;
    else if (now - this.#waitingSince > WATCHED_FILES_WAIT_MS) return;
    this.#cancelTold?.();
    this.#cancelTold = clock.after(WATCHED_FILES_QUIET_MS, () => this.#tell(), { background: true });
  }

  #tell(): void {
    this.#cancelTold?.();
    this.#cancelTold = undefined;
    const watchers = [...this.#registrations.values()].flatMap((registration) => registration.watchers);
    const wanted = [...this.#changes].filter(([path, type]) => watchers.some((one) => this.#wants(one, path, type)));
    const isTold = wanted.length > 0 && this.#ports.tell(wanted.map(([path, type]) => ({ path, type: KINDS[type] })));
    // Of a package only the arrival is known, and it has some dozens of files.
    const weights = this.#changes.keys().map((path) => (basename(dirname(path)) === 'node_modules' ? 20 : 1));
    if (weights.reduce((sum, weight) => sum + weight, 0) > FLOOD_OF_CHANGES) this.#ports.flooded();
    if (isTold || this.#registrations.size > 0 || this.#changes.size > MAX_UNCLAIMED_CHANGES) this.#changes.clear();
  }

  #wants({ base, glob, kinds }: Watcher, path: string, type: FileEvent['type']): boolean {
    if ((kinds & (1 << (KINDS[type] - 1))) === 0) return false;
    if (base !== undefined) return isInsideFsPath(path, base) && glob.test(slashed(relative(base, path)));
    return glob.test(slashed(path)) || glob.test(slashed(relative(this.#ports.rootPath, path)));
  }

  #watcherOf(given: unknown): Watcher[] {
    const pattern = memberOf(given, 'globPattern');
    const glob = typeof pattern === 'string' ? pattern : memberOf(pattern, 'pattern');
    const baseUri = memberOf(pattern, 'baseUri', 'uri') ?? memberOf(pattern, 'baseUri');
    const base = typeof pattern === 'string' ? undefined : pathOfServerUri(baseUri);
    const kinds = memberOf(given, 'kind');
    if (!isFilledText(glob, MAX_GLOB_CHARS) || base === null) return [];
    try {
      return [{ base, glob: globToRegExp(glob, true), kinds: typeof kinds === 'number' ? kinds : ALL_KINDS }];
    } catch {
      return [];
    }
  }

  /** Only the folder itself: whoever installs a package changes its entries, and below may lie thousands of folders. */
  #watchOutside(base: string): FSWatcher[] {
    try {
      const watcher = watch(base, { persistent: false }, (_event, name) => {
        if (name !== null) this.note([{ path: join(base, name), type: 'update' }]);
      });
      return [watcher.on('error', () => watcher.close())];
    } catch {
      return [];
    }
  }
}

function slashed(path: string): string {
  return sep === '\\' ? path.replaceAll('\\', '/') : path;
}
