import type { Locator } from 'playwright-core';

/** Presses a button that closes its window, which may be gone before the driver has heard of the press. */
export async function pressLast(button: Locator): Promise<void> {
  await button.click({ noWaitAfter: true }).catch((error: unknown) => {
    if (!button.page().isClosed()) throw error;
  });
}
