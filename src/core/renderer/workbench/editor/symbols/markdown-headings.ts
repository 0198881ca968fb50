/** The headings of a Markdown document as symbols, read from as much as the editor has parsed. */
import { language, syntaxTree } from '@codemirror/language';
import type { EditorState, Text } from '@codemirror/state';
import type { LspPosition } from '#contracts/shared/lsp/protocol.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { DocumentSymbolNode, SymbolTree } from '../../../model/symbols/contract.ts';
import { prepareSymbolLookupSteps } from '../../../model/symbols/symbol-lookup.ts';
import { positionAtOffset } from '../base/text/positions.ts';
import { CHUNK, MAX_HEADING_LABEL, MAX_HEADINGS } from './limits.ts';

/**
 * The LSP symbol kind "String". As all headings share it, sorting the outline by kind falls back
 * to their names.
 */
const STRING_KIND = 15;
const HEADING = /^(ATX|Setext)Heading([1-6])$/;
const OPENING = /^\s{0,3}#{1,6}/;
/**
 * Three spaces and six "#" make nine characters, so ten hold the longest opening, however long the
 * line is.
 */
const OPENING_CHARS = 10;
/**
 * In JavaScript `\s` leaves out U+0085, so it is named here.
 */
const SPACE = /[\s\u0085]/;
const HASH = /#/;

interface HeadingSymbol extends DocumentSymbolNode {
  readonly level: number;
  readonly range: { readonly start: LspPosition; end: LspPosition };
  readonly children: HeadingSymbol[];
}

/**
 * A CodeMirror `Text` is immutable: an edit makes a new key, and the old entry can be collected
 * with its text. `parsed` is the length of the syntax tree that the roots came from.
 */
const computed = new WeakMap<Text, { readonly parsed: number; readonly roots: SymbolTree }>();

/** False until the grammar is loaded. */
export function isMarkdownDocument(state: EditorState): boolean {
  return state.facet(language)?.name === 'markdown';
}

/** What was last computed for this very text. */
export function cachedMarkdownHeadingSymbols({ doc }: EditorState): SymbolTree | null {
  return computed.get(doc)?.roots ?? null;
}

/** Headings inside quotes and lists are no symbols. */
export function* markdownHeadingSymbolSteps(state: EditorState): Steps<SymbolTree> {
  const { doc } = state;
  const tree = syntaxTree(state);
  const known = computed.get(doc);
  // Parsing goes on in the background, so the same text can get a longer tree later. The known
  // roots serve until the tree reaches further than theirs did.
  if (known && known.parsed >= Math.min(doc.length, tree.length)) return known.roots;

  const positionAt = (offset: number): LspPosition => positionAtOffset(doc, Math.max(0, Math.min(offset, doc.length)));
  const roots: HeadingSymbol[] = [];
  const open: HeadingSymbol[] = [];
  let count = 0;
  // Going from sibling to sibling at the top level never enters a quote or a list.
  for (let node = tree.topNode.firstChild; node && count < MAX_HEADINGS; node = node.nextSibling) {
    yield;
    const match = HEADING.exec(node.name);
    if (!match) continue;
    count += 1;
    const level = Number(match[2]);
    const start = positionAt(node.from);
    const heading: HeadingSymbol = {
      name: yield* markdownHeadingLabelSteps(doc, node.from, match[1] === 'Setext'),
      detail: '',
      kind: STRING_KIND,
      level,
      range: { start, end: positionAt(doc.length) },
      selectionRange: { start, end: positionAt(doc.lineAt(node.from).to) },
      children: [],
    };
    // A heading closes those of its own or a deeper level. With levels 1, 2 and 3 open, a new
    // level 2 ends the 3 and the old 2 just before itself and becomes a child of the 1. An empty
    // stack counts as level 0, which stops the loop.
    while ((open.at(-1)?.level ?? 0) >= level) open.pop()!.range.end = positionAt(node.from - 1);
    (open.at(-1)?.children ?? roots).push(heading);
    open.push(heading);
  }
  // Must follow the loop: until then the end of an open heading can still move.
  yield* prepareSymbolLookupSteps(roots);
  // Another run may have finished while this one was paused; roots from a longer parse are not
  // replaced by shorter ones.
  if ((computed.get(doc)?.parsed ?? 0) <= tree.length) computed.set(doc, { parsed: tree.length, roots });
  return roots;
}

/** The text of a heading's first line, without its opening and closing "#". */
export function* markdownHeadingLabelSteps(doc: Text, from: number, setext: boolean): Steps<string> {
  // "## Title ##" has its start at 3 and its end at 11. The closing "#" begin at 9 after a space,
  // so the end moves to 8 and "Title" is left. In "# C#" no space precedes the last "#", so it
  // stays in the label.
  const { text } = doc.lineAt(from);
  const opening = setext ? 0 : (OPENING.exec(text.slice(0, OPENING_CHARS))?.[0].length ?? 0);
  const start = yield* skipSteps(text, SPACE, opening, text.length);
  let end = yield* skipSteps(text, SPACE, text.length, start);
  if (!setext) {
    const closing = yield* skipSteps(text, HASH, end, start);
    if (closing > start && SPACE.test(text[closing - 1]!)) end = yield* skipSteps(text, SPACE, closing, start);
  }
  return text.slice(start, Math.min(end, start + MAX_HEADING_LABEL));
}

/** Passes the characters of one sort, forwards or backwards, and answers where that ended. */
function* skipSteps(text: string, sort: RegExp, from: number, limit: number): Steps<number> {
  // Backwards, the character before `at` is tested, so the answer is an exclusive end that `slice`
  // can take. Equal bounds pass nothing.
  const isForward = from < limit;
  let at = from;
  while (at !== limit && sort.test(text[isForward ? at : at - 1]!)) {
    at += isForward ? 1 : -1;
    if ((at - from) % CHUNK === 0) yield;
  }
  return at;
}
