import type { QuickPickItem, QuickPickList } from '../quick-pick/contract.ts';
import type { PalettePorts } from './contract.ts';
import { fileItemId } from './file-items.ts';

const MAX_RECENT_FILES = 20;

interface FoundFiles {
  readonly files: readonly QuickPickItem[];
  readonly paths: readonly string[];
  readonly items: readonly QuickPickItem[];
}

const listedAbove: QuickPickItem = { id: '', label: '', disabled: true };

/** The files of this project that a person looked at: among files that fit as well, the way back to them comes first. */
export class RecentFiles {
  readonly #ports: Pick<PalettePorts, 'workspaceRevision'>;
  #revision: unknown;
  #paths: readonly string[] = [];
  #shown: string | undefined;
  #found: FoundFiles | undefined;

  constructor(ports: Pick<PalettePorts, 'workspaceRevision'>) {
    this.#ports = ports;
  }

  /** Call it whenever another file is shown, or none. */
  note(path: string | undefined): void {
    this.#shown = path;
    if (path === undefined || path === this.#known()[0]) return;
    this.#paths = [path, ...this.#known().filter((other) => other !== path)].slice(0, MAX_RECENT_FILES);
  }

  /** The files in their order, but the last ones looked at before all others. The one in sight is no way back. */
  atTop(files: readonly QuickPickItem[]): QuickPickList<QuickPickItem> {
    const recent = this.#recentAmong(files);
    if (recent.length === 0) return files;
    const ids = new Set(recent.map(({ id }) => id));
    return {
      length: recent.length + files.length,
      itemAt(index) {
        const item = recent[index] ?? files[index - recent.length]!;
        return index >= recent.length && ids.has(item.id) ? listedAbove : item;
      },
    };
  }

  /** Only files that are still there. They are looked up once for each list, not with every letter typed. */
  #recentAmong(files: readonly QuickPickItem[]): readonly QuickPickItem[] {
    const paths = this.#known();
    if (this.#found?.files !== files || this.#found.paths !== paths) {
      const ids = new Set(paths.map(fileItemId));
      const items = new Map(files.filter(({ id }) => ids.has(id)).map((item) => [item.id, item]));
      this.#found = { files, paths, items: paths.flatMap((path) => items.get(fileItemId(path)) ?? []) };
    }
    const shown = this.#shown === undefined ? undefined : fileItemId(this.#shown);
    return this.#found.items.filter(({ id }) => id !== shown);
  }

  #known(): readonly string[] {
    const revision = this.#ports.workspaceRevision();
    if (revision !== this.#revision) this.#paths = [];
    this.#revision = revision;
    return this.#paths;
  }
}
