import { EditorSelection, Prec, Transaction } from '@codemirror/state';
import { BlockType, EditorView } from '@codemirror/view';

/**
 * Keeps the break between a line that has a block under it, as a peek, and the next. The editor component reads typed
 * text back from the page, where it misses the break behind such a block: each letter would join the two lines.
 */
export const typeAboveBlocks = Prec.highest(EditorView.inputHandler.of(handleInput));

function handleInput(view: EditorView, from: number, to: number, text: string, insert: () => Transaction): boolean {
  const { state } = view;
  const { main } = state.selection;
  const end = to - 1;
  const losesBreak = main.to < to && from < to && state.sliceDoc(end, to) === '\n' && !text.endsWith('\n');
  const deletesBreakOnly = from === end && text === '';
  if (!losesBreak || deletesBreakOnly || !hasBlockBelow(view, end)) return false;
  const planned = insert();
  const start = Math.min(from, main.from);
  const head = state.sliceDoc(start, main.from);
  const tail = state.sliceDoc(main.to, end);
  const now = state.sliceDoc(start, from) + text;
  const isTyped = now.length >= head.length + tail.length && now.startsWith(head) && now.endsWith(tail);
  const changes = isTyped
    ? { from: main.from, to: main.to, insert: now.slice(head.length, now.length - tail.length) }
    : { from, to: end, insert: text };
  const { anchor, head: cursor } = planned.newSelection.main;
  const insertAgain = (): Transaction =>
    state.update({
      changes,
      selection: EditorSelection.single(anchor, cursor),
      userEvent: planned.annotation(Transaction.userEvent) ?? 'input.type',
      scrollIntoView: true,
    });
  const others = state.facet(EditorView.inputHandler).filter((each) => each !== handleInput);
  if (!others.some((handle) => handle(view, changes.from, changes.to, changes.insert, insertAgain))) {
    view.dispatch(insertAgain());
  }
  return true;
}

function hasBlockBelow(view: EditorView, position: number): boolean {
  const { type } = view.lineBlockAt(position);
  return Array.isArray(type) && type.some((part) => part.type === BlockType.WidgetAfter);
}
