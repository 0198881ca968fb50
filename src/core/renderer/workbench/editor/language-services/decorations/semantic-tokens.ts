/** From a server's stream of integers to the marks of an editor, in steps. */
import { RangeSetBuilder, type Text } from '@codemirror/state';
import { Decoration, type DecorationSet } from '@codemirror/view';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { isWholeNumber } from '#contracts/shared/records/members.ts';
import { stableSortSteps } from '#core/shared/collections/stable-sort.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { DecorationKey } from './inlay-hints.ts';
import { MAX_SEMANTIC_TOKENS } from './limits.ts';

/**
 * Positions are absolute and count from zero, unlike the relative ones in the stream.
 */
export interface SemanticToken {
  readonly line: number;
  readonly character: number;
  readonly length: number;
  readonly type: string;
  readonly modifiers: readonly string[];
}

export interface SemanticTokenProjection extends DecorationKey {
  readonly resultId: string | null;
  readonly tokens: readonly SemanticToken[];
}

export interface SemanticPresentation {
  readonly projection: SemanticTokenProjection;
  readonly decorations: DecorationSet;
}

export interface PreparedTokens {
  /** The whole stream, which the next delta changes. */
  readonly data: readonly unknown[];
  /**
   * Null leaves the next request without a base, so that it asks for the full stream.
   */
  readonly resultId: string | null;
  readonly presentation: SemanticPresentation;
}

/** Those that the style sheet knows. */
const KNOWN_TYPES: ReadonlySet<unknown> = new Set([
  ...'namespace class enum interface struct typeParameter type function method macro'.split(' '),
  ...'parameter variable property enumMember keyword comment string number'.split(' '),
]);
/**
 * Other modifiers are dropped while decoding, which keeps the number of different marks small.
 */
const KNOWN_MODIFIERS: ReadonlySet<unknown> = new Set(['readonly', 'deprecated']);
/**
 * Lines down, characters along, length, type index and modifier bits.
 */
const TOKEN_INTEGERS = 5;
/**
 * Shifts work on 32 bits and wrap around: name 33 would read the bit of the first one again.
 */
const MODIFIER_BITS = 32;
/**
 * Bounds the length between two edits, as a later edit may still delete much. The finished stream
 * has a tighter limit.
 */
const LONGEST_STREAM = 0xffff_ffff;
/** A step copies or checks so many integers. */
const STEP_INTEGERS = 256;

/**
 * A window on an array that is not copied. Deleting moves its start forward.
 */
interface Piece {
  readonly values: readonly unknown[];
  from: number;
  readonly to: number;
}

/** The stream after a delta; null if any of its edits is unsound. `previous` stays as it is. */
export function* applySemanticTokenEditSteps(
  previous: readonly unknown[],
  edits: readonly unknown[],
): Steps<unknown[] | null> {
  // All edits are checked before the first is applied. One without data is a pure deletion.
  const admitted: { start: number; deleteCount: number; values: readonly unknown[] }[] = [];
  for (const edit of edits) {
    const { start, deleteCount, data: values = [] } = isPlainRecord(edit) ? edit : {};
    if (!isWholeNumber(start) || !isWholeNumber(deleteCount) || !Array.isArray(values)) return null;
    for (const [index, value] of values.entries()) {
      if (!isWholeNumber(value)) return null;
      if (index % STEP_INTEGERS === 0) yield;
    }
    admitted.push({ start, deleteCount, values });
    yield;
  }
  // Edits go from the end to the start: before `untouched` all is as it was, and behind it lie these, the nearest last.
  const pieces: Piece[] = [];
  let { length } = previous;
  let untouched = length;
  // The sort is stable, so of two insertions at the same place the later one ends up in front of
  // the earlier.
  for (const { start, deleteCount, values } of yield* stableSortSteps(admitted, (a, b) => b.start - a.start)) {
    // The length is the current one, so a deletion may reach into values that an edit further on
    // put in. This check also ensures that the loop below finds a piece to take from.
    if (start + deleteCount > length) return null;
    // With ten integers, an edit at 2 that deletes 3 and inserts one value adds the piece 2 to 10,
    // cuts it to 5 to 10, and lays the new value before it. With 0 to 2 in front at the end, that
    // makes 2 + 1 + 5 = 8.
    pieces.push({ values: previous, from: start, to: untouched });
    untouched = start;
    for (let left = deleteCount; left > 0; yield) {
      const piece = pieces.at(-1)!;
      const taken = Math.min(left, piece.to - piece.from);
      piece.from += taken;
      left -= taken;
      if (piece.from === piece.to) pieces.pop();
    }
    pieces.push({ values, from: 0, to: values.length });
    length += values.length - deleteCount;
    if (length > LONGEST_STREAM) return null;
    yield;
  }
  // Checked before anything is copied.
  if (length > TOKEN_INTEGERS * MAX_SEMANTIC_TOKENS) return null;
  pieces.push({ values: previous, from: 0, to: untouched });
  const data: unknown[] = [];
  for (const { values, from, to } of pieces.toReversed()) {
    for (let at = from; at < to; at += STEP_INTEGERS) {
      // Slices keep the argument list of the push short as well as the step.
      data.push(...values.slice(at, Math.min(to, at + STEP_INTEGERS)));
      yield;
    }
  }
  return data;
}

