/*
 * Runs small schemas through the schema check, the matcher and the ref counter, and pins what each
 * admits, refuses or counts. Cases spread the shared fragments into new objects, so one row can't
 * alter another. The last two tests leave ordinary input behind: one calls the object step
 * directly with a node of its own, the other feeds in hostile schemas and values.
 */
import { expect, test } from 'vitest';
import { hostileValues, withHostileMembers } from '../workers/testing/hostile-values.ts';
import { mintPluginRefHandle } from './refs.ts';
import { enqueueValueObject, pluginValueMatches, pluginValueSchemaRefUse, type ValueWork } from './value-matching.ts';
import { pluginValueSchemaIssue } from './value-schema.ts';

const TEXT = { type: 'string' };
const REF = { 'x-vorn-ref': 'RootRef' };
const ROW = {
  type: 'object',
  properties: { name: { ...TEXT, maxLength: 2 }, sizes: { type: 'array', items: { type: 'integer', minimum: 0 } } },
  required: ['name'],
};
/**
 * Counts of 32 and 33 fall on either side of the default ceiling for maps and unnamed members.
 */
const members = (count: number) => Object.fromEntries(Array.from({ length: count }, (_, index) => [`m${index}`, '']));

// With `undefinedIsMissing` an undefined `sizes` passes as absent, but an undefined `name` still
// fails because it is required.
test.each<[schema: object, good: unknown, bad: unknown[]]>([
  [ROW, { name: 'ab', sizes: [0] }, [{}, { name: 'abc' }, { name: '', sizes: [0.5] }, { name: '', constructor: '' }]],
  [ROW, { name: '' }, [{ name: '', sizes: undefined }, { name: '', sizes: Array(1) }, []]],
  [{ ...ROW, undefinedIsMissing: true }, { name: '', sizes: undefined }, [{ name: undefined }]],
  [{ type: 'object', entries: TEXT }, members(32), [members(33), { a: 1 }]],
  [{ type: 'object', additional: TEXT }, members(32), [members(33), { a: 1 }]],
  [{ type: 'number', enum: [1.5] }, 1.5, [1, '1.5']],
  [REF, { handle: mintPluginRefHandle(), revision: mintPluginRefHandle() }, [{ handle: 'a', revision: 'b' }]],
])('a schema admits its values and no others (%#)', (schema, good, bad) => {
  expect([good, ...bad].filter((value) => pluginValueMatches(value, schema))).toEqual([good]);
});

// The type `constructor` must not resolve to the member that every object inherits.
test.each([
  [{ ...TEXT, pattern: '(a+)+$' }, 'has an unknown keyword pattern at $'],
  [{ type: 'array' }, 'has a list without items at $'],
  [{ type: 'array', items: { type: 'constructor' } }, 'has no known type at $[]'],
  [{ ...ROW, required: ['other'] }, 'requires the unnamed member other at $'],
  [{ type: 'number', minimum: 2, maximum: 1 }, 'has minimum above maximum at $'],
])('a bad schema is refused with its place (%#)', (schema, reason) => {
  expect(pluginValueSchemaIssue(schema)).toBe(reason);
});

// Four list items with two refs each give 8, and a list that must stay empty leaves no entry at
// all. `maxProperties` bounds the unnamed members alone, so 2 named refs and 3 unnamed ones give
// 5.
test('refs are counted for the worst case, unnamed members included', () => {
  const pair = { type: 'object', properties: { a: REF, b: REF } };
  const count = (schema: unknown) => pluginValueSchemaRefUse(schema).get('RootRef');
  expect(count({ type: 'array', maxItems: 4, items: pair })).toBe(8);
  expect(count({ type: 'array', maxItems: 0, items: pair })).toBeUndefined();
  expect(count({ type: 'object', additional: REF })).toBe(32);
  expect(count({ ...pair, additional: REF, maxProperties: 3 })).toBe(5);
});

// The node's own flags are not enough: without the last argument the inherited `a` counts as
// missing.
test('only a builtin contract finds members through the inheritance chain', () => {
  const node = { properties: { a: 'A', b: 'B' }, required: ['a'], requiredOwn: false, lookupProperties: true };
  const item = Object.create({ a: 1, b: 2 });
  const work: ValueWork<string> = [];
  expect(enqueueValueObject(node, item, [])).toBe(false);
  expect(enqueueValueObject(node, item, work, true)).toBe(true);
  expect(work).toEqual([
    ['A', 1],
    ['B', 2],
  ]);
});

// Nothing is both a short string and a list of integers, so the second filter must come out empty.
test('no schema and no value makes a match throw or hang', () => {
  const hostile = hostileValues();
  for (const schema of withHostileMembers(ROW, hostile, 5)) expect(pluginValueMatches(7, schema)).toBe(false);
  expect(hostile.filter((name) => pluginValueMatches({ name, sizes: name }, ROW))).toEqual([]);
});
