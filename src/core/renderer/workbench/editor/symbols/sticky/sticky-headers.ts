/** Which lines are pinned above a scrolled text. Lines count from one. */
import { foldNodeProp, syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import type { SymbolTree } from '../../../../model/symbols/contract.ts';
import { symbolChainForLine } from '../../../../model/symbols/symbol-lookup.ts';
import { offsetOf } from '../../base/text/positions.ts';
import { MAX_PATH_TEXT, MAX_STICKY_LINES } from '../limits.ts';
import { cachedMarkdownHeadingSymbols, isMarkdownDocument } from '../markdown-headings.ts';

export interface StickyHeader {
  readonly line: number;
  readonly endLine: number;
  /** Where a click puts the cursor. */
  readonly anchor: number;
  /** The names of the scopes from the outermost down to this one. */
  readonly path: readonly string[];
  /**
   * Set for scopes that come from symbols, and left out for those found by folding.
   */
  readonly kind?: number;
}

/** Each pinned row covers a line of the text, and is a scope of the line that it covers. */
export function stickyHeadersForViewport(
  state: EditorState,
  firstVisibleLine: number,
  symbols: SymbolTree,
  max = MAX_STICKY_LINES,
): StickyHeader[] {
  const chosen: StickyHeader[] = [];
  while (chosen.length < max) {
    const scopes = stickyHeadersAt(state, firstVisibleLine + chosen.length, symbols, max);
    const next = scopes[chosen.length];
    // Ends when the covered line has no scope this deep, or when its outer scopes are not the ones
    // already pinned, as a row must not stand below a foreign parent.
    if (!next || chosen.some(({ line }, depth) => scopes[depth]?.line !== line)) break;
    chosen.push(next);
  }
  while ((chosen.at(-1)?.endLine ?? Infinity) < firstVisibleLine + chosen.length) chosen.pop();
  return chosen;
}

/** The scopes around a line, the outermost first: by symbols, else by Markdown headings, else by what folds. */
export function stickyHeadersAt(
  state: EditorState,
  lineNumber: number,
  symbols: SymbolTree,
  max: number,
): StickyHeader[] {
  // Nothing lies above the first line, and `doc.line` would throw for a number past the end.
  if (lineNumber <= 1 || lineNumber > state.doc.lines) return [];
  const source = symbols.length > 0 ? symbols : isMarkdownDocument(state) && cachedMarkdownHeadingSymbols(state);
  return (source ? symbolScopeHeaders(state, lineNumber, source) : syntaxScopeHeaders(state, lineNumber)).slice(0, max);
}

export function symbolScopeHeaders({ doc }: EditorState, lineNumber: number, symbols: SymbolTree): StickyHeader[] {
  const headers: StickyHeader[] = [];
  const names: string[] = [];
  for (const { name, kind, range, selectionRange } of symbolChainForLine(symbols, lineNumber - 1)) {
    names.push(name);
    const line = Math.min(selectionRange.start.line + 1, doc.lines);
    // When two scopes are named on one line the inner one replaces the outer, yet both names stay
    // in the path.
    if (headers.at(-1)?.line === line) headers.pop();
    const endLine = Math.min(range.end.line + 1, doc.lines);
    headers.push({ line, endLine, anchor: offsetOf(doc, selectionRange.start), path: [...names], kind });
  }
  return headers;
}

export function syntaxScopeHeaders(state: EditorState, lineNumber: number): StickyHeader[] {
  const { doc } = state;
  if (lineNumber <= 1 || lineNumber > doc.lines) return [];
  const start = doc.line(lineNumber).from;
  const endLines = new Map<number, number>();
  const innermost = syntaxTree(state).resolveInner(start, 1);
  for (let node: typeof innermost | null = innermost; node; node = node.parent) {
    // Climbs from the innermost node to the root. A node that begins on this line or later cannot
    // enclose it from above, and its fold range must begin before the line and reach at least its
    // start.
    const fold = node.from < start && node.type.prop(foldNodeProp)?.(node, state);
    if (!fold || fold.from >= start || fold.to < start) continue;
    const line = doc.lineAt(fold.from).number;
    // Inner nodes are met first, so of several folds that open on one line the innermost decides
    // where the scope ends.
    if (!endLines.has(line)) endLines.set(line, doc.lineAt(fold.to).number);
  }
  const labels: string[] = [];
  // The climb ran from the inside out; sorting by line puts the outermost first, which `labels`
  // needs to build up each path.
  return [...endLines]
    .toSorted(([left], [right]) => left - right)
    .map(([line, endLine]) => {
      const { from, text } = doc.line(line);
      const code = text.trimStart();
      labels.push(code.slice(0, MAX_PATH_TEXT).trimEnd());
      // The anchor skips the indentation: for `  run() {` the lengths are 9 and 7, so it lies two
      // characters after the line's start.
      return { line, endLine, anchor: from + text.length - code.length, path: [...labels] };
    });
}
