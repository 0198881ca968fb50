/** An agent's day in the whole application: it asks the IDE, works in a copy, and the person takes a part of it. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { Editing } from '../driver/editing.ts';
import { freePort } from '../driver/free-port.ts';
import { PATIENT, startInRepository } from './agent/in-repository.ts';

/**
 * The lines for 3 and 23 are twenty apart, far enough for their changes to become two hunks, of
 * which the person can reject one.
 */
const TEXT = Array.from({ length: 30 }, (_, index) => `export const value${index} = ${index};\n`).join('');

test(
  'a part of what an agent did in its copy is taken over while the person writes',
  { timeout: 600_000 },
  async () => {
    const port = await freePort();
    await using started = await startInRepository({ 'values.ts': TEXT }, port);
    const { application, folder, model, page, part, press, says } = started;
    const stored = (name = 'values.ts'): string => readFileSync(join(folder, name), 'utf8');

    // The person lets Claude use the tools of the IDE.
    await press('Start gateway');
    await says('Gateway', 'leader bind-complete serving');
    await press('Copy full token');
    await says('Gateway action', 'Copy full token: done');
    const token = await page.evaluate<string>('vorn.clipboardReadText()');
    await part('Server address').fill(`http://127.0.0.1:${port}/mcp`);
    await press('Save server');
    // Each answer is awaited before the next step, because the token is saved for the server that
    // was registered just before.
    await says('Registry', 'Save server: done');
    await part('Server token').fill(token);
    await press('Save its token');
    await says('Registry', 'Save its token: done');

    const editing = new Editing(application);
    await editing.open('values.ts');
    await page.keyboard.press('Control+Home');
    // This line is typed but not saved. From here on the editor holds a text that the file doesn't
    // have, and the delivery below changes the file beneath it.
    await editing.type('// Mine\n');

    await press('New claude in a copy', 'New claude in a copy');
    // The blank before the number and the semicolon after it make each pattern fit one line: ` =
    // 3;` is found neither in ` = 13;` nor in ` = 23;`.
    const command = `sed -i -e 's/ = 3;/ = 33;/' -e 's/ = 23;/ = 2323;/' values.ts && echo made > made.txt`;
    model.next(
      { tool: 'mcp__web__ide_symbols', input: { path: 'values.ts' } },
      { tool: 'Bash', input: { command, description: 'Changes values' } },
      { text: 'Both are changed.' },
    );
    await part('Prompt').fill('Change two values');
    await press('Send', 'Send');
    await press('Allow once', 'Allow once');
    await says('Talk', 'value23');
    // Two tools need permission, one after the other. Waiting for the command's description makes
    // sure that the second click allows the command and not the symbols once more.
    await says('Requests', 'Changes values');
    await press('Allow once');
    await says('Talk', 'Both are changed.');
    await says('Session', 'awaiting-input');
    // The agent has finished, yet the project has its old text and no new file, since all of it
    // happened in the copy.
    expect([stored(), existsSync(join(folder, 'made.txt'))]).toEqual([TEXT, false]);

    // Hunks count from 0, so this is the second one, the change to 2323. The file delivered below
    // has only the change to 33.
    await press('Reject 1 values.ts:hunk:1', 'Reject 1 values.ts:hunk:1');
    await press('Deliver');
    await application.answer('Apply');
    await says('Last', 'Deliver: done');
    const delivered = TEXT.replace(' = 3;', ' = 33;');
    expect([stored(), stored('made.txt')]).toEqual([delivered, 'made\n']);

    // A save would undo the agent's work, so the person is asked. Both texts are there after a crash too.
    const isMine = (): Promise<void> =>
      expect.poll(() => editing.text.innerText(), PATIENT).toContain('// Mine\nexport const value0');
    await isMine();
    await editing.text.focus();
    await page.keyboard.press('Control+s');
    const question = page.getByRole('alertdialog').or(page.getByRole('dialog'));
    await question.getByText('changed on disk since you opened it').waitFor(PATIENT);
    await application.takePicture('agent-day');
    await question.getByRole('button', { name: 'Cancel' }).click();
    // The unsaved text must have reached storage before the kill, or there would be nothing to
    // bring back after the start.
    await expect.poll(() => application.storedTexts().join(), PATIENT).toContain('// Mine');
    await application.kill();
    await application.start();
    await isMine();
    // The person's line is in the editor again, while the file still has exactly what was
    // delivered: neither text has replaced the other.
    expect(stored()).toBe(delivered);
  },
);
