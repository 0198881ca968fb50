import type { SearchHit } from '#contracts/shared/channels/search.ts';
import { leadingText } from '#core/shared/text/leading-text.ts';
import { element } from '../../../ui/kit/element.ts';

/** Fills a row with the line of a hit, the match marked. Long text before the match is cut, so that it stays in view. */
export function renderHitText(target: HTMLElement, { text, column, matchLength }: SearchHit, room?: number): void {
  if (matchLength <= 0 || column < 0 || column >= text.length) {
    target.textContent = text.trim();
    return;
  }
  target.append(
    leadingText(text.slice(0, column), 0, room),
    element('mark', { class: 'fif-match' }, text.slice(column, column + matchLength)),
    text.slice(column + matchLength),
  );
}
