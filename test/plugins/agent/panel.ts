/** The panel of the sample plugin that runs agents. */
import type { Locator, Page } from 'playwright-core';
import { openPanel } from '../../driver/plugins.ts';

/** Asking often takes three processes' time. */
export const PATIENT = { timeout: 90_000, interval: 200 };

/** Looking for its parts in the whole window would take several times as long. */
export const panelOf = (page: Page): Locator => page.locator('[data-plugin-view="sample.agents"]');

export class SamplePanel {
  readonly page: Page;

  constructor(page: Page) {
    this.page = page;
  }

  /** `part` is a button that only the open panel has. */
  async open(part: string): Promise<this> {
    const icon = this.page.getByRole('button', { name: 'Agents', exact: true }).first();
    await openPanel(icon, panelOf(this.page).getByRole('button', { name: part }));
    return this;
  }

  async press(name: string): Promise<void> {
    await panelOf(this.page).getByRole('button', { name, exact: true }).click(PATIENT);
  }
}
