/*
 * Builds the button that stands for one ranked item: icon, label, description and key on the main
 * line, the detail beneath. The label passes through visibleText before its matched letters are
 * cut out and wrapped in marks. The positions come with the row, so nothing is searched here.
 */
import { visibleText } from '#core/shared/text/visible-text.ts';
import { element } from '../kit/element.ts';
import { fileIconImage } from '../kit/file-icon.ts';
import { icon } from '../kit/icon.ts';
import type { QuickPickItem, ScoredRow } from './contract.ts';

/** The element of an item in a quick pick: its main line and, if it has one, its detail. */
export function createItemRow({ item, matches }: ScoredRow): HTMLButtonElement {
  const label = element('span', { class: 'quick-pick-label' });
  renderLabel(label, visibleText(item.label), matches);
  // Kept out of the Tab order, because the focus stays in the input while the highlight moves.
  return element(
    'button',
    { type: 'button', class: 'quick-pick-item', disabled: item.disabled, tabindex: -1 },
    element(
      'span',
      { class: 'quick-pick-main' },
      item.icon && iconOf(item.icon),
      label,
      item.description &&
        element('span', { class: 'quick-pick-description', title: item.description }, item.description),
      item.keybinding && element('span', { class: 'quick-pick-key' }, item.keybinding),
    ),
    item.detail && element('span', { class: 'quick-pick-detail' }, item.detail),
  );
}

function iconOf(wanted: NonNullable<QuickPickItem['icon']>): HTMLElement {
  if (typeof wanted !== 'string') return element('span', { class: 'quick-pick-icon' }, fileIconImage(wanted.file));
  return element('span', { class: 'quick-pick-icon', 'data-icon': wanted }, icon(wanted));
}

/** Writes a label with its matched letters marked. */
function renderLabel(target: HTMLElement, label: string, matches: readonly number[]): void {
  const parts: (string | HTMLElement)[] = [];
  let cursor = 0;
  for (const position of matches) {
    // Positions must ascend: one behind the cursor or past the end is skipped, so no letter is
    // written twice.
    if (position < cursor || position >= label.length) continue;
    parts.push(label.slice(cursor, position), element('span', { class: 'quick-pick-match' }, label.charAt(position)));
    cursor = position + 1;
  }
  // 'Open folder' with 0, 5 and 6 becomes O, 'pen ', f, o, 'lder'; the empty pieces beside marks
  // are dropped.
  target.replaceChildren(...[...parts, label.slice(cursor)].filter((part) => part !== ''));
}