/** A damaged stream keeps the tokens before the damage. */
export function* decodeSemanticTokenSteps(data: readonly unknown[], legend: unknown): Steps<SemanticToken[]> {
  // Without a usable legend the lists are empty, and no token has a known type.
  const names = (list: string): readonly string[] =>
    isPlainRecord(legend) && Array.isArray(legend[list]) ? (legend[list] as string[]) : [];
  const [types, modifierNames] = [names('tokenTypes'), names('tokenModifiers').slice(0, MODIFIER_BITS)];
  const tokens: SemanticToken[] = [];
  let [line, character] = [0, 0];
  for (let at = 0; at + TOKEN_INTEGERS <= data.length && tokens.length < MAX_SEMANTIC_TOKENS; at += TOKEN_INTEGERS) {
    const group = data.slice(at, at + TOKEN_INTEGERS);
    if (!group.every((value) => isWholeNumber(value))) break;
    const [lines, start, length, typeIndex, bits] = group as [number, number, number, number, number];
    // The position moves on for tokens that are left out too, because the next one counts from
    // them. Starts of 4 and then 5 on the same line give characters 4 and 9; a group one line down
    // starts afresh.
    line += lines;
    character = lines === 0 ? character + start : start;
    // An index beyond the legend gives undefined, which is no known type.
    const type = types[typeIndex]!;
    if (length > 0 && KNOWN_TYPES.has(type)) {
      // With the names static, readonly and deprecated, the bits 3 select the first two, and
      // readonly alone is kept.
      const modifiers = modifierNames.filter((name, bit) => (bits >>> bit) & 1 && KNOWN_MODIFIERS.has(name));
      tokens.push({ line, character, length, type, modifiers });
    }
    yield;
  }
  return tokens;
}

/**
 * Shared by all editors, with one mark for each combination of classes.
 */
const marks = new Map<string, Decoration>();

function markOf({ type, modifiers }: SemanticToken): Decoration {
  const classes = [`cm-semantic-${type}`, ...modifiers.map((name) => `cm-semantic-mod-${name}`)].join(' ');
  let mark = marks.get(classes);
  if (!mark) marks.set(classes, (mark = Decoration.mark({ class: classes })));
  return mark;
}

/** No token crosses its line, and of two that overlap the earlier one shows. */
export function* prepareSemanticTokenSteps(
  doc: Text,
  projection: SemanticTokenProjection,
): Steps<SemanticPresentation> {
  const placed: { from: number; to: number; mark: Decoration }[] = [];
  for (const token of projection.tokens) {
    yield;
    if (token.line >= doc.lines) continue;
    const line = doc.line(token.line + 1);
    // Clamped to the line: on one of ten characters, a token at 8 with length 5 covers 8 to 10,
    // and one that starts at 12 is empty and dropped.
    const from = Math.min(line.from + token.character, line.to);
    const to = Math.min(from + token.length, line.to);
    if (to > from) placed.push({ from, to, mark: markOf(token) });
  }
  const builder = new RangeSetBuilder<Decoration>();
  let end = 0;
  // The builder demands ascending starts. Of two tokens with the same start the shorter comes
  // first and wins: after 0 to 3, the range 0 to 5 is skipped.
  for (const { from, to, mark } of yield* stableSortSteps(placed, (a, b) => a.from - b.from || a.to - b.to)) {
    yield;
    if (from < end) continue;
    builder.add(from, to, mark);
    end = to;
  }
  return { projection, decorations: builder.finish() };
}

/** Null for an answer that is neither a stream nor a sound delta to a known one. */
export function* prepareAnswer(
  doc: Text,
  payload: unknown,
  previous: readonly unknown[] | undefined,
  key: DecorationKey,
): Steps<PreparedTokens | null> {
  if (!isPlainRecord(payload)) return null;
  const { edits, legend } = payload;
  let data: readonly unknown[] | null = Array.isArray(payload['data']) ? payload['data'] : null;
  // A delta without a known base stays null, upon which the caller asks for the full stream.
  if (!data && previous && Array.isArray(edits)) data = yield* applySemanticTokenEditSteps(previous, edits);
  if (!data) return null;
  const resultId = typeof payload['resultId'] === 'string' ? payload['resultId'] : null;
  const tokens = yield* decodeSemanticTokenSteps(data, legend);
  return { data, resultId, presentation: yield* prepareSemanticTokenSteps(doc, { ...key, resultId, tokens }) };
}
