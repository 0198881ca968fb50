import type { Page } from 'playwright-core';
import { expect } from 'vitest';

/** Takes an assistant of a context menu. It is in there once a plugin has said that its agents can do that. */
export async function chooseAssistant(
  page: Page,
  openMenu: () => Promise<void>,
  name: string,
  patience: { readonly timeout: number },
): Promise<void> {
  const choose = async (): Promise<void> => {
    await openMenu();
    await page.getByRole('menuitem', { name: 'AI', exact: true }).hover({ timeout: 2000 });
    await page.getByRole('menuitem', { name }).click({ timeout: 2000 });
  };
  await expect
    .poll(
      () =>
        choose().then(
          () => true,
          () => page.keyboard.press('Escape'),
        ),
      patience,
    )
    .toBe(true);
}
