/*
 * Checks both sides of runtime evidence: that capturing arbitrary data gives a bounded, redacted
 * source, and that the contract's checks accept such a source and refuse altered ones. The tests
 * share one valid origin, and the second group changes single members of a captured source, so
 * that a refusal can be traced to that change.
 */
import { describe, expect, it } from 'vitest';
import { IDE_RUNTIME_LIMITS } from '#contracts/plugin-api/evidence/limits.ts';
import {
  isIdeRuntimeOrigin,
  isIdeRuntimeSource,
  sameIdeRuntimeOrigin,
  type IdeRuntimeOrigin,
} from '#contracts/plugin-api/evidence/runtime-source.ts';
import { hostileValues, withHostileMembers } from '#contracts/plugin-api/workers/testing/hostile-values.ts';
import { captureIdeRuntimeSource } from './runtime-capture.ts';

const documents = [
  { uri: '/p/a.ts', revision: '1' },
  { uri: '/p/b.ts', revision: '2' },
];
const origin: IdeRuntimeOrigin = { projectId: '/p', identity: 'run 1', revision: '7', frameId: null, documents };
/**
 * Kind and origin are valid here, so null could come only from undefined data, which no test
 * passes; hence the assertion.
 */
const capture = (data: unknown) => captureIdeRuntimeSource('debug.stop', origin, data)!;
const KEY = `ghp_${'a1B2'.repeat(9)}`;

describe('capturing runtime evidence', () => {
  it('keeps small evidence as it is, also a record that stands in it twice', () => {
    // The same object twice side by side is no cycle. The copy tracks only the ancestors of a
    // value, so both places are kept and nothing counts as truncated.
    const frame = { line: 3, name: 'привет' };
    const source = capture({ frames: [frame, frame], exception: undefined });
    expect(source).toMatchObject({ data: { frames: [frame, frame] }, truncated: false, redactions: { count: 0 } });
    expect(isIdeRuntimeSource(source)).toBe(true);
  });

  it('hides secrets by their look, their key and their variable, also where the cut falls into one', () => {
    // The padding leaves room for 12 characters, so cutting first would leave `ghp_a1B2a1B2`, too
    // short to be known as a key. The text must be redacted before it is cut.
    const source = capture({
      output: `${' '.repeat(IDE_RUNTIME_LIMITS.stringCharacters - 12)}${KEY}`,
      password: 'hunter2',
      variables: [{ name: 'apiKey', value: 'hunter3' }],
    });
    expect(JSON.stringify(source)).not.toMatch(/ghp_|hunter/);
    // One each for the look of the key, the field `password` and the variable named `apiKey`.
    expect(source.redactions.count).toBe(3);
  });

  it.each([
    ['long texts', Array.from({ length: 400 }, () => '\u0001😀'.repeat(9000))],
    ['many values', Array.from({ length: 600 }, () => Array.from({ length: 600 }, () => 1))],
    ['many keys', Object.fromEntries(Array.from({ length: 600 }, (_, index) => [`${index}`.padEnd(900, 'я'), []]))],
  ])('cuts %s to a valid source and says so', (_name, data) => {
    const source = capture(data);
    expect([source.truncated, isIdeRuntimeSource(source)]).toEqual([true, true]);
  });

  it('makes a valid source of anything, and none without an origin', () => {
    for (const data of hostileValues()) expect(isIdeRuntimeSource(capture({ data }))).toBe(true);
    // An empty identity makes the origin invalid, which gives null instead of a source.
    expect(captureIdeRuntimeSource('task.output', { ...origin, identity: '' }, {})).toBeNull();
  });
});

describe('a runtime source', () => {
  const source = capture({ a: [1] });
  // Standing twice in one array, this object makes the data a graph instead of a tree. A capture
  // never yields that, as it copies each occurrence anew.
  const shared = {};

  // The sizes given with changed data are right, so they can't be the cause of refusal: `[{},{}]`
  // has 7 bytes, and NaN is written as null, giving `[null]` with 6.
  it.each([
    { bytes: source.bytes + 1 },
    { data: [shared, shared], bytes: 7 },
    { data: [NaN], bytes: 6 },
    { redactions: { count: 0, kinds: Array.from({ length: 33 }, () => 'key') } },
    { origin: { ...origin, frameId: 0 } },
    { origin: { ...origin, documents: Object.assign([], { length: 1 }) } },
  ])('is refused with %o', (change) => expect(isIdeRuntimeSource({ ...source, ...change })).toBe(false));

  it('is checked without throwing', () => {
    for (const value of withHostileMembers(source, hostileValues())) {
      expect(() => [isIdeRuntimeSource(value), isIdeRuntimeOrigin(value)]).not.toThrow();
    }
  });

  it('has the same origin only with the same documents in the same order', () => {
    // The captured origin is a copy, so this holds only if origins are compared by content, not by
    // identity.
    expect(sameIdeRuntimeOrigin(origin, source.origin)).toBe(true);
    expect(sameIdeRuntimeOrigin(origin, { ...origin, documents: documents.toReversed() })).toBe(false);
    expect(sameIdeRuntimeOrigin({ ...origin, documents: [] }, origin)).toBe(false);
  });
});
