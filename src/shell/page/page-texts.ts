import { LONG_TEXT_LENGTH, PIECE_BYTES } from '../wire/limits.ts';
import type { CustomValues } from './crossing.ts';

/**
 * The long texts of the page's own world. Copying one of them into the bridge's world would hold the
 * page for a second, so that world only knows their numbers and takes and gives them slice by slice.
 */
export interface PageTexts {
  /** A text that arrives from the host, empty at first. */
  begin(): number;
  add(text: number, slice: string): void;
  /** Never ends inside a character; empty at the end. */
  slice(text: number, from: number): string;
  drop(text: number): void;
}

export function createPageTexts(): { readonly texts: PageTexts; readonly values: CustomValues } {
  const known = { __proto__: null } as unknown as Record<number, string>;
  const sliceOf = Function.prototype.call.bind(String.prototype.slice) as (
    text: string,
    from: number,
    to: number,
  ) => string;
  const unitAt = Function.prototype.call.bind(String.prototype.charCodeAt) as (text: string, at: number) => number;
  let last = 0;

  function keep(text: string): number {
    known[++last] = text;
    return last;
  }

  function slice(text: number, from: number): string {
    const whole = known[text] ?? '';
    const to = from + PIECE_BYTES;
    const splits = to < whole.length && (unitAt(whole, to - 1) & 0xfc00) === 0xd800;
    return sliceOf(whole, from, splits ? to - 1 : to);
  }

  return {
    texts: {
      begin: () => keep(''),
      add: (text, piece) => {
        known[text] += piece;
      },
      slice,
      drop: (text) => {
        delete known[text];
      },
    },
    values: {
      numberOf: (value) => (typeof value === 'string' && value.length > LONG_TEXT_LENGTH ? keep(value) : null),
      valueOf: (text) => known[text] ?? '',
    },
  };
}
