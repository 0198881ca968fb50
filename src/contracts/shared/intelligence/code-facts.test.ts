/*
 * Each row replaces members of one valid fact and says whether `isCodeFact` still accepts it. The
 * replacement is shallow: a new `source` or `range` displaces the whole old one.
 */
import { expect, test } from 'vitest';
import { isCodeFact } from './code-facts.ts';

const range = (...[line, character, endLine, endCharacter]: number[]) => ({
  start: { line, character },
  end: { line: endLine, character: endCharacter },
});
const filePath = '/p/a.ts';
/**
 * Valid as it stands, so a refusal comes from the replaced member. Its range is empty, with the
 * end equal to the start.
 */
const fact = {
  id: 'f',
  kind: 'cpu',
  filePath,
  revision: '1',
  label: 'Hot',
  range: range(3, 5, 3, 5),
  source: { kind: 'task', taskId: 't' },
};

// Several rows sit just past a bound: 257 characters of revision, 513 of id, six digits of a
// commit where seven are needed. The range from 3:5 to 4:0 passes because its end is on a later
// line.
test.each<[object, boolean]>([
  [{}, true],
  [{ value: 100, lens: false }, true],
  [{ value: 100.5 }, false],
  [{ value: -1 }, false],
  [{ value: Number.NaN }, false],
  [{ lens: 1 }, false],
  [{ kind: 'memory' }, false],
  [{ label: '' }, false],
  [{ revision: 'r'.repeat(257) }, false],
  [{ range: range(3, 5, 4, 0) }, true],
  [{ range: range(3, 5, 3, 4) }, false],
  [{ range: range(-1, 0, 3, 4) }, false],
  [{ range: range(0.5, 0, 3, 4) }, false],
  [{ source: null }, false],
  [{ source: { kind: 'location', filePath, range: range(0, 0, 0, 1) } }, true],
  [{ source: { kind: 'location', filePath } }, false],
  [{ source: { kind: 'commit', filePath, commit: 'ABCdef0' } }, true],
  [{ source: { kind: 'commit', filePath, commit: 'abcdef' } }, false],
  [{ source: { kind: 'commit', filePath, commit: '--output' } }, false],
  [{ source: { kind: 'artifact', filePath, id: 'a' } }, true],
  [{ source: { kind: 'knowledge', id: 'k'.repeat(513) } }, false],
  [{ source: { kind: 'rule', url: 'https://example.com/rule' } }, true],
  [{ source: { kind: 'rule', url: 'https://me@example.com/rule' } }, false],
  [{ source: { kind: 'rule', url: 'http://example.com/rule' } }, false],
  [{ source: { kind: 'rule', url: 'no address' } }, false],
])('a fact with %j: %s', (change, passes) => {
  expect(isCodeFact({ ...fact, ...change })).toBe(passes);
});
