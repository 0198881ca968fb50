import { isolateHistory } from '@codemirror/commands';
import { Annotation, Transaction, type Text } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import type { TextPieces } from '#contracts/shared/channels/long-text.ts';
import { CooperativeTask } from '#core/shared/lifecycle/cooperative-task.ts';
import type { LineEnding } from '#core/shared/text/line-endings.ts';
import {
  fileTextOf,
  fileTextPieces,
  noOddBreaks,
  oddBreaksOf,
  setOddBreaks,
  type OddBreaks,
} from './text/line-breaks.ts';
import { changeInPlaces, textChanges } from './text/text-changes.ts';
import { touchesHistory } from './text/touches-history.ts';

/** To make a text of this length one string takes some milliseconds. */
const WHOLE_TEXT_UNITS = 1_000_000;
/** Files with mixed line breaks come in small slices. */
const PIECE_UNITS = 32_768;

/** Marks a transaction that brings text from outside the editor: it neither dirties nor saves the document. */
export const externalRevision = Annotation.define<boolean>();

/** Marks the transaction that brings back what was typed before the window closed. */
export const restoredDraft = Annotation.define<boolean>();

export interface ReplaceOptions {
  readonly undoable: boolean;
  /** The text is unsaved, of a time before this editor. Marks that were stored with it fit it already. */
  readonly isDraft?: boolean;
  /** Of a text that was read from a file. Without them the lines that stay keep their endings. */
  readonly oddBreaks?: OddBreaks | undefined;
}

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
    // The text's own way joins it line by line, whose remains keep the page busy for many times as long.
    const text = fileTextOf(doc, noOddBreaks, 'lf');
    if (!this.#disposed) {
      this.#revision = doc;
      this.#text = text;
    }
    return text;
  }

  /** The text as a file with this line ending holds it. */
  readForFile(eol: LineEnding): string {
    const { state } = this.#view();
    const oddBreaks = oddBreaksOf(state);
    return eol === 'lf' && oddBreaks.size === 0 ? this.read() : fileTextOf(state.doc, oddBreaks, eol);
  }

  /** The same text of this moment, to be sent: a long one in pieces, made without holding the page. */
  async packForFile(eol: LineEnding): Promise<string | TextPieces> {
    const { state } = this.#view();
    if (state.doc.length <= WHOLE_TEXT_UNITS) return this.readForFile(eol);
    const textPieces: string[] = [];
    const task = new CooperativeTask(Number.POSITIVE_INFINITY, MessageChannel);
    try {
      let piece = '';
      for (const slice of fileTextPieces(state.doc, oddBreaksOf(state), eol)) {
        piece += slice;
        if (piece.length < PIECE_UNITS) continue;
        textPieces.push(piece);
        piece = '';
        await task.checkpoint();
      }
      if (piece !== '') textPieces.push(piece);
    } finally {
      task.close();
    }
    return { textPieces };
  }

  /** Lets go of the text of an earlier revision. */
  invalidate(doc: Text): void {
    if (this.#revision === doc) return;
    this.#revision = undefined;
    this.#text = '';
  }

  /**
   * Replaces the text; selection and scroll position stay at the text around them. An undoable replacement is an undo
   * step of its own. So is one where an earlier step made a change: undone in the new text, that step would leave garbage
   * there.
   */
  replace(text: string | Text, { undoable, isDraft = false, oddBreaks }: ReplaceOptions): void {
    if (this.#disposed) return;
    const view = this.#view();
    const before = view.state.doc;
    const after = typeof text === 'string' ? view.state.toText(text) : text;
    const effects = oddBreaks ? [setOddBreaks.of(oddBreaks)] : [];
    if (before.eq(after)) {
      if (oddBreaks && oddBreaks !== oddBreaksOf(view.state)) {
        view.dispatch({ effects, annotations: Transaction.addToHistory.of(false) });
      }
      return;
    }
    const keepsBreaks = !oddBreaks && oddBreaksOf(view.state).size > 0;
    const update = changeInPlaces(view.state, textChanges(before, after, keepsBreaks));
    const isStep = undoable || touchesHistory(view.state, update.changes);
    // Otherwise an editor that shows the end of its text would follow what is added there.
    const place = view.scrollDOM.clientHeight > 0 && view.scrollSnapshot().map(update.changes);
    view.dispatch({
      ...update,
      effects: place ? [...effects, place] : effects,
      annotations: [
        externalRevision.of(true),
        restoredDraft.of(isDraft),
        Transaction.addToHistory.of(isStep),
        ...(isStep ? [isolateHistory.of('full')] : []),
      ],
    });
  }

  dispose(): void {
    this.#disposed = true;
    this.#revision = undefined;
    this.#text = '';
  }
}
