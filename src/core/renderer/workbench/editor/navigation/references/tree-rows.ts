/** The rows of the reference and hierarchy trees. */
import { element, setAttribute } from '../../../../ui/kit/element.ts';
import { icon } from '../../../../ui/kit/icon.ts';

export interface TreeRowParts {
  /** Holds the row, and then the group of its children. */
  readonly node: HTMLElement;
  readonly row: HTMLElement;
  readonly twistie: HTMLElement;
  readonly children: HTMLElement;
}

let rowCount = 0;

export function treeNode(level: number, expandable: boolean): TreeRowParts {
  const twistie = element('span', { class: 'reference-twistie' }, expandable && icon('chevron-right'));
  const row = element(
    'div',
    {
      id: `reference-row-${++rowCount}`,
      class: 'reference-row',
      role: 'treeitem',
      'aria-level': level,
      'aria-selected': false,
      'aria-expanded': expandable ? false : undefined,
      '--depth': level - 1,
    },
    twistie,
  );
  const children = element('div', { class: 'reference-children', role: 'group', hidden: true });
  return { node: element('div', { class: 'reference-node', role: 'none' }, row, children), row, twistie, children };
}

/** A line of a tree that only tells something, such as that there is nothing. */
export function treeMessage(text: string, level = 1): HTMLElement {
  return element(
    'p',
    { class: 'reference-message', role: 'treeitem', 'aria-disabled': true, '--depth': level - 1 },
    text,
  );
}

export function isExpandable(row: HTMLElement): boolean {
  return row.hasAttribute('aria-expanded');
}

export function isExpanded(row: HTMLElement): boolean {
  return row.ariaExpanded === 'true';
}

/** Does nothing to a row that has no children. */
export function setExpanded(row: HTMLElement, isOpen: boolean): void {
  if (!isExpandable(row)) return;
  setAttribute(row, 'aria-expanded', isOpen);
  (row.nextElementSibling as HTMLElement).hidden = !isOpen;
}
