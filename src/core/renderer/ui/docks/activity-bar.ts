/*
 * Draws the icons at one window edge and reports presses through the toggle callback. A layout
 * turns each group into either its lone button or a main button with a flyout, and keeps the
 * result for painting, focus and drags. Main buttons get their name and icon when the active key
 * is painted, so paintActive has to follow a layout. One timer serves all flyouts, and opening one
 * closes the others.
 */
import { element } from '../kit/element.ts';
import { reconcileChildren } from '../kit/reconcile-children.ts';
import type { PanelSide } from './contract.ts';
import { createIconButton, applyPluginIcon, entryLabel, labelButton, type DockEntry } from './dock-entry.ts';
import { FLYOUT_CLOSE_DELAY_MS } from './limits.ts';

export interface EntryGroup {
  /** The plugin's name as people know it. */
  readonly name: string;
  readonly entries: readonly DockEntry[];
}

/**
 * For a single entry `el` is that entry's own button, and main and flyout are absent; otherwise
 * `el` wraps both.
 */
interface Drawn extends EntryGroup {
  readonly el: HTMLElement;
  /** Stands for all icons of a group that has several. */
  readonly main?: HTMLButtonElement | undefined;
  readonly flyout?: HTMLElement | undefined;
}

/** The icons at one edge of the window. Several icons of a plugin share one, with the others in a flyout beside it. */
export class ActivityBar {
  readonly el: HTMLElement;
  readonly #side: PanelSide;
  readonly #toggle: (entry: DockEntry) => void;
  readonly #footer = element('div', { class: 'activity-footer' });
  #groups: readonly Drawn[] = [];
  #closeTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(el: HTMLElement, side: PanelSide, toggle: (entry: DockEntry) => void, signal: AbortSignal) {
    this.el = el;
    this.#side = side;
    this.#toggle = toggle;
    el.addEventListener('keydown', (event) => this.#onKey(event), { signal });
  }

