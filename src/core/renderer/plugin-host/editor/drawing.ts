/** What gutters and decoration sets have in common: lists by path, shown in the editors of those paths. */
import { StateEffect, StateField, type Extension, type Transaction } from '@codemirror/state';
import { ViewPlugin, type EditorView } from '@codemirror/view';
import { PLUGIN_WORKER_EDITOR_LIMITS } from '#contracts/plugin-api/workers/limits.ts';

export interface PathListsOptions<Item> {
  /** Offsets mean nothing after an edit. */
  readonly emptiedByEdits?: boolean;
  /** Where an edit leaves the items. */
  moved?(shown: readonly Item[], transaction: Transaction): readonly Item[];
  /**
   * Returning true makes `#push` skip the dispatch, so an equal list costs the editor no
   * transaction.
   */
  isSame?(shown: readonly Item[], next: readonly Item[]): boolean;
  /** An editor of the path began or ceased to show the lists. */
  viewChanged?(path: string, open: boolean): void;
}

export class PathLists<Item> {
  readonly field: StateField<readonly Item[]>;
  readonly #options: PathListsOptions<Item>;
  readonly #set = StateEffect.define<readonly Item[]>();
  readonly #lists = new Map<string, readonly Item[]>();
  /**
   * Holds the editors that are past their first microtask, with the path each was opened for.
   * `publish` reaches open editors through it.
   */
  readonly #views = new Map<EditorView, string>();

  constructor(options: PathListsOptions<Item>) {
    this.#options = options;
    const set = this.#set;
    this.field = StateField.define<readonly Item[]>({
      create: () => [],
      update(list, transaction) {
        const pushed = transaction.effects.find((effect) => effect.is(set));
        // A pushed list wins over an edit in the same transaction. With neither, the same array
        // comes back, so users of the field can detect a change by comparing references.
        if (pushed || !transaction.docChanged || list.length === 0) return pushed?.value ?? list;
        return options.emptiedByEdits ? [] : (options.moved?.(list, transaction) ?? list);
      },
    });
  }

  publish(path: string, list: readonly Item[]): void {
    if (list.length > 0) this.#lists.set(path, list);
    else this.#lists.delete(path);
    // Open editors get the list now. One that opens later takes it from `#lists` in its first
    // microtask, which is why an empty list has to be deleted there.
    for (const [view, shown] of this.#views) if (shown === path) this.#push(view, list);
  }

  extensionFor(path: string): Extension {
    const tracker = ViewPlugin.define((view) => {
      let state: 'new' | 'tracked' | 'destroyed' = 'new';
      // A view takes no transaction while it is being made.
      queueMicrotask(() => {
        // A view destroyed before this microtask was never tracked, so `viewChanged` reports
        // neither its opening nor its end.
        if (state === 'destroyed') return;
        state = 'tracked';
        this.#views.set(view, path);
        this.#push(view, this.#lists.get(path) ?? []);
        this.#options.viewChanged?.(path, true);
      });
      return {
        destroy: () => {
          // Read before the state is overwritten, so that a close is reported only after an open.
          const wasTracked = state === 'tracked';
          state = 'destroyed';
          this.#views.delete(view);
          if (wasTracked) this.#options.viewChanged?.(path, false);
        },
      };
    });
    return [this.field, tracker];
  }

  #push(view: EditorView, list: readonly Item[]): void {
    // With `false`, a state that lacks the field yields undefined instead of throwing, and the
    // push is dropped.
    const shown = view.state.field(this.field, false);
    if (!shown || shown.length + list.length === 0 || this.#options.isSame?.(shown, list)) return;
    view.dispatch({ effects: this.#set.of(list) });
  }
}

/** A plugin's gutters, or its decoration sets, by their ids. */
export class Drawings<Drawing extends { dispose(): void }> {
  readonly #noun: string;
  readonly #entries = new Map<string, Drawing>();

  constructor(noun: string) {
    this.#noun = noun;
  }

  get size(): number {
    return this.#entries.size;
  }

  /**
   * `make` runs after both checks, so a duplicate id or a full table creates nothing. If `make`
   * itself throws, the id stays free.
   */
  register(id: string, make: () => Drawing): void {
    const limit = PLUGIN_WORKER_EDITOR_LIMITS.gutters;
    if (this.#entries.has(id)) throw new Error(`${this.#noun} ${id} is already registered`);
    if (this.size >= limit) throw new Error(`Too many ${this.#noun.toLowerCase()}s at once (limit ${limit})`);
    this.#entries.set(id, make());
  }

  get(id: string): Drawing {
    const drawing = this.#entries.get(id);
    if (!drawing) throw new Error(`${this.#noun} ${id} is not registered`);
    return drawing;
  }

  /**
   * An unknown id does nothing, unlike in `get`, which throws.
   */
  unregister(id: string): void {
    this.#entries.get(id)?.dispose();
    this.#entries.delete(id);
  }

  clear(): void {
    // A Map allows the current key to be deleted while its keys are being iterated.
    for (const id of this.#entries.keys()) this.unregister(id);
  }
}
