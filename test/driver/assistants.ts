import type { Page } from 'playwright-core';
import { expect } from 'vitest';

/** Opens the assistants of a context menu. They are in it once a plugin has said what its agents can do. */
export async function openAssistants(
  page: Page,
  openMenu: () => Promise<void>,
  patience: { readonly timeout: number },
): Promise<void> {
  const offer = async (): Promise<void> => {
    await openMenu();
    await page.getByRole('menuitem', { name: 'AI', exact: true }).hover({ timeout: 2000 });
  };
  await expect
    .poll(
      () =>
        offer().then(
          () => true,
          () => page.keyboard.press('Escape'),
        ),
      patience,
    )
    .toBe(true);
}