  layout(groups: readonly EntryGroup[], footer: readonly HTMLElement[]): void {
    // Has to come first: it works on the old groups, which the next line replaces, and it stops a
    // pending timer.
    this.closeFlyouts();
    this.#groups = groups.map((group) => this.#drawGroup(group));
    this.#footer.replaceChildren(...footer);
    // An empty footer is left out, since the bar counts as filled while it has any child.
    reconcileChildren(this.el, [...this.#groups.map(({ el }) => el), ...(footer.length > 0 ? [this.#footer] : [])]);
    this.showIfFilled();
  }

  showIfFilled(): void {
    this.el.classList.toggle('hidden', this.el.childElementCount === 0);
  }

  /**
   * A group's main button takes on the label and icon of its active entry. With none active it
   * shows the first entry's icon and the count, as in "Name (3)".
   */
  paintActive(activeKey: string | undefined): void {
    for (const { name, entries, main } of this.#groups) {
      for (const { key, button } of entries) button.classList.toggle('active', key === activeKey);
      if (!main) continue;
      const open = entries.find(({ key }) => key === activeKey);
      main.classList.toggle('active', open !== undefined);
      labelButton(main, open ? `${name}: ${entryLabel(open)}` : `${name} (${entries.length})`);
      applyPluginIcon(main, (open ?? entries[0])?.icon ?? '');
    }
  }

  /** The icons in order, each with the element that a drag moves. */
  get groups(): readonly { readonly el: HTMLElement; readonly keys: readonly string[] }[] {
    return this.#groups.map(({ el, entries }) => ({ el, keys: entries.map(({ key }) => key) }));
  }

  focus(key: string): void {
    const group = this.#groups.find(({ entries }) => entries.some((entry) => entry.key === key));
    // An entry inside a flyout may not be visible, so its group's main button is focused in its
    // place.
    if (group) (group.main ?? group.entries[0]?.button)?.focus();
  }

  closeFlyouts(): void {
    clearTimeout(this.#closeTimer);
    for (const { flyout, el } of this.#groups) if (flyout) el.classList.remove('open');
  }

  #drawGroup(group: EntryGroup): Drawn {
    const [first] = group.entries;
    if (first && group.entries.length === 1) return { ...group, el: first.button };
    const main = createIconButton(() => {
      this.closeFlyouts();
      const open = group.entries.find(({ button }) => button.classList.contains('active'));
      // A press on the main button toggles the active entry if the group has one, otherwise the
      // first.
      const shown = open ?? first;
      if (shown) this.#toggle(shown);
    });
    main.classList.add('activity-group-btn');
    const flyout = element(
      'div',
      { class: 'activity-flyout' },
      element('div', { class: 'activity-flyout-head' }, group.name),
      ...group.entries.map((entry) => flyoutRow(entry)),
    );
    const el = element('div', { class: 'activity-group' }, main, flyout);
    const drawn: Drawn = { ...group, el, main, flyout };
    // The flyout lies inside `el`, so moving from the button onto it and crossing the gap counts
    // as entering again, which cancels the scheduled close.
    el.addEventListener('pointerenter', () => this.#openFlyout(drawn));
    el.addEventListener('pointerleave', () => this.#scheduleClose());
    main.addEventListener('focus', () => this.#openFlyout(drawn));
    el.addEventListener('focusout', ({ relatedTarget }) => {
      // relatedTarget is null when the focus goes to nothing on the page; that closes the flyout
      // too.
      if (!(relatedTarget instanceof Node && el.contains(relatedTarget))) this.closeFlyouts();
    });
    return drawn;
  }

  #openFlyout({ el, main, flyout }: Drawn): void {
    this.closeFlyouts();
    if (!main || !flyout) return;
    // The class comes before the measuring below, so that offsetHeight is that of the open flyout.
    el.classList.add('open');
    const button = main.getBoundingClientRect();
    // Keeps 8 px free below and at least 4 above. In a window 600 high, a flyout of 200 beside a
    // button at 500 goes to min(500, 392) = 392. If it is too tall to fit, the 4 at the top wins.
    const top = Math.max(4, Math.min(button.top, window.innerHeight - flyout.offsetHeight - 8));
    flyout.style.top = `${Math.round(top)}px`;
    if (this.#side === 'left') flyout.style.left = `${Math.round(button.right + 6)}px`;
    else flyout.style.right = `${Math.round(window.innerWidth - button.left + 6)}px`;
  }

  /**
   * The delay gives the pointer time to reach the flyout; a new leave restarts it.
   */
  #scheduleClose(): void {
    clearTimeout(this.#closeTimer);
    this.#closeTimer = setTimeout(() => this.closeFlyouts(), FLYOUT_CLOSE_DELAY_MS);
  }

  /**
   * Up and down go round through the visible buttons, those of an open flyout included. From the
   * last of 4, down gives (3 + 1 + 4) % 4 = 0. Keys with a modifier are left alone.
   */
  #onKey(event: KeyboardEvent): void {
    if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return;
    if (event.key === 'Escape') this.closeFlyouts();
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    if (!step) return;
    const buttons = Array.from(this.el.querySelectorAll('button')).filter((button) => button.checkVisibility());
    const at = buttons.findIndex((button) => button === document.activeElement);
    event.preventDefault();
    buttons[(at + step + buttons.length) % buttons.length]?.focus();
  }
}

function flyoutRow(entry: DockEntry): HTMLElement {
  const { button } = entry;
  return element(
    'div',
    {
      class: 'activity-flyout-item',
      // A press beside the button, such as on the label, is passed on to it. The click made here
      // bubbles back to this row with the button as its target, and the check then stops it from
      // repeating.
      onclick: ({ target }) => {
        if (!(target instanceof Node && button.contains(target))) button.click();
      },
    },
    button,
    element('span', { class: 'activity-flyout-label' }, entryLabel(entry)),
  );
}
