/*
 * A table of paths and patterns checks which files are kept from inline completion: credential
 * files without any pattern, others by wildcards or whole path parts.
 */
import { expect, test } from 'vitest';
import { excludedInlineCompletionFile } from './completion-exclusions.ts';

// The row of 64 times `x` expects false because `a` comes 65th, past the number of patterns that
// are read.
test.each([
  ['/p/.env.local', [], true],
  ['C:\\Users\\u\\.ssh\\config', [], true],
  ['/p/environment.ts', [], false],
  ['/p/a/B.CONF', ['*.conf'], true],
  ['/p/a.conf.bak', ['*.conf'], false],
  ['C:\\p\\private\\a\\b', ['**/private/**'], true],
  ['/p/private/a', ['private'], true],
  ['/p/my-private/a', ['private', '', 'p/?/a'], false],
  ['/p/[a]{b}', ['[a]{b}'], true],
  ['/p/a', [...Array.from({ length: 64 }, () => 'x'), 'a'], false],
  // As a regular expression this would never come back.
  [`/p/${'a'.repeat(200)}`, [`${'*a'.repeat(30)}*b`], false],
])('%s under %j: %s', (file, patterns, excluded) =>
  expect(excludedInlineCompletionFile(file, patterns)).toBe(excluded),
);
