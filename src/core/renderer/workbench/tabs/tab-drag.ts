/*
 * Carries a tab by pointer from the press to a drop, with listeners that live only as long as that
 * press. Each move past the threshold works out a fresh target from the groups' boxes on screen
 * and places the mark there. The release measures nothing again but acts on the last target found.
 * The group manager then does the moving, after a split when the target is a side.
 */
import { element } from '../../ui/kit/element.ts';
import type { EditorGroup } from './editor-group.ts';
import type { Side } from './group-layout.ts';
import type { GroupManager, TabPlace } from './group-manager.ts';
import { DRAG_SCROLL_STEP_PX, DRAG_SCROLL_ZONE_PX, DRAG_THRESHOLD_PX, SPLIT_ZONE } from './limits.ts';

/** Where a dragged tab would land: before a tab of a bar, or in a group or a new one at its side. */
type DropTarget =
  | { readonly group: EditorGroup; readonly beforeId: string | null; readonly line: number }
  | { readonly group: EditorGroup; readonly side: Side | null };

/** Follows a press on a tab. Once it moves far enough the tab is carried to where the person lets go. */
export function startTabDrag(groups: GroupManager, dragged: TabPlace, press: PointerEvent): void {
  const ended = new AbortController();
  const { signal } = ended;
  const ghost = element('div', { class: 'tab-ghost', 'aria-hidden': true }, dragged.tab.title);
  const mark = element('div', { class: 'tab-drop-mark', 'aria-hidden': true });
  let target: DropTarget | undefined;

  const end = (): void => {
    ended.abort();
    ghost.remove();
    mark.remove();
    document.body.classList.remove('tab-dragging');
  };
  const move = (event: PointerEvent): void => {
    if (event.pointerId !== press.pointerId) return;
    // The ghost being in the page is the only sign that a drag has begun. A move of 3 by 4 pixels
    // measures exactly 5 and starts one.
    if (!ghost.isConnected) {
      const distance = Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY);
      if (distance < DRAG_THRESHOLD_PX) return;
      document.body.append(ghost, mark);
      document.body.classList.add('tab-dragging');
    }
    ghost.style.translate = `${event.clientX + 12}px ${event.clientY + 12}px`;
    target = findTarget(groups, event);
    showMark(mark, target);
  };
  const drop = (event: PointerEvent): void => {
    if (event.pointerId !== press.pointerId) return;
    // Read before end(), which takes the ghost out of the page.
    const wasDrag = ghost.isConnected;
    end();
    if (!wasDrag) return;
    swallowClick();
    // The tab may have left the groups during the drag, so it is looked up again.
    if (target && groups.findTab(dragged.tab.id)) dropTab(groups, dragged, target);
  };

  // All five listeners hang on one signal, so end() removes them together. Cancel, blur and Escape
  // end the drag without a drop.
  window.addEventListener('pointermove', move, { signal });
  window.addEventListener('pointerup', drop, { signal });
  window.addEventListener('pointercancel', end, { signal });
  window.addEventListener('blur', end, { signal });
  window.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape') return;
      event.preventDefault();
      event.stopPropagation();
      end();
    },
    { signal, capture: true },
  );
}

function dropTab(groups: GroupManager, { tab }: TabPlace, target: DropTarget): void {
  if ('beforeId' in target) groups.moveTab(tab.id, target.group, target.beforeId);
  else if (target.side === null) {
    // Dropped in the middle of its own group, a tab keeps its place; moveTab without a beforeId
    // would reorder it.
    if (groups.findTab(tab.id)?.group !== target.group) groups.moveTab(tab.id, target.group);
  } else {
    // With MAX_GROUPS reached, split gives nothing and the tab stays where it was.
    const created = groups.split(target.side, target.group);
    if (created) groups.moveTab(tab.id, created);
  }
}

