/*
 * Shows the plugins' buttons in the title bar, one for each pair of plugin and item id.
 * `syncTitleBar` sets what manifests declare and `addTitleBarItem` what a running plugin says;
 * both reach the same item through `#reach`, and `faceOf` merges the two. A change of either has
 * to be followed by `refreshLabels`, which paints the items, drops those with neither part and
 * puts the rest in place.
 */
import type { PluginTitleBarItem } from '#contracts/plugin-api/packages/contributions/bar-items.ts';
import type { TitleBarItem } from '#contracts/plugin-api/workers/argument-primitives/chrome.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { element } from '../../ui/kit/element.ts';
import { icon, isIconName } from '../../ui/kit/icon.ts';
import type { DeclaredItems } from './declared-chrome.ts';

const SHOWN_MONOGRAM_LENGTH = 3;

export type TitleBarPatch = Omit<TitleBarItem, 'id' | 'actionSlots'>;
export type TitleBarAnchor = Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom' | 'width' | 'height'>;

export interface TitleBarSpec extends TitleBarPatch {
  readonly id: string;
  readonly onClick: (anchor: TitleBarAnchor) => void;
}

export interface TitleBarItemHandle {
  update(patch: TitleBarPatch): void;
  remove(): void;
}

export const NOOP_TITLEBAR_ITEM: TitleBarItemHandle = Object.freeze({
  update: () => undefined,
  remove: () => undefined,
});

/** What a running plugin says of an item lies over what its manifest declares, and goes with its handle. */
interface Item {
  readonly pluginId: string;
  readonly id: string;
  declared: PluginTitleBarItem | undefined;
  dynamic: TitleBarSpec | undefined;
  readonly el: HTMLButtonElement;
  /**
   * The icon, letters and label last drawn, as one string; unset until the first paint.
   */
  painted?: string;
}

/** The plugins' buttons on both sides of the title bar. */
export class PluginTitleBarItems {
  readonly #sides: Readonly<Record<'left' | 'right', HTMLElement>>;
  readonly #runChromeCommand: (commandId: string) => void;
  readonly #titleBarSpecs = new Map<string, Item>();
  #disposed = false;

  constructor(sides: Record<'left' | 'right', HTMLElement>, runChromeCommand: (commandId: string) => void) {
    this.#sides = sides;
    this.#runChromeCommand = runChromeCommand;
  }

