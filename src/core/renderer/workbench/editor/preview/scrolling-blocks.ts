/*
 * Makes code blocks, tables and formulas that overflow sideways focusable, named groups, and
 * strips that again once they fit. A resize observer drives it: a watched block is measured when
 * its size is reported, first after watching starts and then after changes. The label also marks a
 * block as wide, which is how a change of language finds the names to renew.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';

const NAMES: Readonly<Record<string, MessageKey>> = {
  pre: 'preview.code',
  '.markdown-table': 'preview.table',
  '.math-block': 'preview.formula',
};
const BLOCKS = Object.keys(NAMES).join();

/** Lets the keyboard reach the blocks of a document that are wider than its preview, and only those. */
export class ScrollingBlocks {
  readonly #resizes = new ResizeObserver((reports) => {
    // All widths are read before an attribute is written, so no write can force a new layout
    // between two reads.
    const blocks = reports.map(({ target }) => ({ target, isWide: target.scrollWidth > target.clientWidth }));
    for (const { target, isWide } of blocks) markBlock(target, isWide);
  });

  watch(part: ParentNode): void {
    for (const block of part.querySelectorAll(BLOCKS)) this.#resizes.observe(block);
  }

  /** Names the blocks under `root` in the language of now. */
  refreshNames(root: ParentNode): void {
    for (const block of root.querySelectorAll(`:is(${BLOCKS})[aria-label]`)) {
      block.setAttribute('aria-label', nameOf(block));
    }
  }

  dispose(): void {
    this.#resizes.disconnect();
  }
}

function markBlock(block: Element, isWide: boolean): void {
  if (!isWide) {
    for (const name of ['tabindex', 'role', 'aria-label']) block.removeAttribute(name);
    return;
  }
  block.setAttribute('tabindex', '0');
  block.setAttribute('role', 'group');
  block.setAttribute('aria-label', nameOf(block));
}

function nameOf(block: Element): string {
  const [, key] = Object.entries(NAMES).find(([selector]) => block.matches(selector))!;
  return t(key);
}
