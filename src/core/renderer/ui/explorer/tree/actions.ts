import { failureText } from '#core/shared/text/failure-text.ts';
import type { SidebarPorts } from '../contract.ts';
import { outermostPaths } from '../paths.ts';
import type { TreeInlineEdit } from './inline-edit.ts';
import type { TreeNavigation } from './navigation.ts';
import type { TreeRow } from './rows.ts';
import type { TreeSearch } from './search.ts';
import type { TreeSelection } from './selection.ts';
import type { TreeTransfers } from './transfers.ts';

/** The accelerators of the tree. They count only while the keyboard is in it. */
export function treeAccelerators(platform: string) {
  return {
    copy: 'CmdOrCtrl+C',
    cut: 'CmdOrCtrl+X',
    paste: 'CmdOrCtrl+V',
    chooseAll: 'CmdOrCtrl+A',
    rename: 'F2',
    trash: platform === 'darwin' ? 'Command+Backspace' : 'Delete',
    menu: 'Shift+F10',
  } as const;
}

export type TreeCommand = keyof ReturnType<typeof treeAccelerators>;

interface TreeActionPorts {
  readonly workbench: SidebarPorts;
  readonly edit: TreeInlineEdit;
  readonly navigation: TreeNavigation;
  readonly search: TreeSearch;
  readonly selection: TreeSelection;
  readonly transfers: TreeTransfers;
  roots(): readonly string[];
}

/** What keyboard, pointer and menus do with a row. What suits several entries takes all chosen ones. */
export class TreeActions {
  readonly #ports: TreeActionPorts;
  /** The file that the next one is compared with. */
  #compared: string | undefined;

  constructor(ports: TreeActionPorts) {
    this.#ports = ports;
  }

  /** Opens a file, or opens and closes a folder. `stay` leaves the keyboard in the tree. */
  open(row: TreeRow, stay: boolean): void {
    const { navigation, workbench } = this.#ports;
    if (row.entry.type === 'directory') {
      void navigation.setExpanded(row, !row.expanded);
      return;
    }
    this.#report(workbench.onFileOpen(row.entry.path, { focus: !stay }));
  }

  create(row: TreeRow, kind: 'file' | 'folder'): void {
    void this.#ports.edit.startCreate(folderOf(row), kind);
  }

  rename(row: TreeRow): void {
    this.#ports.edit.startRename(row);
  }

  trash(row: TreeRow): void {
    const targets = new Set(this.#targetsOf(row));
    const entries = this.#ports.navigation.rows.map(({ entry }) => entry).filter(({ path }) => targets.delete(path));
    void this.#ports.edit.startTrash(entries);
  }

  copy(row: TreeRow, isCut: boolean): void {
    const targets = this.#targetsOf(row);
    if (targets.length > 0) this.#ports.transfers.copyToClipboard(targets, isCut);
  }

  get canPaste(): boolean {
    return this.#ports.transfers.clipboard !== undefined;
  }

  paste(row: TreeRow): void {
    void this.#ports.transfers.pasteInto(folderOf(row));
  }

  copyPath({ entry }: TreeRow, isRelative: boolean): void {
    void this.#ports.transfers.copyPathToClipboard(entry.path, isRelative);
  }

  get compared(): string | undefined {
    return this.#compared;
  }

  chooseForComparison({ entry }: TreeRow): void {
    this.#compared = entry.path;
  }

  compare({ entry }: TreeRow): void {
    if (this.#compared) this.#report(this.#ports.workbench.onCompare(this.#compared, entry.path));
  }

  findInFolder(row: TreeRow): void {
    this.#ports.search.openSearch(folderOf(row));
  }

  showInFileManager({ entry }: TreeRow): void {
    this.#report(this.#ports.workbench.host.openPath(entry.path));
  }

  closeFolder({ entry }: TreeRow): void {
    this.#ports.workbench.closeFolder(entry.path);
  }

  /** Drops what was cut. */
  cancel(): void {
    if (this.#ports.transfers.clipboard?.cut) this.#ports.transfers.copyToClipboard([], false);
  }

  /** A root is closed, never moved or removed; and what lies in a chosen folder goes along with it. */
  #targetsOf({ entry }: TreeRow): readonly string[] {
    const { roots, selection } = this.#ports;
    return outermostPaths(selection.targetsFor(entry.path).filter((path) => !roots().includes(path)));
  }

  #report(operation: Promise<unknown>): void {
    operation.catch((error: unknown) => this.#ports.workbench.notify(failureText(error), true));
  }
}

/** The folder that new entries beside a row go into. */
function folderOf({ entry, parentPath, rootPath }: TreeRow): string {
  return entry.type === 'directory' ? entry.path : (parentPath ?? rootPath);
}
