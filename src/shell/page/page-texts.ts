import { LONG_TEXT_LENGTH, PIECE_BYTES } from '../wire/limits.ts';
import type { CustomValues } from './crossing.ts';

/**
 * The long texts of the page's own world. Copying one of them into the bridge's world would hold the
 * page for seconds, so that world only knows their numbers and takes and gives them slice by slice.
 * Slices pass as the data of a text node, which both worlds read without a copy. Two events on the node,
 * far cheaper than a call, pass them on.
 */
export interface PageTexts {
  /** A text that arrives from the host, without a piece at first. */
  begin(): number;
  /** From now on the node's events are about this text, and its next slice begins there. */
  turnTo(text: number, from: number): void;
  drop(text: number): void;
}

/** Appends what the node holds. */
export const APPEND = 'to-page-text';
/** Puts the next slice into the node, which does not end inside a character, and an empty one at the end. */
export const SHOW_NEXT = 'to-page-slice';

export function createPageTexts(node: CharacterData): { readonly texts: PageTexts; readonly values: CustomValues } {
  const { hasOwn } = Object;
  /** Texts as strings or in pieces, as they came. */
  const known = { __proto__: null } as unknown as Record<number, string | string[]>;
  const sliceOf = Function.prototype.call.bind(String.prototype.slice) as (
    text: string,
    from: number,
    to: number,
  ) => string;
  const unitAt = Function.prototype.call.bind(String.prototype.charCodeAt) as (text: string, at: number) => number;
  const { get, set } = Object.getOwnPropertyDescriptor(CharacterData.prototype, 'data') as PropertyDescriptor;
  const readNode = (get as () => string).bind(node);
  const writeNode = (set as (data: string) => void).bind(node);
  let last = 0;
  let current = 0;
  /** Where the next slice begins: in a string by its place, in a list of pieces by the piece. */
  let at = 0;

  function keep(text: string | string[]): number {
    known[++last] = text;
    return last;
  }

  function wholeOf(number: number): string {
    const text = known[number] ?? '';
    if (typeof text === 'string') return text;
    let whole = '';
    for (let index = 0; index < text.length; index++) whole += text[index];
    known[number] = whole;
    return whole;
  }

  node.addEventListener(APPEND, () => {
    const pieces = known[current] as string[];
    pieces[pieces.length] = readNode();
  });
  node.addEventListener(SHOW_NEXT, () => {
    const whole = known[current] ?? '';
    if (typeof whole !== 'string') {
      writeNode(whole[at++] ?? '');
      return;
    }
    const to = at + PIECE_BYTES;
    const splits = to < whole.length && (unitAt(whole, to - 1) & 0xfc00) === 0xd800;
    const slice = sliceOf(whole, at, splits ? to - 1 : to);
    at += slice.length;
    writeNode(slice);
  });

  return {
    texts: {
      begin: () => keep([]),
      turnTo(text, from) {
        current = text;
        at = from;
        const pieces = known[text];
        if (typeof pieces !== 'object') return;
        at = 0;
        for (let passed = 0; passed < from; at++) passed += (pieces[at] as string).length;
      },
      drop: (text) => {
        delete known[text];
      },
    },
    values: {
      numberOf(value) {
        if (typeof value === 'string') return value.length > LONG_TEXT_LENGTH ? keep(value) : null;
        const isInPieces = typeof value === 'object' && value !== null && hasOwn(value, 'textPieces');
        return isInPieces ? keep((value as { textPieces: string[] }).textPieces) : null;
      },
      valueOf: (text) => (text < 0 ? known[-text] : wholeOf(text)),
    },
  };
}
