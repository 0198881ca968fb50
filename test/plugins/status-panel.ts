import { expect } from 'vitest';
import type { Application } from '../driver/application.ts';
import { cardOf, openPanel, openPlugins } from '../driver/plugins.ts';

const SLOWLY = { timeout: 60_000 };

/** The panel of a sample whose status is JSON: how often a button was pressed, and the outcome. */
export class StatusPanel {
  readonly #application: Application;
  readonly #id: string;
  readonly #view: string;

  constructor(application: Application, id: string, view = id) {
    this.#application = application;
    this.#id = id;
    this.#view = view;
  }

  get panel() {
    return this.#application.page.locator(`[data-plugin-view="${this.#id}"]`);
  }

  get #card() {
    return cardOf(this.#application, this.#id);
  }

  async show(): Promise<void> {
    const icon = this.#application.page.locator(`[data-panel-key="${this.#id}:${this.#view}"]`);
    await openPanel(icon, this.panel.locator('p[role=status]'));
  }

  /** Presses a button, and answers what the plugin tells of it. */
  async press(name: string, meanwhile?: () => Promise<unknown>): Promise<unknown> {
    await this.show();
    const status = async () => JSON.parse((await this.panel.locator('p[role=status]').textContent())!);
    const [presses] = await status();
    await this.panel.getByRole('button', { name, exact: true }).click();
    await meanwhile?.();
    await expect.poll(async () => (await status())[0], SLOWLY).toBe(presses + 1);
    return (await status())[1];
  }

  /** Switches an installed plugin on and gives it what it asks for, as a person does. */
  async allow(...capabilities: readonly string[]): Promise<void> {
    await openPlugins(this.#application);
    await this.#card.getByRole('switch').check();
    const isOpen = (await this.#card.locator('details[open]').count()) > 0;
    if (!isOpen) await this.#card.getByText('Permissions', { exact: true }).click();
    for (const capability of capabilities) {
      const row = this.#card.locator(`[data-capability=${capability}]`);
      await row
        .getByText(/^(Allowed|Allow)$/)
        .first()
        .waitFor(SLOWLY);
      const button = row.getByRole('button', { name: 'Allow' });
      if ((await button.count()) === 0) continue;
      await button.click();
      await this.#application.answer('Allow');
      await row.getByText('Allowed').waitFor(SLOWLY);
    }
  }

  async revoke(capability: string): Promise<void> {
    await openPlugins(this.#application);
    const row = this.#card.locator(`[data-capability=${capability}]`);
    await row.getByRole('button', { name: 'Revoke' }).click();
    await row.getByText('Denied').waitFor();
  }
}
