/*
 * Compares the hand-written hmac with Node's own, and checks which cursors `verify` lets through.
 */
import { createHmac, randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { hmac, PluginServiceRevisionCursors } from './revision-cursors.ts';

// The inner hash prepends a 64-byte block, and SHA-256 padding takes at least 9 bytes: 64 + 55 + 9
// fills two blocks exactly, while 56 needs a third.
test.each([0, 55, 56, 64, 300])('the keyed hash of %i bytes is the standard one', (length) => {
  const [key, message] = [randomBytes(32), randomBytes(length)];
  expect(hmac(key, message).toHex()).toBe(createHmac('sha256', key).update(message).digest('hex'));
});

// The cursor at 3 and 1 is older than the current 5 and 2, and still passes.
test('a cursor passes only with its issuer and its requirement, and never ahead of them', () => {
  const cursors: PluginServiceRevisionCursors = new PluginServiceRevisionCursors();
  const [cursor, now] = [cursors.mint('git', 3, 1), { selectionRevision: 5, availabilityRevision: 2 }];
  cursors.verify('git', cursor, now);
  for (const refused of [
    cursors.mint('git', 6, 1),
    cursors.mint('other', 3, 1),
    new PluginServiceRevisionCursors().mint('git', 3, 1),
    { ...cursor, selectionRevision: 4 },
    { ...cursor, token: `${cursor.token}A` },
    { ...cursor, more: 1 },
    null,
  ]) {
    expect(() => cursors.verify('git', refused, now)).toThrow('Invalid service revision cursor');
  }
});
