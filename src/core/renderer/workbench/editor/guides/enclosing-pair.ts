import { syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import { outward } from '../base/syntax-nodes.ts';
import { CLOSERS, forEachCodeBracket, OPENERS } from './bracket-depth.ts';
import { PAIR_SCAN_LIMIT } from './limits.ts';

/** The offsets of an opener and of its closer. */
export interface BracketPair {
  readonly open: number;
  readonly close: number;
}

/** The pair around a cursor, however far apart, where the grammar has a node for it. */
export function treePair(state: EditorState, head: number): BracketPair | null {
  for (const { firstChild: first, lastChild: last } of outward(syntaxTree(state).resolveInner(head, 1))) {
    if (!first || !last || first.to - first.from !== 1 || last.to - last.from !== 1) continue;
    if (head < first.to || head > last.from) continue;
    const kind = OPENERS.indexOf(state.sliceDoc(first.from, first.to));
    if (kind >= 0 && state.sliceDoc(last.from, last.to) === CLOSERS[kind]) {
      return { open: first.from, close: last.from };
    }
  }
  return null;
}

/** The pair around a cursor as the text near it tells. */
export function scannedPair(state: EditorState, head: number): BracketPair | null {
  const before = bracketsIn(state, Math.max(0, head - PAIR_SCAN_LIMIT), head).reverse();
  const opener = firstUnpaired(before, CLOSERS, OPENERS, OPENERS);
  if (!opener) return null;
  const after = bracketsIn(state, head, Math.min(state.doc.length, head + PAIR_SCAN_LIMIT));
  const closer = firstUnpaired(after, OPENERS, CLOSERS, CLOSERS[OPENERS.indexOf(opener.character)]!);
  return closer && { open: opener.position, close: closer.position };
}

interface Bracket {
  readonly position: number;
  readonly character: string;
}

function bracketsIn(state: EditorState, from: number, to: number): Bracket[] {
  const brackets: Bracket[] = [];
  forEachCodeBracket(state, from, to, (position, character) => brackets.push({ position, character }));
  return brackets;
}

/** Walks away from the cursor, past whole pairs, to the first wanted bracket. One that fits nothing is passed over. */
function firstUnpaired(
  brackets: readonly Bracket[],
  entering: string,
  leaving: string,
  wanted: string,
): Bracket | null {
  const pending: number[] = [];
  for (const bracket of brackets) {
    const kind = entering.indexOf(bracket.character);
    if (kind >= 0) pending.push(kind);
    else if (pending.length === 0 && wanted.includes(bracket.character)) return bracket;
    else if (pending.at(-1) === leaving.indexOf(bracket.character)) pending.pop();
  }
  return null;
}
