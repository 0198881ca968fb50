import { t } from '#contracts/shared/i18n/translation.ts';
import { visibleText } from '#core/shared/text/visible-text.ts';
import { element, setAttribute } from '../../kit/element.ts';
import { paintFileIcon } from '../../kit/file-icon.ts';
import { icon } from '../../kit/icon.ts';
import type { TreeMarks } from './marks.ts';
import type { TreeRow } from './rows.ts';
import type { TreeSelection } from './selection.ts';
import type { VirtualRowPainter } from './virtual.ts';

interface TreeRenderPorts {
  readonly tree: HTMLElement;
  readonly marks: TreeMarks;
  readonly selection: TreeSelection;
  readonly unreadable: ReadonlySet<string>;
  /** Whether a path was cut and waits to be pasted. */
  isCut(path: string): boolean;
}

/** The id of the row that the keyboard acts on, by which the tree names it to screen readers. */
export const ACTIVE_ROW_ID = 'file-tree-active-row';

/** The parts of a row's element, and what they show now. */
interface DrawnRow {
  readonly arrow: HTMLElement;
  readonly icon: HTMLElement;
  readonly name: HTMLElement;
  readonly shown: Map<string, string | number | boolean | undefined>;
}

/** Makes the elements of the tree's rows and keeps them in line with what they show. */
export class TreeRender implements VirtualRowPainter<TreeRow> {
  readonly canReuse = true;
  readonly #ports: TreeRenderPorts;
  readonly #drawn = new WeakMap<HTMLElement, DrawnRow>();
  #iconTheme: 'dark' | 'light' | undefined;

  constructor(ports: TreeRenderPorts) {
    this.#ports = ports;
  }

  create(): HTMLElement {
    const parts = {
      arrow: element('span', { class: 'tree-arrow' }),
      icon: element('span', { 'aria-hidden': true }),
      name: element('span', { class: 'tree-name' }),
    };
    const row = element('div', { role: 'treeitem' }, parts.arrow, parts.icon, parts.name);
    this.#drawn.set(row, { ...parts, shown: new Map() });
    return row;
  }

  update(row: HTMLElement, model: TreeRow): void {
    const drawn = this.#drawn.get(row)!;
    const { depth, entry, expanded, key, position, siblings } = model;
    const { selection, unreadable } = this.#ports;
    const { name, path, type } = entry;
    const isFolder = type === 'directory';
    const set = (attribute: string, value: string | number | boolean | undefined): boolean => {
      if (drawn.shown.get(attribute) === value) return false;
      drawn.shown.set(attribute, value);
      setAttribute(row, attribute, value);
      return true;
    };
    set('class', this.#classesOf(model));
    set('--depth', depth);
    set('aria-level', depth + 1);
    set('aria-posinset', position);
    set('aria-setsize', siblings);
    set('aria-selected', selection.paths.has(path));
    set('aria-expanded', isFolder ? expanded : undefined);
    set('id', selection.activeRow?.key === key ? ACTIVE_ROW_ID : undefined);
    set('title', unreadable.has(path) ? t('explorer.unreadable', { path }) : path);
    set('data-path', path);
    if (set('data-tree-key', key)) drawn.name.textContent = visibleText(name);
    if (set('data-icon', isFolder ? (expanded ? 'folder-open' : 'folder') : 'file')) {
      drawn.icon.className = `tree-icon ${isFolder ? 'directory' : 'file'}`;
      drawn.icon.replaceChildren();
      delete drawn.icon.dataset['iconUrl'];
      if (isFolder) drawn.icon.append(icon(expanded ? 'folder-open' : 'folder'));
      drawn.arrow.replaceChildren(...(isFolder ? [icon('chevron-right')] : []));
    }
    if (!isFolder) paintFileIcon(drawn.icon, name, this.#iconTheme);
  }

  /** Names the active row to screen readers while it is in the page. */
  drawn(): void {
    const { tree } = this.#ports;
    setAttribute(tree, 'aria-activedescendant', tree.querySelector(`#${ACTIVE_ROW_ID}`) ? ACTIVE_ROW_ID : undefined);
  }

  /** Draws the file icons for a dark or a light ground from now on. */
  setIconTheme(type: 'dark' | 'light'): void {
    this.#iconTheme = type;
  }

  #classesOf({ entry, expanded, isRoot, key }: TreeRow): string {
    const { isCut, marks, selection, unreadable } = this.#ports;
    const { path, type } = entry;
    const classes = [
      'tree-row',
      type === 'directory' && 'directory',
      expanded && 'expanded',
      isRoot && 'tree-root-row',
      selection.paths.has(path) && 'selected',
      selection.activeRow?.key === key && 'active',
      isCut(path) && 'cut',
      unreadable.has(path) && 'unreadable',
      ...marks.classesOf(path),
    ];
    return classes.filter(Boolean).join(' ');
  }
}