  syncTitleBar(entries: readonly DeclaredItems<PluginTitleBarItem>[]): void {
    // Clears the old declarations first, so an item missing from `entries` is left with its
    // dynamic part or with none. The latter is dropped in `refreshLabels`, not here, which spares
    // a button that is declared again from being rebuilt.
    for (const item of this.#titleBarSpecs.values()) item.declared = undefined;
    for (const { pluginId, items } of entries) for (const item of items) this.#reach(pluginId, item.id).declared = item;
    this.refreshLabels();
  }

  addTitleBarItem(pluginId: string, spec: TitleBarSpec): TitleBarItemHandle {
    if (this.#disposed) return NOOP_TITLEBAR_ITEM;
    const item = this.#reach(pluginId, spec.id);
    // An id takes one running item at a time; it is free again once that item's handle has removed
    // it.
    if (item.dynamic) throw new Error(`Duplicate title bar item: ${pluginId}:${spec.id}`);
    // Members given as undefined are left out, as they would otherwise cover the declared values
    // when the two are merged. The copy also keeps later updates out of the caller's object.
    const own = givenMembers(spec);
    item.dynamic = own;
    this.refreshLabels();
    return {
      update: (patch) => {
        // A patch changes only the members it gives; undefined leaves the earlier value and
        // doesn't bring back the declared one.
        Object.assign(own, givenMembers(patch));
        this.refreshLabels();
      },
      remove: () => {
        // A handle used again after its removal must not take away a newer item of the same id.
        if (item.dynamic === own) item.dynamic = undefined;
        this.refreshLabels();
      },
    };
  }

  refreshLabels(): void {
    for (const [key, item] of this.#titleBarSpecs) {
      if (item.declared ?? item.dynamic) {
        paintPluginTitleBarItem(item);
      } else {
        // A `Map` allows an entry to be deleted while it is walked through; the remaining ones are
        // still visited.
        this.#titleBarSpecs.delete(key);
        item.el.remove();
      }
    }
    // Comes after the removals, because placing compares positions among the elements that are
    // still there.
    this.#sortTitleBarItems();
  }

  dispose(): void {
    this.#disposed = true;
    for (const { el } of this.#titleBarSpecs.values()) el.remove();
    this.#titleBarSpecs.clear();
  }

  #reach(pluginId: string, id: string): Item {
    const known = this.#titleBarSpecs.get(`${pluginId}:${id}`);
    if (known) return known;
    // The handler refers to `item`, which is assigned two statements later, well before a click
    // can come. The button isn't in the page yet: `#sortTitleBarItems` inserts it.
    const el = element('button', { type: 'button', onclick: () => this.#click(item) });
    Object.assign(el.dataset, { pluginId, itemId: id });
    const item: Item = { pluginId, id, declared: undefined, dynamic: undefined, el };
    this.#titleBarSpecs.set(`${pluginId}:${id}`, item);
    return item;
  }

  #click({ declared, dynamic, el }: Item): void {
    if (dynamic?.disabled || dynamic?.visible === false) return;
    const { left, top, right, bottom, width, height } = el.getBoundingClientRect();
    // A running plugin's `onClick` replaces the declared command rather than adding to it. It gets
    // the button's position as a plain object, measured at the click.
    if (dynamic) dynamic.onClick({ left, top, right, bottom, width, height });
    else if (declared?.command !== undefined) this.#runChromeCommand(declared.command);
  }

  #sortTitleBarItems(): void {
    // A missing order counts as 0, so an item of order -1 stands before those without one. Plugin
    // id and then item id settle ties, which makes the result independent of the order in which
    // items came.
    const items = [...this.#titleBarSpecs.values()].sort(
      (first, second) =>
        (faceOf(first).order ?? 0) - (faceOf(second).order ?? 0) ||
        first.pluginId.localeCompare(second.pluginId) ||
        first.id.localeCompare(second.id),
    );
    for (const [side, container] of Object.entries(this.#sides)) {
      // An element that is moved loses the focus.
      for (const [index, { el }] of items.filter((item) => (faceOf(item).align ?? 'right') === side).entries()) {
        // Only an element out of place is moved. With "a" and "c" in the container and "a", "b",
        // "c" wanted, "b" is inserted before "c", which then already stands at index 2. A null
        // reference appends, and an element that changes sides leaves its old container by the
        // insertion.
        if (container.children[index] !== el) container.insertBefore(el, container.children[index] ?? null);
      }
    }
  }
}

function givenMembers<Value extends object>(value: Value): Value {
  // Only undefined is dropped; false, 0 and the empty string are real values and may cover a
  // declared one.
  return Object.fromEntries(Object.entries(value).filter(([, member]) => member !== undefined)) as Value;
}

function faceOf({ declared, dynamic }: Item) {
  // Merged member by member: a dynamic item that gives only a title keeps the declared icon and
  // order.
  return { ...declared, ...dynamic };
}

function paintPluginTitleBarItem(item: Item): void {
  const { el } = item;
  const { title = item.id, text = '', icon: name = '', monogram = '', size, variant, ...state } = faceOf(item);
  const [tooltip, label] = [resolveLocalizedText(title), resolveLocalizedText(text)];
  // Judged by the resolved label, so a text that resolves to nothing also counts as icon only.
  const classes = [label === '' && 'icon-only', size === 'action' && 'action-size', variant === 'accent' && 'accent'];
  const className = ['titlebar-plugin-item', ...classes, state.busy && 'busy'].filter(Boolean).join(' ');
  const attributes = {
    className,
    title: tooltip,
    ariaLabel: tooltip,
    hidden: state.visible === false,
    disabled: state.disabled === true,
  };
  // Writes only what differs, so a repaint without changes leaves the element's attributes alone.
  for (const [key, value] of Object.entries(attributes))
    if (Reflect.get(el, key) !== value) Reflect.set(el, key, value);

  const letters = monogram.slice(0, SHOWN_MONOGRAM_LENGTH);
  // As a JSON array the three parts stay apart: "a" and "bc" can't be mistaken for "ab" and "c".
  const content = JSON.stringify([name, letters, label]);
  // With the same content the children stay in place. A change of language alters the label and so
  // gets past this line.
  if (item.painted === content) return;
  item.painted = content;
  el.replaceChildren();
  // A known icon wins over the monogram; an unknown icon name falls back to the letters, so "ABCD"
  // is shown as "ABC". The label follows in either case.
  if (isIconName(name)) el.append(element('span', { class: 'titlebar-plugin-icon' }, icon(name)));
  else if (letters !== '') el.append(element('span', { class: 'titlebar-plugin-monogram' }, letters));
  if (label !== '') el.append(element('span', { class: 'titlebar-plugin-label' }, label));
}
