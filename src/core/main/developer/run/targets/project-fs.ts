import { readdirSync, statSync, type Stats } from 'node:fs';
import { isNotFound } from '../../../filesystem/file-errors.ts';
import { readRegularFileBoundedSync } from '../../../filesystem/reads/bounded-read.ts';
import { comparableFsPath, isInsideFsPath, pathForPlatform } from '../../../platform/paths/comparable-path.ts';

/**
 * A view of one project's files, for readers that work out what it builds. Whatever is missing, outside the root,
 * refused or too large is null. It reads within the caller's turn: give every read a small ceiling.
 */
export class LanguageRunProjectFs {
  readonly root: string;
  readonly platform: NodeJS.Platform;
  readonly path: ReturnType<typeof pathForPlatform>;
  readonly #authorize: (target: string) => string;

  /** `authorize` answers the canonical path of a target, or throws. */
  constructor(root: string, authorize: (target: string) => string, platform = process.platform) {
    this.root = root;
    this.platform = platform;
    this.path = pathForPlatform(platform);
    this.#authorize = authorize;
  }

  /** The canonical path of a regular file. */
  file(target: string): string | null {
    return this.#existing(target, (status) => status.isFile());
  }

  directory(target: string): string | null {
    return this.#existing(target, (status) => status.isDirectory());
  }

  /** The directories that hold a path, from the nearest up to the root. */
  ancestors(target: string): string[] {
    const directories: string[] = [];
    let below = target;
    for (let above = this.path.dirname(below); above !== below; above = this.path.dirname(below)) {
      if (!isInsideFsPath(above, this.root, this.platform)) break;
      directories.push(above);
      below = above;
    }
    return directories;
  }

  text(target: string, maxBytes: number): string | null {
    try {
      return readRegularFileBoundedSync(this.#inside(target), maxBytes).toString('utf8');
    } catch {
      return null;
    }
  }

  json(target: string, maxBytes: number): unknown {
    return parseProjectJson(this.text(target, maxBytes));
  }

  /** A directory that does not exist has no entries; null says that it could not be listed. */
  entryNames(directory: string, kind: 'file' | 'directory'): string[] | null {
    try {
      return readdirSync(this.#inside(directory), { withFileTypes: true })
        .filter((entry) => (kind === 'file' ? entry.isFile() : entry.isDirectory()))
        .map((entry) => entry.name);
    } catch (error) {
      return isNotFound(error) ? [] : null;
    }
  }

  /** Also through links. */
  same(left: string, right: string): boolean {
    return this.#identity(left) === this.#identity(right);
  }

  /** With "/" between its parts; empty for the root. */
  relative(target: string): string {
    return this.path.relative(this.root, target).split(this.path.sep).join('/');
  }

  #inside(target: string): string {
    const canonical = this.#authorize(target);
    if (!isInsideFsPath(canonical, this.root, this.platform)) throw new Error(`${target} lies outside the project`);
    return canonical;
  }

  #existing(target: string, isWanted: (status: Stats) => boolean): string | null {
    try {
      const canonical = this.#inside(target);
      return isWanted(statSync(canonical)) ? canonical : null;
    } catch {
      return null;
    }
  }

  #identity(target: string): string {
    try {
      return comparableFsPath(this.#inside(target), this.platform);
    } catch {
      return comparableFsPath(target, this.platform);
    }
  }
}

/** Null for anything but JSON. Build tools on Windows begin their files with a byte-order mark. */
export function parseProjectJson(text: string | null): unknown {
  try {
    return text === null ? null : JSON.parse(text.replace(/^\uFEFF/, ''));
  } catch {
    return null;
  }
}
