/*
 * Checks the rules for what an agent may change, from the patterns of paths through the policies
 * built on them to the records of changes and prepared edits. The builders make a valid value, and
 * each case then spoils or narrows one part of it, so a failure points to a single rule. Policies
 * are tested both for the exact text of their issues and for what they permit.
 */
import { describe, expect, test } from 'vitest';
import { isAgentChange } from './change-set.ts';
import { changePatternIssue, changePatternMatches } from './patterns.ts';
import {
  AGENT_CHANGE_POLICY_FORMAT,
  agentChangePolicyIssue,
  type AgentChangePolicy,
  type AgentChangeRule,
  changePermission,
  policyIssue,
  renamePermission,
} from './policy.ts';
import { isIdePreparedEdit } from './prepared-edit.ts';

/**
 * Matches every path and is valid as it stands. The operations are in alphabetical order, which
 * the policy's check demands.
 */
const rule = (id: string, more: Partial<AgentChangeRule> = {}): AgentChangeRule => ({
  id,
  include: ['**'],
  exclude: [],
  operations: ['create', 'replace'],
  content: 'opaque-bytes',
  executable: 'allow-toggle',
  ...more,
});
const policyOf = (...rules: AgentChangeRule[]): AgentChangePolicy => ({ format: AGENT_CHANGE_POLICY_FORMAT, rules });

test.each([
  ['a/**/b', 'a/b', true],
  ['a/**/b', 'a/x/y/b', true],
  ['src/**', 'src', true],
  ['src/**', 'other', false],
  ['**', 'any/thing', true],
  ['a?c', 'abc', true],
  ['a?c', 'ac', false],
  ['a*', 'a', true],
  ['*.test.*', 'x.test.test.ts', true],
  ['?', '😀', true],
  ['*', 'a/b', false],
  ['**/x/**/x', 'x/a/x', true],
])('%s on %s: %s', (pattern, path, matches) => {
  expect(changePatternMatches(pattern, path)).toBe(matches);
});

test('patterns that no path could match are refused', () => {
  expect(changePatternIssue('docs/**/*.md')).toBeNull();
  // With its wildcards replaced this is the valid path "docs/xx.md", so only the separate rule on
  // "**" can refuse it.
  expect(changePatternIssue('docs/**.md')).toBe('pattern docs/**.md: ** stands only as a whole component');
  expect(changePatternIssue('../x')).toMatch(/^pattern \.\.\/x: /);
  expect(changePatternIssue('a/.git/x')).toMatch(/Git/);
  expect(changePatternIssue(1)).toBe('a pattern is not a string');
});

