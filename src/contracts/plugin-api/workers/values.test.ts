/*
 * Holds the walk over worker values, the two copies and the result encoding to the same rules.
 * Values are built from the limits themselves, exactly at a limit and one beyond it, so the cases
 * follow when a limit changes. The first two tables send a value through both the walk and the
 * encoder, because a value that one takes and the other refuses would fail halfway. The later
 * tests cover what a plain yes or no does not show: the number of steps, prototypes, the exact
 * text and input that the encoder cannot have written.
 */
import { describe, expect, test } from 'vitest';
import { PLUGIN_WORKER_LIMITS as LIMITS } from './limits.ts';
import { decodeBrokerResult, encodeBrokerResult, encodeBrokerResultMeasured } from './result-encoding.ts';
import {
  clonePluginWorkerValue,
  clonePluginWorkerValueSteps,
  isPluginWorkerRpcValue,
  pluginWorkerValueValidationSteps,
} from './values.ts';

/**
 * The null sits at the given depth, counted from 0 at the root: nested(2) is [[null]].
 */
function nested(depth: number): unknown {
  return depth === 0 ? null : [nested(depth - 1)];
}

const nulls = (length: number) => Array.from({ length }, () => null);
const recordOf = (keys: number) => Object.fromEntries(nulls(keys).map((value, index) => [`k${index}`, value]));
const longest = 'x'.repeat(LIMITS.stringLength);
/**
 * This has to be a whole number, as it serves as a count of lists below.
 */
const fullLists = LIMITS.valueItems / LIMITS.arrayLength;
/**
 * The outer list's own elements count as items too, so the last list is shorter by their number.
 * With n lists of length L, that is n + (n - 1) * L + (L - n) = n * L, exactly the limit, and
 * "more" goes beyond it.
 */
const allItems = (more: number) => [
  ...nulls(fullLists - 1).map(() => nulls(LIMITS.arrayLength)),
  nulls(LIMITS.arrayLength - fullLists + more),
];
const shared = {};

/**
 * Counts the yields; the last call, which brings the result, is not one of them.
 */
function finish<T>(steps: Generator<undefined, T>): { value: T; steps: number } {
  for (let count = 0; ; count += 1) {
    const step = steps.next();
    if (step.done) return { value: step.value, steps: count };
  }
}

describe('the walk and the encoder agree on what may cross', () => {
  test.each<[string, unknown]>([
    ['scalars', [null, true, -0, 1e300, '\ud800', '']],
    ['lists that look like tags', [['z'], ['a', []], ['o', [['k', 1]]]]],
    ['a record that inherits nothing', Object.assign(Object.create(null), { toString: 1 })],
    ['the deepest value', nested(LIMITS.valueDepth)],
    ['the most text', [longest, longest]],
    ['the most keys', recordOf(LIMITS.objectKeys)],
    ['the longest key', { ['k'.repeat(LIMITS.idLength)]: 1 }],
    ['the most items', allItems(0)],
  ])('%s', (_name, value) => {
    expect(isPluginWorkerRpcValue(value)).toBe(true);
    // The comparison tells -0 from 0, so a lost sign would fail here.
    expect(decodeBrokerResult(encodeBrokerResult(value))).toEqual(value);
  });

  // A size that is passed is a "budget" fault and a wrong kind of value a "value" fault, but an
  // overlong key counts as the latter. The walk answers false to both.
  test.each<[string, unknown, 'budget' | 'value']>([
    ['one level more', nested(LIMITS.valueDepth + 1), 'budget'],
    ['too long a text', `${longest}x`, 'budget'],
    ['a key beyond the most text', { k: [longest, longest] }, 'budget'],
    ['too long a list', nulls(LIMITS.arrayLength + 1), 'budget'],
    ['too many keys', recordOf(LIMITS.objectKeys + 1), 'budget'],
    ['one item more', allItems(1), 'budget'],
    ['too long a key', { ['k'.repeat(LIMITS.idLength + 1)]: 1 }, 'value'],
    ['a forbidden key', { constructor: null }, 'value'],
    ['a record reached twice', [shared, { shared }], 'value'],
    ['a hole', Object.assign([], { length: 1 }), 'value'],
    ['an absent member', { a: undefined }, 'value'],
    ['infinity', [Infinity], 'value'],
    ['a date', new Date(0), 'value'],
    ['bytes', new Uint8Array(1), 'value'],
    ['a big integer', 1n, 'value'],
  ])('not %s', (_name, value, fault) => {
    expect(isPluginWorkerRpcValue(value)).toBe(false);
    expect(() => encodeBrokerResult(value)).toThrow(`broker_result_${fault}`);
  });
});

test('the walk counts depth from where it is told that the value sits, and stops at the first limit', () => {
  // The innermost null lies at 3 + (valueDepth - 3), which is just allowed; the next line puts it
  // one deeper.
  expect(finish(pluginWorkerValueValidationSteps(nested(LIMITS.valueDepth - 3), 3)).value).toBe(true);
  expect(finish(pluginWorkerValueValidationSteps(nested(LIMITS.valueDepth - 2), 3)).value).toBe(false);
  // One step for the record, two for its key, one for the list, two for its elements and one for
  // each number: 8.
  expect(finish(pluginWorkerValueValidationSteps({ a: [1, 2] }))).toEqual({ value: true, steps: 8 });
  // One step for the record and one for each key allowed. The next key ends the walk, however many
  // follow.
  expect(finish(pluginWorkerValueValidationSteps(recordOf(5 * LIMITS.objectKeys))).steps).toBe(LIMITS.objectKeys + 1);
});

test('both copies share nothing, inherit nothing and keep the order', () => {
  const value = { b: [{ c: -0 }], a: 'x' };
  for (const copy of [clonePluginWorkerValue(value), finish(clonePluginWorkerValueSteps(value)).value]) {
    expect(copy).toEqual(value);
    expect(Object.keys(copy)).toEqual(['b', 'a']);
    // The comparison above does not look at prototypes, so this needs its own check.
    expect(Object.getPrototypeOf(copy.b[0])).toBeNull();
  }
});

test('a result is written under tags and measured in UTF-8', () => {
  // The text has 29 characters, and "ж" takes two bytes in UTF-8, which makes 30. -0 gets a tag
  // because JSON would write it as 0.
  expect(encodeBrokerResultMeasured({ ж: [-0, 0] })).toEqual({ encoded: '["o",[["ж",["a",[["z"],0]]]]]', bytes: 30 });
  // Each control character takes six bytes in JSON.
  expect(() => encodeBrokerResult('\0'.repeat(LIMITS.stringLength))).toThrow('broker_result_budget');
});

test('the encoder runs no accessor', () => {
  // If the getter ran, the error would be another than the one expected below.
  const value = Object.defineProperty({}, 'a', { enumerable: true, get: () => expect.unreachable() });
  expect(() => encodeBrokerResult(value)).toThrow('broker_result_value');
});

// 1e999 is valid JSON but parses to Infinity. The last case is nested so deeply that plain
// recursion could exhaust the stack, and it still has to end in the ordinary error.
test.each([
  '["a",',
  '{}',
  '[]',
  '["z",1]',
  '["x",[]]',
  '["o",[["a"]]]',
  '["o",[[1,1]]]',
  '["o",[["a",1],["a",2]]]',
  '["o",[["__proto__",["o",[]]]]]',
  '1e999',
  `${'["a",['.repeat(100_000)}${']]'.repeat(100_000)}`,
])('the decoder refuses what the encoder never writes (%#)', (encoded) => {
  expect(() => decodeBrokerResult(encoded)).toThrow('broker_result_value');
});
