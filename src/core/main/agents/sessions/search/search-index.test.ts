/*
 * Runs the session search against a real database file in a temporary folder. The first test puts
 * the same messages through both engines, full text and plain matching; the second follows
 * replacing, removing and degraded sessions, and opens the file a second time to see what was
 * stored.
 */
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { SessionSearchIndex } from './search-index.ts';

const session = (taskId: string, ownerId = 'acme') => ({ ownerId, taskId, title: `Task ${taskId}`, native: false });
/**
 * Turn, attempt and generation are fixed, so within a session only `seq` tells messages apart.
 */
const said = (seq: number, text: string) => ({ turnId: 't', attemptId: 'a', generation: 1, seq, text });

/**
 * Passing the same folder twice opens two indexes on one file.
 */
function open(options = {}, folder = temporaryFolder()): SessionSearchIndex {
  const index = new SessionSearchIndex(join(folder, 'project.sqlite'), 'project', options);
  onTestFinished(() => index.close());
  return index;
}

const tasks = (index: SessionSearchIndex, query: string, owner?: string): string[] =>
  index.search(query, owner).hits.map(({ taskId }) => taskId);

test.each([{ fullText: true }, { fullText: false }])('sessions are found by their words: %o', ({ fullText }) => {
  const index = open({ fullText });
  index.add(session('1'), [said(1, `${'x'.repeat(100)} Сборка СЛОМАНА, see "main"`), said(2, 'AND 100% done')]);
  index.add(session('2', 'other'), [said(1, 'Nothing of it')]);
  // Only full text is asked for the words in another order and case.
  expect(tasks(index, fullText ? 'сломана сборка' : 'Сборка')).toEqual(['1']);
  expect([tasks(index, 'AND'), tasks(index, '100%'), tasks(index, 'nothing', 'acme')]).toEqual([['1'], ['1'], []]);
  expect(tasks(index, fullText ? '"main' : '"main"')).toEqual(['1']);
  const [hit] = index.search('see').hits;
  expect(hit).toMatchObject({ title: 'Task 1', native: false, turnId: 't', seq: 1 });
  expect(hit!.snippet.length).toBeLessThan(140);
  expect(index.search('  ')).toEqual({ hits: [], degraded: 0, engine: fullText ? 'fts' : 'like' });
  // Not a string, a NUL character, and one unit more than the 1024 allowed.
  for (const query of [7, 'a\0b', 'x'.repeat(1025)]) {
    expect(() => index.search(query)).toThrow('session_search_query_invalid');
  }
});

test('a text that is said anew takes its place; what was removed is not found under a new id', () => {
  const folder = temporaryFolder();
  const index = open({}, folder);
  index.add(session('1'), [said(1, 'first words')]);
  index.add(session('1'), [said(1, 'second words')]);
  index.markDegraded(session('2'));
  expect([tasks(index, 'first'), tasks(index, 'second')]).toEqual([[], ['1']]);
  // Keeps only session 2 of this owner, so the words of session 1 must be gone.
  index.retainOwner('acme', new Set(['2']));
  index.add(session('2'), [said(1, 'other')]);
  const another = open({}, folder);
  expect([tasks(another, 'second'), tasks(another, 'other')]).toEqual([[], ['2']]);
  expect([another.search('x', 'acme').degraded, another.search('x', 'nobody').degraded]).toEqual([1, 0]);
});
