/*
 * Checks that making a label and testing a name agree. Raw values that are no names must turn into
 * the expected label, which then passes as a name, while ordinary names must come through
 * unchanged. The last case shows a label that the check still refuses.
 */
import { expect, test } from 'vitest';
import {
  isNativeEntityDisplayName,
  NATIVE_ENTITY_LABEL_BYTES,
  NATIVE_ENTITY_LABEL_FALLBACK,
  nativeEntityLabel,
} from './native-entity-names.ts';

test.each([
  ['a  b', 'a b'],
  [' name', 'name'],
  ['~/work/shop', 'work shop'],
  ['C:\\Users\\anna', 'Users anna'],
  ['e\u0301', '\u00e9'],
  ['a\u202eb\u0007c', 'a b c'],
  ['\ud800ok\uffff', 'ok'],
  ['..hidden', 'hidden'],
  ['key ghp_0123456789abcdefghij', 'key …'],
  ['key M9QDwADhgGAWjR9awAAAABJRU5ErkJggg', 'key …'],
  ['key LvRiGEjRqfzurezaWuj8Wie2gyHMrW5Q06LspMnox7A', 'key …'],
  ['ж'.repeat(NATIVE_ENTITY_LABEL_BYTES), 'ж'.repeat(NATIVE_ENTITY_LABEL_BYTES / 2)],
  ['\u0001\u0002', NATIVE_ENTITY_LABEL_FALLBACK],
  [5, NATIVE_ENTITY_LABEL_FALLBACK],
])('%j is shown as %j', (raw, label) => {
  expect(nativeEntityLabel(raw)).toBe(label);
  expect(isNativeEntityDisplayName(label)).toBe(true);
  expect(isNativeEntityDisplayName(raw)).toBe(false);
});

// Three of these are long and mix cases with digits as a key does, but spoken words make up at
// least half of their letters.
test.each([
  'my-cluster (prod)',
  'Review getUserAccountById2FromLegacyDatabaseV3',
  'Fix-ABC-1234-LoginTimeoutOnSafari17',
  'Screenshot_2026-12-28_at_13-50-38',
])('%j is a name as it stands', (name) => {
  expect(nativeEntityLabel(name)).toBe(name);
  expect(isNativeEntityDisplayName(name)).toBe(true);
});

test('a label that still begins with a dot is no name', () => {
  // Leading dots are removed before the drive, so the dot behind 'C:' stays and the label is
  // '.ssh'.
  expect(isNativeEntityDisplayName(nativeEntityLabel('C:.ssh'))).toBe(false);
});
