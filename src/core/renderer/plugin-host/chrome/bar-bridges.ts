/** The items that one running plugin adds to the title bar and the status bar. They go with it. */
import type { TitleBarItem } from '#contracts/plugin-api/workers/argument-primitives/chrome.ts';
import type { LocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { PLUGIN_NOT_RUNNING, type WorkerLink } from '../workers/worker-link.ts';
import type { StatusItemHandle, StatusItemSpec } from './status-lines.ts';
import type { TitleBarItemHandle, TitleBarPatch, TitleBarSpec } from './title-bar-items.ts';

/** What the bars of a narrow window still hold of one plugin. */
export const MAX_ITEMS = 8;
export const MAX_STATUS_ITEMS = 16;

/**
 * Keeps the mounted items of one bar by item id, up to a limit. Subclasses mount through `admit`;
 * `Change` is what a mounted item takes as an update.
 */
class BarItems<Change> {
  readonly #items = new Map<string, { update(change: Change): void; remove(): void }>();
  readonly #noun: string;
  readonly #limit: number;
  protected disposed = false;

  constructor(noun: string, limit: number) {
    this.#noun = noun;
    this.#limit = limit;
  }

  capacityHolds(): readonly string[] {
    // The holds are tied to mounted items: once the last one is removed, the list is empty again.
    return this.#items.size > 0 ? ['provider', 'handle'] : [];
  }

  update(itemId: string, change: Change): void {
    // An id that is not mounted is ignored, here and in `remove`, so a message that comes after a
    // removal does nothing.
    this.#items.get(itemId)?.update(change);
  }

  remove(itemId: string): void {
    const item = this.#items.get(itemId);
    // The entry goes first: the id and its place under the limit are free even if the item's own
    // `remove` throws.
    this.#items.delete(itemId);
    item?.remove();
  }

  dispose(): void {
    // Set before the removals, so nothing can be admitted while they run. Deleting the current key
    // of a Map during iteration skips none of the others.
    this.disposed = true;
    for (const itemId of this.#items.keys()) this.remove(itemId);
  }

  protected admit(itemId: string, mount: () => { update(change: Change): void; remove(): void }): void {
    if (this.disposed) throw new Error(PLUGIN_NOT_RUNNING);
    if (this.#items.has(itemId)) throw new Error(`${this.#noun} item ${itemId} already exists`);
    if (this.#items.size >= this.#limit) {
      throw new Error(`Too many ${this.#noun.toLowerCase()} items at once (limit ${this.#limit})`);
    }
    // `mount` runs only after the checks have passed, and its item is recorded only when it
    // returns: a mount that throws takes up no place.
    this.#items.set(itemId, mount());
  }
}

export interface WorkerTitleBarOptions extends WorkerLink {
  add(spec: TitleBarSpec): TitleBarItemHandle;
}

export class WorkerTitleBarBridge extends BarItems<TitleBarPatch> {
  readonly #options: WorkerTitleBarOptions;

  constructor(options: WorkerTitleBarOptions) {
    super('Title-bar', MAX_ITEMS);
    this.#options = options;
  }

  /**
   * `actionSlots` is kept out of the spec that the bar gets; it is needed only when a click begins
   * a gesture.
   */
  add({ actionSlots, ...spec }: TitleBarItem): void {
    const onClick: TitleBarSpec['onClick'] = (anchor) => {
      if (this.disposed) return;
      this.#options.beginGesture(actionSlots);
      this.#options.post({ type: 'titlebar-click', itemId: spec.id, anchor });
    };
    this.admit(spec.id, () => this.#options.add({ ...spec, onClick }));
  }
}

export class WorkerStatusBarBridge extends BarItems<LocalizedText> {
  readonly #add: (spec: StatusItemSpec) => StatusItemHandle;

  constructor(options: { readonly add: (spec: StatusItemSpec) => StatusItemHandle }) {
    super('Status-bar', MAX_STATUS_ITEMS);
    this.#add = options.add;
  }

  add(itemId: string, spec: StatusItemSpec): void {
    this.admit(itemId, () => this.#add(spec));
  }
}
