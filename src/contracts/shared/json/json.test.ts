/*
 * Exercises the JSON helpers through their index. Where the platform has a counterpart, its result
 * is the expected one; elsewhere tables fix the exact output or error code.
 */
import { createHash, randomBytes } from 'node:crypto';
import { describe, expect, it } from 'vitest';
import {
  canonicalJson2,
  parseJsonWithComments,
  parseStrictJson,
  sha256Hex,
  stripJsonComments,
  utf8Length,
} from './index.ts';

describe('sha256Hex', () => {
  it('agrees with the platform at every padding boundary', () => {
    // Padding adds at least 9 bytes, so 55 bytes fill one block of 64 and 56 need a second; 119
    // and 120 straddle the next step.
    for (const length of [0, 1, 55, 56, 63, 64, 119, 120, 1000]) {
      const bytes = randomBytes(length);
      expect(sha256Hex(bytes), `${length} bytes`).toBe(createHash('sha256').update(bytes).digest('hex'));
    }
  });

  it('digests a text as its UTF-8 bytes', () => {
    expect(sha256Hex('Привет 🎉')).toBe(sha256Hex(new TextEncoder().encode('Привет 🎉')));
  });
});

it('counts UTF-8 bytes without encoding', () => {
  // The encoder turns a lone surrogate into U+FFFD, which takes three bytes. The last text
  // therefore counts 3 + 4 = 7.
  for (const text of ['', 'abc', 'é', 'Привет', '🎉x🎉', '\ud83cx', 'x\ud83c', '\udf89\ud83c\udf89']) {
    expect(utf8Length(text), JSON.stringify(text)).toBe(new TextEncoder().encode(text).length);
  }
});

it('writes canonical JSON with keys in UTF-16 order', () => {
  // Keys compare as text, so `10` precedes `9`, and `B` precedes `a`. Negative zero is written as
  // 0.
  expect(canonicalJson2({ b: 1, a: [2, { y: null, x: -0 }], B: {}, '10': [], '9': 'é\n' })).toBe(
    '{"10":[],"9":"é\\n","B":{},"a":[2,{"x":0,"y":null}],"b":1}',
  );
});

// Each row keeps its length. Comments go first, so a comma with only a comment between it and the
// bracket is blanked too, while commas and slashes inside texts stay.
describe('stripJsonComments', () => {
  it.each([
    ['\uFEFF{}', ' {}'],
    ['{"a": "http://x" } // y', '{"a": "http://x" }     '],
    ['["\\"//", 1, // x\n]', '["\\"//", 1      \n]'],
    ['{"a": ",}", /* b\n c */ }', '{"a": ",}"      \n      }'],
    ['[1 /* never ends', '[1              '],
    ['"open // text', '"open // text'],
    ['[1, \u00a0]', '[1  \u00a0]'],
  ])('%j', (before, after) => {
    expect(stripJsonComments(before)).toBe(after);
    expect(after).toHaveLength(before.length);
  });

  it('reads what people write', () => {
    expect(parseJsonWithComments('{ /* one */ "a": [1, 2,], }')).toEqual({ a: [1, 2] });
  });
});

describe('parseStrictJson', () => {
  // Small enough to exceed with short rows: 32 times `é` plus two quotes is 66 bytes, and ten
  // items plus their array are 11 values.
  const limits = { maxBytes: 64, maxDepth: 3, maxTokens: 20, maxValues: 10 };

  it('reads the same values as the platform', () => {
    for (const text of ['{"a":[1,-2.5e3,true,null,"\\u0041\\n"],"b":{}}', ' [ ] ', '"x"', '0', '[[[1]]]']) {
      // The clone has ordinary objects, whatever prototype the reader gives its own.
      expect(structuredClone(parseStrictJson(text, limits)), text).toEqual(JSON.parse(text));
    }
  });

  it('makes "__proto__" an ordinary member', () => {
    // Were the member taken as the prototype, `admin` would be inherited and the key missing.
    const value = parseStrictJson('{"__proto__":{"admin":true}}', limits) as Record<string, unknown>;
    expect(Object.keys(value)).toEqual(['__proto__']);
    expect(value['admin']).toBeUndefined();
  });

  it.each([
    [new Uint8Array([0xef, 0xbb, 0xbf, 0x31]), 'json_bom'],
    [new Uint8Array([0x22, 0xff, 0x22]), 'json_encoding'],
    [5, 'json_encoding'],
    ['\uFEFF1', 'json_bom'],
    [`"${'é'.repeat(32)}"`, 'json_bytes_exceeded'],
    ['[[[[1]]]]', 'json_depth_exceeded'],
    ['[1,2,3,4,5,6,7,8,9,10]', 'json_values_exceeded'],
    ['{"a":1,"\\u0061":2}', 'json_duplicate_key'],
    ['[1,]', 'json_syntax'],
    ['{"a" 1}', 'json_syntax'],
    ['01', 'json_syntax'],
    ['"a\nb"', 'json_syntax'],
    ['"\\x"', 'json_syntax'],
    ['{', 'json_syntax'],
    ['', 'json_syntax'],
    ['1 2', 'json_syntax'],
    ['tru', 'json_syntax'],
  ])('refuses %j with %s', (input, code) => {
    expect(() => parseStrictJson(input, limits)).toThrow(expect.objectContaining({ name: 'StrictJsonError', code }));
  });
});
