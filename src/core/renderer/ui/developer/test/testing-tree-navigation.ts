/** The keyboard in both trees of tests, and the focus over a redrawing. */

export interface TestingTreeFocus {
  readonly id: string | undefined;
  /** Of the row's action that has the focus. */
  readonly icon: string | undefined;
  readonly name: boolean;
  readonly scrollTop: number;
}

export const ROW = '[role="treeitem"]';
export const NAME_BUTTON = '.testing-node-name';

/** The index that a key leads to, "activate" for one that clicks the row, or nothing. */
export function treeKeyEffect(
  key: string,
  row: Element,
  index: number,
  count: number,
): number | 'activate' | undefined {
  const expanded = row.getAttribute('aria-expanded');
  switch (key) {
    case 'ArrowDown':
      return Math.min(index + 1, count - 1);
    case 'ArrowUp':
      return Math.max(index - 1, 0);
    case 'Home':
      return 0;
    case 'End':
      return count - 1;
    case 'Enter':
    case ' ':
      return 'activate';
    case 'ArrowLeft':
      return expanded === 'true' ? 'activate' : undefined;
    case 'ArrowRight':
      return expanded === 'false' ? 'activate' : undefined;
    default:
      return undefined;
  }
}

export function captureTestingTreeFocus(tree: HTMLElement): TestingTreeFocus {
  const { activeElement } = tree.ownerDocument;
  const focused = tree.contains(activeElement) ? (activeElement as HTMLElement) : undefined;
  return {
    id: focused?.closest<HTMLElement>(ROW)?.dataset['id'],
    icon: focused?.dataset['icon'],
    name: focused?.matches(NAME_BUTTON) === true,
    scrollTop: tree.scrollTop,
  };
}

export function restoreTestingTreeFocus(tree: HTMLElement, { id, icon, name, scrollTop }: TestingTreeFocus): void {
  const rows = Array.from(tree.querySelectorAll<HTMLElement>(ROW));
  const row = rows.find(({ dataset }) => dataset['id'] === id);
  if (row) {
    row.tabIndex = 0;
    // Its actions are drawn, and can take the focus, only while the row has it.
    if (!row.contains(tree.ownerDocument.activeElement)) row.focus({ preventScroll: true });
    const selector = name ? NAME_BUTTON : icon && `button[data-icon="${icon}"]`;
    if (selector) row.querySelector<HTMLElement>(`${selector}:enabled`)?.focus({ preventScroll: true });
  }
  if (rows[0] && !rows.some(({ tabIndex }) => tabIndex === 0)) rows[0].tabIndex = 0;
  tree.scrollTop = scrollTop;
}
