/*
 * Stands in for a disk with a set of path strings, on which tests add, copy, remove and list. The
 * ending slash alone tells a folder from a file, so comparisons drop it and listings read it.
 */
import { type ListedEntry, writeDirectoryListing } from '#contracts/shared/files/directory-listing.ts';
import type { TreeEntry } from '../contract.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { isInside } from '../paths.ts';

/** A disk in memory. Folders end with "/". */
export class FakeDisk {
  readonly #paths: Set<string>;
  /** Every folder that was listed, in order. */
  readonly listed: string[] = [];

  constructor(paths: readonly string[]) {
    this.#paths = new Set(paths);
  }

  get paths(): readonly string[] {
    return [...this.#paths].toSorted();
  }

  add(path: string): void {
    // The ending is ignored here: a file /a/b also blocks a folder /a/b/.
    if (this.has(path)) throw new Error(`${path} exists`);
    this.#paths.add(path);
  }

  remove(path: string): void {
    for (const each of this.#paths) if (isInside(withoutEnd(each), path)) this.#paths.delete(each);
  }

  has(path: string): boolean {
    return [...this.#paths].some((each) => withoutEnd(each) === withoutEnd(path));
  }

  copy(from: string, to: string): void {
    if (this.has(to)) throw new Error(`${to} exists`);
    // Only the front is exchanged, so the ending survives: from /a to /b, /a/x/ becomes /b/x/.
    for (const each of this.#paths) if (isInside(withoutEnd(each), from)) this.#paths.add(to + each.slice(from.length));
  }

  async list(folder: string): Promise<TreeEntry[]> {
    // Noted before the check, so failed listings are recorded too.
    this.listed.push(folder);
    // A folder needs its own entry; paths below it do not imply it.
    if (!this.#paths.has(`${folder}/`)) throw new Error(`no folder ${folder}`);
    // Keeps direct children: /a/b/ loses its ending and its name, which leaves /a.
    const inside = [...this.#paths].filter((each) => withoutEnd(each).slice(0, -baseName(each).length - 1) === folder);
    return inside.toSorted().map((each) => ({
      name: baseName(each),
      path: withoutEnd(each),
      type: each.endsWith('/') ? 'directory' : 'file',
    }));
  }
}

function withoutEnd(path: string): string {
  return path.replace(/\/$/, '');
}

/** The text in which the host answers some entries. */
export function listingOf(entries: readonly ListedEntry[]): string {
  const names = (type: ListedEntry['type']): string[] =>
    entries.filter((entry) => entry.type === type).map(({ name }) => name);
  return [...writeDirectoryListing(names('directory'), names('file'), 10)].join('');
}
