/*
 * Checks the language server rules on plain values, without starting a server: the edit between
 * two texts, a path's language id, and which default server owns a capability.
 */
import { expect, test } from 'vitest';
import { isValidLanguageServers } from '../settings/program-lists.ts';
import { hasLinterFixes, languageServerForPathCapability, type LanguageServerCapability } from './capabilities.ts';
import { DEFAULT_LANGUAGE_SERVERS } from './default-servers.ts';
import { documentEdit } from './document-edit.ts';
import { standardLanguageId } from './language-ids.ts';

// 😀 and 😁 share their lead surrogate, so the common start of 2 units steps back to 1. 😀 and 🈀
// share the trail instead, so the common tail of 1 drops to 0.
test.each([
  ['abc', 'ac', 1, 2, ''],
  ['aa', 'aaa', 2, 2, 'a'],
  ['a😀', 'a😀', 3, 3, ''],
  ['a😀b', 'a😁b', 1, 3, '😁'],
  ['😀', '🈀', 0, 2, '🈀'],
])('from %s to %s is one edit of whole characters', (base, next, start, end, text) => {
  expect(documentEdit(base, next)).toEqual({ start, end, text });
});

test('an edit of a long text is as small, wherever it lies', () => {
  const long = 'abcdefg'.repeat(2000);
  // Offsets on both sides of 4096 cross from comparing blocks to comparing single units.
  for (const at of [0, 4095, 4096, 4097, 9000, long.length - 4096, long.length - 1, long.length]) {
    const next = `${long.slice(0, at)}-${long.slice(at)}`;
    expect(documentEdit(long, next)).toEqual({ start: at, end: at, text: '-' });
    expect(documentEdit(next, long)).toEqual({ start: at, end: at + 1, text: '' });
  }
  expect(documentEdit(long, long)).toEqual({ start: long.length, end: long.length, text: '' });
  // In a run of equal letters the common start is taken first, so the addition lies at the end.
  expect(documentEdit('a'.repeat(9000), 'a'.repeat(9001))).toEqual({ start: 9000, end: 9000, text: 'a' });
});

test.each([
  ['/p/a.TSX', 'typescriptreact'],
  ['/p/tsconfig.base.json', 'jsonc'],
  ['/p/a.zig', 'zig'],
  ['/p.d/.profile', null],
])('%s has the language %s', (path, languageId) => {
  expect(standardLanguageId(path)).toBe(languageId);
});

test('no default server runs a project’s linter until it is switched on', () => {
  const allOn = DEFAULT_LANGUAGE_SERVERS.map((server) => ({ ...server, enabled: true }));
  const owners = (path: string, capability: LanguageServerCapability) =>
    [DEFAULT_LANGUAGE_SERVERS, allOn].map((servers) => languageServerForPathCapability(servers, path, capability)?.id);
  expect(isValidLanguageServers(DEFAULT_LANGUAGE_SERVERS)).toBe(true);
  // The first of each pair is the owner by default, the second with every server on.
  expect(owners('a.js', 'lint')).toEqual([undefined, 'vscode-eslint-language-server']);
  expect(owners('a.PY', 'format')).toEqual([undefined, 'ruff']);
  // Ruff stands before Pyright but does not list diagnostics, so the search passes over it.
  expect(owners('a.py', 'diagnostics')).toEqual(['pyright-langserver', 'pyright-langserver']);
  // Ruff owns the fixes of Python already.
  expect(['a.js', 'a.py', 'a.go'].map((path) => hasLinterFixes(allOn, path))).toEqual([true, false, false]);
  expect(hasLinterFixes(DEFAULT_LANGUAGE_SERVERS, 'a.js')).toBe(false);
});
