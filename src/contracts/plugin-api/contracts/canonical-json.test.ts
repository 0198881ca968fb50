/*
 * Pins canonicalJson to exact texts for awkward values.
 */
import { expect, test } from 'vitest';
import { canonicalJson } from './canonical-json.ts';

// Keys sort as text, so "10" precedes "9", though objects list such keys by number. The list's
// fourth place is a hole.
test.each([
  [{ b: 1, a: undefined, c: null }, '{"b":1,"c":null}'],
  [Object.assign([undefined, -0, NaN], { length: 4 }), '[null,0,null,null]'],
  [{ 9: 1, 10: 1, a: 1, B: 1 }, '{"10":1,"9":1,"B":1,"a":1}'],
  ['\n\x1fж\ud800', '"\\n\\u001fж\\ud800"'],
  [undefined, 'null'],
])('%j is written %s', (value, text) => expect(canonicalJson(value)).toBe(text));
