/*
 * Holds three checks on protected configuration documents and their recovery to the edges of what
 * they accept. Two of the tables spread one change over a sound value, so a refusal comes down to
 * that change; the answers to an edit are given whole.
 */
import { expect, test } from 'vitest';
import { mintPluginConfigProtectedDocumentIdentity, mintPluginViewRecordId } from '../views/ids.ts';
import {
  isPluginConfigProtectedEditResult,
  isPluginConfigProtectedOpenPayload,
  PLUGIN_CONFIG_PROTECTED_BUFFER_MAX_BYTES as MAX_BYTES,
} from './protected-document.ts';
import { isPluginConfigRecoveryTombstone } from './recovery.ts';

const payload = { documentId: mintPluginConfigProtectedDocumentIdentity(), title: 'Настройки', content: '' };

// "я" takes two bytes in UTF-8, so MAX_BYTES / 2 of them fill the buffer exactly and the "a" goes
// over. A check of string length would let both texts pass.
test.each<[string, object, boolean]>([
  ['a text that fills the buffer', { content: 'я'.repeat(MAX_BYTES / 2) }, true],
  ['one byte more', { content: `${'я'.repeat(MAX_BYTES / 2)}a` }, false],
  ['no text', { content: null }, false],
  ['a fourth member', { path: '/home' }, false],
  ['the id of something else', { documentId: mintPluginViewRecordId() }, false],
  ['a blank title', { title: '  ' }, false],
  ['a title of two lines', { title: 'a\nb' }, false],
  ['a title that reads backwards', { title: 'a\u202eb' }, false],
])('a document to open with %s', (_, change, passes) => {
  expect(isPluginConfigProtectedOpenPayload({ ...payload, ...change })).toBe(passes);
});

// An accepted edit must carry a revision, and 0 is refused where 1 passes; an unavailable one must
// carry none.
test.each([
  [{ outcome: 'accepted', documentRevision: 1 }, true],
  [{ outcome: 'unavailable' }, true],
  [{ outcome: 'accepted', documentRevision: 0 }, false],
  [{ outcome: 'accepted' }, false],
  [{ outcome: 'unavailable', documentRevision: 1 }, false],
  [null, false],
])('the answer %j to an edit: %s', (answer, passes) => {
  expect(isPluginConfigProtectedEditResult(answer)).toBe(passes);
});

const row = { installationId: 'i', idempotencyKey: 'k', targetIds: ['a'], live: true, createdAt: 5, updatedAt: 5 };

// The empty change proves the base row itself sound. Sixteen targets pass though all are "a", so
// repeats are allowed, and updatedAt 4 fails because createdAt is 5.
test.each([
  [{}, true],
  [{ targetIds: Array(16).fill('a') }, true],
  [{ targetIds: Array(17).fill('a') }, false],
  [{ targetIds: [] }, false],
  [{ live: undefined }, false],
  [{ updatedAt: 4 }, false],
  [{ idempotencyKey: 'a b' }, false],
  [{ path: '/home' }, false],
])('a recovery row with %j: %s', (change, passes) => {
  expect(isPluginConfigRecoveryTombstone({ ...row, ...change })).toBe(passes);
});
