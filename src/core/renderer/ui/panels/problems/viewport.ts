import { element } from '../../kit/element.ts';
import { PressGuard } from '../../kit/press-guard.ts';
import { reconcileChildren } from '../../kit/reconcile-children.ts';
import { ProblemHeights } from './heights.ts';
import { ASSUMED_LIST_HEIGHT_PX, OVERSCAN_ROWS } from './limits.ts';
import type { ProblemProjection, ProblemRow } from './projection.ts';

/** The control of a row that has the keyboard focus. */
interface FocusedControl {
  readonly key: string;
  /** Of the assistant's buttons. */
  readonly action: string | undefined;
}

/**
 * The list of problems, of which only the rows near the visible area are in the page. What the person looks at and what
 * has the focus stay where they are when the rows change.
 */
export class ProblemsViewport {
  readonly #list: HTMLElement;
  readonly #create: (row: ProblemRow) => HTMLElement;
  readonly #content = element('div', { class: 'problems-virtual-content' });
  readonly #listeners = new AbortController();
  readonly #observer: ResizeObserver;
  readonly #press: PressGuard;
  readonly #mounted = new Map<number, HTMLElement>();
  readonly #positions = new Map<Element, number>();
  #projection: ProblemProjection | undefined;
  #heights = new ProblemHeights([0]);
  #active = -1;
  /** Known here, since asking the page for them after a change makes it compute its layout at once. */
  #scrollTop = 0;
  #height = ASSUMED_LIST_HEIGHT_PX;
  #frame: number | undefined;

