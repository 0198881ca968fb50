import { element } from '../../../ui/kit/element.ts';
import type { MarkupPiece } from './markup-blocks.ts';
import { sanitizeToFragment } from './sanitize-markup.ts';

const RUN = 'markdown-run';

/**
 * Adds the next piece of a long block to what was drawn of it. A piece becomes a run, which the browser lays out when it
 * comes near the view: a whole table of thousands of rows would hold the page for seconds.
 */
export function drawPiece(holder: HTMLElement, { open, markup }: MarkupPiece, isGroup: boolean): void {
  const piece = sanitizeToFragment(open.join('') + markup);
  if (!isGroup) {
    continueText(holder, piece, open.length);
    return;
  }
  const run = element('div', { class: RUN }, piece);
  const previous = holder.lastElementChild;
  if (previous) continueNumbers(previous, run, open.length);
  holder.append(run);
}

/** Each run has lists of its own: their numbers go on, and an item that goes on has no mark of its own again. */
function continueNumbers(previous: Element, run: Element, depth: number): void {
  let last = previous.lastElementChild;
  let next = run.firstElementChild;
  for (let level = 0; level < depth && last && next; level++) {
    const isItemOpen = level + 1 < depth;
    if (last instanceof HTMLOListElement && next instanceof HTMLOListElement) {
      next.start = last.start + last.childElementCount - (isItemOpen ? 1 : 0);
    }
    if (next.localName === 'li') next.classList.add('continued');
    last = last.lastElementChild;
    next = next.firstElementChild;
  }
}

/** The first elements of a piece of text, `depth` of them, are the ones that were still open. */
function continueText(target: Element, piece: ParentNode & Node, depth: number): void {
  const reopened = depth > 0 ? piece.firstElementChild : null;
  const last = reopened && lastDrawn(target);
  if (reopened && last) {
    continueText(last, reopened, depth - 1);
    reopened.remove();
  }
  if (!piece.hasChildNodes()) return;
  const isWithinText = target.parentElement !== null && target.hasChildNodes();
  if (isWithinText) target.append(element('span', { class: RUN }, ...piece.childNodes));
  else target.append(...piece.childNodes);
}

function lastDrawn(target: Element): Element | null {
  const last = target.lastElementChild;
  return last?.className === RUN ? lastDrawn(last) : last;
}
