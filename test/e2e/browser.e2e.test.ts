/*
 * Drives the running application through two hard moments for its page: the loss of the browser's
 * network process, and key strokes that could reload it. Both tests take their application from
 * `running` and use a shell in the terminal as a witness, which leaves its findings as files in
 * the project folder. The tests then poll those files, since the shell and the saving work at
 * their own pace.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type Application, startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeFolder } from '../driver/fixture.ts';
import { commandLine, endProcesses, processesWith } from '../driver/processes.ts';
import { startOnce } from '../driver/start-once.ts';

const running = startOnce(async () => {
  const folder = makeFolder({ 'a.txt': '', 'b.md': '# Title' });
  return Object.assign(await startApplication({ folder }), { folder });
});

/** Starts a command in a new terminal, and waits until it says that it is ready. */
async function runInTerminal(application: Application, command: string): Promise<void> {
  const { page } = application;
  await new Editing(application).run('New terminal');
  await page.locator('.terminal-pane.running:visible .xterm textarea').focus();
  // The quotes in `re""ady` vanish when the shell runs the echo, so only its output contains
  // "ready". The typed line itself cannot end the wait below.
  await page.keyboard.type(`${command.replace('READY', 'echo re""ady')}\n`);
  await page.locator('.xterm-rows:visible').getByText('ready').waitFor();
}

test('when the browser’s network process dies, saving goes on and nothing is lost', async () => {
  const application = await running();
  const { page, folder } = application;
  const editing = new Editing(application);
  // The loop ends once a saved a.txt contains a 3, which is in the third round. The file `lives`
  // therefore shows that the shell outlived all three kills.
  await runInTerminal(application, 'READY; until grep -q 3 a.txt; do sleep 0.1; done; touch lives');
  await page.getByRole('treeitem', { name: 'a.txt' }).dblclick();
  // A reload would replace the global object and lose this mark, which is read again at the end.
  await page.evaluate('globalThis.isSameDocument = true');

  let typed = '';
  for (const round of [1, 2, 3]) {
    await editing.type(`before ${round}\n`);
    const network = processesWith(application.home).filter((one) => commandLine(one).includes('NetworkService'));
    // Each round needs a live process to end, so from the second round on this also shows that the
    // browser has started another.
    expect(network).toHaveLength(1);
    endProcesses(network);
    await editing.type(`after ${round}\n`);
    await page.keyboard.press('Control+s');
    typed += `before ${round}\nafter ${round}\n`;
    await expect.poll(() => readFileSync(join(folder, 'a.txt'), 'utf8')).toBe(typed);
  }

  await expect.poll(() => existsSync(join(folder, 'lives'))).toBe(true);
  // Code that is loaded at its first use still comes.
  await editing.open('b.md');
  await editing.text.locator('span').first().waitFor();
  expect(await page.evaluate('globalThis.isSameDocument')).toBe(true);
});

test('a program in the terminal gets the keys with which a browser reloads, unless a command has them', async () => {
  const application = await running();
  await runInTerminal(application, 'stty raw; READY; cat > keys');
  const keys = join(application.folder, 'keys');
  async function pressed(): Promise<string> {
    // On a busy machine the driver joins before the window has the keyboard, and the window then believes to have it.
    await application.page.bringToFront();
    // Not F5, which starts debugging.
    await application.person.press('ctrl+r', 'ctrl+slash');
    return existsSync(keys) ? readFileSync(keys, 'utf8') : '';
  }
  // In raw mode the terminal hands on Ctrl+R as 0x12 and Ctrl+slash as 0x1F. Each poll presses
  // both again, so the file may hold the pair several times.
  await expect.poll(pressed, { timeout: 30_000, interval: 500 }).toContain('\u0012\u001F');
});
