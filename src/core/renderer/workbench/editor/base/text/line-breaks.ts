import { invertedEffects } from '@codemirror/commands';
import {
  RangeSet,
  RangeSetBuilder,
  RangeValue,
  StateEffect,
  StateField,
  type EditorState,
  type Extension,
  type Text,
} from '@codemirror/state';
import type { LineEnding } from '#core/shared/text/line-endings.ts';
import { wholeCharacters } from '#core/shared/text/whole-characters.ts';

/** One slice is read and sent in about a millisecond. */
const SLICE_UNITS = 65_536;

const SEPARATORS = { lf: '\n', crlf: '\r\n' } as const;

class OddBreak extends RangeValue {
  // Text typed on either side of the line feed is no part of it.
  override startSide = 1;
  override endSide = -1;
  readonly ending: LineEnding;

  constructor(ending: LineEnding) {
    super();
    this.ending = ending;
  }

  override eq(other: RangeValue): boolean {
    return other instanceof OddBreak && other.ending === this.ending;
  }
}

const ODD = { lf: new OddBreak('lf'), crlf: new OddBreak('crlf') } as const;

/** The line feeds of a text that stand for another line ending than the file's usual one. Most files have none. */
export type OddBreaks = RangeSet<RangeValue>;

export const noOddBreaks: OddBreaks = RangeSet.empty;

/** Collects the odd line breaks of a file while its text is read in pieces. */
export class OddBreakCollector {
  readonly #usual: LineEnding;
  readonly #found = new RangeSetBuilder<RangeValue>();

  constructor(usual: LineEnding) {
    this.#usual = usual;
  }

  /**
   * Takes a piece as the file has it and as the editor has it, where its text begins in the editor. No piece but the
   * last may end with a carriage return.
   */
  add(piece: string, text: string, start: number): void {
    const returns = piece.length - text.length;
    // A return that stays before a line break would be taken for a part of it at the next save.
    const hasStrayReturn = text.includes('\r\n');
    if (this.#usual === 'lf' ? returns === 0 : returns === countFeeds(text) && !hasStrayReturn) return;
    let dropped = 0;
    for (let at = piece.indexOf('\n'); at >= 0; at = piece.indexOf('\n', at + 1)) {
      const ending = piece[at - 1] === '\r' ? 'crlf' : 'lf';
      if (ending === 'crlf') dropped++;
      if (ending === this.#usual && !(ending === 'crlf' && piece[at - 2] === '\r')) continue;
      const place = start + at - dropped;
      this.#found.add(place, place + 1, ODD[ending]);
    }
  }

  finish(): OddBreaks {
    return this.#found.finish();
  }
}

function countFeeds(text: string): number {
  let count = 0;
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) count++;
  return count;
}

/** Says anew which line breaks are odd. */
export const setOddBreaks = StateEffect.define<OddBreaks>({ map: (breaks, changes) => breaks.map(changes) });

const oddBreaksField = StateField.define<OddBreaks>({
  create: () => noOddBreaks,
  update(breaks, { changes, effects }) {
    const mapped = breaks.map(changes);
    return effects.reduce((latest, effect) => (effect.is(setOddBreaks) ? effect.value : latest), mapped);
  },
});

/** Keeps the line endings that nobody touched, and brings back those of a text that an undo brings back. */
export function lineBreaks(initial: OddBreaks = noOddBreaks): Extension {
  return [
    oddBreaksField.init(() => initial),
    invertedEffects.of(({ startState, state, effects }) => {
      const before = oddBreaksOf(startState);
      const wereSet = effects.some((effect) => effect.is(setOddBreaks));
      return wereSet || before.size !== oddBreaksOf(state).size ? [setOddBreaks.of(before)] : [];
    }),
  ];
}

export function oddBreaksOf(state: EditorState): OddBreaks {
  return state.field(oddBreaksField);
}

/** A text as a file with this usual line ending holds it. */
export function fileTextOf(doc: Text, oddBreaks: OddBreaks, usual: LineEnding): string {
  return [...fileTextPieces(doc, oddBreaks, usual)].join('');
}

/** The same text in pieces, none of which is empty or ends inside a character. */
export function* fileTextPieces(doc: Text, oddBreaks: OddBreaks, usual: LineEnding): Generator<string, void> {
  let from = 0;
  for (const odd = oddBreaks.iter(); odd.value; odd.next()) {
    yield* slices(doc, from, odd.from, SEPARATORS[usual]);
    yield SEPARATORS[(odd.value as OddBreak).ending];
    from = odd.to;
  }
  yield* slices(doc, from, doc.length, SEPARATORS[usual]);
}

function* slices(doc: Text, start: number, end: number, separator: string): Generator<string, void> {
  for (let from = start; from < end;) {
    const slice = wholeCharacters(doc.sliceString(from, Math.min(from + SLICE_UNITS, end)), end - from);
    from += slice.length;
    yield separator === '\n' ? slice : slice.replaceAll('\n', separator);
  }
}
