/**
 * The symbols of a long document are megabytes of small records. As texts they pass to a window one by one and are read
 * there in steps, so that no key waits for them.
 */
import { isRecord } from '#contracts/shared/records/members.ts';
import type { Steps } from '../lifecycle/steps.ts';

/** Of one answer. A generated file may have more, which nobody reads in a list. */
export const MAX_DOCUMENT_SYMBOLS = 20_000;
/** Bounds every recursion over a tree, and every chain. */
export const MAX_SYMBOL_DEPTH = 32;

/** Shorter answers pass as they are. */
const MIN_PACKED_SYMBOLS = 500;
const SYMBOLS_PER_TEXT = 250;

/** How deep a symbol lies, and the symbol without its children. */
type Row = readonly [depth: number, symbol: unknown];

/** The texts of a long answer, or null for a short one and for anything but a list. */
export function* packSymbolSteps(answer: unknown): Steps<string[] | null> {
  const texts: string[] = [];
  let rows: Row[] = [];
  let left = MAX_DOCUMENT_SYMBOLS;
  const endText = (): void => {
    if (rows.length > 0) texts.push(JSON.stringify(rows));
    rows = [];
  };
  function* visit(symbols: readonly unknown[], depth: number): Steps {
    for (const symbol of symbols) {
      if (left-- <= 0) return;
      const { children, ...own } = isRecord(symbol) ? symbol : {};
      const isParent = Array.isArray(children);
      rows.push([depth, isParent ? own : symbol]);
      if (rows.length === SYMBOLS_PER_TEXT) endText();
      yield;
      if (isParent && depth + 1 < MAX_SYMBOL_DEPTH) yield* visit(children, depth + 1);
    }
  }
  if (!Array.isArray(answer)) return null;
  yield* visit(answer, 0);
  if (MAX_DOCUMENT_SYMBOLS - left < MIN_PACKED_SYMBOLS) return null;
  endText();
  return texts;
}

/** The answer again. */
export function* unpackSymbolSteps(texts: readonly string[]): Steps<unknown[]> {
  const siblings: unknown[][] = [[]];
  for (const text of texts) {
    for (const [depth, symbol] of JSON.parse(text) as readonly Row[]) {
      siblings[depth]!.push(symbol);
      if (isRecord(symbol)) siblings[depth + 1] = symbol['children'] = [];
    }
    yield;
  }
  return siblings[0]!;
}
