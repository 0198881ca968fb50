import type { SearchHit } from '#contracts/shared/channels/search.ts';
import { element } from '../../../ui/kit/element.ts';

/** Fills a row with the line of a hit, the match marked. Long text before the match is cut, so that it stays in view. */
export function renderHitText(target: HTMLElement, { text, column, matchLength }: SearchHit): void {
  if (matchLength <= 0 || column < 0 || column >= text.length) {
    target.textContent = text.trim();
    return;
  }
  const before = text.slice(0, column).trimStart();
  target.append(
    before.length > MAX_LEADING_UNITS ? `…${before.slice(-MAX_LEADING_UNITS)}` : before,
    element('mark', { class: 'fif-match' }, text.slice(column, column + matchLength)),
    text.slice(column + matchLength),
  );
}

/** Leaves room for the match in a panel at its least width. */
const MAX_LEADING_UNITS = 12;
