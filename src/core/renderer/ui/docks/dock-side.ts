import { element } from '../kit/element.ts';
import { ActivityBar } from './activity-bar.ts';
import type { DockElements, PanelBehavior, PanelSide } from './contract.ts';
import { entryLabel, type DockEntry } from './dock-entry.ts';

export interface DockSidePorts {
  toggle(entry: DockEntry): void;
  readonly signal: AbortSignal;
}

/** One side of the window: its activity bar, and the one place beside it in which a view is open. */
export class DockSide {
  readonly bar: ActivityBar;
  readonly #elements: DockElements;
  readonly #toggle: DockSidePorts['toggle'];
  #open: DockEntry | undefined;

  constructor(side: PanelSide, elements: DockElements, { toggle, signal }: DockSidePorts) {
    this.#elements = elements;
    this.#toggle = toggle;
    this.bar = new ActivityBar(elements.bar, side, toggle, signal);
    elements.close.addEventListener('click', () => this.#closeByButton(), { signal });
  }

  /** The view that is open here. */
  get open(): DockEntry | undefined {
    return this.#open;
  }

  /** Opens a view in place of any other. Answers the body of a panel; a host view shows itself. */
  show(entry: DockEntry): HTMLElement | undefined {
    if (this.#open !== entry) this.#open?.external?.hide();
    this.#open = entry;
    const { panel, content } = this.#elements;
    panel.classList.toggle('hidden', entry.external !== undefined);
    this.paint();
    if (entry.external) {
      entry.external.show();
      return undefined;
    }
    const body = this.bodyOf(entry);
    for (const other of content.children) other.classList.toggle('hidden', other !== body);
    return body;
  }

  hide(): void {
    this.#open?.external?.hide();
    this.leaveEmpty();
  }

  /** Nothing is open here any more; a host view hears nothing of it. */
  leaveEmpty(): void {
    this.#open = undefined;
    this.#elements.panel.classList.add('hidden');
    this.paint();
  }

  /** A host view came on screen by itself. */
  adopt(entry: DockEntry): void {
    this.#open?.external?.hide();
    this.#open = entry;
    this.#elements.panel.classList.add('hidden');
    this.paint();
  }

  /** Takes over what a panel drew on the other side. */
  takeBody({ body }: DockEntry): void {
    if (!body) return;
    body.classList.add('hidden');
    this.#elements.content.append(body);
  }

  /** Shows which icon's view is open, and its name above it. */
  paint(): void {
    this.bar.paintActive(this.#open?.key);
    if (this.#open && !this.#open.external) this.#elements.title.textContent = entryLabel(this.#open);
  }

  /** A new one is hidden. */
  bodyOf(entry: DockEntry): HTMLElement {
    if (!entry.body) {
      entry.body = element('div', { class: 'panel-body hidden' });
      this.#elements.content.append(entry.body);
      if (entry.behavior) renderBody(entry.body, entry.behavior);
    }
    return entry.body;
  }

  #closeByButton(): void {
    const closed = this.#open;
    const hadFocus = this.#elements.panel.contains(document.activeElement);
    if (!closed) return;
    this.#toggle(closed);
    if (hadFocus) this.bar.focus(closed.key);
  }
}

export function renderBody(body: HTMLElement, behavior: PanelBehavior): void {
  body.replaceChildren();
  behavior.render(body);
}
