/*
 * Draws a menu at a point of the window, with at most one submenu beside it, and runs the command
 * that is chosen. A module variable holds the open menu, and each way of ending it goes through
 * `closeContextMenu`. The focused element is the current entry for pointer and keyboard alike, as
 * entering an entry with the pointer focuses it. Menu and submenu are siblings in the body, so a
 * test for what lies inside has to ask both.
 */
import { element } from '../kit/element.ts';
import { icon } from '../kit/icon.ts';
import './context-menu.css';

export interface MenuCommand {
  readonly label: string;
  readonly action: () => void;
  readonly disabled?: boolean | undefined;
  /** Why it is off, or what it does. */
  readonly title?: string | undefined;
  /** Keys as people read them. */
  readonly keybinding?: string | undefined;
}

export interface MenuSubmenu {
  readonly label: string;
  /** Commands and separators: there is one level of submenus. */
  readonly submenu: readonly MenuEntry[];
}

export type MenuEntry = 'sep' | MenuCommand | MenuSubmenu;

/** The pointer may cross other entries on its way into the submenu. */
const SUBMENU_CLOSE_DELAY_MS = 250;
/** The least distance from the window's edges. */
const MARGIN = 4;

let openMenu: ContextMenu | undefined;

/**
 * Shows a menu at a point of the window, in place of any other. Its texts are those of this moment. `onClose` runs
 * before the action of a chosen entry.
 */
export function showContextMenu(x: number, y: number, entries: readonly MenuEntry[], onClose?: () => void): void {
  // Closing comes first because it gives the focus back: the new menu notes the focused element
  // while it is constructed, and would otherwise note an entry of the old one.
  closeContextMenu();
  openMenu = new ContextMenu(entries, onClose);
  openMenu.open(x, y);
}

/** The same for a menu that opens at the cursor, whose first entry Enter takes at once. */
export function showCursorMenu(x: number, y: number, entries: readonly MenuEntry[]): void {
  showContextMenu(x, y, entries);
  // `open` focuses the menu's own element, where Enter has no entry to press.
  openMenu?.focusFirst();
}

export function closeContextMenu(): void {
  openMenu?.close();
  openMenu = undefined;
}

/** Whether an event belongs to a menu: one that opened above a dialog or a field leaves both as they are. */
export function isInMenu(target: EventTarget | null): boolean {
  // Submenus have the same class, so this covers them too.
  return target instanceof Element && target.closest('.ctx-menu') !== null;
}