function findTarget(groups: GroupManager, { clientX, clientY }: PointerEvent): DropTarget | undefined {
  const group = groups.groups.find(({ el }) => contains(el.getBoundingClientRect(), clientX, clientY));
  if (!group) return undefined;
  const bar = group.bar.getBoundingClientRect();
  if (clientY <= bar.bottom) {
    // Scrolls one step for each move event, so a pointer at rest scrolls nothing. This comes
    // before placeInBar measures the tabs.
    if (clientX < bar.left + DRAG_SCROLL_ZONE_PX) group.bar.scrollLeft -= DRAG_SCROLL_STEP_PX;
    else if (clientX > bar.right - DRAG_SCROLL_ZONE_PX) group.bar.scrollLeft += DRAG_SCROLL_STEP_PX;
    return placeInBar(group, clientX);
  }
  const area = group.content.getBoundingClientRect();
  return { group, side: sideAt((clientX - area.left) / area.width, (clientY - area.top) / area.height) };
}

function placeInBar(group: EditorGroup, x: number): DropTarget {
  const bar = group.bar.getBoundingClientRect();
  const within = (at: number): number => Math.min(Math.max(at, bar.left), bar.right);
  let line = bar.left;
  for (const tab of group.tabManager.all()) {
    const box = group.tabManager.elementOf(tab.id)!.getBoundingClientRect();
    // For a tab from 100 to 200, x = 149 lands before it, while 150 goes on to the next tab.
    if (x < box.left + box.width / 2) return { group, beforeId: tab.id, line: within(box.left) };
    line = box.right;
  }
  return { group, beforeId: null, line: within(line) };
}

/** The side whose zone holds a point given in parts of width and height; null in the middle. */
function sideAt(x: number, y: number): Side | null {
  const distances: readonly (readonly [Side, number])[] = [
    ['left', x],
    ['right', 1 - x],
    ['up', y],
    ['down', 1 - y],
  ];
  // The nearest side wins: x = 0.1, y = 0.05 gives up. On a tie the earlier entry stays, and a
  // distance of exactly SPLIT_ZONE counts as the middle.
  const [side, distance] = distances.reduce((nearest, each) => (each[1] < nearest[1] ? each : nearest));
  return distance < SPLIT_ZONE ? side : null;
}

function showMark(mark: HTMLElement, target: DropTarget | undefined): void {
  mark.classList.toggle('hidden', target === undefined);
  if (!target) return;
  if ('line' in target) {
    const bar = target.group.bar.getBoundingClientRect();
    place(mark, target.line - 1, bar.top + 4, 2, bar.height - 8);
    return;
  }
  const { left, top, width, height } = target.group.content.getBoundingClientRect();
  const { side } = target;
  const isBeside = side === 'left' || side === 'right';
  const isStacked = side === 'up' || side === 'down';
  // Covers the half where the new group would go, or the whole content when side is null.
  place(
    mark,
    side === 'right' ? left + width / 2 : left,
    side === 'down' ? top + height / 2 : top,
    isBeside ? width / 2 : width,
    isStacked ? height / 2 : height,
  );
}

function place(mark: HTMLElement, left: number, top: number, width: number, height: number): void {
  Object.assign(mark.style, { left: `${left}px`, top: `${top}px`, width: `${width}px`, height: `${height}px` });
}

function contains(box: DOMRect, x: number, y: number): boolean {
  // Right and bottom edges are excluded, so a point on a shared edge belongs to one box only.
  return x >= box.left && x < box.right && y >= box.top && y < box.bottom;
}

/** The click that follows the release would activate whatever tab lies under the pointer. */
function swallowClick(): void {
  const done = new AbortController();
  window.addEventListener(
    'click',
    (event) => {
      event.stopPropagation();
      done.abort();
    },
    { capture: true, signal: done.signal },
  );
  // Without a click after the release, the listener would otherwise stay and swallow a later,
  // unrelated one.
  setTimeout(() => done.abort(), 0);
}
