/*
 * Runs the credential section in a real browser page against fake host calls. One test follows a
 * withdrawal from the button through the dialog to the redrawn section, and the other checks when
 * the section is offered at all.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { composeCompatibilitySettings, renderProductCompatibilitySettings } from './compatibility-settings.ts';

test('the person withdraws the login of their agent tool, once they have confirmed it', async () => {
  setLanguage('en');
  // Both fakes share this, so the redraw after the withdrawal sees the new state.
  const state = { granted: true };
  const zuzuCredentialRevoke = vi.fn(async () => {
    state.granted = false;
    return true;
  });
  const notify = vi.fn();
  const parent = document.body.appendChild(document.createElement('section'));
  renderProductCompatibilitySettings({ notify, rowsChanged() {} }, parent, {
    zuzuCredentialGranted: async () => state.granted,
    zuzuCredentialRevoke,
  });
  const button = page.elementLocator(parent).getByRole('button');
  await button.click();
  // The first click just opens the dialog.
  expect(zuzuCredentialRevoke).not.toHaveBeenCalled();
  // Takes the last button of the dialog as the one that confirms.
  await page.getByRole('dialog').getByRole('button').last().click();
  // Polled, since the section redraws itself after asynchronous calls.
  await expect.poll(() => parent.querySelector('button')).toBeNull();
  expect(zuzuCredentialRevoke).toHaveBeenCalledWith('revoke-zuzu-credential');
  expect(notify).toHaveBeenCalledWith(expect.any(String), false);
});

test('the section is left out while no package of the product reads the login', async () => {
  const screen = (hostApi: object) => composeCompatibilitySettings({ hostApi } as never).settingsScreen?.();
  // A rejection means that nobody provides the login, unlike false.
  const refused = () => Promise.reject(new Error('product_credential_unavailable'));
  expect(await screen({ pluginsPresent: async () => true, zuzuCredentialGranted: refused })).toEqual({});
  expect(await screen({ pluginsPresent: async () => false })).toEqual({});
  // Not granted still shows the section.
  const shown = await screen({ pluginsPresent: async () => true, zuzuCredentialGranted: async () => false });
  expect(shown).toMatchObject({ blocks: [{ section: 'product' }] });
});
