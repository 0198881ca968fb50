/*
 * Checks GatewayAttempts under fake timers, which also move Date.now, so deadlines pass without
 * waiting. One test binds attempts to a single window, registers an ending for each, then compares
 * the growing list of endings after a revocation and after each step of the clock. The steps build
 * on each other, so their order matters.
 */
import { expect, test, vi } from 'vitest';
import type { Page } from '#contracts/shared/shell/index.ts';
import { GatewayAttempts } from './gateway.ts';

test('whatever belongs to an attempt ends once, with the attempt', () => {
  vi.useFakeTimers();
  try {
    const attempts = new GatewayAttempts();
    const window = {} as Page;
    const bind = (admission: string, lastsMs: number) =>
      attempts.bind(window, 'agents', admission, 'task', admission, 1, Date.now() + lastsMs);
    expect([bind('revoked', 1000), bind('late', 1000), bind('kept', 1000)]).toEqual([true, true, true]);
    const ended: string[] = [];
    const own = (attemptId: string) =>
      attempts.own(window, 'agents', { taskId: 'task', attemptId, generation: 1 }, () => ended.push(attemptId));
    own('revoked');
    own('late');
    // Calling the answered function at once withdraws the ending, so 'kept' stays out of the list.
    own('kept')!();
    expect(
      attempts.own({} as Page, 'agents', { taskId: 'task', attemptId: 'late', generation: 1 }, () => 0),
    ).toBeNull();
    expect(attempts.ownsTask(window, 'agents', 'task', 'late', 1)).toBe(true);
    expect(attempts.ownsTask(window, 'other', 'task', 'late', 1)).toBe(false);
    attempts.revoke(window, 'agents', 'revoked');
    expect(ended).toEqual(['revoked']);
    // A new deadline counts.
    bind('late', 5000);
    // The deadline moved from 1000 to 5000 ms, so 'late' still lives at 4000 and ends before 6000.
    vi.advanceTimersByTime(4000);
    expect(ended).toEqual(['revoked']);
    vi.advanceTimersByTime(2000);
    expect(ended).toEqual(['revoked', 'late']);
    expect(attempts.ownsTask(window, 'agents', 'task', 'late', 1)).toBe(false);
    bind('shortened', 60_000);
    own('shortened');
    bind('shortened', 1000);
    vi.advanceTimersByTime(1500);
    expect(ended).toEqual(['revoked', 'late', 'shortened']);
  } finally {
    vi.useRealTimers();
  }
});
