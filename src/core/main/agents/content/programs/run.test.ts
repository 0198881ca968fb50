/*
 * Runs index programs on a real worker thread and checks their results, the code of a refusal, an
 * aborted wait, and that every call gives its memory back.
 */
import { expect, onTestFinished, test } from 'vitest';
import { ALWAYS_CURRENT as current } from '../currency.ts';
import { CONTENT_INDEX_FORMAT } from '../index-document.ts';
import { runTaskContentProgram, useTaskContentThread } from './run.ts';

test('the thread answers like the host itself, and its refusals keep their codes', async () => {
  onTestFinished(useTaskContentThread(new URL('./task-content.worker.ts', import.meta.url)));
  const document = { format: CONTENT_INDEX_FORMAT, tasks: {}, quarantined: [] } as const;
  let released = 0;
  const credit = () => (released += 1);
  const bytes = await runTaskContentProgram({ kind: 'index-write', document }, current, false, credit);
  // An empty `quarantined` is left out of the text; reading brings it back as an empty list.
  expect(Buffer.from(bytes).toString()).toBe('{"format":"agent-task-content@1","tasks":{}}\n');
  const read = (chunks: readonly Uint8Array[]) =>
    runTaskContentProgram({ kind: 'index-read', chunks }, current, false, credit);
  expect(await read([bytes])).toEqual({ document, bytes: bytes.length, profileBytes: 0 });
  await expect(read([Buffer.from('{}')])).rejects.toMatchObject({ code: 'task_content_integrity_failure' });
  const leave = new AbortController();
  const leaving = Object.assign(() => {}, { signal: leave.signal });
  const abandoned = runTaskContentProgram({ kind: 'index-read', chunks: [bytes] }, leaving, false, credit);
  leave.abort(new Error('left'));
  await expect(abandoned).rejects.toThrow('left');
  // The one thread works in order, so by this answer the abandoned program has ended too and
  // released its credit.
  await read([bytes]);
  // One write and four reads: the good one, the refused, the abandoned and the last.
  expect(released).toBe(5);
});
