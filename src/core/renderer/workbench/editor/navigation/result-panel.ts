/*
 * Shows a floating list of places next to a point of the editor and gives it the keyboard. Each
 * `show` closes the former panel, builds the new one, measures it in the page and then places it.
 * `#shown` holds the open panel, or nothing, and lets the heading be written again when labels
 * change. Choosing an entry, pressing Escape or moving the focus out closes it.
 */
import type { EditorView } from '@codemirror/view';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../ui/kit/element.ts';

export interface PanelAnchor {
  readonly view: EditorView;
  readonly left: number;
  readonly top: number;
  readonly bottom: number;
}

export interface PanelEntry {
  readonly text: string;
  readonly tooltip: string;
  readonly open: () => void;
}

/** The least distance from the window's edges. */
const MARGIN_PX = 8;

/** Beside a place of the text; in the editor's corner if that is out of view. */
export function anchorFor(view: EditorView, offset: number): PanelAnchor {
  const box = view.dom.getBoundingClientRect();
  const { left, top, bottom } = view.coordsAtPos(offset) ?? { left: box.left, top: box.top, bottom: box.top };
  return { view, left, top, bottom };
}

/** A list of places to choose from, beside the cursor. It has the keyboard, and closes when it loses it. */
export class NavigationResultPanel {
  #shown: { readonly root: HTMLElement; readonly heading: HTMLElement; readonly title: () => string } | undefined;

  show(anchor: PanelAnchor, title: () => string, entries: readonly PanelEntry[], omitted: number): void {
    this.close();
    const buttons = entries.map(({ text, tooltip, open }) => {
      const onclick = (): void => {
        // Closed first, so the panel is already gone when `open` moves the focus.
        this.close();
        open();
      };
      return element(
        'button',
        { type: 'button', class: 'choice-line code-navigation-location', title: tooltip, onclick },
        text,
      );
    });
    const heading = element('div', { class: 'code-navigation-title' });
    const note = omitted > 0 && element('div', { class: 'navigation-note' }, t('navigation.more', { count: omitted }));
    const root: HTMLElement = element(
      'div',
      {
        class: 'code-navigation-panel',
        role: 'dialog',
        tabindex: -1,
        onkeydown: (event) => this.#press(event, buttons, anchor.view),
        // Moving between the buttons keeps the panel. `relatedTarget` is null when the focus goes
        // nowhere, and that closes it too.
        onfocusout: ({ relatedTarget }) => !root.contains(relatedTarget as Node | null) && this.close(),
      },
      heading,
      element('div', { class: 'code-navigation-list' }, ...buttons, note),
    );
    this.#shown = { root, heading, title };
    this.refreshLabels();
    document.body.append(root);
    // The size is known only once the panel is in the page with its heading filled in.
    const { width, height } = root.getBoundingClientRect();
    const fitsBelow = anchor.bottom + height + MARGIN_PX <= innerHeight;
    // In a window 1000 wide, a panel of 300 anchored at 900 moves to 1000 - 300 - 8 = 692.
    root.style.left = `${Math.max(MARGIN_PX, Math.min(anchor.left, innerWidth - width - MARGIN_PX))}px`;
    // Goes above the anchor if there is no room below. The outer `max` keeps the top edge in sight
    // even when the panel is too high for either place.
    root.style.top = `${Math.max(MARGIN_PX, fitsBelow ? anchor.bottom : Math.min(anchor.top, innerHeight) - height)}px`;
    (buttons[0] ?? root).focus();
  }

  refreshLabels(): void {
    if (!this.#shown) return;
    const { root, heading, title } = this.#shown;
    heading.textContent = root.ariaLabel = title();
  }

  close(): void {
    const shown = this.#shown;
    // Cleared before the removal, as that may fire `focusout` and call `close` again.
    this.#shown = undefined;
    shown?.root.remove();
  }

  #press(event: KeyboardEvent, buttons: readonly HTMLElement[], source: EditorView): void {
    const at = buttons.findIndex((button) => button === event.target);
    // The remainder and `at` go round together: of three buttons, 3 % 3 is the first and -1 the
    // last.
    const next = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: -1 }[event.key];
    if (event.key === 'Escape') {
      this.close();
      source.focus();
    } else if (next === undefined) return;
    else buttons.at(next % buttons.length)?.focus();
    event.preventDefault();
  }
}