class ContextMenu {
  readonly #menu: HTMLElement;
  /**
   * Its signal removes the window listeners, runs `onClose`, and tells `close` whether it has run
   * already.
   */
  readonly #listeners = new AbortController();
  /**
   * Read during construction, before `open` moves the focus into the menu.
   */
  readonly #focusBefore = document.activeElement;
  #submenu: { readonly menu: HTMLElement; readonly anchor: HTMLElement } | undefined;
  #closeTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(entries: readonly MenuEntry[], onClose: (() => void) | undefined) {
    if (onClose) this.#listeners.signal.addEventListener('abort', onClose, { once: true });
    this.#menu = this.#buildMenu(entries);
  }

  open(x: number, y: number): void {
    const { signal } = this.#listeners;
    // The menu must be in the document before it is placed: until then its width and height are 0.
    document.body.append(this.#menu);
    placeAt(this.#menu, x, y);
    this.#menu.focus({ preventScroll: true });
    // Capturing lets the menu see a press before the pressed element's own handlers could stop it.
    window.addEventListener('pointerdown', (event) => this.#onPress(event), { capture: true, signal });
    window.addEventListener('blur', ({ target }) => target === window && closeContextMenu(), { signal });
  }

  focusFirst(): void {
    this.#menu.querySelector<HTMLElement>('.ctx-item:not([aria-disabled])')?.focus({ preventScroll: true });
  }

  close(): void {
    if (this.#listeners.signal.aborted) return;
    this.#listeners.abort();
    // Asked before the elements go, since removing a focused element loses the focus. If something
    // outside the menu has taken the focus meanwhile, it keeps it.
    const hadFocus = this.#contains(document.activeElement);
    this.#closeSubmenu();
    this.#menu.remove();
    if (hadFocus && this.#focusBefore instanceof HTMLElement) this.#focusBefore.focus({ preventScroll: true });
  }

  /**
   * Builds menus and submenus alike. Each gets the key handler, because keys pressed in the
   * submenu do not bubble through the main menu.
   */
  #buildMenu(entries: readonly MenuEntry[]): HTMLElement {
    return element(
      'div',
      { class: 'ctx-menu', role: 'menu', tabindex: -1, onkeydown: (event) => this.#onKey(event) },
      ...entries.map((entry) => {
        if (entry === 'sep') return element('div', { class: 'ctx-sep', role: 'separator' });
        return 'submenu' in entry ? this.#submenuItem(entry) : this.#commandItem(entry);
      }),
    );
  }

  #commandItem({ label, action, disabled, title, keybinding }: MenuCommand): HTMLElement {
    const item = element(
      'button',
      {
        type: 'button',
        class: 'ctx-item',
        role: 'menuitem',
        tabindex: -1,
        title,
        'aria-description': title,
        'aria-disabled': disabled ? true : undefined,
        onclick() {
          // Only `aria-disabled` marks the button, so it still takes focus and clicks and can show
          // its title; the click has to be refused here.
          if (disabled) return;
          // The focus is back in its old place before the action runs, and a menu that the action
          // opens is not closed again.
          closeContextMenu();
          action();
        },
        onpointerenter: () => {
          item.focus({ preventScroll: true });
          // Entries of the submenu itself must not start its closing.
          if (!this.#submenu?.menu.contains(item)) this.#scheduleSubmenuClose();
        },
      },
      element('span', { class: 'ctx-label' }, ...drawn(label)),
      keybinding && element('span', { class: 'ctx-key' }, keybinding),
    );
    return item;
  }

  #submenuItem({ label, submenu }: MenuSubmenu): HTMLElement {
    // `item` is declared below; that works because `open` runs only on later events.
    const open = (): void => this.#openSubmenuFor(item, submenu);
    const item = element(
      'button',
      {
        type: 'button',
        class: 'ctx-item has-submenu',
        role: 'menuitem',
        tabindex: -1,
        'aria-haspopup': 'menu',
        onclick: open,
        onpointermove: () => this.#keepSubmenu(),
        onpointerenter() {
          item.focus({ preventScroll: true });
          open();
        },
      },
      element('span', { class: 'ctx-label' }, label),
      icon('chevron-right'),
    );
    return item;
  }

  #openSubmenuFor(anchor: HTMLElement, entries: readonly MenuEntry[]): void {
    this.#keepSubmenu();
    // Entering an entry and then clicking it both lead here; the second finds its submenu open and
    // leaves it.
    if (this.#submenu?.anchor === anchor) return;
    this.#closeSubmenu();
    const menu = this.#buildMenu(entries);
    // Listening on the whole submenu also covers its separators, which have no handlers of their
    // own.
    for (const type of ['pointerenter', 'pointermove']) menu.addEventListener(type, () => this.#keepSubmenu());
    document.body.append(menu);
    this.#submenu = { menu, anchor };
    anchor.classList.add('open');
    const box = anchor.getBoundingClientRect();
    // In a window 1000 wide, an anchor from 700 to 900 and a submenu of 150 need 900 + 150 + 4 =
    // 1054, so the submenu goes to 700 - 150 = 550.
    const fits = box.right + menu.offsetWidth + MARGIN <= window.innerWidth;
    placeAt(menu, fits ? box.right : box.left - menu.offsetWidth, box.top - MARGIN);
  }

  #closeSubmenu(): void {
    // A timer left running would close whichever submenu is open when it fires.
    this.#keepSubmenu();
    this.#submenu?.anchor.classList.remove('open');
    this.#submenu?.menu.remove();
    this.#submenu = undefined;
  }

  #scheduleSubmenuClose(): void {
    // Each call starts the delay anew, so crossing several entries leaves one timer.
    this.#keepSubmenu();
    if (this.#submenu) this.#closeTimer = setTimeout(() => this.#closeSubmenu(), SUBMENU_CLOSE_DELAY_MS);
  }

  #keepSubmenu(): void {
    clearTimeout(this.#closeTimer);
  }

  #contains(target: unknown): boolean {
    return target instanceof Node && (this.#menu.contains(target) || this.#submenu?.menu.contains(target) === true);
  }

  #onPress(event: PointerEvent): void {
    if (!this.#contains(event.target)) closeContextMenu();
  }

  #onKey(event: KeyboardEvent): void {
    const inSubmenu = this.#submenu?.menu.contains(event.target as Node) === true;
    const level = inSubmenu ? this.#submenu?.menu : this.#menu;
    // Disabled entries are included, so the arrows stop at them as well.
    const items = [...(level?.querySelectorAll<HTMLElement>('.ctx-item') ?? [])];
    const current = items.indexOf(document.activeElement as HTMLElement);
    // `at` counts negative indexes from the end, and the remainder wraps at the other side: of 4
    // entries, -1 is the last and 4 becomes 0. In an empty menu nothing is focused.
    const focus = (index: number): void => items.at(index % items.length)?.focus();
    switch (event.key) {
      case 'ArrowDown':
        focus(current + 1);
        break;
      case 'ArrowUp':
        // With no entry focused `current` is -1; raised to 0 first, it leads to the last entry and
        // not to the one before it.
        focus(Math.max(current, 0) - 1);
        break;
      case 'Home':
        focus(0);
        break;
      case 'End':
        focus(-1);
        break;
      case 'ArrowRight':
        if (!items[current]?.classList.contains('has-submenu')) return;
        items[current].click();
        this.#submenu?.menu.querySelector<HTMLElement>('.ctx-item')?.focus();
        break;
      case 'ArrowLeft':
        if (!inSubmenu) return;
        // The anchor takes the focus before the submenu goes; otherwise the focus would be lost
        // and the next key would not reach the menu.
        this.#submenu?.anchor.focus();
        this.#closeSubmenu();
        break;
      case 'Escape':
      case 'Tab':
        closeContextMenu();
        break;
      default:
        return;
    }
    // Only handled keys get here. Stopping them keeps an Escape meant for the menu from listeners
    // further up.
    event.preventDefault();
    event.stopPropagation();
  }
}

/** Puts a menu at a point, moved as far as it needs to stay within the window. */
function placeAt(menu: HTMLElement, x: number, y: number): void {
  // With a window 800 wide and a menu of 200, x = 700 becomes 800 - 200 - 4 = 596. The lower bound
  // is applied last, so a menu larger than the window starts at the margin and overflows on the
  // far side.
  const left = Math.min(x, window.innerWidth - menu.offsetWidth - MARGIN);
  const top = Math.min(y, window.innerHeight - menu.offsetHeight - MARGIN);
  menu.style.left = `${Math.max(MARGIN, left)}px`;
  menu.style.top = `${Math.max(MARGIN, top)}px`;
}

/** The light bulb before a fix is drawn: hardly any text font has the character. */
function drawn(label: string): readonly (string | Node)[] {
  const bulb = '\u{1F4A1} ';
  return label.startsWith(bulb) ? [icon('lightbulb'), label.slice(bulb.length)] : [label];
}
