/*
 * Turns a press on an icon into a drag and hands the result to `drop`. A listener on each bar
 * starts `followPress`, which keeps the state of that one press and listens on the window until it
 * ends. While the pointer moves, `placeAt` finds the place and only a mark is drawn; no icon
 * changes its position before the release.
 */
import { element } from '../kit/element.ts';
import type { ActivityBar } from './activity-bar.ts';
import type { PanelSide } from './contract.ts';
import { ICON_DRAG_THRESHOLD_PX } from './limits.ts';

export interface IconDragPorts {
  readonly bars: Readonly<Record<PanelSide, ActivityBar>>;
  /** Puts icons before another one, or at the end of a side. */
  drop(keys: readonly string[], side: PanelSide, beforeKey: string | null): void;
  /**
   * Aborting it also ends a drag that is under way, without a drop.
   */
  readonly signal: AbortSignal;
}

interface DropPlace {
  readonly side: PanelSide;
  readonly beforeKey: string | null;
  /** Where the mark is drawn. */
  readonly top: number;
}

const SIDES = ['left', 'right'] as const;

/** Lets a person drag the icons of the activity bars, within a bar and to the other one. */
export function installIconDrag(ports: IconDragPorts): void {
  for (const side of SIDES) {
    const bar = ports.bars[side];
    bar.el.addEventListener(
      'pointerdown',
      (press) => {
        const pressed = press.target as Node;
        const dragged = bar.groups.find(({ el }) => el.contains(pressed));
        // A flyout lies inside the element of its group, so the search above finds a group for a
        // press in there too.
        const isInFlyout = pressed instanceof Element && pressed.closest('.activity-flyout') !== null;
        if (press.button === 0 && dragged && !isInFlyout) followPress(ports, dragged, press);
      },
      { signal: ports.signal },
    );
  }
}

function followPress(ports: IconDragPorts, dragged: ActivityBar['groups'][number], press: PointerEvent): void {
  const drag = new AbortController();
  const signal = AbortSignal.any([drag.signal, ports.signal]);
  const mark = element('div', { class: 'activity-drop-mark', 'aria-hidden': true });
  // Unset until the pointer has moved far enough, so it also tells a drag from a click.
  let place: DropPlace | undefined;

  // Runs after a drop, a cancel and a teardown alike.
  signal.addEventListener('abort', () => {
    mark.remove();
    dragged.el.classList.remove('dragged');
    for (const side of SIDES) ports.bars[side].showIfFilled();
  });
  const move = (event: PointerEvent): void => {
    if (!place) {
      // 3 px across and 3 down are about 4.2, still a click; 3 and 4 make 5 and start the drag.
      const distance = Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY);
      if (distance < ICON_DRAG_THRESHOLD_PX) return;
      dragged.el.classList.add('dragged');
      document.body.append(mark);
      // An empty bar is hidden, but takes icons.
      for (const side of SIDES) {
        ports.bars[side].closeFlyouts();
        ports.bars[side].el.classList.remove('hidden');
      }
    }
    place = placeAt(ports.bars, event);
    const bar = ports.bars[place.side].el.getBoundingClientRect();
    Object.assign(mark.style, { left: `${bar.left + 8}px`, top: `${place.top}px`, width: `${bar.width - 16}px` });
  };
  const end = (): void => {
    // Comes first, so that mark and listeners are gone before the icons are rearranged. `place`
    // survives it.
    drag.abort();
    if (!place) return;
    swallowClick();
    ports.drop(dragged.keys, place.side, place.beforeKey);
  };
  const cancel = (): void => drag.abort();
  window.addEventListener('pointermove', move, { signal });
  window.addEventListener('pointerup', end, { signal });
  window.addEventListener('pointercancel', cancel, { signal });
  window.addEventListener('blur', cancel, { signal });
  window.addEventListener('keydown', ({ key }) => key === 'Escape' && cancel(), { capture: true, signal });
}

function placeAt(bars: IconDragPorts['bars'], { clientX, clientY }: PointerEvent): DropPlace {
  // The whole half of the window counts, not just the bar.
  const side = clientX < window.innerWidth / 2 ? 'left' : 'right';
  const bar = bars[side];
  let top = bar.el.getBoundingClientRect().top + 1;
  for (const { el, keys } of bar.groups) {
    const box = el.getBoundingClientRect();
    // With icons at 40–80 and 80–120, a pointer at 65 is past the first middle, 60, but not the
    // second, 100, so the drop goes before the second.
    if (clientY < box.top + box.height / 2) return { side, beforeKey: keys[0] ?? null, top: box.top - 3 };
    top = box.bottom + 1;
  }
  return { side, beforeKey: null, top };
}

/** The click that follows the release would open the icon's panel. */
function swallowClick(): void {
  const done = new AbortController();
  const swallow = (event: MouseEvent): void => event.stopPropagation();
  window.addEventListener('click', swallow, { capture: true, signal: done.signal });
  // A release may bring no click, so the listener can't wait for one; it would swallow a later
  // click.
  setTimeout(() => done.abort(), 0);
}
