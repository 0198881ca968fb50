/*
 * Checks that each kind of faulty declaration gets its own issue name, and that a session id
 * yields command arguments only when every part has its declared shape.
 */
import { expect, it } from 'vitest';
import {
  fillTerminalCatalogArguments,
  readTerminalSessionParts,
  type TerminalLocationContribution,
  terminalLocationContributionIssue,
} from './terminal-locations.ts';

const host = { name: 'host', shape: 'name' } as const;
const remoteText = { command: 'ssh', probeArgs: [], readArgs: [{ part: 'host' }, { path: true }] } as const;
const ssh: TerminalLocationContribution = { scheme: 'ssh', pathStyle: 'posix', session: [host], remoteText };

// Each row overrides one field of the valid `ssh` declaration. The shape `constructor` exists on
// every plain object by inheritance, so only an own-key lookup refuses it. Emptying `session`
// gives `remoteTextRead`, because `readArgs` still names the part `host`.
it.each([
  [null, {}],
  ['unknownField', { more: 1 }],
  ['scheme', { scheme: 'S H' }],
  ['sessionPart', { session: [host, host] }],
  ['sessionPartShape', { session: [{ ...host, shape: 'constructor' }] }],
  ['remoteTextCommand', { remoteText: { ...remoteText, command: '/bin/sh' } }],
  ['remoteTextProbe', { remoteText: { ...remoteText, probeArgs: [{ path: false }] } }],
  ['remoteTextRead', { session: [] }],
  ['remoteTextVerify', { remoteText: { ...remoteText, verify: { args: [], equalsPart: 'port' } } }],
])('finds the issue %s in a declaration', (issue, change) => {
  expect(terminalLocationContributionIssue({ ...ssh, ...change })).toBe(issue);
});

it('fills arguments only with parts that have their shape', () => {
  // In order: not JSON, too few parts, not a text, a leading dash that a command would take for an
  // option, a blank, and a trailing line break.
  for (const id of ['box', '[]', '[1]', '["-oProxyCommand"]', '["a b"]', '["a\\n"]']) {
    expect(readTerminalSessionParts(ssh, id)).toBeNull();
  }
  const parts = readTerminalSessionParts(ssh, '["me@box"]')!;
  expect(fillTerminalCatalogArguments(remoteText.readArgs, parts, '/a')).toEqual(['me@box', '/a']);
  // One argument that can't be filled voids the whole list, so no command runs with a word
  // missing.
  expect(fillTerminalCatalogArguments(['cat', { part: 'port' }], parts, '/a')).toBeNull();
});