describe('a policy', () => {
  // The second policy has no rules either, yet its format is what is reported: the format is
  // judged before the number of rules.
  test.each([
    [{ rules: [] }, 'the policy is not a closed record'],
    [{ format: 'x', rules: [] }, 'unknown change policy format x'],
    [policyOf(), 'the policy needs 1..32 rules'],
    [policyOf(rule('b'), rule('a')), 'rule ids are not sorted and unique'],
    [policyOf(rule('A')), 'rules[0].id is not a catalog id'],
    [policyOf(rule('a', { include: [] })), 'rules[0].include is empty'],
    [policyOf(rule('a', { exclude: ['b', 'a'] })), 'rules[0].exclude is not sorted and unique'],
    [policyOf(rule('a', { exclude: ['/b'] })), 'rules[0].exclude: pattern /b: the path is absolute'],
    [
      policyOf(rule('a', { operations: ['replace', 'create'] })),
      'rules[0].operations is not a non-empty canonical subset of create|delete|rename|replace',
    ],
    [policyOf(rule('a'), rule('b')), null],
  ])('%j: %s', (policy, issue) => {
    expect(agentChangePolicyIssue(policy)).toBe(issue);
  });

  test('allows what all its rules for a path allow', () => {
    const policy = policyOf(
      rule('a', { content: 'strict-utf8' }),
      rule('b', { operations: ['delete', 'replace'], exclude: ['free/**'] }),
    );
    // Both rules match "x". Of create and replace in one, delete and replace in the other, only
    // replace is common, and the stricter content wins.
    expect(changePermission(policy, 'x')).toEqual({
      operations: ['replace'],
      content: 'strict-utf8',
      executable: 'allow-toggle',
      rules: ['a', 'b'],
    });
    // The exclusion takes rule "b" out for this path, so "a" alone decides.
    expect(changePermission(policy, 'free/x')?.operations).toEqual(['create', 'replace']);
    // Although "**" matches any text, a path with ".." gets no permission.
    expect(changePermission(policy, 'a/../x')).toBeNull();
  });

  test('lets no file move to where other rules hold', () => {
    const operations = ['rename'] as const;
    const policy = policyOf(
      rule('a', { include: ['a/**'], operations }),
      rule('b', { include: ['b/**'], operations, executable: 'preserve' }),
    );
    // Rule "a" holds for both ends of this move. In the next one each end falls under a different
    // rule, though both rules allow renames.
    expect(renamePermission(policy, 'a/x', 'a/y')).not.toBeNull();
    expect(renamePermission(policy, 'a/x', 'b/x')).toBeNull();
  });

  const image = (executable: boolean) => ({ digest: 'a'.repeat(64), size: 1, executable });
  const change = {
    kind: 'create',
    path: 'x',
    from: null,
    content: 'text',
    after: image(false),
    modeChanged: false,
  } as const;
  // The rule used here allows create and replace, strict UTF-8 and no change of the execute
  // permission. A new file that is executable already counts as such a change.
  test.each([
    [change, null],
    [{ ...change, kind: 'delete' } as const, 'outside-policy'],
    [{ ...change, content: 'opaque' } as const, 'content'],
    [{ ...change, after: image(true) }, 'mode'],
  ])('judges %j: %s', (entry, issue) => {
    expect(policyIssue(policyOf(rule('a', { content: 'strict-utf8', executable: 'preserve' })), entry)).toBe(issue);
  });

  test('a change says nothing that contradicts itself', () => {
    // The file was executable before and isn't after, so modeChanged must be true.
    const replace = { ...change, kind: 'replace', before: image(true), modeChanged: true };
    expect(isAgentChange(replace)).toBe(true);
    // In turn: a mode change that is denied, a replaced file without its old image, an old path on
    // something that is no rename, a missing content kind for a file that still exists, and a path
    // outside the project.
    for (const wrong of [
      { modeChanged: false },
      { before: null },
      { from: 'y' },
      { content: 'none' },
      { path: '../x' },
    ]) {
      expect(isAgentChange({ ...replace, ...wrong })).toBe(false);
    }
  });
});

test('a prepared edit has each text with its digest, and nothing else', () => {
  const digest = 'd'.repeat(64);
  const rename = {
    path: 'b',
    kind: 'rename',
    from: 'a',
    before: 'x',
    after: 'y',
    beforeDigest: digest,
    afterDigest: digest,
  };
  const editOf = (...files: unknown[]) => ({
    schema: 'ide.prepared-edit@1',
    artifactDigest: `sha256:${digest}`,
    files,
  });
  expect(isIdePreparedEdit(editOf(rename))).toBe(true);
  // One file more than IDE_PREPARED_EDIT_FILES allows.
  expect(isIdePreparedEdit(editOf(...Array.from({ length: 65 }, () => rename)))).toBe(false);
  expect(isIdePreparedEdit({ ...editOf(), more: 1 })).toBe(false);
  // Each case breaks the rename in one way, such as an old path equal to the new one, or a text
  // and its digest of which only one is there.
  for (const wrong of [
    { from: 'b' },
    { kind: 'create' },
    { after: null },
    { beforeDigest: null },
    { path: '/b' },
    { more: 1 },
  ]) {
    expect(isIdePreparedEdit(editOf({ ...rename, ...wrong }))).toBe(false);
  }
  // "é" takes two bytes in UTF-8, so this text alone fills the 4 MiB of IDE_PREPARED_EDIT_BYTES
  // and the rest of the JSON goes beyond it. Counted in characters it would seem to be half of
  // that.
  expect(isIdePreparedEdit(editOf({ ...rename, after: 'é'.repeat(2 * 1024 * 1024) }))).toBe(false);
});