  constructor(list: HTMLElement, create: (row: ProblemRow) => HTMLElement) {
    this.#list = list;
    this.#create = create;
    this.#press = new PressGuard(list, this.#listeners.signal);
    list.prepend(this.#content);
    list.addEventListener('scroll', () => this.#schedule(), { passive: true, signal: this.#listeners.signal });
    this.#observer = new ResizeObserver((reports) => this.#onResize(reports));
    this.#observer.observe(list);
  }

  /**
   * Shows other rows, with an entry marked as the active one (-1 marks none). The row at the top edge and the focus stay,
   * as far as they are still there.
   */
  update(projection: ProblemProjection | undefined, active = -1): void {
    if (!this.#listeners.signal.aborted) this.#press.redraw(() => this.#show(projection, active));
  }

  #show(projection: ProblemProjection | undefined, active: number): void {
    const focused = this.#focusedControl();
    const before = this.#projection;
    const anchorRow = this.#heights.at(this.#scrollTop);
    const anchorKey = before?.rows[anchorRow]?.key;
    const intoAnchor = this.#scrollTop - this.#heights.offset(anchorRow);
    const focusKey = focused && projection && successorOf(focused.key, before, projection);

    this.#unmountAll();
    this.#projection = projection;
    this.#heights = new ProblemHeights(projection?.offsets ?? [0]);
    this.#active = active;
    const anchorNow = anchorKey === undefined ? undefined : projection?.byKey.get(anchorKey);
    const scrollTop = anchorNow === undefined ? this.#scrollTop : this.#heights.offset(anchorNow) + intoAnchor;
    this.#scrollToOffset(scrollTop);
    this.render(focusKey);
    if (focusKey === undefined) return;
    const row = this.#mounted.get(projection?.byKey.get(focusKey) ?? -1);
    // The row comes first: its actions are there only while it has the focus.
    row?.querySelector<HTMLElement>('.problems-row')?.focus({ preventScroll: true });
    if (!focused?.action) return;
    row?.querySelector<HTMLElement>(`[data-problem-action="${focused.action}"]`)?.focus({ preventScroll: true });
  }

  /** Makes an entry the active one and brings it into sight. */
  select(entryIndex: number): void {
    this.#active = entryIndex;
    const row = this.#projection?.entries[entryIndex]?.row;
    if (row !== undefined) {
      const [top, bottom] = [this.#heights.offset(row), this.#heights.offset(row + 1)];
      if (top < this.#scrollTop) this.#scrollToOffset(top);
      else if (bottom > this.#scrollTop + this.#height) this.#scrollToOffset(bottom - this.#height);
    }
    this.render();
  }

  /** Gives the keyboard focus to an entry in sight. */
  focus(entryIndex: number): void {
    const row = this.#mounted.get(this.#projection?.entries[entryIndex]?.row ?? -1);
    row?.querySelector<HTMLElement>('.problems-row')?.focus({ preventScroll: true });
  }

  /** `pin` is the key of a row to mount even out of sight. */
  render(pin = this.#focusedControl()?.key): void {
    if (this.#listeners.signal.aborted) return;
    const { count } = this.#heights;
    const wanted = new Set<number>();
    if (count > 0) {
      const first = Math.max(0, this.#heights.at(this.#scrollTop) - OVERSCAN_ROWS);
      const last = Math.min(count - 1, this.#heights.at(this.#scrollTop + this.#height) + OVERSCAN_ROWS);
      for (let position = first; position <= last; position += 1) wanted.add(position);
      const pinned = pin === undefined ? undefined : this.#projection?.byKey.get(pin);
      if (pinned !== undefined) wanted.add(pinned);
    }
    for (const [position, row] of this.#mounted) if (!wanted.has(position)) this.#unmount(position, row);
    for (const position of wanted) if (!this.#mounted.has(position)) this.#mount(position);
    for (const [position, row] of this.#mounted) {
      row.style.top = `${this.#heights.offset(position)}px`;
      const button = row.querySelector<HTMLElement>('.problems-row');
      button?.classList.toggle('active', button.dataset['index'] === String(this.#active));
    }
    const inOrder = [...this.#mounted].toSorted(([one], [other]) => one - other);
    reconcileChildren(
      this.#content,
      inOrder.map(([, row]) => row),
    );
  }

  /** Takes in measured heights without moving what is in sight. */
  measure(pairs: readonly (readonly [row: number, height: number])[]): void {
    const top = this.#heights.at(this.#scrollTop);
    const into = this.#scrollTop - this.#heights.offset(top);
    const changed = pairs.filter(([row, height]) => this.#heights.measure(row, height));
    if (changed.length === 0) return;
    this.#scrollToOffset(this.#heights.offset(top) + into);
    this.render();
  }

  dispose(): void {
    this.#listeners.abort();
    if (this.#frame !== undefined) cancelAnimationFrame(this.#frame);
    this.#observer.disconnect();
    this.#unmountAll();
    this.#content.remove();
  }

  #onResize(reports: readonly ResizeObserverEntry[]): void {
    const pairs: (readonly [number, number])[] = [];
    for (const { target, borderBoxSize, contentRect } of reports) {
      const position = this.#positions.get(target);
      if (position !== undefined) pairs.push([position, borderBoxSize[0]?.blockSize ?? contentRect.height]);
      if (target !== this.#list) continue;
      this.#height = contentRect.height || ASSUMED_LIST_HEIGHT_PX;
      this.#schedule();
    }
    this.measure(pairs);
  }

  #schedule(): void {
    this.#frame ??= requestAnimationFrame(() => {
      this.#frame = undefined;
      this.#scrollTop = this.#list.scrollTop;
      this.render();
    });
  }

  /** Also gives the content its height. Past the end the last rows are shown. */
  #scrollToOffset(offset: number): void {
    const total = this.#heights.offset(this.#heights.count);
    this.#scrollTop = Math.max(0, Math.min(offset, total - this.#height));
    this.#content.style.height = `${total}px`;
    this.#list.scrollTop = this.#scrollTop;
  }

  #mount(position: number): void {
    const row = this.#projection?.rows[position];
    if (!row) return;
    const made = this.#create(row);
    made.dataset['problemKey'] = row.key;
    this.#mounted.set(position, made);
    this.#positions.set(made, position);
    this.#observer.observe(made);
  }

  #unmount(position: number, row: HTMLElement): void {
    this.#observer.unobserve(row);
    this.#mounted.delete(position);
    this.#positions.delete(row);
    row.remove();
  }

  #unmountAll(): void {
    for (const [position, row] of this.#mounted) this.#unmount(position, row);
  }

  #focusedControl(): FocusedControl | undefined {
    const focused = document.activeElement;
    if (!(focused instanceof HTMLElement) || !this.#content.contains(focused)) return undefined;
    const key = focused.closest<HTMLElement>('[data-problem-key]')?.dataset['problemKey'];
    return key === undefined ? undefined : { key, action: focused.dataset['problemAction'] };
  }
}

/** The row that takes over the focus: the same one, or the problem that stands in its place now. */
function successorOf(
  key: string,
  before: ProblemProjection | undefined,
  projection: ProblemProjection,
): string | undefined {
  if (projection.byKey.has(key)) return key;
  const row = before?.rows[before.byKey.get(key) ?? -1];
  if (row?.kind !== 'entry') return undefined;
  return (projection.entries[row.index] ?? projection.entries.at(-1))?.key;
}
