import { expect, test } from 'vitest';
import { isValidLanguageServers } from '../settings/program-lists.ts';
import { languageServerForPathCapability, type LanguageServerCapability } from './capabilities.ts';
import { DEFAULT_LANGUAGE_SERVERS } from './default-servers.ts';
import { documentEdit } from './document-edit.ts';
import { standardLanguageId } from './language-ids.ts';

test.each([
  ['abc', 'ac', 1, 2, ''],
  ['aa', 'aaa', 2, 2, 'a'],
  ['a😀', 'a😀', 3, 3, ''],
  ['a😀b', 'a😁b', 1, 3, '😁'],
  ['😀', '🈀', 0, 2, '🈀'],
])('from %s to %s is one edit of whole characters', (base, next, start, end, text) => {
  expect(documentEdit(base, next)).toEqual({ start, end, text });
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
  expect(owners('a.js', 'lint')).toEqual([undefined, 'vscode-eslint-language-server']);
  expect(owners('a.PY', 'format')).toEqual([undefined, 'ruff']);
  expect(owners('a.py', 'diagnostics')).toEqual(['pyright-langserver', 'pyright-langserver']);
});
