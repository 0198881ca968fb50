import type { Locator, Page } from 'playwright-core';
import type { Application } from './application.ts';

/** What a person does with documents in the application's first window. */
export class Editing {
  readonly #application: Application;

  constructor(application: Application) {
    this.#application = application;
  }

  get #page(): Page {
    return this.#application.page;
  }

  tab(name: string | RegExp): Locator {
    return this.#page.getByRole('tab', { name });
  }

  /** The text in the editor that has the focus, or had it last. */
  get text(): Locator {
    return this.#page.locator('.editor-group.active .cm-content:visible');
  }

  /** Opens a file of the project by its name and puts the caret into it. */
  async open(name: string): Promise<void> {
    await this.#pick('Control+p', name);
    await this.tab(name).and(this.#page.locator('[aria-selected=true]')).waitFor();
    await this.text.focus();
  }

  async type(text: string): Promise<void> {
    await this.text.focus();
    await this.#page.keyboard.insertText(text);
  }

  /** Takes a command from the palette by its words. */
  async run(command: string): Promise<void> {
    await this.#pick('Control+Shift+P', command);
  }

  async #pick(opensList: string, name: string): Promise<void> {
    const { keyboard } = this.#page;
    const option = this.#page.getByRole('listbox').getByRole('option', { name }).first();
    const isListed = (): Promise<boolean> =>
      option.waitFor({ timeout: 2000 }).then(
        () => true,
        () => false,
      );
    await keyboard.press(opensList);
    await this.#page.locator('.quick-pick-input').focus();
    // At once: the list would be made anew for each key.
    await keyboard.insertText(name);
    // What came after the list was made, as a new plugin's command does, is in the next one.
    for (let lists = 1; lists < 15 && !(await isListed()); lists++) {
      await keyboard.press('Backspace');
      await keyboard.insertText(name.slice(-1));
    }
    await option.waitFor();
    await keyboard.press('Enter');
  }
}
