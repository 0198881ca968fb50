/** The panel of the sample plugin that runs agents. */
import type { Page } from 'playwright-core';

export const PATIENT = { timeout: 90_000 };

export class SamplePanel {
  readonly page: Page;

  constructor(page: Page) {
    this.page = page;
  }

  /** `part` is a button that only the open panel has. */
  async open(part: string): Promise<this> {
    const control = this.page.getByRole('button', { name: part });
    // The last session may have left the panel open: then the first press closes it.
    for (let isShown = false; !isShown;) {
      await this.page.getByRole('button', { name: 'Agents', exact: true }).first().click(PATIENT);
      isShown = await control.waitFor({ timeout: 15_000 }).then(
        () => true,
        () => false,
      );
    }
    return this;
  }

  async press(name: string): Promise<void> {
    await this.page.getByRole('button', { name, exact: true }).click(PATIENT);
  }
}
