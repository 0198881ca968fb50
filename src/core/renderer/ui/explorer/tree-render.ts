import { t } from '#contracts/shared/i18n/translation.ts';
import { element, setAttribute } from '../kit/element.ts';
import { paintFileIcon, workspaceEntryIcon } from '../kit/file-icon.ts';
import { icon } from '../kit/icon.ts';
import type { TreeMarks } from './tree-marks.ts';
import type { TreeRow } from './tree-rows.ts';
import type { TreeSelection } from './tree-selection.ts';
import type { VirtualRowPainter } from './tree-virtual.ts';

export interface TreeRenderPorts {
  readonly marks: TreeMarks;
  readonly selection: TreeSelection;
  readonly unreadable: ReadonlySet<string>;
  /** Whether a path was cut and waits to be pasted. */
  isCut(path: string): boolean;
}

/** The id of the row that the keyboard acts on, by which the tree names it to screen readers. */
export const ACTIVE_ROW_ID = 'file-tree-active-row';

/** Makes the elements of the tree's rows and keeps them in line with what they show. */
export class TreeRender implements VirtualRowPainter<TreeRow> {
  readonly #ports: TreeRenderPorts;

  constructor(ports: TreeRenderPorts) {
    this.#ports = ports;
  }

  create({ entry, key, depth }: TreeRow): HTMLElement {
    const { name, path, type } = entry;
    const isFolder = type === 'directory';
    return element(
      'div',
      { role: 'treeitem', 'aria-level': depth + 1, 'data-path': path, 'data-tree-key': key, '--depth': depth },
      element('span', { class: 'tree-arrow' }, isFolder && icon('chevron-right')),
      workspaceEntryIcon(name, isFolder),
      element('span', { class: 'tree-name' }, name),
    );
  }

  update(row: HTMLElement, model: TreeRow): void {
    const { entry, expanded, isRoot, key, position, siblings } = model;
    const { marks, selection, unreadable } = this.#ports;
    const { path, type } = entry;
    const isFolder = type === 'directory';
    const isSelected = selection.paths.has(path);
    const isActive = selection.activeKey === key;
    const classes = [
      'tree-row',
      isFolder && 'directory',
      expanded && 'expanded',
      isRoot && 'tree-root-row',
      isSelected && 'selected',
      isActive && 'active',
      this.#ports.isCut(path) && 'cut',
      ...marks.classesOf(path),
    ];
    // A folder under the pointer of a drag keeps its mark.
    if (row.classList.contains('drop-target')) classes.push('drop-target');
    row.className = classes.filter(Boolean).join(' ');
    if (isFolder) {
      setAttribute(row, 'aria-expanded', expanded);
      showFolderIcon(row.querySelector<HTMLElement>('.tree-icon'), expanded);
    }
    setAttribute(row, 'aria-selected', isSelected);
    setAttribute(row, 'aria-posinset', position);
    setAttribute(row, 'aria-setsize', siblings);
    setAttribute(row, 'id', isActive ? ACTIVE_ROW_ID : undefined);
    row.title = unreadable.has(path) ? t('explorer.unreadable', { path }) : path;
  }

  /** Draws the file icons of rows in the page for a dark or a light ground. */
  setIconTheme(tree: HTMLElement, type: 'dark' | 'light'): void {
    for (const row of tree.querySelectorAll<HTMLElement>('.tree-row:not(.directory)')) {
      const slot = row.querySelector<HTMLElement>('.tree-icon');
      const name = row.querySelector('.tree-name')?.textContent;
      if (slot && name) paintFileIcon(slot, name, type);
    }
  }
}

function showFolderIcon(slot: HTMLElement | null, isOpen: boolean): void {
  const name = isOpen ? 'folder-open' : 'folder';
  if (!slot || slot.dataset['folder'] === name) return;
  slot.dataset['folder'] = name;
  slot.replaceChildren(icon(name));
}
