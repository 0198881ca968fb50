/*
 * Checks three things about stored and drafted secrets: that a store key leads back to the slot it
 * was made from, that a draft's ref doesn't tell similar secrets apart, and that draft messages
 * and capture pointers of the wrong form are refused.
 */
import { expect, test } from 'vitest';
import { mintPluginRefHandle } from '../contracts/refs.ts';
import { FULL_MANIFEST } from '../packages/testing.ts';
import { isPluginSecretDraftIngress, isSecretDraftCapturePointer, isSecretDraftRef, secretDraftRef } from './drafts.ts';
import { isPluginSecretKey, pluginSecretSlotForKey, pluginSecretSlots, pluginSecretSlotStoreKey } from './slots.ts';

test('a store key names its slot and no other', () => {
  const [token, hosts] = pluginSecretSlots(FULL_MANIFEST);
  // The first two keys are built from slots. The last two are malformed for theirs: "hosts" lacks
  // a record and "token" takes none.
  const keys = [
    pluginSecretSlotStoreKey(token!),
    pluginSecretSlotStoreKey(hosts!, 'x'.repeat(128)),
    'hosts',
    'token:a',
  ];
  expect(keys.every(isPluginSecretKey)).toBe(true);
  expect(keys.map((key) => pluginSecretSlotForKey(FULL_MANIFEST, key))).toEqual([token, hosts, null, null]);
  expect([pluginSecretSlotStoreKey(hosts!), pluginSecretSlotStoreKey(token!, 'a')]).toEqual([null, null]);
});

test('two secrets of about one length look the same to a plugin', () => {
  const handle = mintPluginRefHandle();
  const ref = secretDraftRef(handle, 'hunter2', 1, '');
  // Seven and nine characters give equal refs, so the length is told only roughly.
  expect(ref).toEqual(secretDraftRef(handle, 'swordfish', 1, ''));
  expect(isSecretDraftRef(ref)).toBe(true);
  expect(secretDraftRef(handle, '', 2, '')).toMatchObject({ present: false, changed: false, length: 'empty' });
});

const typed = { type: 'typed', draftGeneration: 0, value: '', normalize: 'trim' };

// These members are spread last and can override the sequence of 1, which is how the row with 0
// works. A release must not name a draft generation.
test.each([
  [{ type: 'release' }, true],
  [typed, true],
  [{ type: 'imported', draftGeneration: 1, imported: mintPluginRefHandle() }, true],
  [{ type: 'release', draftGeneration: 0 }, false],
  [{ ...typed, sequence: 0 }, false],
  [{ ...typed, value: 'x'.repeat(20_000) }, false],
])('what a window tells the host of a draft (%#)', (members, valid) => {
  expect(isPluginSecretDraftIngress({ sequence: 1, handle: 'token', ...members })).toBe(valid);
});

test('a capture pointer has plain segments only', () => {
  // Escapes are refused here, although the pointer reader understands them.
  const pointers = ['/user/0', '/', '/a//b', '/..', '/a~0', '/a b', 'a', '/a'.repeat(9)];
  expect(pointers.filter(isSecretDraftCapturePointer)).toEqual(['/user/0']);
});
