/** Numbers that never repeat stand for "no change was reported since". */
let lastEpoch = 0;

/** A value that no earlier call answered. */
export function nextEpoch(): number {
  lastEpoch += 1;
  return lastEpoch;
}

/** What a directory's watch reported so far, as epochs that are replaced on every change. */
export class WatchedDirectory {
  readonly #nameKey: (name: string) => string;
  readonly #close: () => void;
  readonly #named = new Map<string, number>();
  readonly #listeners = new Set<() => void>();
  #any = nextEpoch();
  #general = nextEpoch();
  #healthy = true;

  constructor(close: () => void, nameKey: (name: string) => string) {
    this.#close = close;
    this.#nameKey = nameKey;
  }

  /** False from the moment the watch failed or was closed; its epochs vouch for nothing from then on. */
  get healthy(): boolean {
    return this.#healthy;
  }

  /** Tells of every report and of the watch's end, until the answer is called. */
  listen(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  notify(filename: string | null): void {
    this.#record(filename);
    this.#announce();
  }

  #announce(): void {
    for (const listener of Array.from(this.#listeners)) listener();
  }

  #record(filename: string | null): void {
    this.#any = nextEpoch();
    if (filename === null || filename === '') {
      this.#general = nextEpoch();
      this.#named.clear();
      return;
    }
    const [entry = filename] = filename.split(/[/\\]/, 1);
    const key = this.#nameKey(entry);
    if (this.#named.has(key)) this.#named.set(key, nextEpoch());
  }

  /** Appends the epochs on which an answer about the given entries, or about the whole directory, depends. */
  epochs(names: readonly string[] | undefined, into: number[]): void {
    if (names === undefined) {
      into.push(this.#any);
      return;
    }
    into.push(this.#general);
    for (const name of names) {
      const key = this.#nameKey(name);
      const epoch = this.#named.get(key) ?? nextEpoch();
      this.#named.set(key, epoch);
      into.push(epoch);
    }
  }

  close(): void {
    if (!this.#healthy) return;
    this.#healthy = false;
    this.#close();
    this.#announce();
  }
}
