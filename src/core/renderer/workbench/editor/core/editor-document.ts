import { isolateHistory } from '@codemirror/commands';
import { Annotation, EditorSelection, Transaction, type ChangeSpec, type Text } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';

/** Marks a transaction that brings text from outside the editor: it neither dirties nor saves the document. */
export const externalRevision = Annotation.define<boolean>();

/** Owns the text of an editor's current revision: builds it once for all its readers, and replaces it whole. */
export class EditorDocument {
  readonly #view: () => EditorView;
  #revision: Text | undefined;
  #text = '';
  #disposed = false;

  constructor(view: () => EditorView) {
    this.#view = view;
  }

  read(): string {
    const { doc } = this.#view().state;
    if (this.#revision === doc) return this.#text;
    const text = doc.toString();
    if (!this.#disposed) {
      this.#revision = doc;
      this.#text = text;
    }
    return text;
  }

  /** Lets go of the text of an earlier revision. */
  invalidate(doc: Text): void {
    if (this.#revision === doc) return;
    this.#revision = undefined;
    this.#text = '';
  }

  /** Replaces the text; selection and scroll position stay. An undoable replacement is an undo step of its own. */
  replace(text: string, { undoable }: { readonly undoable: boolean }): void {
    if (this.#disposed) return;
    const view = this.#view();
    const current = view.state.doc;
    if (text.length === current.length && text === this.read()) return;
    const { ranges, mainIndex } = view.state.selection;
    const clamp = (offset: number) => Math.min(offset, text.length);
    const { scrollTop } = view.scrollDOM;
    view.dispatch({
      changes: smallestChange(this.read(), text),
      selection: EditorSelection.create(
        ranges.map((range) => EditorSelection.range(clamp(range.anchor), clamp(range.head))),
        mainIndex,
      ),
      annotations: [
        externalRevision.of(true),
        Transaction.addToHistory.of(undoable),
        ...(undoable ? [isolateHistory.of('full')] : []),
      ],
    });
    view.scrollDOM.scrollTop = scrollTop;
  }

  dispose(): void {
    this.#disposed = true;
    this.#revision = undefined;
    this.#text = '';
  }
}

/** The one change between two texts, so that folds, marks and earlier undo steps outside it survive. */
function smallestChange(before: string, after: string): ChangeSpec {
  const shorter = Math.min(before.length, after.length);
  let from = 0;
  while (from < shorter && before.charCodeAt(from) === after.charCodeAt(from)) from++;
  let tail = 0;
  while (
    tail < shorter - from &&
    before.charCodeAt(before.length - 1 - tail) === after.charCodeAt(after.length - 1 - tail)
  ) {
    tail++;
  }
  return { from, to: before.length - tail, insert: after.slice(from, after.length - tail) };
}
