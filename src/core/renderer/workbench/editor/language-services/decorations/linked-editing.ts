/*
 * Keeps places that hold the same name equal while one of them is edited. resolveLinkedRanges
 * checks a server's answer against the document, and the field holds the result for as long as the
 * texts agree and the cursor stays inside. mirrorLinkedEdit extends a typed transaction with the
 * same edits for the other ranges, so the field sees them all at once. repeatTyped covers typing
 * that happened before the ranges were known, by rewriting the other ranges afterwards.
 */
import {
  Annotation,
  StateEffect,
  StateField,
  type ChangeSet,
  type EditorState,
  type Transaction,
  type TransactionSpec,
} from '@codemirror/state';
import { Decoration, EditorView } from '@codemirror/view';
import type { LspLinkedEditingRanges } from '#contracts/shared/lsp/presentation.ts';
import type { Span } from '../../contract.ts';
import type { EditorChange } from '../text-edit-changes.ts';
import { MAX_LINKED_TEXT_CHARS } from './limits.ts';
import { spanOf } from './spans.ts';

/** Places that hold the same name, such as that of an opening and of a closing tag. */
export interface LinkedRanges {
  readonly ranges: readonly Span[];
  /**
   * Must match the whole name and carry no global flag, which would make repeated tests depend on
   * each other.
   */
  readonly pattern: RegExp;
}

/** Marks what a server made of a typed character: that is neither mirrored nor formatted again. */
export const typingEdit = Annotation.define<true>();

export const setLinkedRanges = StateEffect.define<LinkedRanges | null>();

const LINKED_MARK = Decoration.mark({ class: 'cm-lsp-linked' });
const DEFAULT_WORD = /^[\p{L}\p{N}_$.:-]*$/u;

export const linkedRangesField = StateField.define<LinkedRanges | null>({
  create: () => null,
  update(before, { effects, docChanged, changes, selection, newDoc }) {
    const pushed = effects.findLast((effect) => effect.is(setLinkedRanges));
    if (pushed || !before) return pushed?.value ?? null;
    let { ranges } = before;
    if (docChanged) {
      // Both ends map outwards, so typing at an edge extends the name: 1 to 4 becomes 1 to 5 when
      // a character is added at 4.
      ranges = ranges.map(({ from, to }) => ({ from: changes.mapPos(from, -1), to: changes.mapPos(to, 1) }));
      if (!holdOneText(newDoc, ranges)) return null;
    }
    // Runs after the mapping, because a transaction's selection is given in the new document.
    if (selection && !ranges.some((range) => holds(range, selection.main.head))) return null;
    return docChanged ? { ...before, ranges } : before;
  },
  provide: (field) =>
    EditorView.decorations.from(field, (linked) => {
      // A mark cannot be empty. Emptied ranges stay in the field all the same, ready for the name
      // to be typed anew.
      const filled = linked?.ranges.filter(({ from, to }) => from < to) ?? [];
      return Decoration.set(
        filled.map(({ from, to }) => LINKED_MARK.range(from, to)),
        true,
      );
    }),
});

function holds({ from, to }: Span, offset: number): boolean {
  return from <= offset && offset <= to;
}

function holdOneText(doc: EditorState['doc'], ranges: readonly Span[]): boolean {
  // The lengths are checked first, so that no long text is sliced. An empty list fails below,
  // having no text at all.
  if (ranges.some(({ from, to }) => to - from > MAX_LINKED_TEXT_CHARS)) return false;
  return new Set(ranges.map(({ from, to }) => doc.sliceString(from, to))).size === 1;
}

export function resolveLinkedRanges(
  { doc, selection }: EditorState,
  answer: LspLinkedEditingRanges | null,
): LinkedRanges | null {
  if (!answer) return null;
  const ranges = answer.ranges.map((range) => spanOf(doc, range)).filter((span) => span !== null);
  // One range that cannot be resolved spoils the answer: with two left of three, the third place
  // would silently fall behind.
  if (ranges.length < Math.max(2, answer.ranges.length) || !holdOneText(doc, ranges)) return null;
  return ranges.some((range) => holds(range, selection.main.head))
    ? { ranges, pattern: wordPattern(answer.wordPattern) }
    : null;
}

