/*
 * Checks the rules for content rows, for a task's list of them, for stageable text and for the
 * errors. The tests start from one valid row and change single members, so that a refusal can be
 * traced to that member.
 */
import { expect, test } from 'vitest';
import {
  AgentTaskContentError,
  AI_TASK_CONTENT_LIMITS,
  contentError,
  isTaskContentText,
  validateTaskContentEntry,
  validateTaskContentIndex,
  type TaskContentRow,
} from './content.ts';

const row = (changed: object = {}): TaskContentRow => ({
  blobId: `blob-${'0'.repeat(32)}`,
  digest: `sha256:${'a'.repeat(64)}`,
  bytes: 5,
  mediaType: 'application/x-ndjson',
  displayName: null,
  slot: 'transcript',
  trust: 'derived',
  ...changed,
});

test('a row is exact', () => {
  expect(validateTaskContentEntry(row())).toBe(true);
  // In turn: an unknown member, a fraction of a byte, one byte above the limit, and a name with a
  // slash.
  const bad = [{ extra: 1 }, { bytes: 1.5 }, { bytes: AI_TASK_CONTENT_LIMITS.blobBytes + 1 }, { displayName: '../x' }];
  expect(bad.some((changed) => validateTaskContentEntry(row(changed)))).toBe(false);
});

test('rows of one blob agree, and the sum is bounded', () => {
  expect(validateTaskContentIndex([row(), row({ slot: 'attachment' })])).toBe(true);
  expect(validateTaskContentIndex([row(), row({ digest: `sha256:${'b'.repeat(64)}` })])).toBe(false);
  const { taskBytes, blobBytes } = AI_TASK_CONTENT_LIMITS;
  // 512 MiB / 64 MiB makes 8 rows, whose ids end in 0 to 7 and so name different blobs. They fill
  // the limit exactly, and one more byte exceeds it.
  const full = Array.from({ length: taskBytes / blobBytes }, (_, n) =>
    row({ blobId: `blob-${'f'.repeat(31)}${n}`, bytes: blobBytes }),
  );
  expect(validateTaskContentIndex(full)).toBe(true);
  expect(validateTaskContentIndex([...full, row({ bytes: 1 })])).toBe(false);
});

test('content text is what any reader gets back unchanged', () => {
  // Refused are the NUL character and half of a surrogate pair, which UTF-8 can't carry.
  expect(['', 'a😀', '\0', '\ud83d'].map(isTaskContentText)).toEqual([true, true, false, false]);
});

test('what was thrown keeps its meaning', () => {
  const known = contentError(new Error('task_content_stale'));
  expect(known).toBeInstanceOf(AgentTaskContentError);
  expect(known).toMatchObject({ code: 'task_content_stale' });
  const other = new Error('EIO');
  expect(contentError(other)).toBe(other);
  expect(contentError('text').message).toBe('task_content_integrity_failure');
});
