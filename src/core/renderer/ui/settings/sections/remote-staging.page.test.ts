/*
 * Walks one interrupted upload through its three actions on the real settings screen, using fake
 * ports. The fakes share the variable `rows` with the list, so what an action changes becomes
 * visible at the next reload. The steps depend on each other: cleaning up fails first, checking
 * comes next, and leaving finally empties the list.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { RemoteStagingRow } from '#contracts/plugin-api/sidecars/transfer-jobs.ts';
import { setLanguage, t } from '#contracts/shared/i18n/translation.ts';
import { showSettings } from '../testing.ts';

const ROW: RemoteStagingRow = {
  transfer: 'a',
  installationId: 'one',
  displayTarget: 'backups/notes.tar',
  createdAt: 0,
  state: 'cleanup-pending',
  recoveryAttempts: 0,
  retryStatus: 'recovery-launch',
  reconcileStatus: 'available',
};

beforeEach(async () => {
  await page.viewport(1440, 900);
  setLanguage('en');
});
afterEach(() => vi.restoreAllMocks());

test('an unfinished upload is cleaned up, checked, or left after a question', async () => {
  let rows: readonly RemoteStagingRow[] = [ROW];
  // Empties the list before answering, so the reload after it hides the whole block.
  const leave = vi.fn(async () => {
    rows = [];
    return 'left' as const;
  });
  const staging = {
    list: async () => rows,
    retry: vi.fn(async () => {
      // The retry uses itself up: the row comes back as `exhausted`, which is not a status that
      // allows another try.
      rows = [{ ...ROW, retryStatus: 'exhausted' }];
      return 'unknown' as const;
    }),
    reconcile: vi.fn(async () => 'staged' as const),
    leave,
  };
  const { find, notices } = showSettings({ remoteStaging: staging });
  find('#settings-tab-session').click();
  // Looks the button up afresh for each use, since a reload replaces the row and its buttons.
  const button = (name: string) =>
    page.getByRole('group', { name: /backups\/notes\.tar/ }).getByRole('button', { name, exact: true });
  await button('Clean up').click();
  // A disabled button shows that the reload has painted the new row, not just that the call was
  // made.
  await expect.poll(() => button('Clean up').query()?.hasAttribute('disabled')).toBe(true);
  await button('Check').click();
  // Waits for the notice of the check, so that the one for leaving is sure to come third.
  await expect.poll(() => notices.length).toBe(2);
  await button('Leave').click();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: t('dialogs.cancel') })
    .click();
  expect(leave).not.toHaveBeenCalled();
  await button('Leave').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Leave', exact: true }).click();
  await expect.poll(() => find('.settings-recovery').hidden).toBe(true);
  // Cancelling the first question adds no notice, so three remain, in the order of the actions.
  // The `unknown` answer of the retry gives the first.
  expect(notices).toEqual(
    ['settings.remoteStagingNotKnown', 'settings.remoteStagingStaged', 'settings.remoteStagingLeft'].map((key) =>
      t(key as 'settings.remoteStagingLeft'),
    ),
  );
});
