/*
 * Puts one list of paths through each filter and expects those that pass, in list order.
 */
import { expect, test } from 'vitest';
import { pluginWorkerSubscriptionMatches } from './subscriptions.ts';

/**
 * The emoji is two UTF-16 units but must match a single `?`. The 45 letters would keep a
 * backtracking matcher busy on the pattern that ends in `b`.
 */
const paths = ['README.md', 'docs', 'docs/x.md', 'docs/a/x.md', '😀.md', 'a'.repeat(45)];

test.each([
  [undefined, paths],
  [{ include: ['*.md'] }, ['README.md', '😀.md']],
  [{ include: ['**/*.md'] }, ['docs/x.md', 'docs/a/x.md']],
  [{ include: ['docs/**'], exclude: ['docs/**/x.md'] }, ['docs/x.md']],
  [{ include: ['?.md', 'docs?x.md'] }, ['😀.md']],
  [{ include: [], exclude: ['*a*a*a*a*a*a*a*a*b', '**/*', '*.md'] }, ['docs', 'a'.repeat(45)]],
])('the filter %j', (filter, passing) => {
  expect(paths.filter((path) => pluginWorkerSubscriptionMatches(path, filter))).toEqual(passing);
});
