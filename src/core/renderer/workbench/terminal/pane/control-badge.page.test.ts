/*
 * Checks when the badge speaks and when it stays silent, moving a fake clock past the badge's
 * patience instead of waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { ControlBadge } from './control-badge.ts';

// Must be in place before `show` runs: the timer started there obeys `advanceTimersByTime` only if
// `setTimeout` is already the fake one.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('says why there are no marks: a start-up file that runs tmux shows no prompt until that ends', () => {
  setLanguage('en');
  const badge = new ControlBadge();
  badge.show({ mode: 'active' });
  badge.promptReady();
  vi.advanceTimersByTime(60_000);
  expect(badge.el.textContent).toBe('');

  badge.show({ mode: 'active' });
  vi.advanceTimersByTime(60_000);
  expect(badge.el.textContent).toBe('No command marks: the shell’s start-up files still run a program');
  badge.el.click();
  expect(badge.el.hidden).toBe(true);
  // The prompt may come after the patience ran out, and still takes the words back.
  badge.promptReady();
  expect(badge.el.textContent).toBe('');

  badge.show({ mode: 'active' });
  // The failure ends the wait begun just before, so its own words remain after the minute.
  badge.show({ mode: 'failed', reason: 'shell_replaced' });
  vi.advanceTimersByTime(60_000);
  expect(badge.el.textContent).toBe('No command marks: another program took the place of the shell');
  expect(badge.el.hidden).toBe(false);
});
