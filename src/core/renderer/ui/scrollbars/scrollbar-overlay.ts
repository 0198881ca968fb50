/*
 * Draws and moves the thumbs of one scrolling element and lets them be dragged. `wake` starts a
 * cycle: `update` reads the geometry and places the thumbs, a frame loop repeats this while
 * anything moves, and a timer hides them once the pointer is elsewhere and no drag runs.
 * `#visible` governs all of it, and `update` may clear it when the element no longer scrolls or is
 * not drawn, so callers check it again afterwards before they start timers or frames.
 */
import { element } from '../kit/element.ts';
import { CALM_MS, CORNER, EDGE, FRAME_SLACK_MS, HIDE_DELAY, LOW_ELEMENT, MIN_ELEMENT, MIN_THUMB } from './limits.ts';
import { isFoldedAway, NO_AXES, scrollAxes } from './scroll-axes.ts';

export interface PointerPosition {
  readonly x: number;
  readonly y: number;
}

type Axis = 'vertical' | 'horizontal';

/** The two thumbs of one scrolling element, in a layer above the page. */
export class ScrollbarOverlay {
  readonly #element: Element;
  readonly #pointer: () => PointerPosition | undefined;
  readonly #vertical = element('div', { class: 'cscroll-thumb cscroll-v' });
  readonly #horizontal = element('div', { class: 'cscroll-thumb cscroll-h' });
  readonly #listeners = new AbortController();
  /** Under a pointer that rests nothing else tells that the element is hidden, say with its tab. */
  readonly #resized = new ResizeObserver(() => this.#visible && this.update());
  #hideTimer: ReturnType<typeof setTimeout> | undefined;
  #frame: number | undefined;
  #calmTimer: ReturnType<typeof setTimeout> | undefined;
  /** What the thumbs were placed by. */
  #geometry = '';
  #visible = false;
  /**
   * Present while a thumb is dragged; aborting it is the one way a drag ends.
   */
  #drag: AbortController | undefined;
  #updatedAt = Number.NEGATIVE_INFINITY;

