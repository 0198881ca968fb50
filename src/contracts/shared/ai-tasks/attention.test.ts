/*
 * Runs deriveTaskAttention on small tasks and sessions and compares the reasons and the hover
 * text. The two builders give a running task and a session that belongs to it, and each case
 * changes only what it is about. Their id and generation must stay equal, or the session would be
 * ignored and the cases would test the task alone.
 */
import { expect, test } from 'vitest';
import {
  deriveTaskAttention,
  type AttentionSession,
  type AttentionTask,
  type TaskAttentionOptions,
} from './attention.ts';

const task = (changed: Partial<AttentionTask> = {}): AttentionTask => ({
  id: 'task',
  kind: 'structured-session',
  state: 'running',
  generation: 2,
  ...changed,
});
const session = (changed: Partial<AttentionSession> = {}): AttentionSession => ({
  taskId: 'task',
  generation: 2,
  state: 'running',
  lastSeq: 7,
  ...changed,
});

// The order of the expected reasons counts. In "a turn that was not", completedSeq 5 lies beyond
// readSeq 4, which gives "unread"; the count of 1.5 is no whole number and is dropped, so "review"
// comes from the task's state. In "a turn that was read", lastSeq 7 is not beyond 7.
test.each<[string, AttentionTask | null, TaskAttentionOptions, string[]]>([
  ['a running one needs nobody', task(), { session: session() }, []],
  ['an agent in a terminal asks there', task({ kind: 'native-session', state: 'waiting_permission' }), {}, []],
  ['a task without its session', task({ state: 'waiting_permission' }), {}, ['awaiting-permission']],
  ['an older session says nothing', task(), { session: session({ generation: 1, state: 'failed' }) }, []],
  ['its own session', task({ session: session({ state: 'failed' }) }), {}, ['failed']],
  [
    'an open request',
    task(),
    { session: session({ permissions: [{ status: 'pending' }, { status: 'denied' }] }) },
    ['awaiting-permission'],
  ],
  ['a turn that was read', task(), { session: session({ state: 'awaiting-input' }), readSeq: 7 }, ['awaiting-input']],
  [
    'a turn that was not',
    task({ state: 'review_required' }),
    { session: session({ state: 'awaiting-input', completedSeq: 5 }), readSeq: 4, reviewCount: 1.5 },
    ['awaiting-input', 'review', 'unread'],
  ],
  [
    'a task that waits for both',
    task({ state: 'waiting_permission' }),
    { reviewCount: 2 },
    ['review', 'awaiting-permission'],
  ],
  ['the end of all', null, {}, []],
])('%s', (_name, given, options, reasons) => {
  expect(deriveTaskAttention(given, options)).toMatchObject({ reasons, needsAttention: reasons.length > 0 });
});

test('only a session tells what it did last', () => {
  // The tool is a number on purpose: it must come out as null, not as text.
  const recent = { message: 'Done', tool: 7, changeCount: 3 };
  expect(deriveTaskAttention(task(), { session: session(), recent }).hover).toEqual({
    state: 'running',
    message: 'Done',
    tool: null,
    changeCount: 3,
  });
  expect(deriveTaskAttention(task(), { recent }).hover).toMatchObject({ message: null, changeCount: null });
});
