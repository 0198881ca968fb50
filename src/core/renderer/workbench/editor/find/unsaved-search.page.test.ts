/*
 * Runs the search over unsaved texts in a real module worker and checks how its hits take the
 * place of the disk's.
 */
import { expect, it } from 'vitest';
import type { SearchAnswer, SearchHit } from '#contracts/shared/channels/search.ts';
import { withUnsavedTexts } from './unsaved-search.ts';

const createWorker = (): Worker =>
  new Worker(new URL('./unsaved-search.worker.ts', import.meta.url), { type: 'module' });
const hit = (path: string, line: number): SearchHit => ({ path, line, column: 0, matchLength: 3, text: 'one' });
const answer: SearchAnswer = { hits: [hit('/p/a', 0), hit('/p/b', 0)], scannedFiles: 2, truncated: false };

it.each([
  ['what the person sees', {}, ['/p/new:1', '/p/b:0']],
  ['only where they look', { include: ['a', 'b'] }, ['/p/b:0']],
  ['no more than they want', { maxHits: 1 }, ['/p/new:1']],
])('finds %s in files with unsaved text', async (_what, options, expected) => {
  // The hit on disk in /p/a goes, because its unsaved text has no "one"; /other/c lies outside the
  // folder /p.
  const texts = [
    { path: '/p/a', text: 'two' },
    { path: '/p/new', text: 'two\none' },
    { path: '/other/c', text: 'one' },
  ];
  const found = await withUnsavedTexts(createWorker, '/p', texts, answer, 'one', options);
  expect(found.hits.map(({ path, line }) => `${path}:${line}`)).toEqual(expected);
  // With maxHits 1, the hits /p/new:1 and /p/b:0 exceed the limit by one, so truncated is true.
  expect(found.truncated).toBe('maxHits' in options);
});