  constructor(scroller: Element, layer: Element, pointer: () => PointerPosition | undefined) {
    this.#element = scroller;
    this.#pointer = pointer;
    layer.append(this.#vertical, this.#horizontal);
    const { signal } = this.#listeners;
    scroller.addEventListener('scroll', () => this.wake(), { passive: true, signal });
    for (const [thumb, axis] of [
      [this.#vertical, 'vertical'],
      [this.#horizontal, 'horizontal'],
    ] as const) {
      thumb.addEventListener('pointerdown', (event) => this.startDrag(event, axis), { signal });
      thumb.addEventListener('pointerenter', () => this.wake(), { signal });
    }
  }

  /** Shows the thumbs until nothing has happened for a while. */
  wake(): void {
    if (this.#listeners.signal.aborted || isFoldedAway(this.#element)) return;
    // Set before `update`, which shows thumbs only while this is true.
    this.#visible = true;
    this.update();
    // `update` has hidden everything if there is nothing to scroll; a loop or timer started now
    // would run for nothing.
    if (!this.#visible) return;
    this.#resized.observe(this.#element);
    this.startLoop();
    this.scheduleHide();
  }

  scheduleHide(): void {
    clearTimeout(this.#hideTimer);
    this.#hideTimer = setTimeout(() => {
      // The delay alone does not hide: a drag or a pointer over the element or a visible thumb
      // renews the timer instead.
      if (!this.#drag && !this.pointerOver()) {
        this.#hide();
        return;
      }
      // Under a pointer that rests the thumbs stay, but not every frame has to look after them.
      this.stopLoop();
      this.update();
      if (this.#visible) this.scheduleHide();
    }, HIDE_DELAY);
  }

  pointerOver(): boolean {
    const pointer = this.#pointer();
    if (!pointer || isFoldedAway(this.#element)) return false;
    return [this.#element, ...this.#thumbs().filter((thumb) => thumb.classList.contains('visible'))].some((target) => {
      const box = target.getBoundingClientRect();
      return pointer.x >= box.left && pointer.x <= box.right && pointer.y >= box.top && pointer.y <= box.bottom;
    });
  }

  /** Follows the element frame by frame while it moves. Once it rests, a look now and then spares the window frames. */
  startLoop(): void {
    clearTimeout(this.#calmTimer);
    this.#frame ??= requestAnimationFrame(() => {
      this.#frame = undefined;
      if (!this.#visible) return;
      const before = this.#geometry;
      // An event handler that read the geometry 3 ms ago is within the slack of 8, so this frame
      // skips the reading and the loop goes on. Only a frame that reads for itself and finds
      // nothing changed slows the loop down to `CALM_MS`.
      const isRead = performance.now() - this.#updatedAt < FRAME_SLACK_MS;
      if (!isRead) this.update();
      if (!this.#visible) return;
      if (isRead || this.#geometry !== before) this.startLoop();
      else this.#calmTimer = setTimeout(() => this.startLoop(), CALM_MS);
    });
  }

  stopLoop(): void {
    clearTimeout(this.#calmTimer);
    if (this.#frame !== undefined) cancelAnimationFrame(this.#frame);
    this.#frame = undefined;
  }

  /** Puts the thumbs where the element and its scroll offset are now. */
  update(): void {
    this.#updatedAt = performance.now();
    const scroller = this.#element;
    const box = scroller.getBoundingClientRect();
    // An element that is not drawn has no rectangles; one that is fixed has them, but no offset parent.
    const drawn = scroller.isConnected && scroller.getClientRects().length > 0;
    const axes = drawn && box.width >= MIN_ELEMENT && box.height >= MIN_ELEMENT ? scrollAxes(scroller) : NO_AXES;
    if (!axes.vertical && !axes.horizontal) {
      // Before `#hide`, since the end of a drag schedules a new hide timer, which `#hide` then
      // clears.
      this.#drag?.abort();
      this.#hide();
      return;
    }
    const corner = axes.vertical && axes.horizontal ? CORNER : 0;
    const showVertical = this.#visible && axes.vertical;
    const showHorizontal = this.#visible && axes.horizontal;
    // Precedes the reading of the thumb's height below, which this class may change.
    this.#horizontal.classList.toggle('thin', box.height < LOW_ELEMENT);
    // All other reading before any writing, so that the layout is computed once.
    const width = showVertical ? this.#vertical.offsetWidth : 0;
    const height = showHorizontal ? this.#horizontal.offsetHeight : 0;
    const { clientHeight, clientWidth, scrollHeight, scrollWidth, scrollTop, scrollLeft } = scroller;
    const extents = [clientHeight, clientWidth, scrollHeight, scrollWidth, scrollTop, scrollLeft];
    // Joined to a string so that the loop can tell by one comparison whether anything moved.
    this.#geometry = [box.x, box.y, box.width, box.height, ...extents].join();
    this.#vertical.classList.toggle('visible', showVertical);
    this.#horizontal.classList.toggle('visible', showHorizontal);
    if (showVertical) {
      const { size, offset } = thumbOnTrack(box.height - corner, clientHeight, scrollHeight, scrollTop);
      place(this.#vertical, { height: size, top: box.top + offset, left: box.right - EDGE - width });
    }
    if (showHorizontal) {
      const { size, offset } = thumbOnTrack(box.width - corner, clientWidth, scrollWidth, scrollLeft);
      place(this.#horizontal, { width: size, left: box.left + offset, top: box.bottom - EDGE - height });
    }
  }

  startDrag(event: PointerEvent, axis: Axis): void {
    // Only the primary button drags.
    if (this.#listeners.signal.aborted || event.button !== 0) return;
    this.#drag?.abort();
    event.preventDefault();
    event.stopPropagation();
    const scroller = this.#element;
    const isVertical = axis === 'vertical';
    const thumb = isVertical ? this.#vertical : this.#horizontal;
    const at = (position: PointerEvent): number => (isVertical ? position.clientY : position.clientX);
    const box = scroller.getBoundingClientRect();
    // The way the thumb can travel, which stands for the whole scroll range. With a box of 400, a
    // thumb of 40 and content of 4000, 360 pixels of travel cover 3600 of scrolling, so each pixel
    // scrolls 10.
    const track = isVertical ? box.height - thumb.offsetHeight : box.width - thumb.offsetWidth;
    const range = isVertical
      ? scroller.scrollHeight - scroller.clientHeight
      : scroller.scrollWidth - scroller.clientWidth;
    // Every move is reckoned from the offset and pointer position at the press, so rounding does
    // not add up over a long drag.
    const startOffset = isVertical ? scroller.scrollTop : scroller.scrollLeft;
    const start = at(event);

    const drag = new AbortController();
    const { signal } = drag;
    this.#drag = drag;
    thumb.classList.add('dragging');
    document.body.classList.add('cscroll-dragging');
    // Runs however the drag ends: pointer released or lost, a new press, an element that stops
    // scrolling, or disposal. In the last case no hide timer may start any more.
    signal.addEventListener('abort', () => {
      thumb.classList.remove('dragging');
      document.body.classList.remove('cscroll-dragging');
      this.#drag = undefined;
      if (!this.#listeners.signal.aborted) this.scheduleHide();
    });
    const move = (position: PointerEvent): void => {
      const offset = startOffset + (track > 0 ? ((at(position) - start) / track) * range : 0);
      if (isVertical) scroller.scrollTop = offset;
      else scroller.scrollLeft = offset;
      this.update();
    };
    // On the window, because the pointer soon leaves the narrow thumb.
    window.addEventListener('pointermove', move, { signal });
    for (const end of ['pointerup', 'pointercancel']) window.addEventListener(end, () => drag.abort(), { signal });
  }

  dispose(): void {
    if (this.#listeners.signal.aborted) return;
    // Aborted before the drag, whose end would otherwise schedule a hide on a disposed overlay.
    this.#listeners.abort();
    this.#drag?.abort();
    this.#hide();
    for (const thumb of this.#thumbs()) thumb.remove();
  }

  #thumbs(): readonly HTMLElement[] {
    return [this.#vertical, this.#horizontal];
  }

  /**
   * Stops all that runs on its own: observer, hide timer, frame and calm timer. It may be called
   * repeatedly, and `wake` starts them again.
   */
  #hide(): void {
    this.#visible = false;
    this.#resized.disconnect();
    clearTimeout(this.#hideTimer);
    this.stopLoop();
    for (const thumb of this.#thumbs()) thumb.classList.remove('visible');
  }
}

/**
 * Needs `whole` to be greater than `shown`, or the offset would divide by zero; `scrollAxes` has
 * made sure of that. A track of 400 showing 400 of 4000 gives a size of 40, and at a scroll offset
 * of 1800 an offset of 1800 / 3600 * 360 = 180.
 */
function thumbOnTrack(track: number, shown: number, whole: number, scrolled: number): { size: number; offset: number } {
  const size = Math.max(MIN_THUMB, (shown / whole) * track);
  return { size, offset: (scrolled / (whole - shown)) * (track - size) };
}

function place(thumb: HTMLElement, pixels: Readonly<Record<string, number>>): void {
  for (const [property, value] of Object.entries(pixels)) thumb.style.setProperty(property, `${Math.round(value)}px`);
}