/** A name that is deleted whole is about to be typed anew. */
function wordPattern(source: string | undefined): RegExp {
  try {
    // The group is optional so that an empty name matches. A source that is no valid expression
    // falls back to the default.
    return source === undefined ? DEFAULT_WORD : new RegExp(`^(?:${source})?$`);
  } catch {
    return DEFAULT_WORD;
  }
}

export function isTyped(transaction: Transaction): boolean {
  if (transaction.annotation(typingEdit)) return false;
  // Undo and redo carry other events. They already restore every range, and mirroring them would
  // apply the edits twice.
  return transaction.isUserEvent('input') || transaction.isUserEvent('delete');
}

function editsOf(changes: ChangeSet): EditorChange[] {
  const edits: EditorChange[] = [];
  // These offsets are those of the document before the change, as are the linked ranges they are
  // compared with.
  changes.iterChanges((from, to, _from, _to, inserted) => edits.push({ from, to, insert: inserted.toString() }));
  return edits;
}

function rangeOfEdits({ ranges }: LinkedRanges, edits: readonly EditorChange[]): Span | undefined {
  return ranges.find((range) => edits.every(({ from, to }) => holds(range, from) && holds(range, to)));
}

/** Repeats an edit of one linked range in the others, within the same transaction. */
export function mirrorLinkedEdit(transaction: Transaction): Transaction | readonly TransactionSpec[] {
  const linked = transaction.startState.field(linkedRangesField, false);
  if (!linked || !transaction.docChanged || !isTyped(transaction)) return transaction;
  const edits = editsOf(transaction.changes);
  const edited = rangeOfEdits(linked, edits);
  if (!edited) return transaction;
  // All edits lie within one range, so its start stays put and its end moves by the whole growth.
  const growth = transaction.newDoc.length - transaction.startState.doc.length;
  const text = transaction.newDoc.sliceString(edited.from, edited.to + growth);
  // A blank typed after a tag's name fails the default pattern: the edit itself stands, but the
  // linking ends.
  if (text.length > MAX_LINKED_TEXT_CHARS || !linked.pattern.test(text)) {
    return [transaction, { effects: setLinkedRanges.of(null) }];
  }
  const changes = linked.ranges
    .filter((range) => range !== edited)
    .flatMap((range) => {
      // In "<div></div>" the names are at 1 to 4 and 7 to 10, a distance of 6, so an "s" typed at
      // 4 is repeated at 10. Both offsets refer to the document before the transaction.
      const distance = range.from - edited.from;
      return edits.map(({ from, to, insert }) => ({ from: from + distance, to: to + distance, insert }));
    });
  return [transaction, { changes }];
}

/**
 * Repeats in the other ranges what was typed in one of them before they were known, so that a slow server leaves no two
 * names where one was. Null when that was typed elsewhere, or is no name.
 */
export function repeatTyped(state: EditorState, linked: LinkedRanges, typed: ChangeSet): TransactionSpec | null {
  // The ranges are from before the typing, while the state already contains it. If "s" was typed
  // at 4 in "<div></div>", the edited range is now 1 to 5, and "divs" replaces the other name, now
  // at 8 to 11.
  const edited = rangeOfEdits(linked, editsOf(typed));
  if (!edited) return null;
  const insert = state.sliceDoc(typed.mapPos(edited.from, -1), typed.mapPos(edited.to, 1));
  if (insert.length > MAX_LINKED_TEXT_CHARS || !linked.pattern.test(insert)) return null;
  // Only the edited range maps outwards, to take in what was typed at its edges. The others map
  // inwards to leave such text out.
  const ranges = linked.ranges.map(({ from, to }) =>
    from === edited.from
      ? { from: typed.mapPos(from, -1), to: typed.mapPos(to, 1) }
      : { from: typed.mapPos(from, 1), to: typed.mapPos(to, -1) },
  );
  const changes = state.changes(
    linked.ranges.flatMap((range, index) => (range === edited ? [] : { ...ranges[index]!, insert })),
  );
  // Mapped once more over the replacements, so that the field gets offsets of the final document:
  // 8 to 11 becomes 8 to 12.
  const after = ranges.map(({ from, to }) => ({ from: changes.mapPos(from, -1), to: changes.mapPos(to, 1) }));
  return {
    changes,
    effects: setLinkedRanges.of({ ...linked, ranges: after }),
    // Undone together with what was typed.
    userEvent: 'input.type.compose',
    annotations: typingEdit.of(true),
    filter: false,
  };
}
