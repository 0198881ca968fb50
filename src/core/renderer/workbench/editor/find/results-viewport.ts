/*
 * Shows the grouped hits as a virtual list: it works out which rows are in view, creates or reuses
 * their buttons and removes the others from the document. The model supplies row numbers and
 * offsets, and a scale converts between these and the real scroll position. Scrolling and resizing
 * lead to a render in the next frame, while keys and clicks change the active row and render at
 * once. Input passes a check that the list is not locked and that the owner still holds the model.
 * Elements are kept by group and hit index, so they must be dropped whenever the model is
 * replaced.
 */
import type { SearchHit } from '#contracts/shared/channels/search.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { element, type ElementChild } from '../../../ui/kit/element.ts';
import { icon } from '../../../ui/kit/icon.ts';
import type { FindResultGroup, FindResultModel, FindResultRow } from './result-model.ts';
import { scrollScale, type ScrollScale } from './scaled-scroll.ts';

/** View height of a list that is not laid out yet. */
const HIDDEN_VIEW_HEIGHT = 384;
/**
 * Stands in for both heights until a row could be measured.
 */
const USUAL_ROW_HEIGHT = 24;

export interface FindResultsPorts {
  displayPath(path: string): string;
  /** Fills the text of a hit's row. */
  renderText(target: HTMLElement, hit: SearchHit, model: FindResultModel): void;
  open(hit: SearchHit): void;
  /** Whether the owner still holds this model. */
  current(model: FindResultModel): boolean;
}

/**
 * The elements of one file. Hit buttons are made when first needed and kept by hit index, even
 * while they are out of the document.
 */
interface GroupElements {
  readonly el: HTMLElement;
  readonly header: HTMLButtonElement;
  readonly hits: Map<number, HTMLButtonElement>;
}

