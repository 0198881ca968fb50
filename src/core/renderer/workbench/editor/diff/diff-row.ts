import type { DiffRow } from '#contracts/shared/diff/line-diff.ts';
import { element } from '../../../ui/kit/element.ts';
import { MAX_SHOWN_UNITS } from './limits.ts';

/** One displayed row of a comparison: a side per text, or one with both line numbers. */
export function renderDiffRow(row: DiffRow, inline: boolean): HTMLElement {
  const { kind, leftLine, rightLine, leftText, rightText } = row;
  const sides = inline
    ? [renderSide(kind, [leftLine, rightLine], kind === 'removed' ? leftText : rightText)]
    : [
        renderSide(kind === 'added' ? 'empty' : kind, [leftLine], leftText),
        renderSide(kind === 'removed' ? 'empty' : kind, [rightLine], rightText),
      ];
  return element('div', { class: `diff-row diff-${kind}` }, ...sides);
}

function renderSide(kind: string, lines: ReadonlyArray<number | null>, text: string): HTMLElement {
  return element(
    'div',
    { class: `diff-side diff-side-${kind}` },
    ...lines.map((line) => element('span', { class: 'diff-gutter' }, line)),
    element(
      'span',
      { class: 'diff-text' },
      text.length > MAX_SHOWN_UNITS ? `${text.slice(0, MAX_SHOWN_UNITS)}…` : text,
    ),
  );
}
