/*
 * Opens the session tab with a fake list and a fake action, and reads the recovery block as lines
 * of text. Between them the tests cover which entries become rows, what stands there when there
 * are none, and what a button sends, tells and reads again.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { setLanguage, t } from '#contracts/shared/i18n/translation.ts';
import { showSettings } from '../testing.ts';
import type { ConfigRecoveryPorts } from './config-recovery.ts';

beforeEach(async () => {
  await page.viewport(1440, 900);
  setLanguage('en');
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

/**
 * Complete enough to pass the check on entries; the tests vary single fields of it.
 */
const ROW = { installationId: 'i', idempotencyKey: 'k', targetIds: ['a', 'b'], live: true, createdAt: 1, updatedAt: 2 };

function show(list: ConfigRecoveryPorts['list'], act: ConfigRecoveryPorts['act'] = async () => 'settled') {
  const { find, notices } = showSettings({ configRecovery: { list, act } });
  find('#settings-tab-session').click();
  // Takes row labels and hints but not the heading, so a lone hint gives a list of one.
  const lines = () =>
    [...find('.settings-recovery').querySelectorAll('.settings-label, p')].map((line) => line.textContent);
  return { lines, notices };
}

test('well-formed rows are listed, and tombstones marked', async () => {
  // Three entries give two lines: the one without targets fails the check and is left out without
  // a word.
  const { lines } = show(async () => [ROW, { ...ROW, targetIds: [] }, { ...ROW, targetIds: ['c'], live: false }]);
  await expect.poll(lines).toEqual(['Configuration: a, b', 'Configuration: c (only a record is left)']);
});

test('a list that could not be read is unknown, not empty', async () => {
  const { lines } = show(() => Promise.reject(new Error('EIO')));
  await expect.poll(lines).toEqual([t('settings.configRecoveryUnknown')]);
});

// 'still-required' counts as carried out, while 'unavailable' and a rejected call both end in the
// failure notice.
test.each<[string, ConfigRecoveryPorts['act'], MessageKey]>([
  ['Retry', async () => 'still-required', 'settings.configRecoveryDone'],
  ['Discard', async () => 'discarded', 'settings.configRecoveryDone'],
  ['Resolve', async () => 'unavailable', 'settings.configRecoveryFailed'],
  ['Resolve', () => Promise.reject(new Error('EIO')), 'settings.configRecoveryFailed'],
])('%s tells its outcome and reads the list again', async (name, answer, notice) => {
  const act = vi.fn<ConfigRecoveryPorts['act']>(answer);
  // The row is there until act has been called, so the empty hint proves that the list was read a
  // second time.
  const { lines, notices } = show(async () => (act.mock.calls.length === 0 ? [ROW] : []), act);
  await page.getByRole('button', { name }).click();
  await expect.poll(lines).toEqual([t('settings.configRecoveryEmpty')]);
  // The button's name in lower case is the action. The notice is given before the reload, so it is
  // there once the empty hint shows.
  expect([act.mock.calls, notices]).toEqual([[['i', 'k', name.toLowerCase()]], [t(notice)]]);
});