/** The list of hits, grouped by file and driven by keyboard. Only rows in view stand in the document. */
export class FindResultsViewport {
  readonly #viewport: HTMLElement;
  readonly #ports: FindResultsPorts;
  readonly #content = element('div', { class: 'fif-virtual-content' });
  readonly #groups = new Map<number, GroupElements>();
  readonly #owner = new AbortController();
  /**
   * Row heights may change along with the size, so they are measured again before rendering.
   */
  readonly #resizes = new ResizeObserver(() => {
    this.#measure();
    this.#scheduleRender();
  });
  #model: FindResultModel | null = null;
  /** The row last activated: the list's one stop for the Tab key. */
  #active = { group: 0, hit: -1 };
  /** False while a search runs: clicks and keys would act on results on their way out. */
  #accepted = false;
  #headerHeight = USUAL_ROW_HEIGHT;
  #hitHeight = USUAL_ROW_HEIGHT;
  /**
   * The pending animation frame, or 0 when none is asked for.
   */
  #frame = 0;

  constructor(viewport: HTMLElement, ports: FindResultsPorts) {
    this.#viewport = viewport;
    this.#ports = ports;
    viewport.append(this.#content);
    const { signal } = this.#owner;
    viewport.addEventListener('scroll', () => this.#scheduleRender(), { passive: true, signal });
    viewport.addEventListener('keydown', (event) => this.#keydown(event), { signal });
    this.#resizes.observe(viewport);
  }

  /** Stops taking input until the next update. */
  lock(): void {
    // Handlers that go through the model check now do nothing. Scrolling still renders the old
    // rows.
    this.#accepted = false;
    this.#viewport.setAttribute('aria-busy', 'true');
  }

  /** Begins at the top, or where the list was if it is about the same query. */
  update(model: FindResultModel | null, keepsPlace = false): void {
    // Asked before the elements are dropped, because removing the focused button takes the focus
    // away from the list.
    const hadFocus = this.#viewport.contains(document.activeElement);
    // Read from the old model, before it is replaced below.
    const before = keepsPlace && this.#model?.length ? this.#activeRow(this.#model) : undefined;
    // Matched by path, since the same file may have another index among the new results.
    const group = model?.groups.find(({ path }) => path === before?.group.path);
    this.#model = model;
    this.#accepted = true;
    // The hit is limited to those the file still has: hit 4 of a file that now has three becomes
    // 2. A header stays at -1, and a file that is gone leads to the first header.
    this.#active = { group: group?.index ?? 0, hit: group ? Math.min(before!.hitIndex, group.hits.length - 1) : -1 };
    this.#dropElements();
    // Comes before the render, which reads the scroll position to choose its rows.
    if (!keepsPlace) this.#viewport.scrollTop = 0;
    this.#viewport.removeAttribute('aria-busy');
    this.#measure();
    this.#render();
    // Focus returns only if the list had it, so new results don't take it from elsewhere.
    if (hadFocus && model && model.length > 0) {
      const { group: active, hitIndex } = this.#activeRow(model);
      this.focus(model.ordinal(active, hitIndex));
    }
  }

  /** Builds all rows anew, for instance in another language. */
  refresh(): void {
    // Has to be found while the old buttons still stand in the document.
    const focused = this.#focusedRow();
    this.#dropElements();
    this.#measure();
    this.#render();
    if (focused && this.#model) this.focus(this.#model.ordinal(focused.group, focused.hitIndex));
  }

  /**
   * Makes a row active, scrolls just far enough to show it in full and gives it the focus. Does
   * nothing for a number outside the list or while input is locked.
   */
  focus(ordinal: number): void {
    const model = this.#currentModel();
    const row = model?.rowAt(ordinal);
    if (!model || !row) return;
    // Precedes the render, which gives the active row its place in the Tab order.
    this.#activate(row);
    const scale = this.#scale(model);
    const top = model.offset(ordinal, this.#headerHeight, this.#hitHeight);
    const bottom = top + (row.hitIndex < 0 ? this.#headerHeight : this.#hitHeight);
    // With a view of 400 starting at 100, a row from 480 to 504 ends 4 pixels too low, so the view
    // moves to 104.
    const viewTop = scale.toLogical(this.#viewport.scrollTop);
    if (top < viewTop) this.#viewport.scrollTop = scale.toPhysical(top);
    else if (bottom > viewTop + this.#viewHeight) {
      this.#viewport.scrollTop = scale.toPhysical(bottom - this.#viewHeight);
    }
    // Rendered now and not in the next frame, because a button must be in the document to take the
    // focus.
    this.#render();
    // The scroll position is already right, and the browser's own scrolling could move it again.
    this.#button(row).focus({ preventScroll: true });
  }

  dispose(): void {
    cancelAnimationFrame(this.#frame);
    this.#resizes.disconnect();
    this.#owner.abort();
    this.#model = null;
    this.#dropElements();
    this.#content.remove();
  }

  get #viewHeight(): number {
    return this.#viewport.clientHeight || HIDDEN_VIEW_HEIGHT;
  }

  #scale(model: FindResultModel): ScrollScale {
    return scrollScale(model.height(this.#headerHeight, this.#hitHeight), this.#viewHeight);
  }

  #currentModel(): FindResultModel | null {
    // The one gate for clicks and keys. Rendering does not use it, so a locked list can still be
    // scrolled.
    return this.#accepted && this.#model && this.#ports.current(this.#model) ? this.#model : null;
  }

  #scheduleRender(): void {
    // Several events before the next frame share one render.
    if (this.#frame !== 0) return;
    this.#frame = requestAnimationFrame(() => {
      this.#frame = 0;
      this.#render();
    });
  }

  #render(): void {
    const model = this.#model;
    if (!model || model.length === 0) {
      this.#content.replaceChildren();
      this.#content.style.height = '0';
      return;
    }
    const scale = this.#scale(model);
    const { scrollTop } = this.#viewport;
    const viewTop = scale.toLogical(scrollTop);
    this.#content.style.height = `${scale.physicalSize}px`;
    const first = model.ordinalAt(viewTop, this.#headerHeight, this.#hitHeight);
    // The row at the lower edge is included, even if just its top shows.
    const last = model.ordinalAt(viewTop + this.#viewHeight, this.#headerHeight, this.#hitHeight);
    const rows = Array.from({ length: last - first + 1 }, (_, index) => model.rowAt(first + index)!);
    // The active row stays in the document, so that focus and the Tab key are never lost by scrolling.
    const active = this.#activeRow(model);
    // Compared by group and hit index, as the model returns a new row object for each lookup.
    if (!rows.some((row) => row.group === active.group && row.hitIndex === active.hitIndex)) rows.push(active);
    // Offsets are logical, so the distance from the logical top is added to the real scroll
    // position. Rows keep their heights that way, even when the list is scaled down.
    this.#place(rows, (ordinal) => scrollTop + model.offset(ordinal, this.#headerHeight, this.#hitHeight) - viewTop);
  }

  #place(rows: readonly FindResultRow[], topOf: (ordinal: number) => number): void {
    const model = this.#model!;
    const wanted = new Set<Element>();
    for (const row of rows) {
      const { el, header } = this.#groupElements(row.group);
      // The file's block is placed by its header even when that header is far above the view,
      // because its hits are positioned relative to it.
      const groupTop = topOf(model.ordinal(row.group, -1));
      const button = this.#button(row);
      wanted.add(el).add(button);
      el.style.top = `${groupTop}px`;
      header.setAttribute('aria-expanded', String(!row.group.collapsed));
      // With the block at 300, a header of 30 and hits of 20, hit 2 lies at 370 in the list and so
      // at 70 in its block.
      if (row.hitIndex >= 0) button.style.top = `${topOf(model.ordinal(row.group, row.hitIndex)) - groupTop}px`;
      button.tabIndex = row.group.index === this.#active.group && row.hitIndex === this.#active.hit ? 0 : -1;
      // A button already in place is not appended again, as moving an element in the document
      // would cost it the focus.
      if (button.parentElement !== el) el.append(button);
      if (!el.isConnected) this.#content.append(el);
    }
    // Also removes a header that is out of view from a block whose hits are still shown. The
    // elements stay in the map and return when wanted.
    for (const placed of this.#content.querySelectorAll('.fif-file, [data-row]')) {
      if (!wanted.has(placed)) placed.remove();
    }
  }

  /**
   * Creates the block and header on first use. The header is not yet attached to the block;
   * placing a row does that.
   */
  #groupElements(group: FindResultGroup): GroupElements {
    let elements = this.#groups.get(group.index);
    if (!elements) {
      const header = element(
        'button',
        {
          type: 'button',
          class: 'fif-file-header',
          title: group.path,
          'data-row': `${group.index}:-1`,
          onclick: () => this.#toggle(group),
        },
        element('span', { class: 'fif-caret' }, icon('chevron-right')),
        element('span', { class: 'fif-file-name' }, ...nameAndFolder(this.#ports.displayPath(group.path))),
        element('span', { class: 'v-count fif-file-count' }, group.hits.length),
      );
      elements = { el: element('div', { class: 'fif-file' }), header, hits: new Map() };
      this.#groups.set(group.index, elements);
    }
    return elements;
  }

  #button({ group, hitIndex }: FindResultRow): HTMLButtonElement {
    const { header, hits } = this.#groupElements(group);
    if (hitIndex < 0) return header;
    let button = hits.get(hitIndex);
    if (!button) {
      const hit = group.hits[hitIndex]!;
      const text = element('span', { class: 'fif-text' });
      this.#ports.renderText(text, hit, this.#model!);
      button = element(
        'button',
        {
          type: 'button',
          class: 'fif-hit',
          'data-row': `${group.index}:${hitIndex}`,
          onclick: () => {
            // Buttons of a locked or outdated list remain clickable in the document, so the check
            // happens at the click.
            if (!this.#currentModel()) return;
            this.#activate({ group, hitIndex });
            this.#render();
            this.#ports.open(hit);
          },
        },
        element('span', { class: 'fif-line' }, hit.line + 1),
        text,
      );
      hits.set(hitIndex, button);
    }
    return button;
  }

  #toggle(group: FindResultGroup): void {
    const model = this.#currentModel();
    if (!model) return;
    model.toggle(group);
    // The focus goes to the header, as the hit that had it may just have been hidden. This also
    // renders the changed list.
    this.focus(model.ordinal(group, -1));
  }

  #activate({ group, hitIndex }: FindResultRow): void {
    this.#active = { group: group.index, hit: hitIndex };
  }

  #activeRow(model: FindResultModel): FindResultRow {
    // Needs a model with at least one group, so callers check for an empty one first.
    const group = model.groups[this.#active.group]!;
    // The hits of a collapsed file have no rows, so its header stands in. The stored hit is kept
    // and counts again once the file is opened.
    return { group, hitIndex: group.collapsed ? -1 : this.#active.hit };
  }

  #focusedRow(): FindResultRow | null {
    // Reads the row from the attribute written when the button was made: "2:5" is hit 5 of group
    // 2, and "2:-1" is that group's header.
    const place = document.activeElement?.closest<HTMLElement>('[data-row]');
    if (!this.#model || !place || !this.#viewport.contains(place)) return null;
    const [group, hitIndex] = place.dataset['row']!.split(':').map(Number);
    return { group: this.#model.groups[group!]!, hitIndex: hitIndex! };
  }

  #keydown(event: KeyboardEvent): void {
    const model = this.#currentModel();
    const row = this.#focusedRow();
    if (!model || !row || event.ctrlKey || event.metaKey || event.altKey) return;
    const ordinal = model.ordinal(row.group, row.hitIndex);
    const target = this.#keyTarget(event.key, model, row, ordinal);
    if (target === undefined) return;
    // Reached only for keys the list handles, so others keep their usual effect.
    event.preventDefault();
    // Targets beyond the list are brought back to its ends by the branch below: ArrowUp on row 0
    // asks for -1 and stays at 0.
    if (target === 'toggle') this.#toggle(row.group);
    else this.focus(Math.min(model.length - 1, Math.max(0, target)));
  }

  #keyTarget(key: string, model: FindResultModel, row: FindResultRow, ordinal: number): number | 'toggle' | undefined {
    // A view of 384 with hits of 24 moves by 16 rows. Headers are counted as if they were as high
    // as hits.
    const page = Math.max(1, Math.floor(this.#viewHeight / this.#hitHeight));
    const header = model.ordinal(row.group, -1);
    switch (key) {
      case 'ArrowDown':
        return ordinal + 1;
      case 'ArrowUp':
        return ordinal - 1;
      case 'Home':
        return 0;
      case 'End':
        return model.length - 1;
      case 'PageDown':
        return ordinal + page;
      case 'PageUp':
        return ordinal - page;
      case 'ArrowLeft':
        // Collapses an open file from its header. From a hit it goes to the header, and on a
        // collapsed header it stays there.
        return row.hitIndex < 0 && !row.group.collapsed ? 'toggle' : header;
      case 'ArrowRight':
        // Opens a collapsed file. In an open one it goes to the first hit, from the header as well
        // as from a later hit.
        return row.group.collapsed ? 'toggle' : header + 1;
      default:
        return undefined;
    }
  }

  #measure(): void {
    // Sample rows with the same classes as real ones, so that the styles decide the heights.
    const header = element('button', { type: 'button', class: 'fif-file-header' }, 'M');
    const hit = element('button', { type: 'button', class: 'fif-hit' }, 'M');
    const probe = element('div', { class: 'fif-file fif-probe' }, header, hit);
    this.#content.append(probe);
    // A height of 0, as in a hidden list, keeps the last known value. The offsets and the page
    // size need a height above zero.
    this.#headerHeight = header.offsetHeight || this.#headerHeight;
    this.#hitHeight = hit.offsetHeight || this.#hitHeight;
    probe.remove();
  }

  #dropElements(): void {
    // Both go together: elements left in the map would come back with the texts and handlers of
    // the old results.
    this.#groups.clear();
    this.#content.replaceChildren();
  }
}

/** The name tells a file best, so that it stands first and is never cut for its folder's sake. */
function nameAndFolder(path: string): readonly ElementChild[] {
  const name = baseName(path);
  // Cuts off the name and the separator before it: "src/a.ts" gives "src". A bare "a.ts" gives an
  // empty text, and then no folder element is made.
  const folder = path.slice(0, -name.length - 1);
  return [element('bdi', {}, name), folder && element('bdi', { class: 'fif-file-folder' }, folder)];
}
