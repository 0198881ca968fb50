import type { PluginViewLayoutEntry } from '#contracts/plugin-api/views/layout.ts';
import type { UnsavedText } from '../session/session-drafts.ts';
import type { StoredDraft } from '../documents/contract.ts';
import type { EditorReceipt } from '../documents/editor-file-index.ts';
import type { EditorGroup, Tab } from '../../workbench/tabs/contract.ts';

/** One tab on its way into the session or back. */
export interface EditorInput {
  /** For editors the kind is "file" and the key the path; null for a document without a file. */
  readonly identity: { readonly kind: string; readonly key: string | null };
  readonly state: {
    /** The line of the cursor, counted from one. */
    readonly cursorLine?: number | undefined;
    /** Within that line, counted from one. */
    readonly cursorColumn?: number | undefined;
    /** Unsaved text in an editor. */
    readonly unsaved?: UnsavedText | undefined;
    /** Unsaved text that an earlier session stored, and that no editor has shown since. */
    readonly draft?: StoredDraft | undefined;
    /** The number of a document without a file. */
    readonly untitledIndex?: number | undefined;
    /** Of a plugin's tab, which the session keeps in the plugins' own list. */
    readonly view?: PluginViewLayoutEntry | undefined;
  };
}

/** What the workbench must know of a kind of tabs. */
export interface TabLifecycle {
  readonly kind: string;
  /** How the session keeps a tab; undefined leaves it out. */
  inputFor(tab: Tab): EditorInput | undefined;
  /** Opens a tab of an earlier session in the group, without showing it; undefined for an input of another kind. */
  restore(input: EditorInput, group: EditorGroup): Tab | undefined;
  isDirty(tab: Tab): boolean;
  /** Answers whether the tab's text was written, or nothing was unsaved. */
  save(tab: Tab): Promise<boolean>;
  focus(tab: Tab): boolean;
  /** Finds out what `closeGuard` must know before the person closes a tab. */
  prepareClose?(tab: Tab): Promise<void>;
  /** Why closing needs a confirmation. */
  closeGuard?(tab: Tab): string | undefined;
  /** Releases what the kind holds for a tab that closes. */
  onClosed?(tab: Tab, receipt: EditorReceipt | undefined): void;
}

/** The lifecycles of all kinds of tabs. Each kind of tabs registers its own. */
export class TabLifecycles {
  readonly #byKind = new Map<string, TabLifecycle>();

  /** Answers the function that removes it again. */
  register(lifecycle: TabLifecycle): () => void {
    if (this.#byKind.has(lifecycle.kind)) throw new Error(`tabs of kind "${lifecycle.kind}" have a lifecycle already`);
    this.#byKind.set(lifecycle.kind, lifecycle);
    return () => void this.#byKind.delete(lifecycle.kind);
  }

  inputFor(tab: Tab): EditorInput | undefined {
    return this.#of(tab)?.inputFor(tab);
  }

  restore(input: EditorInput, group: EditorGroup): Tab | undefined {
    for (const lifecycle of this.#byKind.values()) {
      const restored = lifecycle.restore(input, group);
      if (restored) return restored;
    }
    return undefined;
  }

  isDirty(tab: Tab): boolean {
    return this.#of(tab)?.isDirty(tab) ?? tab.dirty;
  }

  save(tab: Tab): Promise<boolean> {
    return this.#of(tab)?.save(tab) ?? Promise.resolve(!tab.dirty);
  }

  async prepareClose(tab: Tab): Promise<void> {
    await this.#of(tab)?.prepareClose?.(tab);
  }

  closeGuard(tab: Tab): string | undefined {
    return this.#of(tab)?.closeGuard?.(tab);
  }

  onClosed(tab: Tab, receipt: EditorReceipt | undefined): void {
    this.#of(tab)?.onClosed?.(tab, receipt);
  }

  #of(tab: Tab): TabLifecycle | undefined {
    return this.#byKind.get(tab.kind);
  }
}
