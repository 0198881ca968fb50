import type { TreeEntry } from '../contract.ts';
import { baseName, isInside } from '../paths.ts';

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
    for (const each of this.#paths) if (isInside(withoutEnd(each), from)) this.#paths.add(to + each.slice(from.length));
  }

  async list(folder: string): Promise<TreeEntry[]> {
    this.listed.push(folder);
    if (!this.#paths.has(`${folder}/`)) throw new Error(`no folder ${folder}`);
    const inside = [...this.#paths].filter((each) => withoutEnd(each).slice(0, -baseName(each).length - 1) === folder);
    return inside.toSorted().map((each) => ({
      name: baseName(each),
      path: withoutEnd(each),
      type: each.endsWith('/') ? 'directory' : 'file',
      size: 0,
    }));
  }
}

function withoutEnd(path: string): string {
  return path.replace(/\/$/, '');
}
