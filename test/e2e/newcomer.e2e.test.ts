/*
 * Runs commands in a state where they have nothing to act on, and waits for the answer that each
 * one shows. It then reads the titles of two menu items that cannot be used yet, one for want of a
 * paused program and one for want of a folder. Errors thrown in the page are gathered all the
 * while and must come to none at the end.
 */
import { expect, test } from 'vitest';
import { startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeProject } from '../driver/fixture.ts';

test('a command that finds nothing to do says so, and the menu tells what the others wait for', async () => {
  await using application = await startApplication({ folder: makeProject({ 'a.txt': 'one\n' }) });
  const { page } = application;
  const faults: string[] = [];
  // Listening starts before the first command, since the event is not repeated for later
  // listeners.
  page.on('pageerror', (error) => faults.push(String(error)));
  const editing = new Editing(application);
  await editing.open('a.txt');
  for (const [command, answer] of [
    ['Undo', 'Nothing to undo'],
    ['Redo', 'Nothing to redo'],
    ['Toggle line comment', 'No comments in this kind of file'],
    ['Shrink selection', 'The selection was not expanded'],
    ['Fold all', 'Nothing to fold'],
    ['Unfold all', 'Nothing is folded'],
    ['Fold level 1', 'what is around the cursor stays open'],
    ['Emmet: remove tag', 'Tag commands work in HTML'],
    ['Undo last refactoring', 'There is no refactoring to take back'],
    ['Run build task', 'No task belongs to the group “build”'],
    ['Check for updates', 'Updates are unavailable in this build'],
  ] as const) {
    await editing.run(command);
    await page.getByText(answer).first().waitFor();
  }

  // Opens the menu and hovers over the heading to unfold it. The item is only returned, not
  // clicked, so that its title can be read.
  const open = async (heading: string, command: string) => {
    await page.locator('#titlebar-menu').click();
    await page.getByRole('menuitem', { name: heading, exact: true }).hover();
    return page.getByRole('menuitem', { name: command });
  };
  const stepOver = await open('Run and debug', 'Step over');
  await expect.poll(() => stepOver.getAttribute('title')).toBe('No debugged program is paused');
  // The menu was opened two levels deep, and Escape is pressed once for each.
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  await editing.run('Close project');
  await page.getByText('No folder is open').waitFor();
  const runTask = await open('Terminal', 'Run task…');
  await expect.poll(() => runTask.getAttribute('title')).toBe('Needs an open folder');
  expect(faults).toEqual([]);
});
