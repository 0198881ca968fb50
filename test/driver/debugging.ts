/*
 * Gives a test the locators and actions for debugging in one application, with an Editing of the
 * same application for its text. The locators search the page anew at each use, so one result
 * serves a whole test.
 */
import type { Application } from './application.ts';
import { Editing } from './editing.ts';

/** What a person does and sees while debugging. */
export function debugging(application: Application) {
  const { page } = application;
  const editing = new Editing(application);
  const panel = page.locator('.debug-panel.compact');
  const output = page.getByRole('log', { name: 'Debug console' });
  const line = (text: string) => editing.text.locator('.cm-line', { hasText: text });
  return {
    page,
    editing,
    panel,
    output,
    line,
    // The click puts the caret on the line that F9 then acts on. Text that occurs in two lines
    // makes the click fail.
    async breakAt(text: string) {
      await line(text).click();
      await page.keyboard.press('F9');
    },
    /** A program that has ended or never started tells why in the console. */
    async stoppedAt(text: string) {
      const stop = editing.text.locator('.cm-debug-line', { hasText: text });
      await stop.waitFor().catch(async (cause: unknown) => {
        // This does not wait: with none of these elements there, the error ends in [].
        const said = await page.locator('.debug-status, .debug-console-output, .status-notice-text').allTextContents();
        throw new Error(`The debugger did not stop at “${text}”: ${JSON.stringify(said)}`, { cause });
      });
    },
    // Exact, so that "i" does not also find "index".
    variable: (name: string) =>
      panel.locator('.debug-variable').filter({ has: page.locator('.debug-name').getByText(name, { exact: true }) }),
    async evaluate(expression: string) {
      await page.getByRole('textbox', { name: 'Evaluate an expression' }).fill(expression);
      await page.keyboard.press('Enter');
    },
  };
}
