/*
 * Decides from computed style and sizes along which axes an element can be scrolled, with none for
 * content folded away in a closed disclosure element.
 */
import { MIN_OVERFLOW } from './limits.ts';

export interface ScrollAxes {
  readonly vertical: boolean;
  readonly horizontal: boolean;
}

export const NO_AXES: ScrollAxes = { vertical: false, horizontal: false };

/**
 * Content must exceed the box by more than `MIN_OVERFLOW`: 401 pixels in 400 do not scroll, 402
 * do.
 */
export function scrollAxes(element: Element): ScrollAxes {
  if (isFoldedAway(element)) return NO_AXES;
  const { overflowX, overflowY } = getComputedStyle(element);
  return {
    vertical: scrolls(overflowY) && element.scrollHeight - element.clientHeight > MIN_OVERFLOW,
    horizontal: scrolls(overflowX) && element.scrollWidth - element.clientWidth > MIN_OVERFLOW,
  };
}

/** Whether a closed disclosure element hides it. Its summary stays in sight. */
export function isFoldedAway(element: Element): boolean {
  let child = element;
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    // `child` is the step of the path just below `parent`, so whatever lies within the summary
    // counts as in sight too. Only the first summary does.
    const isItsSummary = child.tagName === 'SUMMARY' && parent.querySelector(':scope > summary') === child;
    if (parent instanceof HTMLDetailsElement && !parent.open && !isItsSummary) return true;
    child = parent;
  }
  return false;
}

function scrolls(overflow: string): boolean {
  return overflow === 'auto' || overflow === 'scroll' || overflow === 'overlay';
}
