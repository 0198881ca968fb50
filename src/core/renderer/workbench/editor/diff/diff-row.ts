import type { DiffRow } from '#contracts/shared/diff/line-diff.ts';
import { element, type ElementChild } from '../../../ui/kit/element.ts';
import { changedParts, type TextParts } from './changed-parts.ts';
import { MAX_SHOWN_UNITS } from './limits.ts';

interface Side {
  readonly kind: string;
  readonly lines: readonly (number | null)[];
  readonly text: string;
  /** Where the text differs from the other side's. */
  readonly changed: TextParts;
}

const NO_PARTS = { left: [], right: [] };

/**
 * One displayed row of a comparison: a side per text, or one with both line numbers. `whole` is the row itself or, of a
 * changed one that stands in two halves, both of them.
 */
export function renderDiffRow(row: DiffRow, inline: boolean, whole: DiffRow): HTMLElement {
  const { kind, leftLine, rightLine, leftText, rightText } = row;
  const changed = whole.kind === 'changed' ? changedParts(whole.leftText, whole.rightText) : NO_PARTS;
  const left = { text: leftText, changed: changed.left };
  const right = { text: rightText, changed: changed.right };
  const sides: readonly Side[] = inline
    ? [{ kind, lines: [leftLine, rightLine], ...(kind === 'removed' ? left : right) }]
    : [
        { kind: kind === 'added' ? 'empty' : kind, lines: [leftLine], ...left },
        { kind: kind === 'removed' ? 'empty' : kind, lines: [rightLine], ...right },
      ];
  return element('div', { class: `diff-row diff-${kind}` }, ...sides.map(renderSide));
}

function renderSide({ kind, lines, text, changed }: Side): HTMLElement {
  const shown = text.length > MAX_SHOWN_UNITS ? `${text.slice(0, MAX_SHOWN_UNITS)}…` : text;
  return element(
    'div',
    { class: `diff-side diff-side-${kind}` },
    ...lines.map((line) => element('span', { class: 'diff-gutter' }, line)),
    element('span', { class: 'diff-text' }, ...markParts(shown, changed)),
  );
}

/** A line with what differs in it marked. */
export function markParts(text: string, parts: TextParts): ElementChild[] {
  let at = 0;
  const pieces = parts.flatMap(([start, end]): ElementChild[] => {
    const before = text.slice(at, start);
    at = end;
    return [before, element('mark', {}, text.slice(start, end))];
  });
  return [...pieces, text.slice(at)];
}
