import type { DiffRow } from '#contracts/shared/diff/line-diff.ts';
import { element, type ElementChild } from '../../../ui/kit/element.ts';
import { changedPart } from './changed-part.ts';
import { MAX_SHOWN_UNITS } from './limits.ts';

interface Side {
  readonly kind: string;
  readonly lines: readonly (number | null)[];
  readonly text: string;
  /** Where the text differs from the other side's. */
  readonly changed?: readonly [start: number, end: number] | null;
}

/**
 * One displayed row of a comparison: a side per text, or one with both line numbers. `whole` is the row itself or, of a
 * changed one that stands in two halves, both of them.
 */
export function renderDiffRow(row: DiffRow, inline: boolean, whole: DiffRow): HTMLElement {
  const { kind, leftLine, rightLine, leftText, rightText } = row;
  const part = whole.kind === 'changed' ? changedPart(whole.leftText, whole.rightText) : null;
  const left = { text: leftText, changed: part && ([part.start, part.leftEnd] as const) };
  const right = { text: rightText, changed: part && ([part.start, part.rightEnd] as const) };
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
    element('span', { class: 'diff-text' }, ...(changed ? markPart(shown, ...changed) : [shown])),
  );
}

function markPart(text: string, start: number, end: number): ElementChild[] {
  const part = text.slice(start, end);
  return [text.slice(0, start), part && element('mark', {}, part), text.slice(end)];
}
