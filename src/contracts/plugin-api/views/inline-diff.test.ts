/*
 * Pins down which review properties, decisions and records the checks accept. The first table lays
 * one change at a time over a valid set of properties, so a refusal can be traced to that change.
 * The constants are sized to land exactly on the byte limits, which makes one more character the
 * difference between valid and refused. The last test feeds hostile members through the same base
 * and asks only that nothing is thrown.
 */
import { expect, test } from 'vitest';
import { hostileValues, withHostileMembers } from '../workers/testing/hostile-values.ts';
import { closed } from './closed.ts';
import {
  isPluginInlineDiffDecision,
  isPluginInlineDiffProps,
  PLUGIN_INLINE_DIFF_MAX_TEXT_BYTES,
} from './inline-diff.ts';

const REVISION = { documentId: 'd', documentRevision: '7', artifactDigest: 'sha256:ab' };
const HUNK = { id: 'a', before: '', after: 'x' };
/**
 * Each 'я' takes two UTF-8 bytes, so 2048 of them fill a label's 4096 bytes; the row that appends
 * 'x' reaches 4097.
 */
const LABELS = { accept: 'я'.repeat(2048), discard: '', stale: '' };
const PROPS = { revision: REVISION, hunks: [HUNK], labels: LABELS, current: null };
/**
 * 65,536 letters of two bytes are 131,072 bytes, so `before` and `after` together use the whole
 * 262,144 and the 'x' of a further hunk no longer fits.
 */
const half = 'я'.repeat(PLUGIN_INLINE_DIFF_MAX_TEXT_BYTES / 4);

// The array with a hole and an `extra` key has two own keys, `length` and `extra`, which is the
// right number for one hunk. It has to be refused at its empty index instead.
test.each([
  [{ current: REVISION, placement: { kind: 'editor', nodeId: 1 } }, true],
  [{ placement: { kind: 'editor', nodeId: 0 } }, false],
  [{ labels: { ...LABELS, accept: `${LABELS.accept}x` } }, false],
  [{ hunks: [HUNK, HUNK] }, false],
  [{ hunks: Object.assign([HUNK], { extra: 1 }) }, false],
  [{ hunks: Object.assign(Array(1), { extra: HUNK }) }, false],
  [{ hunks: [{ id: 'b', before: half, after: half }] }, true],
  [{ hunks: [{ id: 'b', before: half, after: half }, HUNK] }, false],
])('the properties of a review are exact and bounded (%#)', (change, isValid) => {
  expect(isPluginInlineDiffProps({ ...PROPS, ...change })).toBe(isValid);
});

test('a decision names its hunk and revision', () => {
  const decision = { ...REVISION, hunkId: 'a', decision: 'accept' };
  const others = [{ ...decision, decision: 'deferred' }, { ...decision, hunkId: '' }, REVISION];
  expect([decision, ...others].filter(isPluginInlineDiffDecision)).toEqual([decision]);
});

test('a closed record has no hidden or computed member', () => {
  // In turn: a plain member, an undeclared symbol key, a member that isn't enumerable, and a
  // getter. Only the first may pass.
  const records = [
    { a: 1 },
    { a: 1, [Symbol('b')]: 1 },
    Object.defineProperty({}, 'a', { value: 1 }),
    {
      get a() {
        return 1;
      },
    },
  ];
  expect(records.map((record) => closed(record, ['a'], ['b']))).toEqual([true, false, false, false]);
});

test('no value makes the check throw or hang', () => {
  for (const props of withHostileMembers(PROPS, hostileValues()))
    expect(() => isPluginInlineDiffProps(props)).not.toThrow();
});
