import type { QuickPickItem, QuickPickList } from '../quick-pick/contract.ts';
import type { PalettePorts } from './contract.ts';
import { fileItem } from './file-items.ts';

const MAX_RECENT_FILES = 20;

const listedAbove: QuickPickItem = { id: '', label: '', disabled: true };

/** The files of this project that a person looked at: among files that fit as well, the way back to them comes first. */
export class RecentFiles {
  readonly #ports: Pick<PalettePorts, 'workspaceFolders' | 'workspaceRevision'>;
  #revision: unknown;
  #paths: readonly string[] = [];
  #shown: string | undefined;

  constructor(ports: Pick<PalettePorts, 'workspaceFolders' | 'workspaceRevision'>) {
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
    const folders = this.#ports.workspaceFolders();
    const recent = this.#known().flatMap((path) => (path === this.#shown ? [] : [fileItem(path, folders)]));
    const ids = new Set(recent.map(({ id }) => id));
    if (recent.length === 0) return files;
    return {
      length: recent.length + files.length,
      itemAt(index) {
        const item = recent[index] ?? files[index - recent.length]!;
        return index >= recent.length && ids.has(item.id) ? listedAbove : item;
      },
    };
  }

  #known(): readonly string[] {
    const revision = this.#ports.workspaceRevision();
    if (revision !== this.#revision) this.#paths = [];
    this.#revision = revision;
    return this.#paths;
  }
}
