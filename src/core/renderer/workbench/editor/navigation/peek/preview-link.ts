import { Annotation, ChangeSet, StateEffect, Transaction, type Text } from '@codemirror/state';
import { EditorView, type ViewUpdate } from '@codemirror/view';
import { textChanges } from '../../base/text/text-changes.ts';
import type { EditorHandle } from '../../contract.ts';
import type { PeekDocuments } from './peek-documents.ts';

/** Marks what a preview and its tab copy to each other, so that it is never copied back. */
const peekSync = Annotation.define<true>();

const observers = new WeakMap<EditorView, Set<(update: ViewUpdate) => void>>();

/** Tells of every update of an editor until the answered function is called. */
export function observeDocument(view: EditorView, listener: (update: ViewUpdate) => void): () => void {
  const isNew = !observers.has(view);
  const listeners = observers.get(view) ?? new Set();
  observers.set(view, listeners.add(listener));
  if (isNew) {
    const tellAll = EditorView.updateListener.of((update) => listeners.forEach((each) => each(update)));
    view.dispatch({ effects: StateEffect.appendConfig.of(tellAll) });
  }
  return () => void listeners.delete(listener);
}

function changesBetween(before: Text, after: Text): ChangeSet {
  return ChangeSet.of(textChanges(before, after, true), before.length, '\n');
}

export interface PreviewLinkPorts {
  readonly filePath: string;
  readonly documents: PeekDocuments;
  /** No tab can take the preview's edits. */
  failed(): void;
}

/**
 * Keeps a peek's editor and the tab of its file in step. The tab's text is the document: the first edit without a tab
 * opens one, and the preview never replaces what stands in it.
 */
export class PreviewLink {
  readonly #view: EditorView;
  readonly #ports: PreviewLinkPorts;
  #linked: EditorHandle | null = null;
  #stopObserving: (() => void) | undefined;
  /** The edits that wait for a tab which is opening, and the text that they were made on. */
  #pending: { readonly base: Text; changes: ChangeSet } | null = null;
  #saveWhenLinked = false;
  #isDestroyed = false;

  constructor(view: EditorView, ports: PreviewLinkPorts) {
    this.#view = view;
    this.#ports = ports;
  }

  /** The linked tab's editor, as long as it still shows the file. */
  liveTarget(): EditorHandle | null {
    if (this.#linked && this.#ports.documents.openEditor(this.#ports.filePath) !== this.#linked) this.#unlink();
    return this.#linked;
  }

  link(handle: EditorHandle): void {
    this.#unlink();
    this.#linked = handle;
    this.#stopObserving = observeDocument(handle.view, (update) => this.#mirror(update));
    this.#follow(handle.view.state.doc);
  }

  /** To be told of every update of the preview. */
  forward({ transactions }: ViewUpdate): void {
    for (const transaction of transactions) {
      if (!transaction.docChanged || transaction.annotation(peekSync)) continue;
      const { changes, startState } = transaction;
      const target = this.liveTarget();
      if (target) {
        const userEvent = transaction.annotation(Transaction.userEvent) ?? 'input';
        target.view.dispatch({ changes, userEvent, annotations: peekSync.of(true), filter: false });
      } else if (this.#pending) this.#pending.changes = this.#pending.changes.compose(changes);
      else {
        this.#pending = { base: startState.doc, changes };
        void this.#openTab();
      }
    }
  }

  save(): void {
    const target = this.liveTarget();
    if (target) this.#ports.documents.save(target);
    else this.#saveWhenLinked = this.#pending !== null;
  }

  /** Edits that wait for their tab still reach it. */
  destroy(): void {
    this.#isDestroyed = true;
    this.#unlink();
  }

  #unlink(): void {
    this.#stopObserving?.();
    this.#linked = null;
  }

  async #openTab(): Promise<void> {
    const { documents, filePath } = this.#ports;
    const handle = await documents.openInBackground(filePath).catch(() => null);
    const { base, changes } = this.#pending!;
    const isSaveWanted = this.#saveWhenLinked;
    this.#pending = null;
    this.#saveWhenLinked = false;
    if (!handle || handle.view.state.readOnly) return this.#ports.failed();
    // The file may have changed since the preview read it, on disk or in a tab.
    const { doc } = handle.view.state;
    const moved = doc.eq(base) ? changes : changes.map(changesBetween(base, doc));
    handle.view.dispatch({ changes: moved, userEvent: 'input', annotations: peekSync.of(true), filter: false });
    if (!this.#isDestroyed) this.link(handle);
    if (isSaveWanted) documents.save(handle);
  }

  #mirror({ transactions }: ViewUpdate): void {
    for (const transaction of transactions) {
      if (!transaction.docChanged || transaction.annotation(peekSync)) continue;
      if (this.#view.state.doc.length === transaction.changes.length) this.#take(transaction.changes);
      else this.#follow(transaction.newDoc);
    }
  }

  #follow(text: Text): void {
    const { doc } = this.#view.state;
    if (!doc.eq(text)) this.#take(changesBetween(doc, text));
  }

  #take(changes: ChangeSet): void {
    this.#view.dispatch({ changes, annotations: peekSync.of(true), filter: false });
  }
}
