/*
 * Drives the whole application through one long terminal session with real keys and a real bash,
 * so the steps depend on each other and on the files left in the temporary folder. Each step waits
 * by polling the visible rows or the tab titles, because shell output arrives at its own pace. It
 * covers typing ahead, copy and paste, a full-screen program, restarting an ended shell, and the
 * question before a running program is lost.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { startApplication } from '#test/driver/application.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { program } from '#test/program.ts';

const patience = { timeout: 20_000 };

it('a person runs programs in terminals, starts them again, and is asked before they are lost', async () => {
  const folder = makeFolder({ 'a.txt': 'one\ntwo\n' });
  await using application = await startApplication({ folder, environment: { SHELL: '/bin/bash' } });
  const { page } = application;
  const rows = page.locator('.terminal-tab:not(.hidden) .xterm-rows');
  const tabs = page.locator('.tab');
  const shows = (text: string) => expect.poll(() => rows.textContent(), patience).toContain(text);
  // Counts prompt endings on the screen, so 1 means a fresh shell and 2 a second prompt below it;
  // undefined while there is none.
  const prompts = async () => (await rows.textContent())?.match(/[#$] /g)?.length;

  // Nobody waits for the shell before typing.
  await page.keyboard.press('Control+Backquote');
  await page.keyboard.type('echo "from the shel');
  await page.keyboard.press('x');
  await page.keyboard.press('Backspace');
  // The empty quotes keep the echoed command line from containing "finished", so only the output
  // of echo can satisfy the wait below.
  await page.keyboard.type('l" >> made.txt; echo fi""nished\n');
  await expect.poll(() => tabs.allTextContents(), patience).toEqual([expect.stringContaining('bash')]);
  await shows('finished');
  expect(readFileSync(join(folder, 'made.txt'), 'utf8')).toBe('from the shell\n');

  // The keys that terminals have for the clipboard. Its text takes a moment to get there.
  const word = await rows.locator('> div', { hasText: /^finished/ }).boundingBox();
  await page.mouse.dblclick(word!.x + 10, word!.y + 5);
  await page.keyboard.press('Control+Shift+C');
  await page.keyboard.type('echo ');
  const paste = async () => {
    // Polling repeats this key until the clipboard has the text, so several copies may land on the
    // line; Control+u clears them afterwards.
    await page.keyboard.press('Control+Shift+V');
    return await rows.textContent();
  };
  await expect.poll(paste, patience).toContain('echo finished');
  await page.keyboard.press('Control+u');

  // A full-screen program gets the keys that the workbench has commands for.
  await page.keyboard.type(`${program('vi')} a.txt\n`);
  await shows('"a.txt" 2');
  await page.keyboard.press('Control+g');
  await shows('--50%--');
  await page.keyboard.type('ddZZ');
  await expect.poll(() => readFileSync(join(folder, 'a.txt'), 'utf8'), patience).toBe('two\n');

  await page.getByRole('button', { name: 'New terminal' }).click();
  await expect.poll(() => tabs.last().textContent(), patience).toContain('bash 2');
  await expect.poll(prompts, patience).toBe(1);
  await page.keyboard.type('exit 3\n');
  await shows('code 3');
  // Enter restarts the ended shell in the same tab, whose earlier rows stay, so the new prompt is
  // the second.
  await page.keyboard.press('Enter');
  await expect.poll(prompts, patience).toBe(2);
  // A shell that waits is closed without a question.
  await tabs.last().locator('.tab-close').click();
  await expect.poll(() => tabs.count(), patience).toBe(1);
  await shows('finished');

  await page.keyboard.type('echo goes"" on; sleep 1000; touch woke.txt\n');
  await shows('goes on');
  await tabs.locator('.tab-close').click();
  await page.getByRole('button', { name: 'Cancel' }).click();
  // Interrupting sleep also abandons the rest of the command line, so touch never runs; the last
  // expectation relies on that.
  await page.keyboard.press('Control+c');
  await shows('^C');
  await page.keyboard.type('echo once"" more; sleep 1000\n');
  await shows('once more');
  await tabs.locator('.tab-close').click();
  await page.getByRole('button', { name: 'Close terminal' }).click();
  await expect.poll(() => tabs.count(), patience).toBe(0);
  expect(existsSync(join(folder, 'woke.txt'))).toBe(false);
});
