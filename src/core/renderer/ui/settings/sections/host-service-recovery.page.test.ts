/*
 * Runs the list of unknown plugin outcomes inside the real settings screen in a browser, with fake
 * ports in place of the host. The helper opens the session tab and hands back the fake `resolve`,
 * the collected notices and the block, which the tests then poll because the list is read
 * asynchronously.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { setLanguage, t } from '#contracts/shared/i18n/translation.ts';
import { showSettings } from '../testing.ts';
import type { HostServiceRecoveryPorts } from './host-service-recovery.ts';

const ROW = { id: 'a', pluginId: 'notes', localId: 'wiki', operationId: 'add', effect: 'write', since: 0 } as const;

beforeEach(async () => {
  await page.viewport(1440, 900);
  setLanguage('en');
});
afterEach(() => vi.restoreAllMocks());

/**
 * The fake list returns its rows until `resolve` has been called and is empty afterwards. The
 * reload that follows a decision therefore finds nothing, and the block hides itself.
 */
function show(rows: readonly (typeof ROW)[], answer: Awaited<ReturnType<HostServiceRecoveryPorts['resolve']>>) {
  const resolve = vi.fn<HostServiceRecoveryPorts['resolve']>(async () => answer);
  const list = async () => (resolve.mock.calls.length === 0 ? rows : []);
  const { find, notices } = showSettings({ hostServiceRecovery: { list, resolve } });
  find('#settings-tab-session').click();
  return { resolve, notices, block: () => find('.settings-recovery') };
}

test.each([
  ['It was made', 'applied', 'resolved', 'settings.serviceEffectSettled'],
  ['It wasn’t made', 'discard', 'unavailable', 'settings.serviceEffectUnavailable'],
] as const)('"%s" settles an unknown outcome once it is confirmed', async (name, decision, answer, notice) => {
  const { resolve, notices, block } = show([ROW], answer);
  // The expected text stops before the time, whose wording depends on the time zone of the
  // machine.
  await expect.poll(() => block().textContent).toContain('notes, wiki: add');
  const button = page.getByRole('group', { name: /notes/ }).getByRole('button', { name });
  await button.click();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: t('dialogs.cancel') })
    .click();
  // Cancelling has to leave the outcome untouched, so this is checked before the same button is
  // pressed again and confirmed.
  expect(resolve).not.toHaveBeenCalled();
  await button.click();
  await page.getByRole('dialog').getByRole('button', { name, exact: true }).click();
  // The notice is sent before the reload, so once the block is hidden both the call and the notice
  // can be compared. The `unavailable` answer reloads too, which is why this holds for both cases.
  await expect.poll(() => block().hidden).toBe(true);
  expect([resolve.mock.calls, notices]).toEqual([[['a', decision]], [t(notice)]]);
});

test('nothing is shown while there is nothing to settle', async () => {
  const { block } = show([], 'resolved');
  await expect.poll(() => block().hidden).toBe(true);
});
