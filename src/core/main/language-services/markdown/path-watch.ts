import { dirname, parse, relative, sep } from 'node:path';
import { directoriesUpTo } from '../routing.ts';
import type { FileRevision, MarkdownWatchPorts } from './files.ts';

export type PathChange = 'create' | 'change' | 'delete';

/** Watches one path that may not exist yet, nor its directories: it listens on the nearest ancestor that does. */
export class PathWatch {
  readonly #path: string;
  readonly #ports: MarkdownWatchPorts;
  readonly #onChange: (change: PathChange) => void;
  #watch: { close(): void } | null = null;
  /** Undefined before the first look. */
  #revision: FileRevision | null | undefined;
  #looking = Promise.resolve();
  #isLookQueued = false;
  #isClosed = false;

  constructor(path: string, ports: MarkdownWatchPorts, onChange: (change: PathChange) => void) {
    this.#path = path;
    this.#ports = ports;
    this.#onChange = onChange;
  }

  /** Begins to watch, or looks again. Looks run one after another, and a burst of events is one look. */
  look(): Promise<void> {
    if (this.#isLookQueued) return this.#looking;
    this.#isLookQueued = true;
    this.#looking = this.#looking.then(async () => {
      this.#isLookQueued = false;
      await this.#listen().catch((error: unknown) => this.#report(error));
      await this.#compare().catch((error: unknown) => this.#report(error));
    });
    return this.#looking;
  }

  close(): void {
    this.#isClosed = true;
    this.#watch?.close();
  }

  /** Always anew: the directory may have been replaced by another of its name. */
  async #listen(): Promise<void> {
    for (const directory of directoriesUpTo(dirname(this.#path), parse(this.#path).root)) {
      if (this.#isClosed || !(await this.#ports.isWatchableDirectory(directory))) continue;
      if (this.#isClosed) return;
      const names = [null, relative(directory, this.#path).split(sep)[0], parse(directory).base];
      const before = this.#watch;
      this.#watch = this.#ports.watch(
        directory,
        (name) => {
          if (names.includes(name)) void this.look();
        },
        (error) => this.#report(error),
      );
      return before?.close();
    }
  }

  async #compare(): Promise<void> {
    if (this.#isClosed) return;
    const before = this.#revision;
    const now = await this.#ports.revision(this.#path);
    this.#revision = now;
    if (this.#isClosed || before === undefined) return;
    if (before?.size === now?.size && before?.mtimeMs === now?.mtimeMs) return;
    this.#onChange(before === null ? 'create' : now === null ? 'delete' : 'change');
  }

  #report(error: unknown): void {
    if (!this.#isClosed) console.warn(`[lsp] ${this.#path} is not watched: ${String(error)}`);
  }
}
