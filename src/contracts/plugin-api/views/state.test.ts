/*
 * Pins which values count as durable view state, how they are copied and searched for record ids,
 * and what happens to them when a stored layout is read back. The tables compare whole fault
 * sentences, so a change of wording or of the order of checks fails them. Layout tests start from
 * the valid entry of `layoutEntry` and damage one thing at a time, which ties each expected result
 * to that change. The last test fixes hashed names that saved sessions already contain.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { mintPluginRefHandle } from '../contracts/refs.ts';
import { hostileValues, withHostileMembers } from '../workers/testing/hostile-values.ts';
import {
  mintPluginConfigProtectedDocumentIdentity,
  mintPluginViewRecordId,
  mintPluginViewRuntimeId,
  pluginDocumentProjectSessionId,
  pluginViewInstallationTag,
} from './ids.ts';
import { pluginViewSnapshotIssue, readPluginViewLayout } from './layout.ts';
import { freezeState, pluginViewRecordIdDisclosure, pluginViewStateIssue } from './state.ts';
import { layoutEntry, nested } from './testing.ts';

const recordId = mintPluginViewRecordId();
/**
 * Each wrap adds one `[0]` to the path of a fault.
 */
const inList = (inner: unknown) => [inner];

// The limits are tested from both sides. Sixteen lists put the innermost null at depth 16, which
// is allowed, and one more list puts it at 17. The root counts as a value, so 8191 elements make
// exactly 8192. The hole in `Array(1)` is visited as undefined. A record id passes as a key but
// not as a text. In the row with NaN and a handle the reference is named, because an object's
// handle is looked at before its members are walked.
test.each([
  [nested(16, inList), null],
  [nested(17, inList), `$${'[0]'.repeat(17)} is nested deeper than 16`],
  [Array(8191).fill(0), null],
  [Array(8192).fill(0), 'state holds more than 8192 values'],
  [{ a: [1, 2, Infinity] }, '$.a[2] is not a finite number'],
  [{ a: undefined }, '$.a is undefined, which is not data'],
  [Array(1), '$[0] is a undefined, which is not data'],
  [new Map(), '$ is a Map instance, which is not data'],
  [Object.assign(Object.create(null), { id: mintPluginViewRuntimeId(), [recordId]: 1 }), null],
  [[recordId], '$[0] carries a host view record id'],
  [mintPluginConfigProtectedDocumentIdentity(), '$ carries a protected configuration document identity'],
  [
    { a: Number.NaN, handle: mintPluginRefHandle() },
    '$ looks like an opaque reference, which does not survive a session',
  ],
  [JSON.parse('{"__proto__":1}'), '$ has a reserved key __proto__'],
  [{ ['k'.repeat(129)]: 1 }, 'a key at $ is longer than 128'],
])('view state is data that outlives the session (%#)', (state, issue) => {
  expect(pluginViewStateIssue(state)).toBe(issue);
});

test('refs pass where they are allowed', () => {
  expect(pluginViewStateIssue({ handle: mintPluginRefHandle() }, { allowRefs: true })).toBeNull();
});

test('frozen state is a deep copy whose parent no member can change', () => {
  // `JSON.parse` makes `__proto__` an own key, where an object literal would set the prototype.
  // The copy must keep it as plain data, so `frozen.b` stays undefined.
  const state = JSON.parse('{"list":[{"a":1}],"__proto__":{"b":2}}');
  const frozen = freezeState(state);
  expect(JSON.stringify(frozen)).toBe(JSON.stringify(state));
  // The source list element must still be unfrozen, which shows that the copy was frozen and not
  // the argument.
  expect([Object.isFrozen(frozen.list[0]), Object.isFrozen(state.list[0]), frozen.b]).toEqual([true, false, undefined]);
  expect(() => freezeState([new Date()])).toThrow(new TypeError('validated view state must be data'));
});

test('the first record id is found at any depth, and a key is never written out', () => {
  // The search goes depth first in member order, so the deeper id under `a` is found before the
  // one under `c`.
  expect(pluginViewRecordIdDisclosure({ a: [0, { b: recordId }], c: recordId })).toBe('$.a[1].b');
  expect(pluginViewRecordIdDisclosure({ [recordId]: recordId })).toBe('$.<key>');
  // Each of the 100,000 levels adds the three characters `[0]` to the leading `$`, hence 300,001.
  // A recursive search would overflow the call stack here.
  expect(pluginViewRecordIdDisclosure(nested(100_000, inList, recordId))).toHaveLength(300_001);
  expect(pluginViewRecordIdDisclosure(hostileValues())).toBeNull();
});

