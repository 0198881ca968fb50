/*
 * Puts CodeMirror editors into a view's elements and keeps each in step with a text of its own or
 * with a document that the view owns. An edit runs from the update listener to the document's
 * apply, and only then, if it was accepted and the person made it, to the plugin as input. A
 * change of the document comes the other way, through the subscription. The transactions made here
 * carry an annotation, by which the listener tells them from the person's and does not send a text
 * back to where it came from.
 */
import type { PluginViewOp } from '#contracts/plugin-api/views/operations/operations.ts';
import { Annotation, StateEffect, Text, Transaction } from '@codemirror/state';
import { EditorView, type ViewUpdate } from '@codemirror/view';
import { textChanges } from '../../../workbench/editor/base/text/text-changes.ts';
import type { OwnDocumentBinding, OwnDocumentState, SurfaceWidget, ViewSurface, ViewTextEdit } from './contract.ts';
import { embeddedEditorExtensions, loadEmbeddedLanguage } from './editor-extensions.ts';

/** Who made a change that the person did not. */
const changedBy = Annotation.define<'plugin' | 'document'>();

/** One editor in a view: of a text of its own, or of one of the view's own documents. */
export class EmbeddedEditor {
  readonly view: EditorView;
  readonly #surface: ViewSurface;
  readonly #op: PluginViewOp<'create-editor'>;
  readonly #document: OwnDocumentBinding | undefined;
  readonly #subscription: { dispose(): void } | undefined;
  /**
   * The document's revision that the editor's text stands on. It goes with each apply, and stays 0
   * when there is no document.
   */
  #revision: number;
  /**
   * True while the document applies an edit from here, so that a state it announces meanwhile is
   * not drawn into the editor that already shows it.
   */
  #isWriting = false;
  /**
   * A language can finish loading after the editor is gone; this keeps it from being dispatched to
   * a destroyed view.
   */
  #isDisposed = false;

  constructor(surface: ViewSurface, parent: HTMLElement, op: PluginViewOp<'create-editor'>) {
    const { ports } = surface;
    // A missing port and a null answer both end as undefined, so a document that was asked for but
    // not found throws before an editor stands in the page.
    const document = op.document && (ports.ownDocument?.(op.document) ?? undefined);
    if (op.document && !document) throw new Error('the view does not own that document');
    this.#surface = surface;
    this.#op = op;
    this.#document = document;
    this.#revision = document?.revision ?? 0;
    const extensions = [embeddedEditorExtensions(op, ports), EditorView.updateListener.of((u) => this.#onUpdate(u))];
    this.view = new EditorView({ parent, doc: document?.text ?? op.value, extensions });
    this.#subscription = document?.subscribe((state) => this.#isWriting || this.#follow(state));
    if (op.grammar) return;
    // The editor works before its language arrives. "plain" gives way to the document's own
    // language, so "plain" on a document in "json" loads "json".
    loadEmbeddedLanguage(op.language === 'plain' ? (document?.language ?? 'plain') : op.language).then(
      (language) =>
        language && !this.#isDisposed && this.view.dispatch({ effects: StateEffect.appendConfig.of(language) }),
      (error: unknown) => console.warn(`[plugin ${ports.pluginId}] editor language not loaded:`, error),
    );
  }

  /** As the smallest change, so that the caret and the person's undo steps stay. */
  setText(text: string, by: 'plugin' | 'document' = 'plugin'): void {
    const after = Text.of(text.split('\n'));
    const { doc } = this.view.state;
    // An equal text dispatches nothing, so neither an update nor a write to the document follows
    // from it.
    if (doc.eq(after)) return;
    const annotations = [changedBy.of(by), Transaction.addToHistory.of(false)];
    this.view.dispatch({ changes: textChanges(doc, after), annotations });
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#subscription?.dispose();
    this.view.destroy();
  }

  #follow({ text, revision }: OwnDocumentState): void {
    // Taken even when the text turns out to be equal, because the next edit has to name the newest
    // revision.
    this.#revision = revision;
    this.setText(text, 'document');
  }

  #onUpdate(update: ViewUpdate): void {
    // One update can hold several transactions; the first annotation found speaks for all of them.
    const by = update.transactions.map((transaction) => transaction.annotation(changedBy)).find(Boolean);
    if (update.docChanged) {
      // The order of the tests matters. A change by "document" is not written back, one by
      // "plugin" is written but not told, and one by the person is written first and told only if
      // the document took it.
      if (by !== 'document' && this.#write(update) && !by) this.#tell('input', this.#op.changes, {});
    } else if (update.selectionSet) {
      // Reached only when the text stayed the same, so a caret that moves by typing is no
      // "select". For a bare caret both ends are equal.
      const { from: selectionStart, to: selectionEnd } = update.state.selection.main;
      this.#tell('select', this.#op.caret, { selectionStart, selectionEnd });
    }
  }

  /** False when the document refused the edits; the editor then shows the document's text again. */
  #write({ changes }: ViewUpdate): boolean {
    const document = this.#document;
    if (!document) return true;
    const edits: ViewTextEdit[] = [];
    // The first two positions count in the text before the change, which is the text the revision
    // names. Typing "x" at offset 3 gives from 3, to 3, insert "x".
    changes.iterChanges((from, to, _from, _to, text) => edits.push({ from, to, insert: text.toString() }));
    this.#isWriting = true;
    try {
      this.#revision = document.apply(edits, this.#revision);
      return true;
    } catch (error) {
      console.warn(`[plugin ${this.#surface.ports.pluginId}] own document edit refused:`, error);
      const current = document.current();
      // Called directly, since the subscription is muted during the write. The text it sets is
      // marked as the document's, so it is not written again.
      if (current) this.#follow(current);
      return false;
    } finally {
      this.#isWriting = false;
    }
  }

  #tell(type: 'input' | 'select', isAsked: boolean | undefined, data: object): void {
    const { id } = this.#op;
    const surface = this.#surface;
    if (isAsked || surface.listening(id, type)) surface.ports.post(id, type, { targetIsCurrent: true, ...data });
  }
}

export class EmbeddedEditors implements SurfaceWidget {
  readonly ops: NonNullable<SurfaceWidget['ops']> = {
    'editor-set-text': ({ id, text }) => this.editor(id).setText(text),
  };
  readonly #editors = new Map<number, EmbeddedEditor>();

  create(surface: ViewSurface, element: HTMLElement, op: PluginViewOp<'create-editor'>): void {
    // The listeners look for this mark and leave "input" and "select" inside it to the editor,
    // which would otherwise be told twice.
    element.dataset['viewEditor'] = '';
    this.#editors.set(op.id, new EmbeddedEditor(surface, element, op));
  }

  get(nodeId: number): EmbeddedEditor | undefined {
    return this.#editors.get(nodeId);
  }

  /**
   * For operations that need an editor: unlike the plain lookup, it throws for an id that has
   * none.
   */
  editor(nodeId: number): EmbeddedEditor {
    const editor = this.#editors.get(nodeId);
    if (!editor) throw new Error(`node ${nodeId} is no editor`);
    return editor;
  }

  release(nodeId: number, element: HTMLElement): void {
    const editor = this.#editors.get(nodeId);
    if (!editor) return;
    this.#editors.delete(nodeId);
    delete element.dataset['viewEditor'];
    editor.dispose();
  }
}
