/*
 * Draws one tab of the bar and turns what the pointer does on it into calls of the gestures its
 * owner hands in. The tab's record is shared with that owner and only read here, so whoever
 * changes it has to call `refresh` afterwards. Being active is not read from the record and comes
 * through `setActive`. A rename swaps the title for a text field and passes the accepted text to
 * the owner, whose write to the record comes back as a `refresh`.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { visibleText } from '#core/shared/text/visible-text.ts';
import { element } from '../../ui/kit/element.ts';
import type { MenuPoint, Tab } from './contract.ts';

/** Kinds of tabs that a sign before the title tells apart from files. */
const KIND_GLYPH: Readonly<Record<string, string>> = { terminal: '❯', preview: '◨' };

/**
 * These are requests: `TabManager` hands `requestClose` on to its own callbacks, and the tab stays
 * until `closeTab` is called.
 */
export interface TabGestures {
  activate(): void;
  requestClose(): void;
  press(event: PointerEvent): void;
  contextMenu(at: MenuPoint): void;
  /** The person gave the tab a title of their own. */
  rename(title: string): void;
}

/** A tab as the tab bar shows it. */
export class TabView {
  readonly root: HTMLElement;
  readonly #tab: Tab;
  readonly #gestures: TabGestures;
  /**
   * Stays the same element throughout, so a `refresh` during a rename still writes to it while it
   * is out of the page.
   */
  readonly #title = element('span', { class: 'tab-title' });
  readonly #folder = element('span', { class: 'tab-folder' });
  readonly #close = element('span', { class: 'tab-close', 'aria-hidden': true }, '×');
  /**
   * Set while a rename is open. It also tells `finish` whether its field is still the current one.
   */
  #renameField: HTMLInputElement | undefined;

  constructor(tab: Tab, gestures: TabGestures) {
    this.#tab = tab;
    this.#gestures = gestures;
    const glyph = KIND_GLYPH[tab.kind];
    // The pane's `aria-labelledby` points at this id, so the two must change together.
    this.root = element(
      'div',
      {
        id: `${tab.id}-tab`,
        class: 'tab',
        role: 'tab',
        tabindex: -1,
        'aria-selected': false,
        'data-tab-id': tab.id,
        onclick: (event) => {
          if (event.target === this.#close) gestures.requestClose();
          else gestures.activate();
        },
        onauxclick: (event) => {
          if (event.button === 1) gestures.requestClose();
        },
        ondblclick: (event) => {
          if (tab.renamable && event.target !== this.#close) this.startRename();
        },
        onmousedown: (event) => {
          // The middle button would start the browser's own scrolling, and a press on the sign take the focus away.
          if (event.button === 1 || event.target === this.#close) event.preventDefault();
        },
        onpointerdown: (event) => {
          if (event.button === 0 && event.target !== this.#close) gestures.press(event);
        },
        oncontextmenu: (event) => {
          event.preventDefault();
          gestures.contextMenu({ x: event.clientX, y: event.clientY });
        },
      },
      glyph && element('span', { class: 'tab-glyph', 'aria-hidden': true }, glyph),
      this.#title,
      this.#folder,
      element('span', { class: 'tab-dirty', 'aria-hidden': true }, '●'),
      this.#close,
    );
    this.refresh();
  }

  /** Shows what the record says now. */
  refresh(): void {
    const tab = this.#tab;
    const { classList } = this.root;
    this.#title.textContent = visibleText(tab.title);
    this.#folder.textContent = visibleText(tab.folder ?? '');
    classList.toggle('dirty', tab.dirty);
    // A force argument of `undefined` would make `toggle` flip the class at every refresh, hence
    // the comparison.
    classList.toggle('external', tab.external === true);
    classList.toggle('changed-on-disk', tab.diskState === 'changed-on-disk');
    classList.toggle('removed-on-disk', tab.diskState === 'removed-on-disk');
    // The disk state wraps title and folder first and the unsaved mark comes last, as in "a, src:
    // no longer on disk, unsaved".
    const name = describe(tab, visibleText(tab.folder ? `${tab.title}, ${tab.folder}` : tab.title));
    this.root.setAttribute('aria-label', tab.dirty ? t('tabs.unsaved', { title: name }) : name);
    this.root.title = describe(tab, tab.filePath ?? tab.title);
    this.#close.title = t('tabs.close');
  }

  /**
   * The active tab alone gets tab index 0, so the Tab key stops once in the bar.
   */
  setActive(active: boolean): void {
    this.root.classList.toggle('active', active);
    this.root.setAttribute('aria-selected', String(active));
    this.root.tabIndex = active ? 0 : -1;
  }

  /** Puts a text field in place of the title. */
  startRename(): void {
    if (this.#renameField) {
      this.#renameField.select();
      this.#renameField.focus();
      return;
    }
    // Keeps presses and clicks in the field from reaching the root's handlers, which would
    // activate or drag the tab.
    const stop = (event: Event): void => event.stopPropagation();
    const focusBefore = document.activeElement;
    const field = element('input', {
      class: 'tab-rename',
      value: this.#tab.title,
      spellcheck: false,
      onpointerdown: stop,
      onclick: stop,
      ondblclick: stop,
      // Without the stop, keys such as Delete or Home would also reach the key handler of the bar.
      onkeydown: (event) => {
        event.stopPropagation();
        if (event.key === 'Enter') finish(true);
        else if (event.key === 'Escape') finish(false);
      },
      onblur: () => finish(true),
    });
    const finish = (accepted: boolean): void => {
      // Enter and the loss of focus can both end one rename; the second call stops here.
      if (this.#renameField !== field) return;
      this.#renameField = undefined;
      // Must be read before the swap, because a removed field no longer has the focus. If the
      // focus went elsewhere, it is left there.
      const hadFocus = document.activeElement === field;
      field.replaceWith(this.#title);
      if (hadFocus && focusBefore instanceof HTMLElement) focusBefore.focus();
      const title = field.value.trim();
      // An unchanged title is not reported: `rename` drops the title key, and the tab would stop
      // following the language.
      if (accepted && title !== '' && title !== this.#tab.title) this.#gestures.rename(title);
    };
    this.#renameField = field;
    this.#title.replaceWith(field);
    field.focus();
    field.select();
  }
}

/**
 * A disk state wins over `external`, so at most one of these notes is added.
 */
function describe(tab: Tab, title: string): string {
  if (tab.diskState === 'changed-on-disk') return t('tabs.changedOnDisk', { title });
  if (tab.diskState === 'removed-on-disk') return t('tabs.removedOnDisk', { title });
  return tab.external ? t('tabs.external', { title }) : title;
}