/**
 * Shorter than the 32,768 characters allowed for one text, so rows that use it fail on the byte
 * budget and not on string length. Two of them, about 60,000 bytes, still fit into 65,536. With
 * 20,000 Cyrillic letters of two bytes each, the sum is about 70,000 bytes and does not.
 */
const LONG = 'x'.repeat(30_000);

test.each([
  [{ extra: 1 }, 'a stored view is exactly the eight snapshot fields'],
  [{ recordId: mintPluginViewRuntimeId() }, 'the stored record id is not a durable view record id'],
  [{ identityKey: 'é' }, 'the stored identity key is neither absent nor a view identity key'],
  [{ params: [] }, 'stored params must be an object'],
  [{ params: { a: recordId } }, 'stored params: $.a carries a host view record id'],
  [{ params: { a: Array(8000).fill(LONG) } }, 'stored params exceed the payload budget'],
  [{ restoreRevision: -1 }, 'a stored revision is not a non-negative integer'],
  [{ restoreSchemaVersion: 0 }, 'the stored restore schema version is neither absent nor a positive integer'],
  [{ restore: [LONG, 'я'.repeat(20_000)] }, 'stored restore state exceeds the payload budget'],
])('a stored view names its first fault (%#)', (change, issue) => {
  expect(pluginViewSnapshotIssue({ ...layoutEntry().record, ...change })).toBe(issue);
});

test('a layout keeps the first entry of a record, and the earliest restore states of each plugin', () => {
  // One such state takes 60,007 bytes as JSON. Seventeen make 1,020,119, just under the 1,048,576
  // allowed for a plugin, and an eighteenth goes over.
  const large = Array.from({ length: 17 }, () => layoutEntry({ restore: [LONG, LONG] }));
  const beyondBudget = layoutEntry({ restore: [LONG, LONG] });
  const small = layoutEntry({ recordId: beyondBudget.record.recordId, restore: 1 });
  const ofAnother = layoutEntry({ restore: [LONG, LONG] }, 'another');
  // Three entries are dropped: the one with group 64, the one beyond the budget and the second
  // `small`. The first `small` stays although both earlier drops had its record id, so a dropped
  // entry does not claim its id. The entry of the other plugin stays because the budget is counted
  // for each plugin.
  const layout = readPluginViewLayout([{ ...small, group: 64 }, ...large, beyondBudget, small, small, ofAnother]);
  expect(layout).toEqual({ entries: [...large, small, ofAnother], dropped: 3 });
  expect(Object.isFrozen(layout.entries[0]?.record.restore)).toBe(true);
});

test('a damaged layout fails no read', () => {
  // No layout at all loses nothing, while a value that is not a list counts as one drop.
  expect([undefined, {}].map((raw) => readPluginViewLayout(raw).dropped)).toEqual([0, 1]);
  // Three drops out of 259 mean that 256 entries are kept.
  expect(readPluginViewLayout(Array.from({ length: 259 }, () => layoutEntry())).dropped).toBe(3);
  const sound = layoutEntry();
  // The sound entry comes after the damaged one, so it is found last only if the read went on past
  // the damage.
  for (const entry of withHostileMembers(layoutEntry({ params: { a: 1 } }), hostileValues())) {
    expect(readPluginViewLayout([entry, sound]).entries.at(-1)).toEqual(sound);
  }
});

test('the names under which sessions store texts stay as they are', () => {
  const digest = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 32);
  // The prefixes are spelled out here and not imported, so changing one in the code fails the test
  // instead of orphaning texts stored under the old name.
  expect(pluginViewInstallationTag('a')).toBe(`inst_${digest('vorn.plugin-view-installation\0a')}`);
  expect(pluginDocumentProjectSessionId('/p')).toBe(`project_${digest('vorn.plugin-document-project\0/p')}`);
  expect(pluginDocumentProjectSessionId(null)).toBe('project_none');
});
