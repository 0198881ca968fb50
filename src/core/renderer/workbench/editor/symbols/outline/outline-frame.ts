/*
 * Builds the fixed elements around the outline's rows and changes them in place. The owner hands
 * in the tree element, which is set between the filter and the message, and attaches `element` to
 * the page itself. Layout, message and labels are refreshed separately, so the filter input keeps
 * its text and listeners through all of them. `outlineEmptyMessage` touches no element: it only
 * chooses the sentence that the owner then passes to `say`.
 */
import './outline.css';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import { element, setAttribute } from '../../../../ui/kit/element.ts';
import { icon } from '../../../../ui/kit/icon.ts';
import type { SymbolAvailability } from '../contract.ts';
import { MIN_OUTLINE_PX, MIN_TREE_PX } from '../limits.ts';

export type OutlineSettings = Pick<SettingsSnapshot, 'outlineCollapsed' | 'outlineHeight' | 'outlineFollowCursor'>;

/** What stands around the outline's rows: its edge, its header, its filter, and the sentence in their place. */
export class OutlineFrame {
  readonly element: HTMLElement;
  readonly content: HTMLElement;
  readonly sash = element('div', { class: 'outline-sash', 'aria-hidden': true });
  readonly header = element('button', { class: 'outline-header', type: 'button' });
  readonly filter = element('input', { class: 'v-input', type: 'text', spellcheck: false });
  readonly #search = element('label', { class: 'v-search outline-filter' }, icon('filter'), this.filter);
  readonly #message = element('p', { class: 'outline-message' });
  readonly #tree: HTMLElement;

  constructor(tree: HTMLElement) {
    this.#tree = tree;
    this.content = element('div', { class: 'outline-content' }, this.#search, tree, this.#message);
    // The custom property carries the same minimum that limits a drag of the sash, so both rest on
    // one number.
    const attributes = { class: 'outline-section', '--tree-room': `${MIN_TREE_PX}px` };
    this.element = element('section', attributes, this.sash, this.header, this.content);
    this.refreshLabels();
  }

  applyLayout({ outlineCollapsed, outlineHeight }: OutlineSettings): void {
    this.element.classList.toggle('collapsed', outlineCollapsed);
    setAttribute(this.header, 'aria-expanded', !outlineCollapsed);
    // The sash goes with the content: a collapsed outline has no height to drag.
    this.sash.hidden = this.content.hidden = outlineCollapsed;
    // A stored height below the minimum is raised, so 20 is applied as 80px; the setting itself
    // stays as it is.
    this.content.style.height = `${Math.max(MIN_OUTLINE_PX, outlineHeight)}px`;
  }

  /** An empty text takes the sentence away. */
  say(text: string, canFilter: boolean): void {
    // Writing equal text would still replace the text node, so it is skipped.
    if (this.#message.textContent !== text) this.#message.textContent = text;
    this.#message.hidden = text === '';
    this.#search.hidden = !canFilter;
  }

  refreshLabels(): void {
    // The title is a bare text node beside the icon, so both are made anew when the language
    // changes.
    this.header.replaceChildren(
      element('span', { class: 'outline-twistie' }, icon('chevron-right')),
      t('outline.title'),
    );
    this.filter.placeholder = this.filter.ariaLabel = t('outline.filter');
    this.#tree.ariaLabel = t('outline.title');
  }
}

export function outlineEmptyMessage(availability: SymbolAvailability): string {
  switch (availability.state) {
    case 'no-server':
      return t('outline.noServer');
    case 'installing': {
      const { server, percent } = availability;
      // Zero percent is a known progress and is shown; only null takes the sentence without a
      // number.
      return percent === null
        ? t('outline.installing', { server })
        : t('outline.installingPercent', { server, percent });
    }
    case 'loading':
      return t('outline.loading');
    case 'empty':
      return t('outline.noSymbols');
    case 'no-editor':
    // "ready" has no sentence of its own. Naming it here keeps the switch exhaustive, so each
    // state returns a string.
    case 'ready':
      return t('outline.noEditor');
  }
}
