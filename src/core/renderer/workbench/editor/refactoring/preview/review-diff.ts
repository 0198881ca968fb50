/*
 * Turns the changed places of one file into elements: a title, numbered lines with their marks,
 * and a note if the result was cut. `renderDiff` walks the places and their rows, `renderRow`
 * splits each row into one or two lines, and `renderLine` builds a line. Nothing is kept between
 * calls, and the caller puts the elements into the page.
 */
import type { DiffRow } from '#contracts/shared/diff/line-diff.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../../ui/kit/element.ts';
import { changedParts, type TextParts } from '../../diff/changed-parts.ts';
import { markParts } from '../../diff/diff-row.ts';
import { MAX_SHOWN_UNITS } from '../../diff/limits.ts';
import type { ChangedPlaces } from '../change-projection.ts';

type LineKind = 'equal' | 'removed' | 'added';

/**
 * The mark for removed lines is the minus sign, not the hyphen of the keyboard, which matters when
 * text is compared.
 */
const MARKS = { equal: ' ', removed: '−', added: '+' } as const;

/** What an edit changes in a file: the changed lines with some around them, and a gap between places. */
export function renderDiff(title: string, changed: ChangedPlaces | null): HTMLElement[] {
  if (!changed || changed.places.length === 0) {
    return [element('p', { class: 'review-diff-note' }, t('refactorPreview.diffEmpty'))];
  }
  // A function, because an element can stand in only one place and each gap needs its own. Three
  // places get two gaps, none before the first.
  const gap = (): HTMLElement => element('div', { class: 'review-diff-gap' }, '…');
  const lines = changed.places.flatMap((rows, index) => [...(index > 0 ? [gap()] : []), ...rows.flatMap(renderRow)]);
  return [
    element('h3', { class: 'review-diff-title', title }, title),
    element('div', { class: 'review-diff-lines' }, ...lines),
    ...(changed.isCut ? [element('p', { class: 'review-diff-note' }, t('refactorPreview.diffCut'))] : []),
  ];
}

function renderRow({ kind, leftLine, rightLine, leftText, rightText }: DiffRow): HTMLElement[] {
  // Parts are compared only where a line has both an old and a new text. Lines that were purely
  // added or removed get no marks inside.
  const changed = kind === 'changed' ? changedParts(leftText, rightText) : undefined;
  const removed = (): HTMLElement => renderLine('removed', leftLine, leftText, changed?.left);
  const added = (): HTMLElement => renderLine('added', rightLine, rightText, changed?.right);
  // Equal lines carry the number they have after the edit.
  if (kind === 'equal') return [renderLine('equal', rightLine, rightText)];
  if (kind === 'changed') return [removed(), added()];
  return [kind === 'removed' ? removed() : added()];
}

/**
 * The text is cut to a limit so that a very long line stays cheap to draw. The changed parts were
 * computed from the whole text and are passed on uncut.
 */
function renderLine(kind: LineKind, line: number | null, text: string, changed: TextParts = []): HTMLElement {
  return element(
    'div',
    { class: `review-diff-line review-diff-${kind}` },
    element('span', { class: 'review-diff-number' }, line),
    element('span', { class: 'review-diff-mark' }, MARKS[kind]),
    element('span', { class: 'review-diff-text' }, ...markParts(text.slice(0, MAX_SHOWN_UNITS), changed)),
  );
}
