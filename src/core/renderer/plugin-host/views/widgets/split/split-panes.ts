/*
 * Sizes the first of a split's two children and agrees on the ratio with the plugin through
 * revisions. A ratio chosen by the person is drawn at once and sent with the next revision number;
 * the plugin's operation with that number confirms it, and a timer takes it back otherwise. Only
 * one revision is pending at a time, so later moves are remembered and sent after the
 * confirmation. Operations record the state, and the children are looked up once they have been
 * applied.
 */
import type { PluginViewSplitPane } from '#contracts/plugin-api/views/operations/widget-properties.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import { setAttribute } from '../../../../ui/kit/element.ts';
import type { SurfaceWidget, ViewSurface } from '../../surface/contract.ts';
import { clamp, NodeDrawings } from '../drawings.ts';
import { SPLIT_PANE_CONFIRM_TIMEOUT_MS } from '../limits.ts';
import { createSeparator, type SeparatedPane } from './separator.ts';
import { liveLabel } from '../../../../ui/kit/live-label.ts';

/** The split panes of one view. Their two children stay the plugin's; only the separator is the window's. */
export class PluginViewSplitPanes extends NodeDrawings<SplitPane> {
  readonly #clock: Clock;

  readonly ops: NonNullable<SurfaceWidget['ops']> = {
    'split-pane': ({ id, props }) => {
      const pane = this.drawings.get(id);
      if (pane) pane.confirm(props);
      else this.drawings.set(id, new SplitPane(this.surface, id, props, this.#clock));
    },
  };

  constructor(surface: ViewSurface, clock: Clock) {
    super(surface);
    this.#clock = clock;
  }

  afterApply(): void {
    // The operations of one batch may add, remove or reorder children, so a pane's two children
    // can be counted only after all of them.
    for (const pane of this.drawings.values()) pane.place();
  }
}

/** A ratio that the person chose is drawn at once, and stays only if the plugin confirms its revision in time. */
class SplitPane implements SeparatedPane {
  readonly element: HTMLElement;
  confirmed: PluginViewSplitPane;
  provisional: number;
  readonly #surface: ViewSurface;
  readonly #nodeId: number;
  readonly #clock: Clock;
  /**
   * Runs before the constructor has set the other fields. That works because createSeparator only
   * keeps the pane and reads it in event handlers.
   */
  readonly #separator = createSeparator(this);
  /** The child that has the ratio as its size. */
  #first: HTMLElement | undefined;
  #pending: number | undefined;
  /** Its confirmation is late, and still welcome. */
  #abandoned: number | undefined;
  #cancelTimer: CancelTimer | undefined;
  /** The person has moved the separator again while a revision was pending. */
  #isDirty = false;
  /**
   * Limits the report to one for each time the count goes wrong. It is reset when there are two
   * children again.
   */
  #isReported = false;

  constructor(surface: ViewSurface, nodeId: number, split: PluginViewSplitPane, clock: Clock) {
    this.element = surface.element(nodeId);
    this.confirmed = split;
    this.provisional = split.ratioPermille;
    this.#surface = surface;
    this.#nodeId = nodeId;
    this.#clock = clock;
    liveLabel(this.#separator, (separator) => (separator.ariaLabel = separator.title = t('plugins.splitSeparator')));
  }

  place(): void {
    // Leaves out the separator, which stands among the children but has no id on the surface.
    const children = [...this.element.children].filter((child) => this.#surface.idOf(child) !== undefined);
    if (children.length !== 2) {
      if (!this.#isReported) this.#violation(`has ${children.length} children, not two`);
      this.#isReported = true;
      return;
    }
    const first = children[0] as HTMLElement;
    this.#isReported = false;
    // Putting it in again at the same place would cost it the focus and a running drag, so it is
    // moved only when it isn't there.
    if (first.nextSibling !== this.#separator) first.after(this.#separator);
    // The former first child would otherwise keep its width or height in its new place.
    if (first !== this.#first) this.#unsize();
    this.#first = first;
    this.draw(this.provisional);
  }

  draw(ratio: number): void {
    const { orientation, minFirstPermille, minSecondPermille } = this.confirmed;
    const isRow = orientation === 'horizontal';
    const separator = this.#separator;
    // Minimums of 200 and 300 allow 200 to 700, so a ratio of 900 becomes 700.
    this.provisional = clamp(Math.round(ratio), minFirstPermille, 1000 - minSecondPermille);
    this.element.dataset['viewSplit'] = orientation;
    this.element.classList.add(`plugin-split-pane-${orientation}`);
    separator.classList.add('plugin-split-separator', `plugin-split-${orientation}`);
    const attributes = {
      'aria-orientation': isRow ? 'vertical' : 'horizontal',
      'aria-valuemin': Math.round(minFirstPermille / 10),
      'aria-valuemax': Math.round((1000 - minSecondPermille) / 10),
      'aria-valuenow': Math.round(this.provisional / 10),
    };
    for (const [name, value] of Object.entries(attributes)) setAttribute(separator, name, value);
    this.#first?.style.setProperty(isRow ? 'width' : 'height', `${this.provisional / 10}%`);
  }

  settle(ratio: number): void {
    this.draw(ratio);
    // The newest ratio stays in provisional, so a mark is enough however many moves follow.
    if (this.#pending !== undefined) return void (this.#isDirty = true);
    if (this.provisional === this.confirmed.ratioPermille) return;
    const splitRevision = this.confirmed.splitRevision + 1;
    this.#pending = splitRevision;
    // The number is kept as abandoned, not forgotten, so that a late confirmation isn't taken for
    // a violation. Until then the ratio goes back to the confirmed one, and moves made in between
    // are dropped.
    this.#cancelTimer = this.#clock.after(SPLIT_PANE_CONFIRM_TIMEOUT_MS, () => {
      this.#abandoned = splitRevision;
      this.#pending = undefined;
      this.#isDirty = false;
      this.draw(this.confirmed.ratioPermille);
    });
    this.#surface.emit(this.#nodeId, 'split-resize', { ratioPermille: this.provisional, splitRevision });
  }

  confirm(split: PluginViewSplitPane): void {
    const { splitRevision } = split;
    // With revision 4 confirmed and 5 pending, 5 confirms and 4 is a mere redraw with other
    // properties. Any other number is a violation and changes nothing.
    const confirms = splitRevision === (this.#pending ?? this.#abandoned);
    if (!confirms && splitRevision !== this.confirmed.splitRevision) {
      const expected = this.#pending ?? this.confirmed.splitRevision;
      return this.#violation(`drew splitRevision ${splitRevision}; the host is at ${expected}`);
    }
    // Must come before confirmed is replaced, since the classes and sizes to remove are found by
    // the old orientation.
    if (split.orientation !== this.confirmed.orientation) this.#undraw();
    if (!confirms && this.#pending !== undefined) {
      // The new limits and orientation count, but the ratio of a redraw that knows nothing of the
      // pending one must not replace it. The provisional ratio stays, and place() draws it.
      this.confirmed = { ...split, ratioPermille: this.confirmed.ratioPermille };
      return;
    }
    // Read before the reset below. With nothing pending any more, settle can then send the later
    // move under the next revision, or do nothing if the plugin has confirmed that very ratio.
    const wasDirty = this.#isDirty;
    this.#cancelTimer?.();
    this.#pending = this.#abandoned = undefined;
    this.#isDirty = false;
    this.confirmed = split;
    // The separator stays under a pointer that is moving it.
    if (this.#separator.classList.contains('drag')) return;
    if (wasDirty) this.settle(this.provisional);
    else this.draw(split.ratioPermille);
  }

  dispose(): void {
    // A timer that fired later would draw into an element that no longer belongs to this pane.
    this.#cancelTimer?.();
    this.#separator.remove();
    this.#undraw();
  }

  #undraw(): void {
    const { orientation } = this.confirmed;
    delete this.element.dataset['viewSplit'];
    this.element.classList.remove(`plugin-split-pane-${orientation}`);
    this.#separator.classList.remove(`plugin-split-${orientation}`);
    this.#unsize();
  }

  #unsize(): void {
    for (const name of ['width', 'height']) this.#first?.style.removeProperty(name);
  }

  #violation(fault: string): void {
    const { ports } = this.#surface;
    ports.onViolation(`${ports.pluginId}/${ports.viewId}: split pane ${this.#nodeId} ${fault}`);
  }
}
