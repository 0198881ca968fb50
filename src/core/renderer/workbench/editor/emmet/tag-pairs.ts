import { getIndentUnit, syntaxTree } from '@codemirror/language';
import { EditorSelection, type EditorState, type SelectionRange } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import { outward, type SyntaxNode } from '../base/syntax-nodes.ts';
import type { Span } from '../selection/smart-selection.ts';

/** An element of markup or JSX, by its tags. */
export interface TagPair {
  readonly node: SyntaxNode;
  readonly outer: Span;
  readonly open: Span;
  readonly selfClosing: boolean;
  readonly close: Span | null;
  /** What stands between the two tags. */
  readonly inner: Span | null;
}

const ELEMENT = /^(?:JSX)?Element$/;
const OPENING_TAG = /^(?:OpenTag|JSXOpenTag|JSXFragmentTag)$/;
const CLOSING_TAG = /^(?:JSX)?CloseTag$/;
const SELF_CLOSING_TAG = /^(?:JSX)?SelfClosingTag$/;

/** The elements that hold a whole stretch, from the inside out. */
export function enclosingPairs(state: EditorState, from: number, to: number): TagPair[] {
  return [...outward(syntaxTree(state).resolveInner(from, 1))]
    .filter((node) => node.from <= from && node.to >= to)
    .flatMap((node) => tagPair(node) ?? []);
}

/** Selects the content of the element around each selection, then the element, then the content of the next. */
export function balanceOutward(view: EditorView): boolean {
  return balance(view, (state, range) =>
    enclosingPairs(state, range.from, range.to)
      .flatMap(({ inner, outer }) => (inner ? [inner, outer] : [outer]))
      .find((span) => holds(span, range) && !sameSpan(span, range)),
  );
}

/** Selects the content of a selected element, then the first element in it. */
export function balanceInward(view: EditorView): boolean {
  return balance(view, inward);
}

/** Takes the tags of the element around the cursor away and keeps its content. */
export function removeTag(view: EditorView): boolean {
  const { state } = view;
  const { head } = state.selection.main;
  const [pair] = enclosingPairs(state, head, head);
  if (!pair || state.readOnly) return false;
  const changes = pair.close ? tagRemoval(state, pair, pair.close) : [pair.selfClosing ? pair.outer : pair.open];
  view.dispatch({ changes, userEvent: 'delete', scrollIntoView: true });
  return true;
}

function tagPair(node: SyntaxNode): TagPair | null {
  const { firstChild: first, lastChild: last } = node;
  if (!ELEMENT.test(node.name) || !first) return null;
  const selfClosing = SELF_CLOSING_TAG.test(first.name);
  if (!selfClosing && !OPENING_TAG.test(first.name)) return null;
  const close = !selfClosing && last && last.from > first.from && CLOSING_TAG.test(last.name) ? spanOf(last) : null;
  const inner = close && { from: first.to, to: close.from };
  return { node, outer: spanOf(node), open: spanOf(first), selfClosing, close, inner };
}

function balance(view: EditorView, step: (state: EditorState, range: SelectionRange) => Span | undefined): boolean {
  const { state } = view;
  const ranges = state.selection.ranges.map((range) => {
    const span = step(state, range);
    return span && !sameSpan(span, range) ? EditorSelection.range(span.from, span.to) : range;
  });
  if (ranges.every((range, index) => range === state.selection.ranges[index])) return false;
  const selection = EditorSelection.create(ranges, state.selection.mainIndex);
  view.dispatch({ selection, userEvent: 'select', scrollIntoView: true });
  return true;
}

function inward(state: EditorState, range: SelectionRange): Span | undefined {
  const [pair] = enclosingPairs(state, range.from, range.to);
  if (!pair) return undefined;
  const content = pair.inner && pair.inner.to > pair.inner.from ? pair.inner : undefined;
  if (sameSpan(pair.outer, range)) return content;
  if (range.empty) return content && holds(content, range) ? content : pair.outer;
  return firstChildWithin(pair.node, range);
}

/** In JSX an element may stand inside braces, some nodes further down. */
function firstChildWithin(node: SyntaxNode, range: Span): Span | undefined {
  for (let child = node.childAfter(range.from); child && child.from < range.to; child = child.nextSibling) {
    const found = ELEMENT.test(child.name) ? tagPair(child)?.outer : firstChildWithin(child, range);
    if (found && holds(range, found)) return found;
  }
  return undefined;
}

/** Tags that have their lines to themselves take these along, and the content moves one level out. */
function tagRemoval(state: EditorState, { open }: TagPair, close: Span): Span[] {
  const { doc } = state;
  const isAlone = ({ from, to }: Span): boolean => {
    const line = doc.lineAt(from);
    return to <= line.to && (doc.sliceString(line.from, from) + doc.sliceString(to, line.to)).trim() === '';
  };
  const [opening, closing] = [doc.lineAt(open.from), doc.lineAt(close.from)];
  if (opening.number === closing.number || !isAlone(open) || !isAlone(close)) return [open, close];
  const removed: Span[] = [{ from: opening.from, to: opening.to + 1 }];
  for (let number = opening.number + 1; number < closing.number; number++) {
    const { from, text } = doc.line(number);
    removed.push({ from, to: from + oneLevel(text, getIndentUnit(state), state.tabSize) });
  }
  const takesBreakBefore = closing.number === doc.lines && closing.number > opening.number + 1;
  removed.push({ from: takesBreakBefore ? closing.from - 1 : closing.from, to: Math.min(doc.length, closing.to + 1) });
  return removed;
}

/** How many characters at a line's start make one level of indentation, or as much of one as there is. */
function oneLevel(text: string, unit: number, tabSize: number): number {
  let length = 0;
  for (let column = 0; column < unit && (text[length] === ' ' || text[length] === '\t'); length++) {
    column += text[length] === '\t' ? tabSize - (column % tabSize) : 1;
  }
  return length;
}

function spanOf({ from, to }: SyntaxNode): Span {
  return { from, to };
}

function holds(outer: Span, inner: Span): boolean {
  return outer.from <= inner.from && outer.to >= inner.to;
}

function sameSpan(one: Span, other: Span): boolean {
  return one.from === other.from && one.to === other.to;
}
