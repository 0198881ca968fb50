/*
 * Checks that numbers survive reading and writing digit for digit, and that kept numbers can be
 * told from records.
 */
import { expect, test } from 'vitest';
import { canonicalJson2, isKeptNumber, numberOf, parseJsonKeepingNumbers } from './index.ts';

test.each(['9007199254740993', '1.10', '1e3', '1E400', '-0', '0.1000000000000000055', '7'])(
  '%s is written again as it stood',
  (number) => {
    expect(JSON.stringify(parseJsonKeepingNumbers(number))).toBe(number);
    // The name is a text that looks like a number and must stay one. `__proto__` must stay an own
    // member through parsing and spreading.
    const value = parseJsonKeepingNumbers(`{"name":"1.0", "ids":[${number}], "__proto__":${number}}`) as object;
    expect(JSON.stringify({ ...value, name: 'b' })).toBe(`{"name":"b","ids":[${number}],"__proto__":${number}}`);
    expect(canonicalJson2(value)).toBe(`{"__proto__":${number},"ids":[${number}],"name":"1.0"}`);
  },
);

test('numbers of both forms can be judged, and a record is never taken for one', () => {
  const values = parseJsonKeepingNumbers('[2, 2.0, "2", {"rawJSON":"2"}]') as unknown[];
  expect(values.map(numberOf)).toEqual([2, 2, null, null]);
  expect(values.map(isKeptNumber)).toEqual([false, true, false, false]);
});
