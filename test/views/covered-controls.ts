import type { Page } from 'playwright-core';

/** A wider control is a row, of which enough is left. */
const MOST_WIDTH_PX = 120;
/** How far a thumb reaches into what it scrolls. */
const THUMB_PX = 12;

const LOOK = `(() => {
  const scrolls = (element) => /auto|scroll/.test(getComputedStyle(element).overflowY);
  const covered = new Set();
  for (const control of document.querySelectorAll('button, a, input, select, textarea, [role=button]')) {
    let scroller = control.parentElement;
    while (scroller && !scrolls(scroller)) scroller = scroller.parentElement;
    // Editors have room of their own, and a pane scrolls only what lies in it.
    if (!scroller || !control.checkVisibility() || scroller.matches('.cm-scroller, .pane')) continue;
    const { width, left, right } = control.getBoundingClientRect();
    const edge = scroller.getBoundingClientRect().right;
    if (width === 0 || width > ${MOST_WIDTH_PX} || left >= edge || right <= edge - ${THUMB_PX}) continue;
    covered.add('under the scrollbar: ' + (control.ariaLabel ?? control.textContent) + ' in ' + scroller.className);
  }
  return [...covered];
})()`;

/** The controls that a list's scrollbar covers, or would once the list is long enough to have one. */
export const coveredControls = (page: Page): Promise<readonly string[]> => page.evaluate(LOOK);
