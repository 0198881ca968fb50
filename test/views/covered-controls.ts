import type { Page } from 'playwright-core';

/** A control this narrow is a button of its own and no row. */
const MOST_WIDTH_PX = 120;
/** How far a thumb reaches into what it scrolls. */
const THUMB_PX = 12;

const LOOK = `(() => {
  const scrolls = (element) => /auto|scroll/.test(getComputedStyle(element).overflowY);
  const covered = new Set();
  for (const control of document.querySelectorAll('button, a, input, select, textarea, [role=button], [role=checkbox]')) {
    if (!control.checkVisibility({ visibilityProperty: true })) continue;
    const { width, left, right } = control.getBoundingClientRect();
    let scroller = control.parentElement;
    while (scroller && !scrolls(scroller)) scroller = scroller.parentElement;
    if (!scroller || scroller.matches('.cm-scroller')) continue;
    const edge = scroller.getBoundingClientRect().right;
    if (width === 0 || width > ${MOST_WIDTH_PX} || left >= edge || right <= edge - ${THUMB_PX}) continue;
    covered.add('.' + [...scroller.classList].join('.') + ' .' + [...control.classList].join('.') + ' ' + (control.ariaLabel ?? control.textContent) + ' ' + Math.round(edge - right));
  }
  return [...covered];
})()`;

/** The controls that a list's scrollbar would cover once the list is long enough to have one. */
export const coveredControls = (page: Page): Promise<readonly string[]> => page.evaluate(LOOK);
