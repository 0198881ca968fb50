import { element } from '../kit/element.ts';
import { icon, type IconName } from '../kit/icon.ts';
import { reconcileChildren } from '../kit/reconcile-children.ts';
import type { Skeleton } from '../skeleton.ts';

export type StatusSlot = keyof Skeleton['statusBar']['slots'];

/** A piece of an item's text, coloured where it is a sign of trouble. */
export interface StatusText {
  readonly text: string;
  readonly severity?: 'error' | 'warning' | undefined;
}

/** One item of the status bar. With `run` it is a button. */
export interface StatusItem {
  /** Unique in its slot: an item that stays keeps its element, and with it the focus. */
  readonly id: string;
  readonly icon?: IconName | undefined;
  readonly text?: string | readonly StatusText[] | undefined;
  /** The tooltip; an item without text needs one as its name. */
  readonly title?: string | undefined;
  /** Something new waits behind the item. */
  readonly isAccented?: boolean | undefined;
  readonly run?: (() => void) | undefined;
}

/** What a feature says in the status bar, before the items of the editor. With `action` it is a button. */
export interface StatusBarSection {
  /** Unique in the window. */
  readonly id: string;
  readonly text: string;
  readonly title?: string | undefined;
  readonly action?: (() => void) | undefined;
}

interface Drawn {
  readonly el: HTMLElement;
  item: StatusItem;
  look: string;
}

/** The status bar. Each of its five slots has one owner, which gives all items of the slot at once. */
export class StatusBar {
  readonly #slots: Skeleton['statusBar']['slots'];
  readonly #drawn = new Map<StatusSlot, Map<string, Drawn>>();

  constructor(slots: Skeleton['statusBar']['slots']) {
    this.#slots = slots;
  }

  set(slot: StatusSlot, items: readonly StatusItem[]): void {
    const before = this.#drawn.get(slot);
    const drawn = new Map(items.map((item) => [item.id, drawItem(item, before?.get(item.id))]));
    this.#drawn.set(slot, drawn);
    reconcileChildren(
      this.#slots[slot],
      Array.from(drawn.values(), ({ el }) => el),
    );
  }
}

function drawItem(item: StatusItem, before: Drawn | undefined): Drawn {
  const isButton = item.run !== undefined;
  const kept = before && isButton === (before.item.run !== undefined) ? before : undefined;
  const drawn: Drawn = kept ?? { el: element(isButton ? 'button' : 'span'), item, look: '' };
  const { el } = drawn;
  // What an item does is left out: JSON has no functions.
  const look = JSON.stringify(item);
  if (!kept && isButton) {
    el.setAttribute('type', 'button');
    // A click leaves the keyboard to the editor, which has it again after what the item asks.
    el.addEventListener('mousedown', (event) => event.preventDefault());
    el.addEventListener('click', () => drawn.item.run?.());
  }
  if (look !== drawn.look) {
    const texts = typeof item.text === 'string' ? [{ text: item.text }] : (item.text ?? []);
    el.className = item.isAccented ? 'status-item accent' : 'status-item';
    const only = el.childNodes.length === 1 ? el.firstChild : null;
    // The place of the cursor changes with every key press.
    if (typeof item.text === 'string' && !item.icon && only instanceof Text) only.data = item.text;
    else el.replaceChildren(...(item.icon ? [icon(item.icon)] : []), ...texts.map(drawText));
    if (el.title !== (item.title ?? '')) el.title = item.title ?? '';
    if (item.title && texts.length === 0) el.setAttribute('aria-label', item.title);
  }
  drawn.item = item;
  drawn.look = look;
  return drawn;
}

function drawText({ text, severity }: StatusText): Node {
  return severity ? element('span', { class: `problems-severity-${severity}` }, text) : document.createTextNode(text);
}
