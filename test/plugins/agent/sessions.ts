/** Agents' sessions in the whole application, as the person sees them in the sample's panel. */
import type { Locator, Page } from 'playwright-core';
import { expect, onTestFailed } from 'vitest';
import type { ModelServer } from '#test/agents/model-server.ts';
import { openPanel } from '../../driver/plugins.ts';
import { panelOf } from './panel.ts';

/** Asking often takes three processes' time. */
export const PATIENT = { timeout: 120_000, interval: 200 };

/** So that each turn's answer is found. */
let turns = 0;

export class Agents {
  readonly page: Page;
  readonly #model: ModelServer;

  constructor(page: Page, model: ModelServer) {
    this.page = page;
    this.#model = model;
  }

  async open(): Promise<this> {
    const ofWindow = (name: string): Locator => this.page.getByRole('button', { name, exact: true }).first();
    const [begin, retry] = [this.button('New claude'), ofWindow('Retry')];
    for (let isShown = false; !isShown; isShown = await begin.isVisible()) {
      await openPanel(ofWindow('Agents'), begin.or(retry).first());
      if (!(await retry.isVisible())) continue;
      // A machine that runs much else may take too long to start a plugin. Why it failed must not stay hidden.
      console.error('Retry:', await retry.locator('xpath=../..').textContent());
      await retry.click(PATIENT);
    }
    onTestFailed(async () => console.error(await this.part('Last').textContent().catch(String)));
    return this;
  }

  button(name: string | RegExp): Locator {
    return panelOf(this.page).getByRole('button', { name, exact: true }).first();
  }

  async press(name: string | RegExp): Promise<void> {
    await this.button(name).click(PATIENT);
  }

  /** The same, for what the panel then says to be done. */
  async do(name: string): Promise<void> {
    await this.press(name);
    await this.says('Last', `${name}: done`);
  }

  part(name: string): Locator {
    return panelOf(this.page).getByLabel(name, { exact: true });
  }

  async says(part: string, text: string): Promise<void> {
    await expect.poll(() => this.part(part).textContent(), PATIENT).toContain(text);
  }

  async send(prompt: string, how = 'Send'): Promise<void> {
    await this.part('Prompt').fill(prompt);
    await this.do(how);
  }

  async begin(tool: string): Promise<void> {
    await this.do(`New ${tool}`);
    await this.says('Session', 'awaiting-input');
  }

  /** A prompt that the agent only answers. */
  async talk(prompt: string, answer: string): Promise<void> {
    this.#model.next({ text: answer });
    await this.send(prompt);
    await this.says('Talk', answer);
  }

  /** A prompt for which the person must allow something first. */
  async allow(prompt: string, then: string): Promise<void> {
    await this.send(prompt);
    await this.press('Allow once');
    await this.says('Talk', then);
    await this.says('Session', 'awaiting-input');
  }

  /** One turn, in which the agent runs a command. */
  async run(command: string): Promise<void> {
    const said = `Turn ${(turns += 1)} is done.`;
    this.#model.next({ tool: 'Bash', input: { command, description: 'Changes files' } }, { text: said });
    await this.allow('Go on', said);
  }
}
