// Draws the application menu above a page. Runs in the shell's own world, so the page's scripts neither see it nor answer.
import './popup-menu.css';
import { ChevronRight } from 'lucide-static';
import type { MenuData, MenuEntryData } from '../../services/menu/menu-data.ts';
import { make, makeIcon } from '../elements.ts';

/**
 * Pixels kept free between a menu and the window's edge; a submenu also starts this far above its
 * row.
 */
const EDGE = 4;

/**
 * One open menu. Its index in `levels` is its depth: 0 is the root, whose opener is null.
 */
interface Level {
  readonly menu: HTMLElement;
  readonly rows: readonly HTMLButtonElement[];
  /** The row that opened it. */
  readonly opener: HTMLButtonElement | null;
}

/** Answers the position of the chosen entry, or null when the menu was left. */
function shellMenu({ entries, x, y, styles }: MenuData): Promise<string | null> {
  const { promise, resolve } = Promise.withResolvers<string | null>();
  // Read before the menu takes the focus, so that `finish` can give it back.
  const focused = document.activeElement;
  const layer = make('div', { popover: 'manual' });
  const root = layer.attachShadow({ mode: 'closed' });
  const surface = make('div', { className: 'surface' });
  // The page's policy concerns style elements, but not this.
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(styles);
  root.adoptedStyleSheets = [sheet];
  root.append(surface);
  let levels: readonly Level[] = [];
  /** Opens the submenu of a row. */
  const openers = new Map<Element | null, () => void>();

  function finish(position: string | null): void {
    layer.remove();
    removeEventListener('blur', leave);
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true });
    resolve(position);
  }
  const leave = (): void => finish(null);

  // Keeps the first `depth` levels: with three open, closeTo(1) removes the two submenus and marks
  // their openers as collapsed.
  function closeTo(depth: number): void {
    for (const { menu, opener } of levels.slice(depth)) {
      menu.remove();
      if (opener) opener.ariaExpanded = 'false';
    }
    levels = levels.slice(0, depth);
  }

  function open(shown: readonly MenuEntryData[], opener: HTMLButtonElement | null, left: number, top: number): void {
    const depth = levels.length;
    const parts = shown.map((entry) => (entry.label === '' ? make('hr', {}) : makeRow(entry, depth)));
    const menu = make('div', { className: 'menu', role: 'menu' }, ...parts);
    surface.append(menu);
    // The size is known only once the menu is attached and shown.
    const { width, height } = menu.getBoundingClientRect();
    // A submenu without room at the right goes to the left of its parent.
    const start = opener && left + width > innerWidth ? opener.getBoundingClientRect().left - width : left;
    // In a window 800 wide, a menu of 200 asked for at 700 lands at 596. The outer `max` wins when
    // the menu is wider than the window, so its left edge stays visible.
    menu.style.left = `${Math.max(EDGE, Math.min(start, innerWidth - width - EDGE))}px`;
    menu.style.top = `${Math.max(EDGE, Math.min(top, innerHeight - height - EDGE))}px`;
    // Separators drop out here, so the arrow keys skip them; disabled rows stay reachable.
    const rows = parts.filter((part) => part instanceof HTMLButtonElement);
    levels = [...levels, { menu, rows, opener }];
  }

  function makeRow(entry: MenuEntryData, depth: number): HTMLButtonElement {
    const sign = entry.entries ? makeIcon(ChevronRight) : make('kbd', {}, entry.shortcut);
    const row = make(
      'button',
      { type: 'button', role: 'menuitem', ariaDisabled: String(!entry.enabled), tabIndex: -1 },
      make('span', {}, entry.label),
      sign,
    );
    const enter = (): void => {
      // A pointer that comes back to the row leaves its open submenu as it is.
      if (!entry.entries || row.ariaExpanded === 'true') return;
      closeTo(depth + 1);
      const { right, top } = row.getBoundingClientRect();
      row.ariaExpanded = 'true';
      open(entry.entries, row, right, top - EDGE);
    };
    const enterByKey = (): void => {
      // `enter` opens the submenu synchronously, so its level exists by the next line. If it was
      // open already, only the focus moves.
      enter();
      levels[depth + 1]?.rows[0]?.focus();
    };
    if (entry.entries) {
      Object.assign(row, { ariaHasPopup: 'menu', ariaExpanded: 'false' });
      openers.set(row, enterByKey);
    }
    // Pointer and keyboard share the focus as their position, so arrow keys go on from the row
    // last pointed at.
    row.addEventListener('pointerenter', () => {
      row.focus();
      if (entry.entries) enter();
      else closeTo(depth + 1);
    });
    row.addEventListener('click', (event) => {
      // `aria-disabled` alone doesn't stop clicks, and clicks made by script don't count.
      if (!event.isTrusted || !entry.enabled) return;
      if (entry.entries) enterByKey();
      else finish(entry.position);
    });
    return row;
  }

  function press(event: KeyboardEvent): void {
    event.stopPropagation();
    const current = root.activeElement as HTMLButtonElement | null;
    // Without a focused row `findIndex` gives -1, which becomes the root level.
    const depth = Math.max(
      0,
      levels.findIndex(({ rows }) => rows.some((row) => row === current)),
    );
    const { rows, opener } = levels[depth] as Level;
    const index = rows.findIndex((row) => row === current);
    const moves: Record<string, () => void> = {
      // Both arrows wrap round. With four rows, down from 3 gives 4 % 4 = 0, and up from 0 gives 4
      // - 1 = 3; without a current row (-1) they go to the first and the last.
      ArrowDown: () => rows[(index + 1) % rows.length]?.focus(),
      ArrowUp: () => rows[(index <= 0 ? rows.length : index) - 1]?.focus(),
      Home: () => rows[0]?.focus(),
      End: () => rows.at(-1)?.focus(),
      ArrowRight: () => openers.get(current)?.(),
      ArrowLeft() {
        if (!opener) return;
        closeTo(depth);
        opener.focus();
      },
      // Closes one submenu at a time, and the whole menu from the root.
      Escape: () => (opener ? moves['ArrowLeft']?.() : leave()),
      Tab: leave,
    };
    const move = moves[event.key];
    // Other keys keep their default, so Enter and the space bar click the focused button.
    if (!move || !event.isTrusted) return;
    event.preventDefault();
    move();
  }

  surface.addEventListener('keydown', press);
  surface.addEventListener('pointerdown', (event) => {
    if (event.target === surface) leave();
  });
  addEventListener('blur', leave);
  document.documentElement.append(layer);
  // Must come before `open`: a popover not yet shown has no layout, and every menu would measure
  // as zero.
  layer.showPopover();
  open(entries, null, x, y);
  levels[0]?.rows[0]?.focus();
  return promise;
}

Object.assign(globalThis, { shellMenu });
