/** Whether one path is the other or lies below it, both in comparable form. */
export function isWithin(key: string, folder: string): boolean {
  return key === folder || key.startsWith(`${folder}/`);
}

/** Files and folders by their comparable paths. What touches a folder touches everything in it, and the other way round. */
export class TouchedPaths {
  readonly #keys = new Set<string>();
  readonly #above = new Set<string>();

  get size(): number {
    return this.#keys.size;
  }

  add(key: string): void {
    this.#keys.add(key);
    for (const folder of foldersAbove(key)) this.#above.add(folder);
  }

  touch(key: string): boolean {
    return this.#keys.has(key) || this.#above.has(key) || foldersAbove(key).some((folder) => this.#keys.has(folder));
  }

  [Symbol.iterator](): Iterator<string> {
    return this.#keys.values();
  }
}

/** The folders that hold a path in comparable form, the innermost first. */
export function foldersAbove(key: string): string[] {
  const folders: string[] = [];
  for (let end = key.lastIndexOf('/'); end > 0; end = key.lastIndexOf('/', end - 1)) folders.push(key.slice(0, end));
  return folders;
}
