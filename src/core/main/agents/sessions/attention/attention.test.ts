/*
 * Drives one attention object through a chain of updates with the same two rows, one failed and
 * one running, while the test switches the window's focus and the person's setting. The fake ports
 * collect the badge counts, the notices still open and the sessions opened. Each step builds on
 * what the steps before it left behind, so their order matters.
 */
import { expect, test } from 'vitest';
import { ledgerRecord, ledgerSession } from '#contracts/shared/ai-tasks/ledger/testing.ts';
import type { AgentSessionState } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import { AgentSessionAttention, type AttentionNotice, type AttentionRow } from './attention.ts';

const rowOf = (state: AgentSessionState): AttentionRow => ({
  task: ledgerRecord().task,
  session: ledgerSession('task', { state }),
  reviewCount: 0,
  projectKey: 'project',
  windowId: 1,
});

test('a failure is told once, to a person who looks elsewhere, and taken back with its reason', () => {
  const badges: number[] = [];
  const shown = new Set<AttentionNotice>();
  const opened: unknown[] = [];
  const person = { focused: true, enabled: true };
  const attention = new AgentSessionAttention({
    badge: (count) => badges.push(count),
    enabled: () => person.enabled,
    focused: () => person.focused,
    notify(notice) {
      shown.add(notice);
      return { close: () => shown.delete(notice) };
    },
    open: (...session) => opened.push(session),
    caption: (reason) => `It ${reason}`,
  });
  const failed = [rowOf('failed'), rowOf('running')];
  // The window has focus, so the badge shows 1 but no notice appears. The failure isn't marked as
  // told, which lets the update after the loss of focus tell it.
  attention.update(failed);
  expect([badges, shown.size]).toEqual([[1], 0]);
  person.focused = false;
  attention.update(failed);
  attention.update(failed);
  const [notice] = shown;
  expect([shown.size, notice]).toEqual([
    1,
    expect.objectContaining({ title: 'Vorn — Claude Code', body: 'It failed' }),
  ]);
  notice!.click();
  expect(opened).toEqual([[1, 'task', 'task-attempt', 1]]);
  // Switching notices off closes the open one and forgets the failure, so switching them on tells
  // it again. The count stays 1, so the badge isn't set anew.
  person.enabled = false;
  attention.update(failed);
  expect([badges, shown.size]).toEqual([[1], 0]);
  person.enabled = true;
  attention.update(failed);
  expect(shown.size).toBe(1);
  attention.update([rowOf('running')]);
  expect([badges, shown.size]).toEqual([[1, 0], 0]);
  attention.update(failed);
  attention.dispose();
  expect([badges.at(-1), shown.size]).toEqual([0, 0]);
});
