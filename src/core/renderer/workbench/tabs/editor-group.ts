/*
 * Builds a group's bar, buttons and content area and ties them to the hooks of its owner. For
 * three callbacks it stands between the `TabManager` and the hooks, so that the terminal button
 * and the empty note are up to date before the owner hears of a change; the other callbacks pass
 * straight through. The elements are made once in the constructor, and later calls change their
 * classes, attributes and texts.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../ui/kit/element.ts';
import type { IconName } from '../../ui/kit/icon.ts';
import { kitButton, setKitButtonContent } from '../../ui/kit/kit-button.ts';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import type { MenuPoint, Tab, TabManagerCallbacks } from './contract.ts';
import { TabManager } from './tab-manager.ts';

/**
 * Has to be a plain object whose functions do without `this`: some are handed over bare as event
 * handlers, and the spread in the constructor copies just the object's own properties, not methods
 * of a class.
 */
export interface EditorGroupHooks extends TabManagerCallbacks {
  /** The pointer or the focus came into the group. */
  focused(): void;
  togglePreview(): void;
  newTerminal(): void;
  split(): void;
  showMenu(at: MenuPoint): void;
  close(): void;
}

/** One group of the editor area: a tab bar, its buttons, and the content of the active tab. */
export class EditorGroup {
  readonly el: HTMLElement;
  readonly content = element('div', { class: 'group-content' });
  readonly bar = element('div', { class: 'tab-bar', role: 'tablist' });
  readonly tabManager: TabManager;
  readonly #empty = element('p', { class: 'group-empty' });
  readonly #actions = element('div', { class: 'group-actions' });
  readonly #buttons: readonly GroupButton[];
  readonly #preview: HTMLButtonElement;
  readonly #close: HTMLButtonElement;

  constructor(hooks: EditorGroupHooks) {
    const preview = groupButton('tabs.preview', 'book', hooks.togglePreview);
    const terminal = groupButton('tabs.newTerminal', 'add', hooks.newTerminal);
    const split = groupButton('tabs.splitRight', 'split', hooks.split);
    // The menu opens at the lower right corner of the element that has the handler, even if the
    // click landed on something inside it.
    const more = groupButton('tabs.more', 'more', (event) => {
      const { right, bottom } = (event.currentTarget as HTMLElement).getBoundingClientRect();
      hooks.showMenu({ x: right, y: bottom });
    });
    const close = groupButton('tabs.closeGroup', 'close', hooks.close);
    // The order on screen, and the list that `refreshLabels` goes through.
    this.#buttons = [preview, terminal, split, more, close];
    this.#preview = preview.button;
    this.#close = close.button;
    this.#actions.append(...this.#buttons.map(({ button }) => button));
    this.content.append(this.#empty);
    // Both events bubble up from inside. A press that also moves the focus calls `focused` twice,
    // so the hook has to bear repetition.
    this.el = element(
      'section',
      { class: 'editor-group', onpointerdown: hooks.focused, onfocusin: hooks.focused },
      element('div', { class: 'group-bar' }, this.bar, this.#actions),
      this.content,
    );
    // The three functions stand after the spread; before it, the hooks' own would replace them.
    this.tabManager = new TabManager(this.bar, this.content, {
      ...hooks,
      // Without an active tab the kind is undefined, which hides the terminal button as well.
      onActiveChanged: (tab) => {
        terminal.button.classList.toggle('hidden', tab?.kind !== 'terminal');
        hooks.onActiveChanged(tab);
      },
      onEmpty: () => {
        this.#setEmpty(true);
        hooks.onEmpty();
      },
      onNotEmpty: () => {
        this.#setEmpty(false);
        hooks.onNotEmpty();
      },
    });
    // The state of a group without tabs: no terminal button, the empty note in view, no preview to
    // offer.
    terminal.button.classList.add('hidden');
    this.#setEmpty(true);
    this.setPreviewState(false, false);
    this.refreshLabels();
  }

  get active(): Tab | undefined {
    return this.tabManager.active;
  }

  /** Whether a preview can be shown for the active tab, and whether it is open. */
  setPreviewState(visible: boolean, pressed: boolean): void {
    this.#preview.classList.toggle('hidden', !visible);
    this.#preview.classList.toggle('active', pressed);
    this.#preview.setAttribute('aria-pressed', String(pressed));
  }

  /** Before the group's own buttons. */
  addPluginButton(button: HTMLElement): void {
    // The preview button is the first of the group's own, so plugin buttons stand in the order
    // they were added. They are not in `#buttons`, and `refreshLabels` leaves their texts alone.
    this.#preview.before(button);
  }

  /** An empty group can be closed, unless it is the only one. */
  setClosable(closable: boolean): void {
    this.#close.classList.toggle('hidden', !closable);
  }

  refreshLabels(): void {
    for (const { button, key, icon } of this.#buttons) setKitButtonContent(button, { label: t(key), icon });
    this.#empty.textContent = t('tabs.empty');
    this.bar.setAttribute('aria-label', t('tabs.bar'));
    this.tabManager.refreshLabels();
  }

  #setEmpty(empty: boolean): void {
    this.#empty.classList.toggle('hidden', !empty);
  }
}

/**
 * Key and icon stay with the button, because its content is set again from both when the labels
 * are refreshed.
 */
interface GroupButton {
  readonly button: HTMLButtonElement;
  readonly key: MessageKey;
  readonly icon: IconName;
}

function groupButton(key: MessageKey, icon: IconName, onClick: (event: MouseEvent) => void): GroupButton {
  return { button: kitButton({ label: t(key), icon, onClick }), key, icon };
}
