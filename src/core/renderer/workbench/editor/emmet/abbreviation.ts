/*
 * Finds the abbreviation at a cursor and the syntax that expands it, or gives null where none
 * fits. The syntax tree first suggests a type, with which `extract` cuts the abbreviation out of
 * the cursor's line. The tree is then asked again at both ends of the find, and the two answers
 * must agree before a last check by pattern. Nothing is kept between calls, but the expander must
 * be loaded and `emmetDocument` set, or the result is null.
 */
import { syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import { outward, type SyntaxNode } from '../base/syntax-nodes.ts';
import { loadedEmmet, type Expansion } from './expander.ts';
import { DECLARATION_LOOKBEHIND, EXTRACT_WINDOW_AFTER, EXTRACT_WINDOW_BEFORE } from './limits.ts';
import { emmetDocument, type EmmetScope } from './profile.ts';

/**
 * Offsets in the document. `to` may lie behind the cursor: in `a[href|]` the cursor is at 6 and
 * `to` is 7.
 */
export interface FoundAbbreviation {
  readonly from: number;
  readonly to: number;
  readonly abbreviation: string;
  readonly scope: EmmetScope;
}

/** The languages by the names of their trees' roots. A component's text is a tree of its own. */
const LANGUAGES: Readonly<Record<string, 'stylesheet' | 'markup' | 'script'>> = {
  StyleSheet: 'stylesheet',
  Document: 'markup',
  Content: 'markup',
  Script: 'script',
};

const MARKUP_CONTENT: ReadonlySet<string> = new Set(['Text', 'Element', 'Document', 'Paragraph']);

const KNOWN_TAGS: ReadonlySet<string> = new Set(
  `a abbr address area article aside audio b base bdi bdo blockquote body br button canvas caption cite code col
  colgroup data datalist dd del details dfn dialog div dl dt em embed fieldset figcaption figure footer form h1 h2 h3 h4
  h5 h6 head header hgroup hr html i iframe img input ins kbd label legend li link main map mark menu meta meter nav
  noscript object ol optgroup option output p picture pre progress q rp rt ruby s samp script search section select slot
  small source span strong style sub summary sup svg table tbody td template textarea tfoot th thead time title tr track
  u ul var video wbr`.split(/\s+/),
);

/** The abbreviation that ends at a position, if one makes sense there. */
export function emmetAbbreviationAt(state: EditorState, position: number): FoundAbbreviation | null {
  const emmet = loadedEmmet();
  if (!emmet || !state.facet(emmetDocument)) return null;
  const line = state.doc.lineAt(position);
  // Both bounds stop at the line's ends, so an abbreviation can't span a line break.
  const start = Math.max(line.from, position - EXTRACT_WINDOW_BEFORE);
  const text = state.sliceDoc(start, Math.min(line.to, position + EXTRACT_WINDOW_AFTER));
  const type = emmetSyntaxTypeAt(state, position);
  // An editor that closes brackets has typed the end of a list of attributes already.
  const found = emmet.extract(text, position - start, { type, lookAhead: type === 'markup' });
  if (!found || start + found.start >= position) return null;
  const [from, to] = [start + found.start, start + found.end];
  const scope = emmetScopeAt(state, from, to);
  // A missing scope fails here too, as undefined equals neither type.
  if (scope?.type !== type || !isPlausible(found.abbreviation, scope)) return null;
  return { from, to, abbreviation: found.abbreviation, scope };
}

/** An expansion that only repeats what was typed is not worth a suggestion. */
export function isNoise(abbreviation: string, { type }: EmmetScope, { preview }: Expansion): boolean {
  if (type === 'stylesheet') {
    // For `color`, a preview of `color: ;` loses its semicolon and is trimmed to `color:`, which
    // adds nothing but the colon.
    return preview === abbreviation || preview.replace(/;$/, '').trim() === `${abbreviation}:`;
  }
  const name = abbreviation.toLowerCase();
  return /^[a-z][a-z\d-]*$/.test(name) && !KNOWN_TAGS.has(name) && preview.toLowerCase() === `<${name}></${name}>`;
}

function emmetScopeAt(state: EditorState, from: number, to: number): EmmetScope | null {
  const served = state.facet(emmetDocument);
  if (!served) return null;
  const tree = syntaxTree(state);
  // The start looks to its right and the end to its left, so that both nodes belong to the
  // abbreviation and not to its neighbours.
  const first = tree.resolveInner(from, 1);
  const ends = [first, tree.resolveInner(to, -1)];
  switch (languageOf(first)) {
    case 'stylesheet': {
      // A style sheet inside markup is read as css, because the document's own syntax names tags.
      const syntax = served.type === 'stylesheet' ? served.syntax : 'css';
      return opensDeclaration(state, first, from, syntax) ? { type: 'stylesheet', syntax } : null;
    }
    case 'markup': {
      const isServed = served.type === 'markup' && served.syntax !== 'jsx';
      return isServed && ends.every(({ name }) => MARKUP_CONTENT.has(name)) ? served : null;
    }
    case 'script':
      return served.syntax === 'jsx' && ends.every(({ name }) => name === 'JSXText') ? served : null;
    default:
      return null;
  }
}

/**
 * Script counts as markup here; `emmetScopeAt` sorts it out afterwards.
 */
function emmetSyntaxTypeAt(state: EditorState, position: number): EmmetScope['type'] {
  return languageOf(syntaxTree(state).resolveInner(position, -1)) === 'stylesheet' ? 'stylesheet' : 'markup';
}

function languageOf(node: SyntaxNode): (typeof LANGUAGES)[string] | undefined {
  // The nearest root decides, so the text of a `<style>` is a style sheet although the page around
  // it is markup.
  const root = outward(node).find(({ type }) => type.isTop);
  return root && LANGUAGES[root.name];
}

function opensDeclaration(state: EditorState, node: SyntaxNode, from: number, syntax: string): boolean {
  const around = [...outward(node)].map(({ name }) => name);
  if (around.some((name) => /Comment|String/.test(name))) return false;
  if (syntax === 'sass') return /^\s+$/.test(state.sliceDoc(state.doc.lineAt(from).from, from));
  const before = state.sliceDoc(Math.max(0, from - DECLARATION_LOOKBEHIND), from);
  // In `a { color: m10` the text before ends in a colon, so `m10` is a value and is refused.
  return around.includes('Block') && /[{;}]$/.test(before.trimEnd());
}

/** Keeps away what only looks like one: a word at the end of a sentence, a number, a variable, a selector. */
function isPlausible(abbreviation: string, { type }: EmmetScope): boolean {
  if (type === 'stylesheet') return /^-?[a-z@!]/i.test(abbreviation);
  const word = /^\(?([a-z][\w-]*)[.:!)]+$/i.exec(abbreviation)?.[1];
  // `p.` may be the start of a class and stays, while `end.`, `p:` and `p..` are refused.
  if (word !== undefined) return abbreviation === `${word}.` && KNOWN_TAGS.has(word);
  return /^(?:!+$|[a-z([]|[.#][a-z_$])/i.test(abbreviation);
}
